// Texts that tell a person what a source is.
#pragma once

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
