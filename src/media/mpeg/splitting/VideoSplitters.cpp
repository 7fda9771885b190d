// Pictures of the four MPEG video codecs. Both fields of a picture are one unit, and the headers before a
// picture belong to it.
#include "core/BitStream.h"
#include "media/bitstream/H264Headers.h"
#include "media/bitstream/MPEG2VideoHeaders.h"
#include "media/bitstream/MPEG4VideoHeaders.h"
#include "media/bitstream/VC1Headers.h"
#include "media/mpeg/AccessUnitSplitter.h"
#include "media/mpeg/splitting/H264Continuity.h"
#include "media/mpeg/splitting/MPEG2Continuity.h"
#include "media/mpeg/splitting/MPEG4Continuity.h"

#include <algorithm>
#include <utility>

namespace {

constexpr int kKey = 1, kPredicted = 2, kBidirectional = 3;

class VideoSplitter : public AccessUnitSplitter {
public:
    void Restart() override {
        AccessUnitSplitter::Restart();
        scanned_ = 0;
        headersStart_ = kNone;
        hasPicture_ = false;
        // Else there is none, unless the headers are unknown that tell it.
        waitsForStart_ = skipped_ <= kMaxSkipped || current_.width == 0;
        if (waitsForStart_) skipped_ = 0;
        skippedFrom_ = 0;
        hasSkippedGap_ = false;
    }

protected:
    enum class Part {
        kInside,   // goes on with what it stands in
        kData,     // of the picture before it
        kHeaders,  // the next picture may begin here
        kPicture   // a new picture
    };
    static constexpr size_t kWholeUnit = SIZE_MAX;

    explicit VideoSplitter(bool timestampsAtPicture) : timestampsAtPicture_(timestampsAtPicture) {}

    /// How many bytes behind a start code Recognise needs; the whole unit for parameter sets.
    virtual size_t GetNeededSize(uint8_t code) const = 0;
    /// What begins with this code. Of a new picture `next_` is filled with what the headers say.
    virtual Part Recognise(uint8_t code, std::span<const uint8_t> bytes) = 0;

    void SetColors(bool described, uint8_t primaries, uint8_t transfer, uint8_t matrix) {
        next_.hasColorDescription = described;
        next_.colorPrimaries = described ? primaries : 0;
        next_.transferCharacteristics = described ? transfer : 0;
        next_.matrixCoefficients = described ? matrix : 0;
    }

    CodedPictureInfo next_;

private:
    static constexpr size_t kNone = SIZE_MAX;
    static constexpr size_t kMaxHeaderSize = 65536;
    static constexpr int kMaxSkipped = 500;

    void Cut(bool atEnd) override {
        for (;;) {
            const std::span<const uint8_t> data = GetData();
            const size_t at = FastFindStartCodePrefix(data, scanned_);
            scanned_ = std::max(scanned_, std::min(at, data.size() - std::min<size_t>(data.size(), 3)));
            if (at + 4 > data.size()) break;

            const uint8_t code = data[at + 3];
            const size_t needed = GetNeededSize(code);
            size_t end = std::min(data.size(), at + 4 + std::min(needed, kMaxHeaderSize));
            if (needed == kWholeUnit) end = std::min(end, FastFindStartCodePrefix(data, at + 4));
            const bool isComplete = needed == kWholeUnit ? end < data.size() : end - at - 4 == needed;
            if (!isComplete && !atEnd) break;

            const Part part = Recognise(code, data.subspan(at + 4, end - at - 4));
            scanned_ = at + 3;
            Take(part, at);
        }
        // No picture is that large: the rest of it is none, as at the end of the file.
        constexpr size_t kLargestPacket = 64 << 10;
        const bool isFull = GetData().size() > kMaxUnitSize - kLargestPacket;
        if (!hasPicture_ || (!atEnd && !isFull)) return;
        EmitPicture(GetData().size(), true);
        scanned_ = 0;
        headersStart_ = kNone;
    }

