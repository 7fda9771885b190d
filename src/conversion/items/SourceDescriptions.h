// Texts that tell a person what a source is.
#pragma once

#include "core/files/TFSSpec.h"
#include "core/text/TCFString.h"
#include "media/BasicMovieInfo.h"

/// "H.264, 1920 x 1080, 25 fps", with the chosen audio and subtitles on lines of their own when asked for.
TCFString DescribeMovieInfo(const BasicMovieInfo& info, bool withAudio, bool withSubtitle);
TCFString DescribeAudioEntry(const BasicAudioInfo& audio);
/// "English (commentary), AAC"; the format may be empty.
TCFString NameAudioTrack(const BasicAudioInfo& audio, const TCFString& format);
TCFString DescribeSubtitleEntry(const BasicSubtitleInfo& subtitle);

/// A message and its explanation, if any, on one line.
TCFString JoinSentences(const TCFString& message, const TCFString& explanation);
/// Control characters show as U+FFFD: names and titles come from strangers.
std::string MakePrintable(const TCFString& text);

/// A name from the folders of a disc or card ("Holiday #2"); empty for any other source.
TCFString MakeSourceDisplayName(const TFSSpec& source, bool fromCameraVolume);
/// Some receivers only number a recording's files. Its title is the name of the nearest folder that isn't
/// called by a date: "Film/2024-01-01.20.15.rec/00001.ts". With the date when there are others of that title,
/// and with the number unless that is 1. Empty for any other source.
TCFString NameNumberedRecording(const TFSSpec& source);
bool HasLetters(const TCFString& text);
