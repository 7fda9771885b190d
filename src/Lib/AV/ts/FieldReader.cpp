#include "Lib/AV/ts/FieldReader.h"

#include "Lib/AV/ts/SIText.h"
#include "Lib/AV/ts/SITime.h"

namespace av {

std::span<const uint8_t> FieldReader::Take(size_t count) {
    const std::span<const uint8_t> taken = bytes_.subspan(std::min(in_.GetBytePosition(), bytes_.size()));
    count = std::min(count, taken.size());
    in_.SkipBytes(int64_t(count));
    return taken.first(count);
}

bool FieldReader::Require(size_t bits) {
    const bool isThere = BitsLeft() >= bits;
    if (!isThere) TakeRest();
    return isThere;
}

std::vector<DescriptorView> FieldReader::TakeDescriptors(size_t length) {
    const std::span<const uint8_t> rest = bytes_.last(BytesLeft());
    Take(length);
    return ReadDescriptorLoop(rest, length);
}

uint32_t FieldReader::Number(const char* name, unsigned bits, Kind kind) {
    const uint32_t value = Get(bits);
    Show(name, kind, value);
    return value;
}

void FieldReader::SIText(const char* name, uint32_t language) {
    const size_t length = Get(8);
    SITextOf(name, Take(length), language);
}

void FieldReader::SITextOf(const char* name, std::span<const uint8_t> text, uint32_t language) {
    const int mode = contextFlags_ & kContextModeTwo ? 2 : contextFlags_ & kContextModeOne ? 1 : 0;
    std::string utf8;
    DVBTextDecoder(text, mode, language, utf8);
    Show(name, std::move(utf8));
}

void FieldReader::Descriptors(const std::vector<DescriptorView>& descriptors) {
    for (const DescriptorView& descriptor : descriptors)
        DescribeDescriptor(descriptor.tag, descriptor.data, entry_->AddPart("Descriptor"), contextFlags_);
}

}  // namespace av