    /// Of a slice of which only the code is there, behind others: decoders refuse the whole picture for it,
    /// and some then drop the one before.
    size_t CountTornBytes(std::span<const uint8_t> data) const {
        if (current_.width <= 16) return 0;  // whole slices of one macroblock are that short
        constexpr size_t kNoSlice = 6;       // its code, and two bytes
        constexpr uint8_t kLastSlice = 0xAF;
        const std::span<const uint8_t> end = data.last(std::min(data.size(), kNoSlice));
        const size_t code = FastFindStartCodePrefix(end);
        if (code + 3 >= end.size() || end[code + 3] == 0 || end[code + 3] > kLastSlice) return 0;
        const size_t torn = end.size() - code;
        return data.size() - torn > pictureStart_ ? torn : 0;
    }

    void Take(Part part, size_t at) {
        // A start code may have one more zero byte in front. In MPEG-1 and 2 it may just as well be the end
        // of the slice before it; elsewhere data never ends with one.
        const bool hasZero = at > 0 && GetData()[at - 1] == 0 && !(timestampsAtPicture_ && hasPicture_);
        const size_t start = hasZero ? at - 1 : at;
        if (part == Part::kData) headersStart_ = kNone;
        if (part == Part::kHeaders) headersStart_ = std::min(headersStart_, start);
        if (part != Part::kPicture) return;

        const size_t unitStart = std::min(std::exchange(headersStart_, kNone), start);
        if (hasPicture_) {
            EmitPicture(unitStart);
        } else {
            // H.264 pictures aren't known as such before their headers.
            if (unitStart > 0 && waitsForStart_) NoteSkipped();
            Drop(unitStart);
        }
        hasPicture_ = true;
        scanned_ -= unitStart;
        pictureStart_ = at - unitStart;
        current_ = next_;
    }

    void EmitPicture(size_t length, bool atEnd = false) {
        hasPicture_ = false;
        const size_t timestampPlace = timestampsAtPicture_ ? pictureStart_ : 0;
        if (waitsForStart_ && !current_.canStart && ++skipped_ <= kMaxSkipped) {
            NoteSkipped();
            hasSkippedGap_ |= Discard(length, timestampPlace).followsGap;
            return;
        }
        waitsForStart_ = false;
        if (current_.canStart) skipped_ = 0;
        AccessUnit& unit = Emit(length, timestampPlace);
        // Another recording may follow. But whole pictures of other codecs than MPEG-1 and 2 end in short
        // units.
        if (atEnd || timestampsAtPicture_) unit.bytes.resize(unit.bytes.size() - CountTornBytes(unit.bytes));
        unit.picture = current_;
        unit.duration = current_.duration;
        unit.skippedFrom = std::exchange(skippedFrom_, 0);
        unit.hasSkippedGap = std::exchange(hasSkippedGap_, false);
        unit.lacksReference = unit.followsGap && current_.gap.isDoubtful;
        unit.lacksKey = unit.followsGap && current_.gap.isOutOfStep;
        unit.followsGap |= current_.gap.isOutOfStep;
    }

    void NoteSkipped() {
        if (skippedFrom_ == 0) skippedFrom_ = GetNextTimestamp();
    }

    const bool timestampsAtPicture_;  // else they belong to the unit's first byte
    CodedPictureInfo current_;        // what the headers say of the picture at the start of the data
    size_t scanned_ = 0;              // no start code that wasn't looked at begins before it
    size_t headersStart_ = kNone;     // of the next picture
    size_t pictureStart_ = 0;
    bool hasPicture_ = false;  // the data begins with a picture and its headers
    bool waitsForStart_ = true;
    int skipped_ = 0;
    int64_t skippedFrom_ = 0;  // the first timestamp of those
    bool hasSkippedGap_ = false;
};

class MPEG2Splitter : public VideoSplitter {
public:
    MPEG2Splitter() : VideoSplitter(true) {}

    void Restart() override {
        VideoSplitter::Restart();
        continuity_ = {};
        firstField_ = 0;
    }

private:
    size_t GetNeededSize(uint8_t code) const override {
        switch (code) {
            case 0x00:
                return 48;  // with the picture coding extension behind it
            case 0xB3:
                return 136;  // with both quantiser matrices
            case 0xB5:
            case 0xB8:
                return 16;
        }
        return 0;
    }

