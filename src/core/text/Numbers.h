// Numbers as people write them.
#pragma once

#include "core/text/TCFString.h"

/// What stands before the decimals in the person's language.
const TCFString& GetLocaleDecimalSeparator();
/// Rounded, with that many decimals.
TCFString FormatDecimal(double value, int decimals);
