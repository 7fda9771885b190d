// Where the chunks of each stream lie: by the OpenDML indexes, else by the index at the file's end, else by
// looking at every chunk.
#include "core/ByteReader.h"
#include "import/readers/FrameTypes.h"
#include "import/readers/avi/AVICodecs.h"
#include "import/readers/avi/AVIFile.h"
#include "media/bitstream/CodecCodes.h"

#include <algorithm>
#include <functional>

namespace {

constexpr int64_t kPlainHead = 8;    // of a chunk that is no list
constexpr size_t kLegacyEntry = 16;  // of 'idx1'

// An OpenDML index, behind the chunk's own head.
struct OpenDMLIndex {
    static constexpr size_t kHead = 24;
    enum Type { kOfIndexes = 0, kOfChunks = 1 };

    explicit OpenDMLIndex(std::span<const uint8_t> bytes) {
        ByteReader in(bytes);
        entrySize = in.LE16() * 4u;
        in.Skip(1);  // bIndexSubType
        type = in.U8();
        const uint64_t count = in.LE32();
        chunkID = in.BE32();
        base = int64_t(in.LE64());
        in.Skip(4);  // dwReserved
        entries = in.Take(count * entrySize);
    }

    size_t entrySize;
    int type;
    OSType chunkID;
    int64_t base;
    ByteReader entries;  // has failed when they don't fit
};

// Pictures may be called "db" or "dc".
bool IsChunkOf(const AVIStream& stream, OSType chunkID) {
    const auto isPicture = [](OSType id) { return (id & 0xFFFF) == 0x6462 || (id & 0xFFFF) == 0x6463; };
    return chunkID == stream.chunkID ||
           (chunkID >> 8 == stream.chunkID >> 8 && isPicture(chunkID) && isPicture(stream.chunkID));
}

bool IsText(OSType id) {
    const auto isText = [](uint32_t letter) { return letter >= ' ' && letter <= '~'; };
    return isText(id >> 24) && isText(id >> 16 & 255) && isText(id >> 8 & 255) && isText(id & 255);
}

/// Lists that hold chunks of streams.
bool IsPart(OSType listType) {
    return listType == FourCC("AVIX") || listType == FourCC("movi") || listType == FourCC("rec ");
}

// Among the streams that still need an index.
AVIStream* FindStream(const std::vector<AVIStream*>& streams, OSType chunkID) {
    const auto found =
        std::ranges::find_if(streams, [&](const AVIStream* stream) { return IsChunkOf(*stream, chunkID); });
    return found == streams.end() ? nullptr : *found;
}

// Where the first bytes of a picture tell whether it is a key frame.
struct KeyFrameRule {
    OSType codec;
    size_t bytes;
    bool (*isKeyFrame)(ByteReader frame);
};
constexpr KeyFrameRule kKeyFrameRules[] = {
    {FourCC("CVID"), 4, [](ByteReader in) { return !(in.U8() & 1); }},
    {FourCC("IV20"), 20, [](ByteReader in) { return (in.At(18).U8() & 4) != 0; }},
    {FourCC("IV31"), 20, [](ByteReader in) { return (in.At(18).U8() & 4) != 0; }},
    {FourCC("IV32"), 20, [](ByteReader in) { return (in.At(18).U8() & 4) != 0; }},
    {FourCC("RT21"), 20, [](ByteReader in) { return (in.At(18).U8() & 4) != 0; }},
    {FourCC("IV41"), 3,
     [](ByteReader in) {
         const uint32_t head = in.BE24();
         return head >> 8 != 0xF8FF || (head & 3) != 3 || !(head & 0x1C);
     }},
    {FourCC("IV50"), 2,
     [](ByteReader in) {
         const uint8_t head = in.U8();
         return (head & 0x1F) != 0x1F || !(head & 0xE0);
     }},
    {FourCC("MPG4"), 5, [](ByteReader in) { return in.BE32() != 0x100 || !(in.U8() & 6); }},
    {FourCC("DIV2"), 1, [](ByteReader in) { return in.U8() < 0x40; }},
    {FourCC("DIV3"), 1, [](ByteReader in) { return in.U8() < 0x40; }},
    {FourCC("WMV1"), 1, [](ByteReader in) { return in.U8() < 0x40; }},
    {FourCC("WMV2"), 1, [](ByteReader in) { return !(in.U8() & 0x80); }},
    {FourCC("VP30"), 1, [](ByteReader in) { return !(in.U8() & 0x80); }},
    {FourCC("VP31"), 1, [](ByteReader in) { return !(in.U8() & 0x80); }},
};

bool IsKeyPicture(const AVIStream& stream, int64_t size, std::span<const uint8_t> start) {
    const OSType codec = UpperCaseFourCC(stream.codec);
    for (const KeyFrameRule& rule : kKeyFrameRules) {
        if (rule.codec != codec) continue;
        return size < int64_t(rule.bytes) || start.size() < rule.bytes || rule.isKeyFrame(ByteReader(start));
    }
    // The others follow a start code, and only key frames have more headers than fit here.
    for (; start.size() >= 6; start = start.subspan(1)) {
        if (start[0] != 0 || start[1] != 0 || start[2] != 1) continue;
        const int code = start[3], unit = code & 31;
        if (IsMPEG4ASPFourCC(codec) && code == 0xB6) return start[4] >> 6 == 0;
        if (IsMPEGVideoFourCC(codec) && code == 0) return (start[5] >> 3 & 7) == 1;
        if (IsH264FourCC(codec) && (unit == 7 || (unit >= 1 && unit <= 5))) return unit >= 5;
    }
    return true;
}

}  // namespace

