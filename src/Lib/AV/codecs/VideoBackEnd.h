// What all video decoders behind the dispatcher share: counting inputs, keeping the context current, and
// handing a picture over in the format that the caller asked for.
#pragma once

#include "Lib/AV/codecs/CodecBackEnd.h"

#include <initializer_list>
#include <optional>

namespace av {

struct DecodedPicture {
    OSType format = kPicturePlanar420;  // planar, or the packed format of the description
    CodecPicturePlanes planes = {};     // a packed picture is the first plane
    int32_t width = 0, height = 0;
    CodecFieldOrder fields = {};
    int64_t input = kUnknownInput;
};

class VideoBackEnd : public CodecBackEnd {
public:
    OSStatus Open(const CodecDescription& description) final;
    int32_t ProcessFrame(std::span<const uint8_t> input, void* output) final;

protected:
    /// The description is in the context.
    virtual OSStatus Start() = 0;
    /// An empty input drains. The picture stays valid until the next call.
    virtual std::optional<DecodedPicture> Decode(std::span<const uint8_t> input, void* output) = 0;

    const CodecDescription& GetDescription() const { return context_.description; }
    bool Describes(std::initializer_list<OSType> kinds, std::initializer_list<OSType> formats) const;
    /// The number of the last input that wasn't empty.
    int64_t GetInputNumber() const { return inputCount_ - 1; }
    /// The rows of such a picture that the caller's buffer takes.
    int32_t GetPackedRows(int32_t height) const;

private:
    int32_t WritePacked(const DecodedPicture& picture, uint8_t* output) const;

    bool isOpen_ = false;
    int32_t openedHeight_ = 0;
    int64_t inputCount_ = 0;
};

/// By pic_struct of H.264's picture timing; nothing for single fields and reserved values.
std::optional<CodecFieldOrder> GetH264FieldOrder(int32_t picStruct);
/// The fields that repeat_first_field adds to an MPEG frame picture of a progressive sequence.
constexpr int32_t GetRepeatedFrameFields(bool topFieldFirst) {
    return topFieldFirst ? 4 : 2;
}

}  // namespace av
