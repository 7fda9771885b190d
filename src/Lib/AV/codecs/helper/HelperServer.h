// The helpers' side of the protocol: a thread for each connection, until the client process ends.
#pragma once

#include "Lib/AV/codecs/helper/HelperProtocol.h"

#include <array>
#include <functional>
#include <memory>

namespace av {

/// Memory that the client can be shown; null when there is none. Any thread.
using HelperAllocator = std::function<std::shared_ptr<uint8_t[]>(size_t bytes)>;

/// One decoder, from check-in to check-out.
class HelperSession {
public:
    /// All in one block of the allocator, the first at least; all null without a picture.
    using Planes = std::array<const uint8_t*, 3>;

    virtual ~HelperSession() = default;
    // Both describe the picture in the reply.
    virtual Planes Decode(const HelperRequest& request, std::span<const uint8_t> input,
                          HelperReply& reply) = 0;
    virtual Planes Keep(HelperReply& /*reply*/) { return {}; }
};

/// Throws when the decoder doesn't open. Runs on the session's thread.
using HelperSessionMaker = std::unique_ptr<HelperSession> (*)(const HelperRequest& checkIn,
                                                              HelperAllocator allocator);

/// Gives the calling thread the scheduling that a check-in names.
void AdoptHelperScheduling(int64_t policy);

/// All of a helper's main(). The arguments are "-pid" and the id of its parent.
int RunHelper(const HelperFamily& family, std::span<char*> arguments, HelperSessionMaker makeSession);

}  // namespace av