bool AVIFile::AddEntry(AVIStream& stream, int64_t offset, int64_t size, bool isKeyFrame) {
    if (offset <= 0 || size > INT32_MAX || offset > window_.GetFileSize() - size) return false;
    // Entries that all name the same bytes would make days of film out of a small file.
    if (stream.totalBytes > window_.GetFileSize() - size) return false;
    stream.index.push_back({offset, int32_t(size), isKeyFrame});
    stream.totalBytes += size;
    return true;
}

std::vector<AVIStream*> AVIFile::GetStreams() {
    std::vector<AVIStream*> streams;
    const auto add = [&](AVIStream& stream) { streams.push_back(&stream); };
    if (video_) add(*video_);
    if (dv_) add(*dv_);
    std::ranges::for_each(audio_, add);
    std::ranges::for_each(subtitles_, add);
    return streams;
}

std::vector<AVIStream*> AVIFile::GetStreamsWithoutIndex() {
    std::vector<AVIStream*> streams = GetStreams();
    std::erase_if(streams, [](const AVIStream* stream) { return !stream->index.empty(); });
    return streams;
}

/// Whether some chunk is called "0Awb" or the like.
bool AVIFile::HasLettersInNumbers() {
    const auto hasLetter = [](OSType id) {
        const uint32_t first = id >> 24, second = id >> 16 & 255;
        return first >= '0' && first <= '9' && second >= 'A' && second <= 'F';
    };
    if (legacyIndex_) {
        ByteReader index(window_.Read(legacyIndex_->data, legacyIndex_->size));
        for (; index.GetLeft() >= kLegacyEntry; index.Skip(kLegacyEntry - 4))
            if (hasLetter(index.BE32())) return true;
        return false;
    }
    for (int64_t offset = movieList_->data + 4;;) {
        const auto chunk = ReadChunk(offset);
        if (!chunk || !IsText(chunk->id)) return false;
        if (hasLetter(chunk->id)) return true;
        offset = IsPart(chunk->listType) ? offset + kChunkHead : chunk->GetNext();
    }
}

/// Writers number chunks in decimal digits, or in hexadecimal ones. It matters from the eleventh stream on.
void AVIFile::FindNumbering() {
    const std::vector<AVIStream*> streams = GetStreamsWithoutIndex();
    if (streamCount_ <= 10 || streams.empty() || !HasLettersInNumbers()) return;
    for (AVIStream* stream : streams) {
        const char suffix[] = {char(stream->chunkID >> 8), char(stream->chunkID)};
        stream->chunkID = MakeAVIChunkID({suffix, sizeof suffix}, stream->number, 16);
    }
}

OSStatus AVIFile::ParseIndex(AVIStream& stream, std::span<const uint8_t> index) {
    if (index.size() < OpenDMLIndex::kHead) return kErrNoUsableStream;
    const OpenDMLIndex head(index);
    if ((head.chunkID & 0xFFFF) == 0x7063) return noErr;  // "pc": changes of a palette
    stream.chunkID = head.chunkID;
    const bool isOfIndexes = head.type == OpenDMLIndex::kOfIndexes;
    if (!(isOfIndexes ? ParseSuperIndex(stream, index) : ParseStandardIndex(stream, index)))
        stream.ForgetIndex();
    return noErr;
}

