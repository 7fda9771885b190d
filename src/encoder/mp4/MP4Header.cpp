#include "encoder/mp4/MP4Header.h"

#include "core/ByteWriter.h"
#include "core/MediaTime.h"
#include "core/threads/LXTime.h"

#include <algorithm>

namespace {

using Bytes = std::vector<uint8_t>;

constexpr int64_t kMovieTimeScale = kTicksPerSecond;

int64_t InMovieTime(int64_t duration, const MP4Track& track) {
    return int64_t((__int128(duration) * kMovieTimeScale + track.timeScale / 2) / track.timeScale);
}

/// Version 1 of an atom has 64 bits for times, and is written only where they are needed.
class TimedAtom : public ByteWriter {
public:
    TimedAtom(int64_t longestTime, uint32_t flags) : wide_(longestTime > UINT32_MAX) {
        BE32(flags | (wide_ ? 0x01000000 : 0));
    }
    TimedAtom& Time(uint64_t time) {
        wide_ ? BE64(time) : BE32(uint32_t(time));
        return *this;
    }

private:
    bool wide_;
};

void AddMatrix(ByteWriter& out) {
    for (uint32_t value : {0x10000, 0, 0, 0, 0x10000, 0, 0, 0, 0x40000000}) out.BE32(value);
}

Bytes MovieHeader(int64_t duration, size_t trackCount, uint64_t created) {
    TimedAtom out(std::max<int64_t>(duration, int64_t(GetFileTime())), 0);
    out.Time(created).Time(GetFileTime()).BE32(kMovieTimeScale);
    out.Time(uint64_t(duration)).BE32(0x10000).BE16(0x100).Zeros(10);
    AddMatrix(out);
    out.Zeros(24).BE32(uint32_t(trackCount) + 1);
    return MakeAtom(FourCC("mvhd"), {out.Get()});
}

Bytes TrackHeader(const MP4Track& track, uint32_t id, uint64_t created) {
    const int64_t duration = InMovieTime(track.shownDuration, track);
    TimedAtom out(std::max<int64_t>(duration, int64_t(GetFileTime())), track.isExtra ? 2 : 3);
    out.Time(created).Time(GetFileTime()).BE32(id).BE32(0);
    out.Time(uint64_t(duration)).Zeros(8);
    out.BE16(0).BE16(track.isAudio ? 1 : 0).BE16(track.isAudio ? 0x100 : 0).BE16(0);  // layer, group, volume
    AddMatrix(out);
    out.BE32(uint32_t(track.width) << 16).BE32(uint32_t(track.height) << 16);
    return MakeAtom(FourCC("tkhd"), {out.Get()});
}

Bytes EditList(const MP4Track& track) {
    constexpr uint64_t kNoMedia = UINT64_MAX;
    const int64_t duration = InMovieTime(track.shownDuration, track);
    const int64_t start = InMovieTime(std::max<int64_t>(-track.lead, 0), track);
    TimedAtom out(duration, 0);
    out.BE32(start > 0 ? 2 : 1);
    if (start > 0) out.Time(uint64_t(start)).Time(kNoMedia).BE32(0x10000);
    out.Time(uint64_t(duration - start)).Time(uint64_t(std::max<int64_t>(track.lead, 0))).BE32(0x10000);
    return MakeAtom(FourCC("edts"), {MakeAtom(FourCC("elst"), {out.Get()})});
}

Bytes MediaHeader(const MP4Track& track, uint64_t created) {
    uint16_t language = 0x55C4;  // "und"
    if (track.language) {
        language = 0;
        for (int shift : {16, 8, 0}) language = uint16_t(language << 5 | ((track.language >> shift) & 0x1F));
    }
    TimedAtom out(std::max<int64_t>(track.mediaDuration, int64_t(GetFileTime())), 0);
    out.Time(created).Time(GetFileTime()).BE32(uint32_t(track.timeScale));
    out.Time(uint64_t(track.mediaDuration)).BE16(language).BE16(0);
    return MakeAtom(FourCC("mdhd"), {out.Get()});
}

Bytes Handler(const MP4Track& track) {
    ByteWriter out;
    out.BE32(0).BE32(0).Text(track.isAudio ? "soun" : "vide").Zeros(12);
    out.Text(track.isAudio ? "Sound" : "Picture").U8(0);
    return MakeAtom(FourCC("hdlr"), {out.Get()});
}

Bytes DataInformation() {
    ByteWriter self;
    self.BE32(1);  // the samples lie in this file
    const Bytes url = MakeAtom(FourCC("url "), {self.Get()});
    ByteWriter count;
    count.BE32(0).BE32(1);
    return MakeAtom(FourCC("dinf"), {MakeAtom(FourCC("dref"), {count.Get(), url})});
}

Bytes RunTable(OSType type, const RunList& list) {
    ByteWriter out;
    out.BE32(0).BE32(uint32_t(list.Get().size()));
    for (const RunList::Run& run : list.Get()) out.BE32(run.count).BE32(run.value);
    return MakeAtom(type, {out.Get()});
}

Bytes ChunkTables(const MP4Track& track) {
    ByteWriter samples;
    uint32_t entries = 0, previous = 0;
    for (size_t i = 0; i < track.chunks.size(); ++i) {
        if (track.chunks[i].samples == previous) continue;
        previous = track.chunks[i].samples;
        samples.BE32(uint32_t(i) + 1).BE32(previous).BE32(1);
        ++entries;
    }
    ByteWriter sampleHead;
    sampleHead.BE32(0).BE32(entries);
    const Bytes samplesToChunks = MakeAtom(FourCC("stsc"), {sampleHead.Get(), samples.Get()});

    const bool wide = !track.chunks.empty() && track.chunks.back().position > UINT32_MAX;
    ByteWriter positions;
    positions.BE32(0).BE32(uint32_t(track.chunks.size()));
    for (const MP4Track::Chunk& chunk : track.chunks) {
        wide ? positions.BE64(uint64_t(chunk.position)) : positions.BE32(uint32_t(chunk.position));
    }
    Bytes tables = samplesToChunks;
    const Bytes offsets = MakeAtom(wide ? FourCC("co64") : FourCC("stco"), {positions.Get()});
    tables.insert(tables.end(), offsets.begin(), offsets.end());
    return tables;
}

/// Says that a decoder that starts in the middle of the audio must begin one frame earlier.
Bytes AudioPreroll(const MP4Track& track) {
    ByteWriter description, samples;
    description.BE32(0x01000000).Text("roll").BE32(2).BE32(1).BE16(0xFFFF);
    samples.BE32(0).Text("roll").BE32(1).BE32(uint32_t(track.sizes.size())).BE32(1);
    Bytes atoms = MakeAtom(FourCC("sgpd"), {description.Get()});
    const Bytes groups = MakeAtom(FourCC("sbgp"), {samples.Get()});
    atoms.insert(atoms.end(), groups.begin(), groups.end());
    return atoms;
}

Bytes SampleTables(const MP4Track& track) {
    ByteWriter one;
    one.BE32(0).BE32(1);
    const Bytes descriptions = MakeAtom(FourCC("stsd"), {one.Get(), track.sampleEntry});

    Bytes displayOffsets, keys, preroll;
    const auto& offsets = track.displayOffsets.Get();
    if (offsets.size() > 1 || (!offsets.empty() && offsets[0].value != 0)) {
        displayOffsets = RunTable(FourCC("ctts"), track.displayOffsets);
    }
    if (!track.isAudio) {
        ByteWriter out;
        out.BE32(0).BE32(uint32_t(track.keySamples.size()));
        for (uint32_t sample : track.keySamples) out.BE32(sample);
        keys = MakeAtom(FourCC("stss"), {out.Get()});
    } else if (track.lead > 0) {
        preroll = AudioPreroll(track);
    }
    ByteWriter sizes;
    sizes.BE32(0).BE32(0).BE32(uint32_t(track.sizes.size()));
    for (uint32_t size : track.sizes) sizes.BE32(size);
    return MakeAtom(FourCC("stbl"),
                    {descriptions, RunTable(FourCC("stts"), track.durations), displayOffsets, keys,
                     MakeAtom(FourCC("stsz"), {sizes.Get()}), ChunkTables(track), preroll});
}

Bytes TrackAtom(const MP4Track& track, uint32_t id, uint64_t created) {
    ByteWriter media;
    if (track.isAudio) {
        media.Zeros(8);
    } else {
        media.BE32(1).Zeros(8);
    }
    const Bytes mediaInformation =
        MakeAtom(FourCC("minf"), {MakeAtom(track.isAudio ? FourCC("smhd") : FourCC("vmhd"), {media.Get()}),
                                  DataInformation(), SampleTables(track)});
    return MakeAtom(
        FourCC("trak"),
        {TrackHeader(track, id, created), EditList(track),
         MakeAtom(FourCC("mdia"), {MediaHeader(track, created), Handler(track), mediaInformation})});
}

}  // namespace

uint64_t GetFileTime() {
    return uint64_t(GetCurrentAbsoluteTime() + kFrom1904To2001);
}

std::vector<uint8_t> BuildMP4Header(std::span<const MP4Track> tracks, std::span<const uint8_t> metadata,
                                    uint64_t creationTime) {
    int64_t duration = 0;
    ByteWriter atoms;
    for (size_t i = 0; i < tracks.size(); ++i) {
        duration = std::max(duration, InMovieTime(tracks[i].shownDuration, tracks[i]));
        atoms.Bytes(TrackAtom(tracks[i], uint32_t(i) + 1, creationTime));
    }
    const Bytes userData = metadata.empty() ? Bytes() : MakeAtom(FourCC("udta"), {metadata});
    return MakeAtom(FourCC("moov"),
                    {MovieHeader(duration, tracks.size(), creationTime), atoms.Get(), userData});
}
