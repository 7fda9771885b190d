#include "media/bitstream/ClosedCaptions.h"

#include <algorithm>

/// Where the bytes behind a mark begin in the headers of a unit; nothing when it isn't there.
template <size_t size>
static std::span<const uint8_t> FindBehind(std::span<const uint8_t> unit, const uint8_t (&mark)[size]) {
    constexpr size_t kHeaders = 4096;
    const std::span<const uint8_t> headers = unit.first(std::min(unit.size(), kHeaders));
    const auto found = std::search(headers.begin(), headers.end(), std::begin(mark), std::end(mark));
    return found == headers.end() ? std::span<const uint8_t>()
                                  : unit.subspan(size_t(found - headers.begin()) + size);
}

PictureCaptions ReadPictureCaptions(std::span<const uint8_t> unit) {
    PictureCaptions captions;
    const auto add = [&](int field, const uint8_t* pair) {
        captions.triplets.insert(captions.triplets.end(), {uint8_t(0xFC | field), pair[0], pair[1]});
    };

    // A/53 Part 4: flags with the count, one byte more, then marker and pair.
    constexpr uint8_t kATSC[] = {'G', 'A', '9', '4', 3};
    if (std::span<const uint8_t> data = FindBehind(unit, kATSC); data.size() > 2) {
        int count = data[0] & 0x1F;
        for (data = data.subspan(2); count > 0 && data.size() >= 3; --count, data = data.subspan(3)) {
            const bool isValid = data[0] & 4;
            const int type = data[0] & 3;  // 2 and 3 are those of CEA-708
            if (isValid && type < 2) add(type, &data[1]);
        }
        return captions;
    }

    // DVD: flags with the count, then a mark for the field and a pair.
    constexpr uint8_t kDVD[] = {0, 0, 1, 0xB2, 'C', 'C', 1, 0xF8};
    if (std::span<const uint8_t> data = FindBehind(unit, kDVD); !data.empty()) {
        int count = (data[0] >> 1 & 0x1F) * 2;
        for (data = data.subspan(1); count > 0 && data.size() >= 3 && data[0] >= 0xFE;
             --count, data = data.subspan(3))
            add(data[0] == 0xFF ? 0 : 1, &data[1]);
        captions.isWholeGroup = true;
    }
    return captions;
}
