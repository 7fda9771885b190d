// What names alone tell about files.
#pragma once

#include "core/files/TFSSpec.h"

#include <string>
#include <vector>

/// True for names that are never media, such as ".txt".
bool IsNonMediaFileName(const TFSSpec& location);
bool IsStillImageFileName(const TFSSpec& location);
bool IsAudioOnlyFileName(const TFSSpec& location);
bool IsMovieFileName(const TFSSpec& location);
/// Of one that may lie beside a movie: "film.srt".
bool IsSubtitleFileName(const std::string& name);
std::vector<std::string> GetMovieFileEndings();  // "mp4"
