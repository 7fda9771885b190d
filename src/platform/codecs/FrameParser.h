// Cuts a stream of bytes into whole frames, for containers whose packets know nothing of frames.
#pragma once

#include "platform/codecs/Packet.h"

#include <memory>
#include <vector>

namespace platform {

class FrameParser {
public:
    /// Null when the coding has no parser.
    static std::unique_ptr<FrameParser> Create(const CodecParameters& parameters);
    ~FrameParser();

    /// The frames that the bytes complete. A frame has the times of the packet that its first byte came in,
    /// and none when another frame began there before it.
    std::vector<Packet> Parse(const Packet& packet);
    std::vector<Packet> Finish();  // the last one, too
    void Flush();                  // forgets the beginning of a frame

private:
    FrameParser();
    struct Implementation;
    std::unique_ptr<Implementation> implementation_;
};

}  // namespace platform
