#include "movies/decode/ChannelOrder.h"

#include "core/ByteReader.h"

#include <algorithm>
#include <cstring>
#include <numeric>

using platform::Speaker;

namespace {

// How 'chan' names the speakers: up to 18 by the number of their bit, counted from 1.
enum Label : uint8_t { L = 1, R, C, LFE, Ls, Rs, Lc, Rc, Cs, Rls = 33, Rrs, Lt = 38, Rt };

// Layouts that have a number of their own. 125 is left out: of films that have it, some mean L R C LFE Cs Ls
// Rs.
constexpr struct {
    uint16_t tag;
    uint8_t labels[8];
} kLayouts[] = {
    {108, {L, R, Ls, Rs}},
    {109, {L, R, Ls, Rs, C}},
    {110, {L, R, Ls, Rs, C, Cs}},
    {113, {L, R, C}},
    {114, {C, L, R}},
    {115, {L, R, C, Cs}},
    {116, {C, L, R, Cs}},
    {117, {L, R, C, Ls, Rs}},
    {118, {L, R, Ls, Rs, C}},
    {119, {L, C, R, Ls, Rs}},
    {120, {C, L, R, Ls, Rs}},
    {121, {L, R, C, LFE, Ls, Rs}},
    {122, {L, R, Ls, Rs, C, LFE}},
    {123, {L, C, R, Ls, Rs, LFE}},
    {124, {C, L, R, Ls, Rs, LFE}},
    {126, {L, R, C, LFE, Ls, Rs, Lc, Rc}},
    {127, {C, Lc, Rc, L, R, Ls, Rs, LFE}},
    {128, {L, R, C, LFE, Ls, Rs, Rls, Rrs}},
    {129, {L, R, Ls, Rs, C, LFE, Lc, Rc}},
    {131, {L, R, Cs}},
    {132, {L, R, Ls, Rs}},
    {133, {L, R, LFE}},
    {134, {L, R, LFE, Cs}},
    {135, {L, R, LFE, Ls, Rs}},
    {136, {L, R, C, LFE}},
    {137, {L, R, C, LFE, Cs}},
    {138, {L, R, Ls, Rs, LFE}},
    {139, {L, R, Ls, Rs, C, Cs}},
    {140, {L, R, Ls, Rs, C, Rls, Rrs}},
    {150, {L, C, R}},
    {151, {L, C, R, Cs}},
    {152, {L, C, R, LFE}},
    {154, {L, C, R, Cs, LFE}},
};

/// 0 for those that aren't speakers.
Speaker FindSpeaker(uint32_t label) {
    constexpr uint32_t kLastBit = 18;
    // Surround speakers are mixed alike, whether they stand beside the listener or behind.
    if (label == Rls) return platform::kSpeakerSideLeft;
    if (label == Rrs) return platform::kSpeakerSideRight;
    if (label == Lt) return platform::kSpeakerLeft;
    if (label == Rt) return platform::kSpeakerRight;
    return Speaker(label >= 1 && label <= kLastBit ? 1u << (label - 1) : 0);
}

}  // namespace

ChannelOrder::ChannelOrder(std::span<const uint8_t> chan, int channels) {
    constexpr uint32_t kDescriptions = 0, kBitmap = 1;
    ByteReader in(chan);
    in.Skip(4);  // version and flags
    const uint32_t tag = in.BE32() >> 16, bitmap = in.BE32(), descriptions = in.BE32();
    if (tag == kDescriptions) {
        for (uint32_t i = 0; i < descriptions && in.IsGood(); ++i) {
            speakers_.push_back(FindSpeaker(in.BE32()));
            in.Skip(16);  // flags and coordinates
        }
    } else if (tag == kBitmap) {
        for (uint32_t bit = 1; bit; bit <<= 1)
            if (bitmap & bit) speakers_.push_back(Speaker(bit));
    } else {
        for (const auto& layout : kLayouts) {
            if (layout.tag != tag) continue;
            for (const uint8_t label : layout.labels)
                if (label) speakers_.push_back(FindSpeaker(label));
        }
    }
    if (!in.IsGood() || int(speakers_.size()) != channels || std::popcount(GetLayout()) != channels)
        speakers_.clear();
}

uint64_t ChannelOrder::GetLayout() const {
    return std::accumulate(speakers_.begin(), speakers_.end(), uint64_t(0), std::bit_or());
}

bool ChannelOrder::IsSorted() const {
    return std::ranges::is_sorted(speakers_);
}

platform::Packet ChannelOrder::Sort(const platform::Packet& packet, size_t bytesPerSample) const {
    const uint64_t layout = GetLayout();
    std::vector<size_t> places;
    for (const Speaker speaker : speakers_)
        places.push_back(size_t(platform::GetChannelIndex(layout, speaker)) * bytesPerSample);
    platform::Packet sorted = packet.WithBytes(packet.Data());
    const size_t frameSize = speakers_.size() * bytesPerSample;
    const uint8_t* in = packet.Data().data();
    uint8_t* out = sorted.WritableData();
    for (size_t left = sorted.Size(); left >= frameSize; left -= frameSize, out += frameSize)
        for (const size_t place : places) {
            std::memcpy(out + place, in, bytesPerSample);
            in += bytesPerSample;
        }
    return sorted;
}