bool AVIFile::ParseStandardIndex(AVIStream& stream, std::span<const uint8_t> bytes) {
    constexpr size_t kLeastEntry = 8;
    constexpr uint32_t kNoKeyFrame = 0x80000000;
    OpenDMLIndex index(bytes);
    if (index.type != OpenDMLIndex::kOfChunks || index.chunkID != stream.chunkID ||
        index.entrySize < kLeastEntry || index.base < 0 || index.base > window_.GetFileSize())
        return false;
    while (index.entries.GetLeft() > 0) {
        const uint32_t offset = index.entries.LE32(), size = index.entries.LE32();
        index.entries.Skip(index.entrySize - kLeastEntry);
        if (offset == 0 && size == 0) return false;  // the file was never wholly written
        if (!AddEntry(stream, index.base + offset, size & ~kNoKeyFrame, !(size & kNoKeyFrame))) return false;
    }
    return index.entries.IsGood();
}

bool AVIFile::ParseSuperIndex(AVIStream& stream, std::span<const uint8_t> bytes) {
    constexpr size_t kEntry = 16;
    OpenDMLIndex index(bytes);
    if (index.entrySize != kEntry) return false;
    int64_t end = 0;  // of the last index: they follow each other in the file
    while (index.entries.GetLeft() > 0) {
        const auto offset = int64_t(index.entries.LE64());
        index.entries.Skip(8);  // dwSize, dwDuration
        if (offset < std::max<int64_t>(end, 1) || offset > window_.GetFileSize() - 32) return false;
        const auto chunk = ReadChunk(offset);
        if (!chunk || chunk->size < int64_t(OpenDMLIndex::kHead)) return false;
        const auto part = window_.Read(chunk->data, chunk->size);
        if (int64_t(part.size()) < chunk->size || !ParseStandardIndex(stream, part)) return false;
        end = chunk->data + chunk->size;
    }
    return index.entries.IsGood();
}

/// Whether the chunks stand where an index says; a few may be damaged.
bool AVIFile::FindsChunks(const std::vector<Chunk>& listed, int64_t shift) {
    constexpr size_t kProbes = 16;
    size_t probed = 0, found = 0;
    for (size_t i = 0; i < kProbes; ++i) {
        const Chunk& chunk = listed[listed.size() * i / kProbes];
        if (chunk.size == 0) continue;
        const auto there = ReadChunk(chunk.data - kPlainHead + shift);
        found += there && there->size == chunk.size;
        ++probed;
    }
    return found > 0 && found * 4 >= probed * 3;
}

void AVIFile::CheckOpenDMLIndexes() {
    std::vector<AVIStream*> streams = GetStreams();
    std::erase_if(streams, [](const AVIStream* stream) { return stream->index.empty(); });
    std::vector<Chunk> listed;
    for (const AVIStream* stream : streams)
        for (const AVIIndexEntry& entry : stream->index)
            listed.push_back({.data = entry.offset, .size = entry.size});
    if (listed.empty()) return;
    std::ranges::sort(listed, {}, &Chunk::data);
    if (!FindsChunks(listed) || LacksChunks(listed, streams))
        std::ranges::for_each(streams, &AVIStream::ForgetIndex);
}

// 'idx1' knows all streams or none: it isn't asked when one has entries already.
void AVIFile::ParseLegacyIndex() {
    constexpr uint32_t kKeyFrame = 0x10;
    const auto streams = GetStreamsWithoutIndex();
    if (!legacyIndex_ || streams.size() < GetStreams().size()) return;
    std::vector<Chunk> listed;
    std::vector<bool> areKeyFrames;
    for (ByteReader in(window_.Read(legacyIndex_->data, legacyIndex_->size)); in.GetLeft() >= kLegacyEntry;) {
        Chunk& chunk = listed.emplace_back();
        chunk.id = in.BE32();
        areKeyFrames.push_back(in.LE32() & kKeyFrame);
        chunk.data = in.LE32() + kPlainHead;
        chunk.size = in.LE32();
    }
    if (listed.empty()) return;
    // Offsets count from the list's type or from the file's start. Tools that move the chunks forget to
    // change them, so the first may also stand for the first chunk.
    const int64_t list = movieList_->data, bases[] = {list, 0, list + 4 + kPlainHead - listed[0].data};
    const auto base = std::ranges::find_if(bases, [&](int64_t shift) { return FindsChunks(listed, shift); });
    bool isUsable = base != std::end(bases);
    for (size_t i = 0; isUsable && i < listed.size(); ++i) {
        Chunk& chunk = listed[i];
        chunk.data += *base;
        AVIStream* const stream = FindStream(streams, chunk.id);
        isUsable = stream ? AddEntry(*stream, chunk.data, chunk.size, areKeyFrames[i]) : IsText(chunk.id);
    }
    if (!isUsable || LacksChunks(listed, streams)) std::ranges::for_each(streams, &AVIStream::ForgetIndex);
}

