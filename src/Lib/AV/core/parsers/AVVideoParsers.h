// The parsers of the video codings. What their headers said stays known across a reset.
#pragma once

#include "Lib/AV/core/frames/AVCodedFrames.h"
#include "Lib/AV/core/parsers/AVParserVideoBase.h"
#include "media/mpeg/splitting/H264Continuity.h"
#include "media/mpeg/splitting/MPEG2Continuity.h"

namespace av {

/// Makes one count of picture numbers that start anew with every group.
class AVGroupCounter {
public:
    void BeginGroup(int64_t step) { base_ = highest_ + step; }
    int64_t Count(int64_t number) {
        highest_ = std::max(highest_, base_ + number);
        return base_ + number;
    }

private:
    int64_t base_ = 0, highest_ = 0;
};

/// One frame for a frame picture or for two field pictures.
class AVParserVideoMPEG12 : public AVParserVideoBase {
    using AVParserVideoBase::AVParserVideoBase;
    void HandleUnit(const Unit& unit) override;
    void ResetState() override;
    void HandleGroup(const Unit& unit);
    void HandleFirstSlice(int64_t pictureOffset);
    int32_t CountDisplayedFields() const;
    AVPictureOrder CountPicture();

    MPEG2SequenceInfo info_;
    MPEG2Continuity continuity_;
    struct FieldCounts {
        int64_t coded = 0, displayed = 0;
    };
    struct State {
        std::optional<int64_t> pictureOffset;  // of a picture that has no slice yet
        int32_t pendingField = 0;              // picture_structure of a first field
        AVGroupCounter counter;
        std::optional<int64_t> lastNumber;  // temporal_reference, counted on beyond its 10 bits
        FieldCounts group, previousGroup;
    } state_;
};

class AVParserVideoMPEG4 : public AVParserVideoBase {
    using AVParserVideoBase::AVParserVideoBase;
    void HandleUnit(const Unit& unit) override;
    void ResetState() override;
    void HandleVOP(const Unit& unit);

    MPEG4StreamInfo info_;
};

class AVParserVideoH263 : public AVParserVideoBase {
    using AVParserVideoBase::AVParserVideoBase;
    size_t FindUnit(std::span<const uint8_t> bytes, size_t start) const override;
    void HandleUnit(const Unit& unit) override;

    int64_t count_ = 0;
};

/// One frame for a frame or for two fields.
class AVParserVideoH264 : public AVParserVideoBase {
    using AVParserVideoBase::AVParserVideoBase;
    void HandleUnit(const Unit& unit) override;
    void ResetState() override;
    void HandleSlice(const Unit& unit, int64_t offset);
    void TakeCaptions(std::span<const uint8_t> sei);

    H264StreamInfo info_;
    H264Continuity continuity_;
    AVGroupCounter counter_;
};

/// VC-1.
class AVParserVideoWMV : public AVParserVideoBase {
    using AVParserVideoBase::AVParserVideoBase;
    void HandleUnit(const Unit& unit) override;
    void HandleFrame(const Unit& unit);

    VC1StreamInfo info_;
    int64_t count_ = 0;
};

}  // namespace av
