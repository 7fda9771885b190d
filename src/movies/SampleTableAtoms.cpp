#include "movies/SampleTableAtoms.h"

#include "core/ByteReader.h"
#include "core/Errors.h"
#include "core/files/CBigFile.h"
#include "media/mp4/SampleDescription.h"
#include "movies/TrackKinds.h"
#include "movies/decode/DescribedCodec.h"

#include <algorithm>
#include <array>
#include <map>

namespace {

using Bytes = std::span<const uint8_t>;

constexpr uint32_t kMaxChannels = 255;
constexpr size_t kMaxDescriptionLength = 0xFFFF;  // a longer one would be taken for the other byte order

/// The rows of a table behind version, flags and count; a count beyond the atom's end is cut.
class Table {
public:
    Table() = default;
    Table(Bytes body, size_t rowSize, size_t countAt = 4) : rowSize_(rowSize) {
        ByteReader in(body);
        in.Skip(countAt);
        const uint32_t stated = in.BE32();
        rows_ = in.Rest();
        count_ = std::min<size_t>(stated, rows_.size() / rowSize);
    }
    size_t GetCount() const { return count_; }
    uint32_t Get32(size_t row, size_t field = 0) const {
        return ByteReader(rows_).At(row * rowSize_ + field).BE32();
    }
    uint64_t Get64(size_t row) const { return ByteReader(rows_).At(row * rowSize_).BE64(); }

private:
    size_t rowSize_ = 1, count_ = 0;
    Bytes rows_;
};

/// Walks a table of rows {number of samples, value}, one sample at a time.
class RunLengthCursor {
public:
    explicit RunLengthCursor(const Table& table) : table_(table) {}
    /// The last row's value goes on when the table ends early; 0 without rows.
    uint32_t Next() {
        while (!left_ && row_ < table_.GetCount()) {
            left_ = table_.Get32(row_);
            value_ = table_.Get32(row_++, 4);
        }
        if (left_) --left_;
        return value_;
    }

private:
    const Table& table_;
    size_t row_ = 0;
    uint32_t left_ = 0, value_ = 0;
};

/// 'stsz' and 'stz2'.
class SampleSizes {
public:
    static SampleSizes FromSTSZ(Bytes body) {
        SampleSizes sizes;
        ByteReader in(body);
        in.Skip(4);  // version and flags
        sizes.constant_ = in.BE32();
        sizes.count_ = in.BE32();
        const Bytes rows = in.Rest();
        if (sizes.count_ > 0 && rows.size() == 4 * sizes.count_) sizes.constant_ = 0;  // it was damaged
        if (!sizes.constant_) sizes.SetRows(rows, 32);
        return sizes;
    }
    static SampleSizes FromSTZ2(Bytes body) {
        SampleSizes sizes;
        ByteReader in(body);
        in.Skip(7);  // version, flags, reserved
        const int bits = in.U8();
        sizes.count_ = in.BE32();
        sizes.SetRows(in.Rest(), bits == 4 || bits == 8 || bits == 16 ? bits : 32);
        return sizes;
    }

    size_t GetCount() const { return count_; }
    uint32_t GetConstant() const { return constant_; }
    uint32_t Get(size_t sample) const {
        if (constant_) return constant_;
        switch (bits_) {
            case 4:
                return sample % 2 ? rows_[sample / 2] & 15 : rows_[sample / 2] >> 4;
            case 8:
                return rows_[sample];
            case 16:
                return ByteReader(rows_).At(2 * sample).BE16();
            default:
                return ByteReader(rows_).At(4 * sample).BE32();
        }
    }

private:
    void SetRows(Bytes rows, int bits) {
        rows_ = rows;
        bits_ = bits;
        count_ = std::min(count_, rows.size() * 8 / size_t(bits));
    }

