#pragma once

#include "platform/codecs/Demuxer.h"

namespace platform {

/// An MXF file that was written and copied to its end has the index there. Without one nobody can say where
/// in the file a time lies.
bool HasMXFIndex(const ByteSource& file);

}  // namespace platform
