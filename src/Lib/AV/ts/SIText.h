// Texts of service information: DVB's character tables, ATSC's compressed segments.
#pragma once

#include "core/text/TCFString.h"

#include <cstdint>
#include <span>
#include <string>

namespace av {

/// Decodes a text field into UTF-8 and answers the bytes that the field takes with its length byte. Mode 0 is
/// DVB, modes 1 and 2 are the two ISDB modes. The language hint (normalised, 0 none) chooses the table of
/// texts that don't name one. A field that holds a selector only leaves the text as it was.
int DVBTextDecoder(std::span<const uint8_t> text, int mode, uint32_t languageHint, std::string& utf8);

/// One segment of a multiple string structure; empty for unknown compressions and modes.
TCFString ATSCTextToCFString(std::span<const uint8_t> bytes, int compressionType, int mode);

/// The program's own ISO/IEC 6937 table; stops at a NUL.
std::string ISO6937ToUTF8(std::span<const uint8_t> text);

}  // namespace av
