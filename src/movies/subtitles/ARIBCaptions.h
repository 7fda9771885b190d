// The captions of ISDB broadcasts (ARIB STD-B24): the text of the first language, centered at the foot of the
// picture.
//
//     ARIBCaptionReader reader(subtitle.dataComponent);
//     if (const std::optional<ARIBCaption> caption = reader.Read(dataGroup)) caption->Draw(canvas, video);
#pragma once

#include "Lib/AV/ts/AVARIBTextDecoder.h"
#include "core/ByteReader.h"
#include "movies/subtitles/Subtitles.h"
#include "platform/graphics/Geometry.h"

#include <optional>

namespace platform {
class Canvas;
}

/// What is shown until the next one comes, but for some seconds at most.
struct ARIBCaption {
    static constexpr int kMostSeconds = 5;

    std::vector<av::ARIBText> texts;  // one after the other
    bool isJapanese = false;

    bool IsEmpty() const;  // it only takes away what is shown
    /// What it covers; empty when there is nothing.
    platform::Rect Draw(platform::Canvas& canvas, const platform::Rect& video) const;
};

class ARIBCaptionReader {
public:
    /// As the program map names it (AVStreamPIDEntry).
    explicit ARIBCaptionReader(int32_t dataComponent)
        : japaneseType_(av::GetJapaneseCaptionType(dataComponent)) {}

    /// Of one data group. Some only tell the language.
    std::optional<ARIBCaption> Read(std::span<const uint8_t> dataGroup);

private:
    std::optional<ARIBCaption> ReadStatement(ByteReader in) const;

    const av::ARIBCodeType japaneseType_;
    std::optional<av::ARIBCodeType> languageType_;  // once it is told
};

/// For a stream of PES packets, whose times have that scale.
std::unique_ptr<SubtitleDecoder> MakeARIBCaptionDecoder(int32_t dataComponent, int timeScale);