    Part Recognise(uint8_t code, std::span<const uint8_t> bytes) override {
        CBitStream in(bytes);
        switch (code) {
            case 0xB3:
                if (!ParseMPEG2SequenceHeader(in, info_)) return Part::kInside;
                firstField_ = 0;  // its second one is missing
                return Part::kHeaders;
            case 0xB8:
                firstField_ = 0;
                if (ParseMPEG2GOPHeader(in, info_)) continuity_.AddTimeCode(info_);
                return Part::kHeaders;
            case 0xB5:
                if (bytes.size() >= 1 && bytes[0] >> 4 <= 2) ParseMPEG2Extension(in, info_);
                return Part::kInside;
            case 0x00:
                return RecognisePicture(bytes);
        }
        if (code > 0xAF) return Part::kInside;
        continuity_.AddSlice(info_, code);
        return Part::kData;
    }

    Part RecognisePicture(std::span<const uint8_t> bytes) {
        CBitStream in(bytes);
        if (!ParseMPEG2PictureHeader(in, info_)) return Part::kData;
        continuity_.BeginPicture();
        info_.picture_structure = 3;
        info_.repeat_first_field = false;
        const size_t extension = FastFindStartCodePrefix(bytes);
        if (extension + 9 <= bytes.size() && bytes[extension + 3] == 0xB5) {
            in.SetBytePosition(int64_t(extension) + 4);
            ParseMPEG2Extension(in, info_);
        }
        if (info_.picture_structure == 3) {
            firstField_ = 0;
        } else if (firstField_ != 0 && firstField_ != info_.picture_structure) {
            firstField_ = 0;
            return Part::kData;  // the second field
        } else {
            firstField_ = info_.picture_structure;
        }

        constexpr int kTypes[] = {0, kKey, kPredicted, kBidirectional, kKey};
        next_.frameType = kTypes[std::clamp(info_.picture_coding_type, 0, 4)];
        next_.canStart = next_.frameType == kKey && info_.width > 0;
        next_.isGroupClosed = info_.closed_gop;
        next_.width = info_.width;
        next_.height = info_.height;
        next_.pixelRatio = GetMPEG2PixelAspect(info_);
        next_.sequenceDuration = info_.framePeriod27MHz / 300.0;
        // How many times the frame is shown, in fields.
        int fields = 2;
        if (info_.repeat_first_field)
            fields = !info_.progressive_sequence ? 3 : info_.top_field_first ? 6 : 4;
        next_.duration = next_.sequenceDuration * fields / 2;
        next_.gap = continuity_.AddFrame(info_, next_.duration);
        next_.displayOrder = 2 * info_.temporal_reference;
        next_.isInterlaced = info_.isMPEG2 && !info_.progressive_sequence && !info_.progressive_frame;
        next_.topFieldFirst =
            info_.picture_structure == 3 ? info_.top_field_first : info_.picture_structure == 1;
        SetColors(info_.colour_description, info_.colour_primaries, info_.transfer_characteristics,
                  info_.matrix_coefficients);
        return Part::kPicture;
    }

    MPEG2SequenceInfo info_;
    int firstField_ = 0;  // the structure of a field that waits for its other half
    MPEG2Continuity continuity_;
};

class MPEG4Splitter : public VideoSplitter {
public:
    MPEG4Splitter() : VideoSplitter(false) {}

    void Restart() override {
        VideoSplitter::Restart();
        continuity_ = {};
    }

private:
    size_t GetNeededSize(uint8_t code) const override {
        if (code <= 0x2F || code == 0xB5) return kWholeUnit;
        return code == 0xB3 || code == 0xB6 ? 16 : 0;
    }

