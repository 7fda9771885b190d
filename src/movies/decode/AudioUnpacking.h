// Audio that containers keep in another form than its decoder takes.
#pragma once

#include "media/bitstream/OggPages.h"
#include "platform/codecs/Packet.h"

/// Matroska leaves the headers of WavPack's blocks out.
platform::Packet RestoreWavPackBlocks(const platform::Packet& sample);

/// Only the header of a True Audio file tells how short its last frame is, and Matroska doesn't keep that.
/// With zeros behind it every frame decodes to its full length, the last one into silence.
platform::Packet PadTrueAudioFrame(const platform::Packet& sample, const platform::CodecParameters& codec);

/// Some AVI files hold Vorbis in Ogg pages, others its packets.
class VorbisUnpacker {
public:
    std::vector<platform::Packet> Convert(const platform::Packet& sample);
    void Flush() { pages_ = {}; }

private:
    OggPacketReader pages_;
    platform::Packet pageStart_;  // the sample in which the page begins that awaits more
    bool hasPages_ = false;
};
