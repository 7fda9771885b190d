#include "platform/codecs/containers/ASFPackets.h"

namespace platform {
namespace {

class FieldReader {
public:
    explicit FieldReader(std::span<const uint8_t> bytes) : bytes_(bytes) {}

    bool IsAtEnd() const { return place_ >= bytes_.size(); }
    size_t GetPlace() const { return place_; }
    void Skip(size_t count) { place_ += count; }
    uint32_t Read(size_t size) {
        uint32_t value = 0;
        for (size_t i = 0; i < size; ++i, ++place_)
            if (place_ < bytes_.size()) value |= uint32_t(bytes_[place_]) << 8 * i;
        return value;
    }
    /// The two bits from there on say how long the field is.
    uint32_t Read(uint32_t types, int shift) { return Read(GetSize(types, shift)); }
    static size_t GetSize(uint32_t types, int shift) { return size_t(1) << (types >> shift & 3) >> 1; }

private:
    std::span<const uint8_t> bytes_;
    size_t place_ = 0;
};

}  // namespace

ASFPacket ASFPacket::Parse(std::span<const uint8_t> bytes) {
    ASFPacket packet;
    FieldReader in(bytes);
    if (!bytes.empty() && bytes[0] & 0x80) in.Skip(1 + (bytes[0] & 15));  // error correction data
    const uint32_t lengthTypes = in.Read(1), propertyTypes = in.Read(1);
    for (const int shift : {5, 1, 3}) in.Read(lengthTypes, shift);  // length, sequence, padding
    packet.sendTimePlace = in.GetPlace();
    in.Skip(6);  // with the duration
    const bool hasSeveral = lengthTypes & 1;
    const uint32_t payloads = hasSeveral ? in.Read(1) : 1;
    for (uint32_t left = payloads & 63; left > 0 && !in.IsAtEnd(); --left) {
        Payload payload{.stream = int(in.Read(1) & 127), .object = in.Read(propertyTypes, 4)};
        const size_t offsetPlace = in.GetPlace();
        const uint32_t offset = in.Read(propertyTypes, 2), replicated = in.Read(propertyTypes, 0);
        const bool isCompressed = replicated == 1;  // then the offset is a time
        payload.beginsObject = isCompressed || offset == 0;
        if (isCompressed && FieldReader::GetSize(propertyTypes, 2) == 4)
            payload.timePlace = offsetPlace;
        else if (replicated >= 8)
            payload.timePlace = in.GetPlace() + 4;  // behind the object's size
        in.Skip(replicated);
        if (payload.timePlace && *payload.timePlace + 4 > bytes.size()) payload.timePlace.reset();
        packet.payloads.push_back(payload);
        if (hasSeveral) in.Skip(in.Read(payloads, 6));
    }
    return packet;
}

uint32_t ReadASFTime(std::span<const uint8_t> bytes, size_t place) {
    FieldReader in(bytes);
    in.Skip(place);
    return in.Read(4);
}

}  // namespace platform