    Part Recognise(uint8_t code, std::span<const uint8_t> bytes) override {
        CBitStream in(bytes);
        if (code <= 0x1F || code == 0xB0) return Part::kHeaders;
        if (code <= 0x2F) return ParseMPEG4VOL(in, info_), Part::kHeaders;
        if (code == 0xB5) return ParseMPEG4VisualObject(in, info_), Part::kHeaders;
        if (code == 0xB3) return ParseMPEG4GOVHeader(in, info_), Part::kHeaders;
        if (code != 0xB6) return Part::kInside;
        if (!(info_.flags & MPEG4StreamInfo::kVideoObjectLayer) || !ParseMPEG4VOPHeader(in, info_))
            return Part::kData;

        ComputeMPEG4VOPTiming(info_);
        constexpr int kTypes[] = {kKey, kPredicted, kBidirectional, kPredicted};
        next_.frameType = kTypes[info_.vop_coding_type & 3];
        // AVI files have one picture in each packet. Where two share one, an empty one follows, which isn't
        // shown and has the time of the first.
        const bool isFiller = !info_.vop_coded && info_.vopTime == referenceTime_;
        if (isFiller) next_.frameType = kBidirectional;
        if (next_.frameType != kBidirectional) referenceTime_ = info_.vopTime;
        next_.canStart = next_.frameType == kKey;
        next_.isGroupClosed = info_.closed_gov;
        next_.width = info_.width;
        next_.height = info_.height;
        next_.pixelRatio = info_.pixelRatio;
        next_.duration = isFiller ? 0 : info_.frameDuration;
        next_.gap = continuity_.AddPicture(info_);
        next_.sequenceDuration = info_.sequenceFrameDuration;
        next_.isInterlaced = info_.interlaced;
        next_.topFieldFirst = info_.top_field_first;
        SetColors(info_.colour_description, info_.colour_primaries, info_.transfer_characteristics,
                  info_.matrix_coefficients);
        return Part::kPicture;
    }

    MPEG4StreamInfo info_;
    int64_t referenceTime_ = -1;  // of the last picture that others refer to
    MPEG4Continuity continuity_;
};

class VC1Splitter : public VideoSplitter {
public:
    VC1Splitter() : VideoSplitter(false) {}

private:
    size_t GetNeededSize(uint8_t code) const override {
        if (code == 0x0E || code == 0x0F) return kWholeUnit;
        return code == 0x0D ? 16 : 0;
    }

    Part Recognise(uint8_t code, std::span<const uint8_t> bytes) override {
        CBitStream in(bytes);
        if (code == 0x0F || code == 0x0E) {
            hasHeaders_ |= code == 0x0F ? ParseVC1SequenceHeader(in, info_) : ParseVC1EntryPoint(in, info_);
            return Part::kHeaders;
        }
        if (code == 0x0B || code == 0x0C) return Part::kData;  // slices and second fields
        if (code != 0x0D) return Part::kInside;
        if (!(info_.flags & VC1StreamInfo::kSequenceHeader) || !ParseVC1FrameHeader(in, info_))
            return Part::kData;

        UpdateVC1FrameTiming(info_);
        constexpr int kTypes[] = {kKey, kPredicted, kBidirectional, kBidirectional, kPredicted};
        next_.frameType = kTypes[std::clamp(info_.frameType, 0, 4)];
        next_.canStart = next_.frameType == kKey && std::exchange(hasHeaders_, false);
        next_.isGroupClosed = info_.closed_entry;
        next_.width = info_.width;
        next_.height = info_.height;
        next_.pixelRatio = info_.pixelRatio;
        next_.duration = info_.frameDuration;
        next_.sequenceDuration = info_.sequenceFrameDuration;
        next_.isInterlaced = info_.fcm != 0;
        next_.topFieldFirst = info_.tff;
        SetColors(info_.color_format_flag, info_.color_prim, info_.transfer_char, info_.matrix_coef);
        return Part::kPicture;
    }

    VC1StreamInfo info_;
    bool hasHeaders_ = false;  // since the last picture
};

class H264Splitter : public VideoSplitter {
public:
    H264Splitter() : VideoSplitter(false) {}

private:
    enum NALUnitType {
        kSlice = 1,
        kPartitionA = 2,
        kPartitionB = 3,
        kPartitionC = 4,
        kIDRSlice = 5,
        kSEI = 6,
        kSPS = 7,
        kPPS = 8,
        kDelimiter = 9,
        kPrefix = 14,
        kReserved18 = 18,
        kAuxiliarySlice = 19,
        kSliceExtension = 20,
    };