    Bytes rows_;
    int bits_ = 32;
    size_t count_ = 0;
    uint32_t constant_ = 0;
};

Table ReadChunkOffsets(Bytes stbl, bool& areWide) {
    const Bytes wide = FindAtom(stbl, FourCC("co64"));
    areWide = !wide.empty();
    return areWide ? Table(wide, 8) : Table(FindAtom(stbl, FourCC("stco")), 4);
}

/// No file has samples there.
constexpr int64_t kNowhere = INT64_MAX / 2;

/// A picture without bytes repeats the one before it. But where bytes are left over behind the chunk, its
/// table has a hole.
void MarkLostSamples(std::vector<SampleReference>& chunk, ChunkPlaces& places) {
    constexpr int64_t kMostPadding = 512;
    if (std::ranges::count(chunk, 0, &SampleReference::size) == 0) return;
    const int64_t end = chunk.back().offset + chunk.back().size;
    if (places.FindNext(chunk.front().offset, end) - end <= kMostPadding) return;
    for (SampleReference& sample : chunk)
        if (sample.size == 0) sample.offset = kNowhere, sample.size = 1;
}

/// Pictures come in another order than they are shown in, but not in one that would make the film longer.
bool CanBeTrue(const std::vector<int64_t>& displayOffsets, const SampleTable& samples,
               int64_t longestDuration) {
    constexpr int64_t kMostReordered = 16;
    const auto [smallest, largest] = std::ranges::minmax(displayOffsets);
    return largest - smallest <= std::max(samples.GetDuration(), kMostReordered * longestDuration);
}

std::vector<Handle> ReadSampleDescriptions(Bytes stsd, uint32_t handlerType) {
    std::vector<Handle> descriptions;
    ByteReader in(stsd);
    in.Skip(8);  // version, flags and count
    while (in.GetLeft() >= 16) {
        const uint32_t size = ByteReader(in).BE32();
        const Bytes entry = in.Bytes(size);
        if (entry.size() < 16) break;
        // Every entry keeps its number, since the chunks name it.
        descriptions.push_back(size <= kMaxDescriptionLength
                                   ? Handle(MakeHostOrderDescription(entry, handlerType))
                                   : Handle(std::vector<uint8_t>()));
    }
    return descriptions;
}

/// Of uncompressed audio whose durations are damaged; no true one lasts long.
bool IsSingleMoment(const Handle& description, uint32_t size, const Table& durations) {
    constexpr uint32_t kLongest = 16;
    const bool isDamaged = durations.GetCount() != 1 || durations.Get32(0, 4) - 1 >= kLongest;
    return isDamaged && DescribeAudioCodec(description.GetBytes()).codec.starts_with("pcm") &&
           int64_t(size) <= GetAudioPacketLayout(description).bytes;
}

/// The position itself when it lies in none.
int64_t FindEndOfAtomAround(const TFSSpec& location, int64_t position) {
    CBigFile file(location);
    file.OpenDataFork();
    std::optional<AtomPlace> atom = ReadAtomPlace(file, 0, file.GetLength());
    while (atom && atom->end <= position) atom = ReadAtomPlace(file, atom->end, file.GetLength());
    return atom ? atom->end : position;
}

}  // namespace

void ChunkPlaces::ReadStarts() {
    for (AtomWalker tracks(moov_); const std::optional<Atom> track = tracks.Next();) {
        const Bytes minf = FindAtom(FindAtom(track->body, FourCC("mdia")), FourCC("minf"));
        bool areWide = false;
        const Table chunks = ReadChunkOffsets(FindAtom(minf, FourCC("stbl")), areWide);
        for (size_t i = 0; i < chunks.GetCount(); ++i)
            starts_.push_back(areWide ? int64_t(chunks.Get64(i)) : int64_t(chunks.Get32(i)));
    }
    std::ranges::sort(starts_);
    const int64_t last = starts_.empty() ? 0 : starts_.back();
    starts_.push_back(file_.IsValid() ? FindEndOfAtomAround(file_, last) : last);
}

int64_t ChunkPlaces::FindNext(int64_t start, int64_t end) {
    if (starts_.empty()) ReadStarts();
    auto next = std::ranges::lower_bound(starts_, end);
    if (start == end && next != starts_.end()) ++next;  // the chunk itself
    return next == starts_.end() ? end : *next;
}

