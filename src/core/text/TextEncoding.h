// Text in character sets that have no number of ours.
#pragma once

#include "core/text/TCFString.h"

/// By the set's IANA name. Strict: an invalid byte or an unknown name gives the empty text.
TCFString DecodeCharset(std::string_view bytes, const std::string& name);
