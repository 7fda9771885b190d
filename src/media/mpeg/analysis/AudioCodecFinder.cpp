#include "media/mpeg/analysis/AudioCodecFinder.h"

#include <algorithm>
#include <utility>

AudioCodecFinder::AudioCodecFinder(OSType other) {
    if (other == FourCC("ec-3")) other = FourCC("ac-3");  // one splitter cuts both
    for (const OSType codec :
         {FourCC("mpa "), FourCC("aac "), FourCC("loas"), FourCC("ac-3"), FourCC("dts "), FourCC("mlp ")})
        if (codec != other) candidates_.push_back({codec, AccessUnitSplitter::Create(codec)});
}

void AudioCodecFinder::Add(const MPSPacket& packet) {
    byteCount_ += packet.payload.size();
    for (Candidate& candidate : candidates_) {
        candidate.splitter->Add(packet);
        while (candidate.splitter->HasUnit()) {
            AccessUnit unit = candidate.splitter->TakeUnit();
            // MLP begins with a frame that describes it; few of the others do.
            const bool describes = candidate.codec != FourCC("mlp ") || candidate.bytes == 0;
            candidate.bytes += unit.bytes.size();
            if (describes) candidate.last = std::move(unit);
        }
    }
}

/// Any data holds headers of other codecs by chance, but only the frames of the right one fill it.
AudioCodecFinder::Found AudioCodecFinder::Choose() const {
    const auto best = std::ranges::max_element(candidates_, {}, &Candidate::bytes);
    if (best->bytes <= byteCount_ / 2) return {};
    return {best->codec, best->last};
}