int64_t CountStatedSamples(std::span<const uint8_t> stbl) {
    const Bytes stsz = FindAtom(stbl, FourCC("stsz"));
    ByteReader sizes(stsz.empty() ? FindAtom(stbl, FourCC("stz2")) : stsz);
    sizes.Skip(8);  // version, flags, the common size
    std::array<int64_t, 3> counts = {sizes.BE32()};

    const Table durations(FindAtom(stbl, FourCC("stts")), 8);
    for (size_t i = 0; i < durations.GetCount(); ++i) counts[1] += durations.Get32(i);

    bool areWide = false;
    const Table runs(FindAtom(stbl, FourCC("stsc")), 12);
    const size_t end = ReadChunkOffsets(stbl, areWide).GetCount() + 1;
    size_t chunk = 1;
    for (size_t i = 0; i < runs.GetCount(); ++i) {
        const size_t next = i + 1 < runs.GetCount() ? std::clamp<size_t>(runs.Get32(i + 1), chunk, end) : end;
        counts[2] += int64_t(next - chunk) * runs.Get32(i, 4);
        chunk = next;
    }
    std::ranges::sort(counts);
    return counts[1];
}

AudioPacketLayout GetAudioPacketLayout(const Handle& soundDescription, int32_t statedSampleSize) {
    const SampleDescriptionReader description(soundDescription.GetBytes());
    const int version = description.Get16(AudioField::kVersion);
    const int channels = int(std::clamp<uint32_t>(
        version == 2 ? description.Get32(AudioField::kChannels32) : description.Get16(AudioField::kChannels),
        1, kMaxChannels));
    if (version == 2 && description.Get32(AudioField::kBytesPerPacket) > 0)
        return {std::max(int32_t(description.Get32(AudioField::kFramesPerPacket)), 1),
                int32_t(std::min(description.Get32(AudioField::kBytesPerPacket), 0xFFFFFFu))};
    const uint32_t samplesPerPacket = description.Get32(AudioField::kSamplesPerPacket);
    const uint32_t bytesPerFrame = description.Get32(AudioField::kSamplesPerPacket + 8);
    if (version == 1 && samplesPerPacket - 1 < 0xFFFF && bytesPerFrame - 1 < 0xFFFFFF)
        return {int32_t(samplesPerPacket), int32_t(bytesPerFrame)};
    // Version 0 leaves it to the format.
    switch (description.GetFormat()) {
        case FourCC("ima4"):
            return {64, 34 * channels};
        case FourCC("MAC3"):
            return {6, 2 * channels};
        case FourCC("MAC6"):
            return {6, channels};
        case FourCC("agsm"):
            return {160, 33};
        case FourCC("ulaw"):
        case FourCC("alaw"):
            return {1, channels};
        default:
            break;
    }
    if (const auto config = FindAtom(description.GetAudioAtoms(), FourCC("pcmC")); config.size() >= 6)
        return {1, std::max(config[5] / 8, 1) * channels};
    if (statedSampleSize > 1) return {1, statedSampleSize};
    return {1, std::max(description.Get16(AudioField::kSampleSize) / 8, 1) * channels};
}

