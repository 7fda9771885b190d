// The captions of ISDB broadcasts (ARIB STD-B24): the text of the first language, centered
// at the foot of the picture.
#pragma once

#include "Lib/AV/captions/subtitles/AVARIBTextDecoder.h"
#include "Lib/AV/captions/subtitles/AVVBISubtitleParser.h"
#include "core/ByteReader.h"

#include <optional>

namespace av {

class AVVBIARIBTextSubtitleParser : public AVVBISubtitleParser {
public:
    /// The language stays.
    void Reset() override { statements_.clear(); }
    /// One data group.
    bool Parse(std::span<const uint8_t> unit) override;
    int64_t GetDuration() const override;
    bool Draw(platform::Canvas& canvas, const platform::Rect& video) const override;

private:
    void ReadManagement(ByteReader in);
    bool ReadStatement(ByteReader in);

    std::optional<ARIBCodeType> languageType_;
    ARIBCodeType type_ = kARIBJapaneseCaptions;
    std::vector<ARIBText> statements_;  // one after the other
};

}  // namespace av
