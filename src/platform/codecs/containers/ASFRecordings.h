// ASF files (Windows Media) in which further recordings follow the first one without headers of their own, as
// where a stream broke off and what came next was written behind it.
#pragma once

#include "platform/codecs/Demuxer.h"

namespace platform {

/// The file as if it held one recording, whose clock goes on where that of the file begins anew. Any other
/// file as it is.
ByteSource JoinASFRecordings(ByteSource file);

}  // namespace platform
