// Ogg files that were joined end to end (RFC 3533, chaining), read as one. Each link has headers and a clock
// of its own, and the platform's demuxer follows that only where there is a single stream.
#pragma once

#include "movies/Movie.h"
#include "movies/packets/OggLink.h"

#include <optional>
#include <set>

class TFSSpec;

class OggChain {
public:
    /// Null for an Ogg file of one link.
    static std::unique_ptr<OggChain> Open(const TFSSpec& location);

    /// Video and audio. The second audio stream of a link goes on in the second of the next, and so on.
    const std::vector<platform::DemuxerStream>& GetStreams() const { return streams_; }
    /// Links that were cut off or can't be read.
    const Movie::Damage& GetDamage() const { return damage_; }
    /// As the demuxer's, with the places of the whole file and the streams and times of the whole chain.
    OSStatus Read(platform::Packet& packet);
    /// As that of the last link.
    bool LacksEnd(int stream);
    void Seek(int stream, int64_t time);

    /// From 0; of the last packet, as is the following.
    size_t GetLink() const { return current_; }
    double GetLinkStart() const { return links_[current_].start; }  // seconds
    const platform::CodecParameters& GetCodec(int stream) const;

private:
    struct Link {
        int64_t offset, size;
        double start = 0, shift = 0;    // seconds: in the chain, and what is added to its own times
        std::vector<int> streams = {};  // the chain's for each of its own; -1 none
    };
    std::unique_ptr<platform::Demuxer> OpenLink(const Link& link) const;
    bool OpenCurrentLink();
    void CloseCurrentLink();
    void AddLink(Link link, const platform::Demuxer& demuxer);

    std::shared_ptr<CBigFile> file_;
    std::vector<Link> links_;
    std::vector<platform::DemuxerStream> streams_;
    Movie::Damage damage_;
    double seconds_ = 0;
    size_t current_ = 0;
    std::unique_ptr<platform::Demuxer> demuxer_;  // of the current link; null before its first packet
    std::optional<OggLink> reader_;               // the same
    std::set<int> cutStreams_;                    // those that lack their end in the link before
};
