// Four-character codes. They are defined in platform/, whose events and layouts need them too.
#pragma once

#include "platform/base/FourCC.h"
