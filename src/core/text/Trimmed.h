#pragma once

#include "core/text/TCFString.h"

/// Names that people type, without spaces at their ends.
inline TCFString Trimmed(const TCFString& text) {
    const size_t first = text.GetUTF16().find_first_not_of(u' '),
                 last = text.GetUTF16().find_last_not_of(u' ');
    return first == std::u16string::npos ? TCFString()
                                         : text.SubString(int32_t(first), int32_t(last - first + 1));
}
