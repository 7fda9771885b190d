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

    /// Of a whole picture: 'I', 'P', 'B' or another; '?' when only a decoder can tell. One from which on the
    /// picture is renewed piece by piece is an 'I', too.
    char ReadPictureType(const Packet& picture);

private:
    FrameParser();
    struct Implementation;
    std::unique_ptr<Implementation> implementation_;
};

/// Whether this picture may be shown before one that stands before it in the stream.
bool MayComeEarlier(const CodecParameters& parameters, const Packet& picture);
/// Whether it needs others to be decoded, as far as its header tells.
bool IsPredicted(const CodecParameters& parameters, const Packet& picture);

}  // namespace platform