/// Recorders that crashed, and tools that repair films, leave an index of some parts.
bool AVIFile::LacksChunks(const std::vector<Chunk>& listed, const std::vector<AVIStream*>& streams) {
    const int64_t size = partsEnd_ - movieList_->data;
    int64_t unlisted = size;
    for (const Chunk& chunk : listed) unlisted -= chunk.size + kPlainHead;
    if (unlisted < size / 50) return false;  // lists in the list, and the like
    int64_t end = movieList_->data + 4;
    const auto isNextLost = [&](int64_t limit) {
        while (end + kPlainHead < limit) {
            const auto next = ReadChunk(end);
            if (!next || !IsText(next->id)) return false;
            if (IsPart(next->listType)) {
                end += kChunkHead;
                continue;
            }
            if (next->GetNext() > limit) return false;
            if (next->size > 0 && FindStream(streams, next->id)) return true;
            end = next->GetNext();
        }
        return false;
    };
    for (const Chunk& chunk : listed) {
        if (isNextLost(chunk.data - kPlainHead)) return true;
        end = std::max(end, chunk.GetNext());
    }
    return isNextLost(partsEnd_);
}

/// Where the chunks don't follow each other, as behind a hole: the next one of a stream, else the file's end.
int64_t AVIFile::FindChunk(const std::vector<AVIStream*>& streams, int64_t offset) {
    constexpr int64_t kPiece = 1024;
    // A stream's number, or the index.
    const auto canBegin = [](uint8_t byte) { return (byte >= '0' && byte <= '9') || byte == 'i'; };
    for (;; ++offset) {
        int64_t others;
        do {
            const auto bytes = window_.Read(offset, kPiece);
            others = std::ranges::find_if(bytes, canBegin) - bytes.begin();
            offset += others;
        } while (others == kPiece);
        const auto chunk = ReadChunk(offset);
        if (!chunk || chunk->id == FourCC("idx1")) return window_.GetFileSize();
        if (!IsText(chunk->id) || !FindStream(streams, chunk->id)) continue;
        const auto next = ReadChunk(chunk->GetNext());
        if (next && IsText(next->id)) return offset;
    }
}

void AVIFile::ScanMovieList() {
    const auto streams = GetStreamsWithoutIndex();
    if (streams.empty()) return;
    isDamaged_ |= video_ && video_->index.empty();
    bool insideMovie = true;
    for (int64_t offset = movieList_->data + 4; offset + kChunkHead <= window_.GetFileSize();) {
        const auto chunk = ReadChunk(offset);
        if (!chunk) return;
        if (!IsText(chunk->id)) {
            offset = FindChunk(streams, offset);
            continue;
        }
        const bool isMovie = chunk->listType == FourCC("movi") || chunk->listType == FourCC("rec ");
        if (chunk->id == FourCC("RIFF") || isMovie) {
            // Between the parts of a long file lie headers and indexes.
            insideMovie = isMovie;
            offset += kChunkHead;
            continue;
        }
        if (chunk->data + chunk->size > window_.GetFileSize()) {
            offset = FindChunk(streams, offset + 1);
            continue;
        }
        AVIStream* stream = insideMovie ? FindStream(streams, chunk->id) : nullptr;
        if (stream) {
            const bool isVideo = video_ && stream == &*video_;
            const auto start = isVideo ? window_.Read(chunk->data, std::min(chunk->size, kFrameTypeBytes))
                                       : std::span<const uint8_t>();
            AddEntry(*stream, chunk->data, chunk->size,
                     !isVideo || IsKeyPicture(*stream, chunk->size, start));
        }
        offset = chunk->GetNext();
    }
}

// Writers mark all pictures of VC-1 as key frames.
void AVIFile::SetVC1KeyFrames() {
    if (!video_) return;
    const AVIBitmapFormat format(video_->format);
    const auto info = ParseVC1BitmapFormat(video_->codec, video_->format, format.width, format.height);
    if (!info) return;
    for (AVIIndexEntry& entry : video_->index) {
        if (entry.size == 0) continue;
        const auto start = window_.Read(entry.offset, std::min<int64_t>(entry.size, kFrameTypeBytes));
        if (start.empty()) return;
        const FrameType type = ClassifyVC1Frame(start, *info);
        if (type != FrameType::kUnknown) entry.isKeyFrame = IsKeyFrame(type);
    }
}
