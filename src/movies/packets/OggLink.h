// Reads an Ogg film, or one link of several that were joined (RFC 3533, chaining).
#pragma once

#include "core/Status.h"
#include "media/bitstream/OggPages.h"
#include "platform/codecs/Demuxer.h"

#include <deque>
#include <map>

class CBigFile;

inline constexpr int64_t kOggWindow = 4 * kMaxOggPageSize;
/// Of the pages that begin in these bytes.
std::vector<OggPageHeader> ReadOggPageHeaders(CBigFile& file, int64_t position, int64_t size = kOggWindow);
/// Of the file, or the link, that ends at this position.
OggEnd FindOggEndAt(CBigFile& file, int64_t end);

/// Watches the numbers of the pages: one stream may lack some while the others go on.
class OggLink {
public:
    /// The demuxer reads what begins at this offset of the file. Both outlive the link.
    OggLink(CBigFile& file, platform::Demuxer& demuxer, int64_t offset = 0, int64_t size = INT64_MAX);

    /// As the demuxer's, but audio behind missing pages comes when it should be heard.
    OSStatus Read(platform::Packet& packet);
    /// Of a stream that was read to the end: the others go on, and it has no page that ends it.
    bool LacksEnd(int stream);

private:
    void CountPagesTo(int64_t end);
    bool FollowsGap(const platform::Packet& packet);
    void PlaceBehindGap(platform::Packet& first);

    struct PageCount {
        uint32_t last;  // its number
        bool isEnded = false;
        int64_t gapEnd = -1;  // the page behind it
    };
    struct StreamEnd {
        uint32_t serial = 0;
        double seconds = 0;
    };

    CBigFile& file_;
    platform::Demuxer& demuxer_;
    const int64_t offset_, end_;
    std::deque<platform::Packet> waiting_;  // were read ahead
    int64_t counted_ = -1;                  // up to where the pages are
    std::map<uint32_t, PageCount> pages_;   // by serial
    std::map<int, StreamEnd> streams_;      // of their last packets
    double seconds_ = 0;                    // the latest of them
};