    size_t GetNeededSize(uint8_t code) const override {
        switch (code & 0x1F) {
            case kSEI:
            case kSPS:
            case kPPS:
                return kWholeUnit;
            case kSlice:
            case kPartitionA:
            case kIDRSlice:
                return 64;
        }
        return 0;
    }

    Part Recognise(uint8_t code, std::span<const uint8_t> bytes) override {
        // No NAL unit begins so: the stream goes on as MPEG-2, whose slices look like those of H.264.
        constexpr uint8_t kMPEG2SequenceHeader = 0xB3;
        if (code == kMPEG2SequenceHeader) info_ = {};
        const int type = code & 0x1F;
        switch (type) {
            case kSPS:
                hasParameters_ |= ParseH264SPS(bytes, info_);
                return Part::kHeaders;
            case kPPS:
                ParseH264PPS(bytes, info_);
                return Part::kHeaders;
            case kSEI:
                ParseH264SEI(bytes, info_);
                hasRecoveryPoint_ |= info_.hasRecoveryPoint;
                return Part::kHeaders;
            case kSlice:
            case kPartitionA:
            case kIDRSlice:
                return RecogniseSlice(code, bytes);
            case kPartitionB:
            case kPartitionC:
            case kAuxiliarySlice:
            case kSliceExtension:
                return Part::kData;
        }
        return type == kDelimiter || (type >= kPrefix && type <= kReserved18) ? Part::kHeaders
                                                                              : Part::kInside;
    }

    Part RecogniseSlice(uint8_t code, std::span<const uint8_t> bytes) {
        if (!ParseH264SliceHeader(bytes, code, info_) || !info_.isFirstSlice) return Part::kData;
        ComputeH264PictureOrderCount(info_);
        if (info_.isSecondField) return Part::kData;

        const int sliceType = info_.slice.slice_type;
        const bool isIntra = sliceType == 2 || sliceType == 4;
        const bool hasParameters = std::exchange(hasParameters_, false);
        // Some streams have no other place to start than a recovery point.
        const bool hasRecoveryPoint = std::exchange(hasRecoveryPoint_, false);
        next_.canStart = info_.slice.IsIDR() || hasRecoveryPoint || (isIntra && hasParameters);
        next_.frameType = next_.canStart ? kKey : sliceType == 1 ? kBidirectional : kPredicted;
        next_.width = info_.width;
        next_.height = info_.height;
        next_.pixelRatio = info_.pixelRatio;
        next_.duration = info_.frameDuration;
        next_.sequenceDuration = info_.sequenceFrameDuration;
        if (next_.canStart) next_.isGroupClosed = info_.slice.IsIDR();
        next_.mayBeClock = !info_.sps.fixed_frame_rate_flag;
        SetFields();
        SetColors(info_.sps.colour_description_present_flag, info_.sps.colour_primaries,
                  info_.sps.transfer_characteristics, info_.sps.matrix_coefficients);
        next_.gap = continuity_.AddPicture(info_);
        next_.displayOrder = info_.pictureOrderCount;
        next_.startsDisplayOrder = info_.slice.IsIDR() || info_.slice.clearsReferences;
        return Part::kPicture;
    }

    void SetFields() {
        const bool hasTiming = info_.flags & H264StreamInfo::kPictureTiming;
        // pic_struct 0 is a frame whose fields belong to one moment.
        next_.isInterlaced = info_.slice.field_pic_flag ||
                             (!info_.sps.frame_mbs_only_flag && !(hasTiming && info_.pic_struct == 0));
        next_.topFieldFirst = IsH264TopFieldFirst(info_);
    }

    H264StreamInfo info_;
    bool hasParameters_ = false, hasRecoveryPoint_ = false;  // since the last picture
    H264Continuity continuity_;
};

}  // namespace

std::unique_ptr<AccessUnitSplitter> MakeVideoSplitter(OSType codec) {
    switch (codec) {
        case FourCC("mpv "):
            return std::make_unique<MPEG2Splitter>();
        case FourCC("mp4v"):
            return std::make_unique<MPEG4Splitter>();
        case FourCC("WVC1"):
            return std::make_unique<VC1Splitter>();
        case FourCC("h264"):
            return std::make_unique<H264Splitter>();
    }
    return nullptr;
}
