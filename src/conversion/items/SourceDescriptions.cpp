#include "conversion/items/SourceDescriptions.h"

#include "core/Texts.h"
#include "core/text/Languages.h"
#include "import/FormatNames.h"
#include "platform/base/Printable.h"

#include <algorithm>
#include <cmath>

namespace {

/// "English (commentary)": what tells a track from others of the same format.
template <class Track>
TCFString DescribeMarks(const Track& track, bool isSubtitle) {
    constexpr int32_t kMaxNameLength = 500;
    const TCFString language = CopyLanguageDisplayName(track.language);
    const TCFString kind = CopyTrackKindLabel(track.kind, isSubtitle);
    TCFString name = track.name;
    if (name.GetLength() > kMaxNameLength) name = name.SubString(0, kMaxNameLength) + "…";
    const bool repeatsLanguage = name.Compare(language, TCFString::kIgnoreCase) == 0;
    const bool saysKind = name.Find(kind, TCFString::kIgnoreCase).length > 0;
    TCFString details = repeatsLanguage || name.IsEmpty() ? kind
                        : kind.IsEmpty() || saysKind      ? name
                                                          : kind + ", " + name;
    return language.IsEmpty() || details.IsEmpty() ? language + details : language + " (" + details + ")";
}

TCFString JoinWithComma(const TCFString& marks, const TCFString& format) {
    return marks.IsEmpty() || format.IsEmpty() ? marks + format : marks + ", " + format;
}

}  // namespace

TCFString NameAudioTrack(const BasicAudioInfo& audio, const TCFString& format) {
    return JoinWithComma(DescribeMarks(audio, false), format);
}

TCFString DescribeAudioEntry(const BasicAudioInfo& audio) {
    const char* const beforeChannels =
        audio.channels == 6 || audio.channels == 8 ? " " : ", ";  // "5.1", "7.1"
    return NameAudioTrack(audio, CopyAudioFormatName(audio.codec)) + beforeChannels +
           CopyChannelCountLabel(audio.channels) + ", " + CopySampleRateLabel(audio.sampleRate);
}

TCFString DescribeSubtitleEntry(const BasicSubtitleInfo& subtitle) {
    const TCFString text =
        JoinWithComma(DescribeMarks(subtitle, true), CopySubtitleFormatName(subtitle.codec));
    return subtitle.damagedFile.IsEmpty()
               ? text
               : text + " (" + GetText(texts::kFileNotWhollyReadable, subtitle.damagedFile) + ")";
}

TCFString DescribeMovieInfo(const BasicMovieInfo& info, bool withAudio, bool withSubtitle) {
    TCFString text;
    if (info.video.codec != 0) {
        text = CopyVideoCodecName(info.video.codec);
        if (info.video.width > 0 && info.video.height > 0) {
            text += TCFString::Format(", %d x %d", info.video.width, info.video.height);
        }
        if (std::lround(info.video.frameRate * 100) >= 100)
            text += ", " + CopyFrameRateLabel(info.video.frameRate);
    }
    const auto appendLine = [&text](const TCFString& line) {
        text = text.IsEmpty() ? line : text + "\n" + line;
    };
    if (withAudio && info.selectedAudio >= 0 && info.selectedAudio < info.audioCount) {
        appendLine(DescribeAudioEntry(info.audio[size_t(info.selectedAudio)]));
    }
    if (withSubtitle && info.selectedSubtitle >= 0 && info.selectedSubtitle < info.subtitleCount) {
        appendLine(DescribeSubtitleEntry(info.subtitles[size_t(info.selectedSubtitle)]));
    }
    return text;
}

TCFString JoinSentences(const TCFString& message, const TCFString& explanation) {
    if (message.IsEmpty() || explanation.IsEmpty()) return message + explanation;
    return message + (message.EndsWithNoCase(".") || message.EndsWithNoCase("?") ? " " : ". ") + explanation;
}

std::string MakePrintable(const TCFString& text) {
    return platform::MakePrintable(text.GetUTF8CString());
}
