/*
 * Reads texts that come as a list of languages, each with its segments, and either picks one
 * language or shows them all. ReadSegment decodes one segment for both the compressed and the
 * plain form, and ReadATSCStrings builds the list that the choosing and the describing functions
 * work on.
 */
#include "Lib/AV/ts/ATSCStrings.h"

#include "Lib/AV/ts/SIText.h"

namespace av {

namespace {

TCFString ReadSegment(FieldReader& in, bool hasCompression) {
    const int compression = hasCompression ? int(in.Get(8)) : 0;
    const int mode = int(in.Get(8));
    const size_t length = in.Get(8);
    return ATSCTextToCFString(in.Take(length), compression, mode);
}

}  // namespace

TCFString ATSCString::GetText() const {
    TCFString text;
    for (const TCFString& segment : segments) text += segment;
    return text;
}

std::vector<ATSCString> ReadATSCStrings(std::span<const uint8_t> bytes) {
    TSDebugEntry unused;
    FieldReader in(bytes, unused);
    std::vector<ATSCString> strings;
    // A string needs 32 bits for its language and segment count, a segment 24 for its three header
    // bytes. Checking both beside the counts ends the loops on cut-off data.
    for (uint32_t count = in.Get(8); count > 0 && in.BitsLeft() >= 32; --count) {
        ATSCString& string = strings.emplace_back(ATSCString{in.Get(24)});
        for (uint32_t segments = in.Get(8); segments > 0 && in.BitsLeft() >= 24; --segments)
            string.segments.push_back(ReadSegment(in, true));
    }
    return strings;
}

TCFString GetATSCText(const std::vector<ATSCString>& strings, uint32_t language) {
    TCFString text, fallback;
    for (const ATSCString& string : strings) {
        text = string.GetText();
        if (fallback.IsEmpty()) fallback = text;
        // Without a match the loop runs out and text keeps the last string: asking for a third
        // language among two gives the second.
        if (language == 0 || string.language == language) break;
    }
    return text.IsEmpty() ? fallback : text;
}

void DescribeATSCStrings(FieldReader& in, const char* name, size_t length) {
    // Parsing goes through a reader of its own with an unused entry, so fields appear only once
    // the segments are complete.
    for (const ATSCString& string : ReadATSCStrings(in.Take(length))) {
        in.Group(name, string.GetText().GetUTF8CString(), [&] {
            in.Show("ISO_639_language_code", TSDebugKind::kLanguage, string.language);
            for (size_t i = 0; i < string.segments.size(); ++i)
                in.Show(("string #" + std::to_string(i)).c_str(), string.segments[i].GetUTF8CString());
        });
    }
}

void DescribeATSCStringsWithLength(FieldReader& in, const char* name) {
    const size_t length = in.Get(8);
    DescribeATSCStrings(in, name, length);
}

TCFString ReadPlainATSCSegment(FieldReader& in) {
    return ReadSegment(in, false);
}

}  // namespace av
