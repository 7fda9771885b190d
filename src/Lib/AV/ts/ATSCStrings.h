// ATSC's texts in several languages (A/65, multiple_string_structure).
#pragma once

#include "Lib/AV/ts/FieldReader.h"
#include "core/text/TCFString.h"

namespace av {

struct ATSCString {
    uint32_t language = 0;  // three letters, as they stand in the stream
    std::vector<TCFString> segments = {};

    TCFString GetText() const;
};
std::vector<ATSCString> ReadATSCStrings(std::span<const uint8_t> bytes);
/// The text in that language, else the last one; where that is empty, the first that isn't. Language 0 asks
/// for the first string.
TCFString GetATSCText(const std::vector<ATSCString>& strings, uint32_t language);

/// One entry for each string, with its segments below.
void DescribeATSCStrings(FieldReader& in, const char* name, size_t length);
/// The same behind a length of 8 bits.
void DescribeATSCStringsWithLength(FieldReader& in, const char* name);
/// Mode, length and bytes of one segment that is never compressed.
TCFString ReadPlainATSCSegment(FieldReader& in);

}  // namespace av