std::shared_ptr<const SampleTable> ReadSampleTables(std::span<const uint8_t> stbl, uint32_t handlerType,
                                                    ChunkPlaces& places, size_t maxEntries,
                                                    int32_t sampleDuration) {
    std::map<uint32_t, Bytes> atoms;
    for (AtomWalker walker(stbl); const std::optional<Atom> atom = walker.Next();)
        atoms.emplace(atom->type, atom->body);

    auto samples = std::make_shared<SampleTable>();
    std::vector<int32_t> descriptionIndexes;  // equal descriptions are kept once
    for (const Handle& description : ReadSampleDescriptions(atoms[FourCC("stsd")], handlerType))
        descriptionIndexes.push_back(samples->AddSampleDescription(description));
    if (descriptionIndexes.empty()) return samples;

    const SampleSizes sizes = atoms.contains(FourCC("stsz")) ? SampleSizes::FromSTSZ(atoms[FourCC("stsz")])
                                                             : SampleSizes::FromSTZ2(atoms[FourCC("stz2")]);
    bool wideOffsets = false;
    const Table chunks = ReadChunkOffsets(stbl, wideOffsets);
    const Table chunkRuns(atoms[FourCC("stsc")], 12);
    const Table durations(atoms[FourCC("stts")], 8), offsets(atoms[FourCC("ctts")], 8);
    const bool hasOwnTimes = !sampleDuration || handlerType != FourCC("soun");
    const bool allSync = hasOwnTimes && !atoms.contains(FourCC("stss"));
    const Table syncSamples(atoms[FourCC("stss")], 4);
    // Audio whose samples are single moments (PCM and its simple relatives) comes in whole chunks.
    const bool wholeChunks =
        handlerType == FourCC("soun") && sizes.GetConstant() &&
        ((durations.GetCount() == 1 && durations.Get32(0, 4) == 1) ||
         IsSingleMoment(samples->GetSampleDescriptions()[0], sizes.GetConstant(), durations));

    if (!wholeChunks && sizes.GetCount() > maxEntries) ThrowLException(kErrCannotGrow);

    const OSType format = SampleDescriptionReader(samples->GetSampleDescriptions()[0].GetBytes()).GetFormat();
    const bool isVideo = handlerType == FourCC("vide") && !IsSubtitleMedia(handlerType, format);
    RunLengthCursor duration(durations), displayOffset(offsets);
    size_t sample = 0, run = 0, nextSync = 0;
    int64_t length = 0, longest = 0, total = 0;
    std::vector<SampleReference> references;
    std::vector<int64_t> displayOffsets;
    for (size_t chunk = 0; chunk < chunks.GetCount() && chunkRuns.GetCount() && sample < sizes.GetCount();
         ++chunk) {
        while (run + 1 < chunkRuns.GetCount() && chunkRuns.Get32(run + 1) <= chunk + 1) ++run;
        const size_t inChunk = std::min<size_t>(chunkRuns.Get32(run, 4), sizes.GetCount() - sample);
        const size_t description = chunkRuns.Get32(run, 8);
        if (!inChunk) continue;
        if (description < 1 || description > descriptionIndexes.size()) break;
        int64_t position = int64_t(wideOffsets ? chunks.Get64(chunk) : chunks.Get32(chunk));
        if (position < 0 || position > kNowhere) break;

        references.clear();
        if (wholeChunks) {
            const AudioPacketLayout packet = GetAudioPacketLayout(
                samples->GetSampleDescriptions()[size_t(descriptionIndexes[description - 1]) - 1],
                int32_t(std::min<uint32_t>(sizes.GetConstant(), 0xFFFF)));
            const int64_t size = int64_t(inChunk) * packet.bytes / packet.samples;
            if (size > INT32_MAX || inChunk > INT32_MAX) ThrowLException(kErrNoUsableStream);
            references.push_back({position, int32_t(size), 1, int32_t(inChunk), 0});
        } else {
            for (size_t i = sample; i < sample + inChunk; ++i) {
                while (nextSync < syncSamples.GetCount() && syncSamples.Get32(nextSync) < i + 1) ++nextSync;
                const bool sync =
                    allSync || (nextSync < syncSamples.GetCount() && syncSamples.Get32(nextSync) == i + 1);
                const int32_t size = int32_t(std::min<uint32_t>(sizes.Get(i), INT32_MAX));
                // Damaged times count down, but only by a little: other large numbers are pauses of hours.
                constexpr int64_t kLeastNegative = 0xF0000000;
                const int64_t stated = sampleDuration ? sampleDuration : int64_t(duration.Next());
                const bool isKnown = stated > 0 && stated < kLeastNegative;
                // Not every writer knows how long the last picture is shown.
                const bool isLastPicture = isVideo && i > 0 && i + 1 == sizes.GetCount();
                if (isKnown || !isLastPicture)
                    length = isKnown ? stated : 0;
                else
                    length = std::min(length, total / int64_t(i));
                total += length;
                references.push_back(
                    {position, size, length, 1, sync ? int16_t(0) : int16_t(SampleReference::kNotSync)});
                if (offsets.GetCount()) displayOffsets.push_back(int32_t(displayOffset.Next()));
                position += size;
                longest = std::max(longest, length);
            }
            MarkLostSamples(references, places);
        }
        samples->AddEntriesFromSampleRefs(references, descriptionIndexes[description - 1]);
        sample += inChunk;
    }
    if (!displayOffsets.empty() && CanBeTrue(displayOffsets, *samples, longest))
        samples->SetEntriesDisplayOffsets(0, displayOffsets);
    return samples;
}
