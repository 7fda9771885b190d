/*
 * Reads the headers of an AVI file, collects its streams and settles their formats, indexes and
 * timing. ReadHeader has to succeed first, because ReadStreams walks the header list up to the end
 * found there. ReadStreams then finds the chunks of the top level, fills the indexes, and at last
 * compares the headers with the first bytes of the streams, which it can reach only through those
 * indexes. All reading goes through one shared window that a later read may move, so what must
 * last is copied into the stream. Corrections are written back into the stored format bytes, from
 * which later steps read again.
 */
#include "import/readers/avi/AVIFile.h"

#include "core/ByteReader.h"
#include "core/ByteWriter.h"
#include "core/Refusals.h"
#include "import/readers/avi/AVICodecs.h"
#include "import/readers/avi/DVStream.h"
#include "media/bitstream/JPEGHeaders.h"
#include "media/bitstream/MPEGAudioHeaders.h"
#include "platform/codecs/Decoders.h"

#include <algorithm>
#include <cmath>

namespace {

// 12 bytes for the file's head, 12 for the list's, 8 for that of 'avih' and 56 for its fields.
constexpr int64_t kFileHeader = 88;   // RIFF 'AVI ', LIST 'hdrl', 'avih'
// A list's size counts from its type, so the header list ends at 20 plus its size.
constexpr int64_t kHeaderList = 20;   // where the list's type stands
constexpr int64_t kFirstHeader = 24;  // 'avih'

constexpr bool IsList(OSType id) {
    return id == FourCC("LIST") || id == FourCC("RIFF");
}

// Chunks inside a list that was read as a whole.
struct InnerChunk {
    // The data is a view and lasts no longer than the bytes of the list.
    OSType id;
    std::span<const uint8_t> data;
};

// Next returns nothing both at the end and at a chunk that is cut off. Callers ask IsDamaged after
// their loop to tell the two apart.
class InnerWalker {
public:
    explicit InnerWalker(std::span<const uint8_t> list) : in_(list) {}
    bool IsDamaged() const { return !in_.IsGood(); }
    std::optional<InnerChunk> Next() {
        // Fewer than 8 bytes can't be a chunk. They count as filling, not as damage.
        if (in_.GetLeft() < 8) return std::nullopt;
        const OSType id = in_.BE32();
        const uint32_t size = in_.LE32();
        const InnerChunk chunk = {id, in_.Bytes(size)};
        // Chunks start at even offsets: one of 5 bytes takes 6. The last one of a list may lack
        // its extra byte.
        if (size % 2 == 1 && in_.GetLeft() > 0) in_.Skip(1);
        return in_.IsGood() ? std::optional(chunk) : std::nullopt;
    }

private:
    ByteReader in_;
};

}  // namespace

double AVIStream::GetStartSeconds() const {
    constexpr double kLatest = 3600;  // only damaged headers say more
    // The start is counted in the stream's own units: 50 at a rate of 25 is 2 seconds.
    const double seconds = GetRate() > 0 ? start / GetRate() : 0;
    return seconds <= kLatest ? seconds : 0;
}

bool AVIStream::IsTimedByChunk() const {
    constexpr double kMostChunks = 1000;  // a second: more are samples, and the sample's size is missing
    // MP3 at 44100 Hz has about 38 chunks a second and is timed by them. A rate of 44100 without a
    // sample size isn't.
    return sampleSize == 0 && GetRate() > 0 && GetRate() <= kMostChunks;
}

double AVIStream::GetBytesPerSecond() const {
    const AVIWaveFormat wave(format);
    // With a part of the timing missing, only the wave format's own figure is left.
    if (sampleSize == 0 || scale == 0 || rate == 0) return wave.bytesPerSecond;
    const double stated = GetRate() * sampleSize;
    // Slower ones would have silence in between. Only damaged headers say that of PCM.
    const double ownRate = wave.IsPCM() ? double(wave.sampleRate) * wave.blockAlign : 0;
    // For 16-bit stereo at 44100 Hz the own rate is 176400: a stated 88200 or less is replaced by
    // it, 100000 stays. For other codecs the own rate is 0, so what the header states counts.
    return stated > ownRate / 2 ? stated : ownRate;
}

bool AVIFile::ReadHeader() {
    ByteReader in(window_.Read(0, kFileHeader));
    if (in.BE32() != FourCC("RIFF")) return false;
    in.Skip(4);  // size
    if (in.BE32() != FourCC("AVI ") || in.BE32() != FourCC("LIST")) return false;
    int64_t listSize = in.LE32();
    if (in.BE32() != FourCC("hdrl") || in.BE32() != FourCC("avih")) return false;
    const int64_t mainHeaderSize = in.LE32();
    header_.microsecondsPerFrame = in.LE32();
    in.Skip(12);  // dwMaxBytesPerSec, dwPaddingGranularity, dwFlags
    header_.totalFrames = in.LE32();
    in.Skip(12);  // dwInitialFrames, dwStreams, dwSuggestedBufferSize
    header_.width = in.LE32();
    header_.height = in.LE32();
    in.Skip(16);  // dwReserved
    // One test after all the reads is enough to notice a file that is too short.
    if (!in.IsGood()) return false;
    // This reads through the same window, so it has to wait until the fields above are taken.
    if (listSize == 0) listSize = MeasureHeaderList();
    // Rounded up to the even offset where the next chunk starts: a size of 191 gives 212.
    headerListEnd_ = kHeaderList + (listSize + 1) / 2 * 2;
    // The data of 'avih' starts at 32, so its size plus 32 must still lie in the file. At least 56
    // bytes are needed for the fields read above.
    return listSize >= 64 && listSize + kHeaderList <= window_.GetFileSize() && mainHeaderSize >= 56 &&
           mainHeaderSize + 32 <= window_.GetFileSize();
}

std::optional<AVIFile::Chunk> AVIFile::ReadChunk(int64_t offset) {
    // Three words are read although a plain chunk's head has two: the third is the type of a list
    // and is dropped for others. The data starts behind the second, so for a list it includes the
    // type, and callers skip 4 bytes more.
    ByteReader in(window_.Read(offset, kChunkHead));
    const OSType id = in.BE32();
    const uint32_t size = in.LE32();
    const OSType listType = in.BE32();
    if (!in.IsGood()) return std::nullopt;
    return Chunk{id, IsList(id) ? listType : 0, offset + 8, size};
}

// Some writers leave the list's size at 0.
int64_t AVIFile::MeasureHeaderList() {
    constexpr int64_t kMaxLength = 0x1000014;
    const int64_t limit = std::min(window_.GetFileSize(), kMaxLength);
    int64_t offset = kFirstHeader;
    while (const auto chunk = ReadChunk(offset)) {
        const bool isMovie = chunk->listType == FourCC("movi") || chunk->listType == FourCC("rec ");
        // Stops at the first chunk that can't belong to the headers: an empty one, a new file
        // part, the movie data or one that passes the limit.
        if (chunk->size == 0 || chunk->id == FourCC("RIFF") || isMovie || chunk->GetNext() > limit) break;
        offset = chunk->GetNext();
    }
    // Counted from the type again, so that adding 20 gives the same offset: headers that end at
    // 4000 yield 3980.
    return offset - kHeaderList;
}

OSStatus AVIFile::ReadStreams() {
    OSStatus status = ReadHeaderList();
    // Only damage to the headers is reported as a missing header. Errors of reading pass
    // unchanged.
    if (status != noErr) return status == kErrNoUsableStream ? Missing("whole AVI header") : status;
    if (!video_ && audio_.empty() && !dv_) return Missing("streams in the AVI header");
    status = ReadTopLevel();
    if (status != noErr) return status;
    if (!movieList_) return Missing("movi list");
    FindNumbering();
    CheckOpenDMLIndexes();
    ParseLegacyIndex();
    ScanMovieList();
    // This needs the filled index, and comes before the corrections so that they see the streams
    // made from DV too.
    SplitDV();
    for (AVIStream& stream : audio_) {
        CorrectAudioCodec(stream);
        CorrectAudioRate(stream);
    }
    // The codec goes first: finding the size depends on the codec and on the compression that this
    // may rewrite.
    if (video_) CorrectVideoCodec(*video_);
    if (video_) CorrectVideoSize(*video_);
    SetVC1KeyFrames();
    return noErr;
}

OSStatus AVIFile::ReadHeaderList() {
    for (int64_t offset = kFirstHeader; offset + kChunkHead <= headerListEnd_;) {
        const auto chunk = ReadChunk(offset);
        if (!chunk) return kErrRead;
        if (chunk->data + chunk->size > window_.GetFileSize()) return kErrNoUsableStream;
        // A list without room for its type would make the size minus 4, used by the parsers, wrap
        // around.
        if (IsList(chunk->id) && chunk->size < 4) return kErrNoUsableStream;
        OSStatus status = noErr;
        if (chunk->listType == FourCC("strl")) status = ParseStreamList(*chunk);
        if (chunk->listType == FourCC("odml")) status = ParseOpenDMLList(*chunk);
        if (status != noErr) return status;
        offset = chunk->GetNext();
    }
    return noErr;
}

OSStatus AVIFile::ParseOpenDMLList(const Chunk& list) {
    InnerWalker chunks(window_.Read(list.data + 4, list.size - 4));
    while (const auto chunk = chunks.Next()) {
        // This count covers all parts of the file, while the main header's may cover the first
        // only.
        if (chunk->id == FourCC("dmlh")) openDMLFrames_ = ByteReader(chunk->data).LE32();
    }
    return chunks.IsDamaged() ? kErrNoUsableStream : noErr;
}

OSStatus AVIFile::ParseStreamList(const Chunk& list) {
    constexpr size_t kWaveFormat = 16, kDVFormat = 32;
    AVIStream stream;
    // Lists that yield no stream use up a number as well, since chunk names count every list:
    // after a text stream 1, the audio behind it is '02wb'.
    stream.number = streamCount_++;
    // Its indexes lie elsewhere in the file, so the window can't keep it.
    const auto read = window_.Read(list.data + 4, list.size - 4);
    const std::vector<uint8_t> bytes(read.begin(), read.end());
    InnerWalker chunks(bytes);
    while (const auto chunk = chunks.Next()) {
        const auto data = chunk->data;
        if (chunk->id == FourCC("strh")) {
            ByteReader in(data);
            stream.type = in.BE32();
            in.Skip(10);  // fccHandler, dwFlags, wPriority
            stream.language = in.LE16();
            in.Skip(4);  // dwInitialFrames
            stream.scale = in.LE32();
            stream.rate = in.LE32();
            stream.start = in.LE32();
            stream.length = in.LE32();
            in.Skip(8);  // dwSuggestedBufferSize, dwQuality
            stream.sampleSize = in.LE32();
            if (!in.IsGood()) return kErrNoUsableStream;
        } else if (chunk->id == FourCC("strf")) {
            // What the format must contain depends on the type, so 'strh' has to stand before it.
            stream.format.assign(data.begin(), data.end());
            if (stream.type == FourCC("auds")) {
                if (data.size() < kWaveFormat) return kErrNoUsableStream;
                // Formats of 16 or 17 bytes lack the size of the extra data. The added zeros make
                // that size 0.
                if (data.size() < AVIWaveFormat::kSize) stream.format.resize(AVIWaveFormat::kSize);
                stream.chunkID = MakeAVIChunkID("wb", stream.number);
            } else if (stream.type == FourCC("vids")) {
                const uint32_t headerSize = ByteReader(data).LE32();
                // The header states its own size, which must cover the 40 bytes of fields and fit
                // into the chunk.
                if (headerSize < AVIBitmapFormat::kSize || headerSize > data.size())
                    return kErrNoUsableStream;
                const bool isSubtitle = IsAVISubtitle(AVIBitmapFormat(data).compression);
                stream.chunkID = MakeAVIChunkID(isSubtitle ? "sb" : "dc", stream.number);
            } else if (stream.type == FourCC("iavs")) {
                if (data.size() < kDVFormat) return kErrNoUsableStream;
                stream.chunkID = MakeAVIChunkID("__", stream.number);
            } else {
                // Streams of other types are left out without making the file unusable.
                return noErr;
            }
        } else if (chunk->id == FourCC("strn")) {
            // The name ends at the first zero, or with the chunk if there is none.
            stream.name.assign(data.begin(), std::ranges::find(data, 0));
        } else if (chunk->id == FourCC("vprp")) {
            stream.videoProperties.assign(data.begin(), data.end());
        } else if (chunk->id == FourCC("indx")) {
            const OSStatus status = ParseIndex(stream, data);
            if (status != noErr) return status;
        }
    }
    if (chunks.IsDamaged()) return kErrNoUsableStream;
    if (!stream.format.empty()) AddStream(std::move(stream));
    return noErr;
}

void AVIFile::AddStream(AVIStream stream) {
    if (stream.type == FourCC("auds")) {
        stream.codec = MapAVIAudioCodec(AVIWaveFormat(stream.format));
        // Streams beyond the limit are dropped without an error. Of DV streams the first is kept.
        if (audio_.size() < ImporterMovieInfo::kMaxAudio) audio_.push_back(std::move(stream));
    } else if (stream.type == FourCC("iavs")) {
        if (!dv_) dv_ = std::move(stream);
    } else {
        const AVIBitmapFormat format(stream.format);
        // Rounding takes rates slightly off 25 for PAL as well, while 23.976 gives 24 and 29.97
        // gives 30.
        stream.codec = MapAVIVideoCodec(format, std::lround(stream.GetRate()) == 25);
        if (!IsAVISubtitle(format.compression)) {
            AddVideo(std::move(stream));
        } else if (subtitles_.size() < ImporterMovieInfo::kMaxSubtitles) {
            subtitles_.push_back(std::move(stream));
        }
    }
}

// A cover, a trailer or a clip for the menu has ended by the middle of the film. Of several films the largest
// counts.
void AVIFile::AddVideo(AVIStream stream) {
    if (!video_) {
        video_ = std::move(stream);
        return;
    }
    const auto lastsLike = [](const AVIStream& one, const AVIStream& other) {
        // A single picture never stands up to a longer stream. A length of 0 is unknown and gets
        // the benefit of the doubt. Otherwise half the other's time is enough: 40 seconds against
        // 100 fail, 50 pass.
        if (one.length == 1 && other.length != 1) return false;
        return one.length == 0 || one.GetStatedSeconds() >= other.GetStatedSeconds() / 2;
    };
    const auto getSize = [](const AVIStream& video) {
        const AVIBitmapFormat format(video.format);
        // Bitmap heights may be negative for rows stored from the top, so the sign is dropped.
        return std::pair(int64_t(format.width), std::abs(int64_t(format.height)));
    };
    const auto [width, height] = getSize(*video_);
    const auto [otherWidth, otherHeight] = getSize(stream);
    const bool isLarger = otherWidth * otherHeight > width * height;
    // The newcomer wins if the kept one is too short, or if it is larger and lasts long enough.
    // After the swap `stream` is the one that lost, which the lines below rely on.
    if (!lastsLike(*video_, stream) || (isLarger && lastsLike(stream, *video_))) std::swap(*video_, stream);
    hasOtherVideo_ |= stream.codec == video_->codec && lastsLike(stream, *video_);
    // The main header may give the other one's size.
    if (std::pair(int64_t(header_.width), int64_t(header_.height)) != getSize(stream)) return;
    header_.width = uint32_t(getSize(*video_).first);
    header_.height = uint32_t(getSize(*video_).second);
}

// Looks for the chunks behind the headers. Further parts of an OpenDML file are reached through its indexes.
OSStatus AVIFile::ReadTopLevel() {
    const int64_t fileSize = window_.GetFileSize();
    bool isIndexUsable = true;
    for (int64_t offset = headerListEnd_; offset + kChunkHead <= fileSize;) {
        auto chunk = ReadChunk(offset);
        if (!chunk) return kErrRead;
        const bool isCut = chunk->data + chunk->size > fileSize;
        isDamaged_ |= isCut;
        isFollowedByFile_ |= chunk->id == FourCC("RIFF") && chunk->listType == FourCC("AVI ");
        if (chunk->listType == FourCC("AVIX")) isIndexUsable = false;  // knows the first part only
        // A recording that broke off has a size beyond the end, or a list size still at 0. Both
        // are taken to run to the end of the file, which also ends this loop.
        if (isCut || (IsList(chunk->id) && chunk->size < 4)) chunk->size = fileSize - chunk->data;
        if (chunk->listType == FourCC("movi") && !movieList_) movieList_ = chunk;
        // Moves on with each part, so it ends up behind the last one.
        if (chunk->listType == FourCC("movi") || chunk->listType == FourCC("AVIX"))
            partsEnd_ = chunk->data + chunk->size;
        if (chunk->id == FourCC("idx1")) {
            // With two indexes, or a cut one, it isn't known what they cover, so none is used.
            isIndexUsable &= !legacyIndex_ && !isCut;
            legacyIndex_ = chunk;
        }
        offset = chunk->GetNext();
    }
    // Done after the loop because a further part may come behind the index.
    if (!isIndexUsable) legacyIndex_.reset();
    return noErr;
}

// The chunks of a DV stream hold picture and audio: two streams share them, unless the file has others.
void AVIFile::SplitDV() {
    if (!dv_) return;
    // The sample rate is taken from the first chunk, or from an empty span when nothing is
    // indexed.
    const auto first = dv_->index.empty() ? std::span<const uint8_t>()
                                          : window_.Read(dv_->index[0].offset, dv_->index[0].size);
    const int sampleRate = GetDVSampleRate(first);
    if (!video_) video_ = MakeDVVideoStream(*dv_);
    if (audio_.empty()) audio_.push_back(MakeDVAudioStream(*dv_, sampleRate));
}

std::span<const uint8_t> AVIFile::ReadStreamStart(const AVIStream& stream, int64_t size) {
    // Entries of size 0 hold no data, so the first one with bytes is taken.
    const auto first = std::ranges::find_if(stream.index, &AVIIndexEntry::size);
    if (first == stream.index.end()) return {};
    return window_.Read(first->offset, std::min<int64_t>(first->size, size));
}

// Tools that replace the audio may leave the old tag.
void AVIFile::CorrectAudioCodec(AVIStream& stream) {
    constexpr int kMPEG = 0x50, kMP3 = 0x55, kAC3 = 0x2000;
    const int stated = AVIWaveFormat(stream.format).tag;
    if (stated != kMPEG && stated != kMP3 && stated != kAC3) return;
    const CBitStream start(ReadStreamStart(stream));
    const bool isAC3 = bool(ParseAC3Header(start, false));
    // A tag is changed only on evidence for the other kind: AC-3 needs an MPEG header in the data,
    // the MPEG tags an AC-3 header. If both seem to fit under an AC-3 tag, AC-3 stays.
    if (stated == kAC3 ? !ParseMPEGAudioHeader(start, false) : !isAC3) return;
    const int tag = isAC3 ? kAC3 : kMP3;
    // Low byte first, as in the file: 0x2000 is stored as 00 20. The codec is then mapped anew so
    // that it agrees with the format.
    stream.format[0] = uint8_t(tag);
    stream.format[1] = uint8_t(tag >> 8);
    stream.codec = MapAVIAudioCodec(AVIWaveFormat(stream.format));
}

// People change the code between the two kinds of DivX to please a player. Only MPEG-4 has start codes.
void AVIFile::CorrectVideoCodec(AVIStream& stream) {
    const uint32_t start = ByteReader(ReadStreamStart(stream)).BE24();
    // Picture type 0 in two bits, then five each for the quantizer and for 22 plus the number of slices.
    const bool isDivX3KeyFrame = start >> 22 == 0 && start >> 17 != 0 && (start >> 12 & 31) > 22;
    if (stream.codec == FourCC("DIV3") && start == 1)
        stream.codec = FourCC("XVID");
    else if (stream.codec == FourCC("XVID") && isDivX3KeyFrame)
        stream.codec = FourCC("DIV3");
    else
        return;
    // The description and the search for the size read the code from the format, so it has to
    // change there too.
    std::ranges::copy(ByteWriter().BE32(stream.codec).Get(), stream.format.begin() + 16);  // biCompression
}

// Where the headers state no rate, or one that no audio has, it lasts as long as the pictures.
void AVIFile::CorrectAudioRate(AVIStream& stream) {
    constexpr double kLeastRate = 500;  // bytes a second
    constexpr uint32_t kTimeScale = 100'000'000;
    if (stream.IsTimedByChunk() || stream.GetBytesPerSecond() >= kLeastRate) return;
    // The estimate needs chunks on both sides and a usable picture rate, or it would divide by 0.
    if (stream.index.empty() || !video_ || video_->index.empty() || video_->GetRate() <= 0) return;
    const double seconds = double(video_->index.size()) / video_->GetRate();
    // 2500 pictures at 25 a second last 100 seconds. Spread over 4000 audio chunks that is a scale
    // of 2500000, or 40 chunks a second. The sample size of 0 then has them timed by chunk.
    const double scale = seconds * kTimeScale / double(stream.index.size());
    stream.sampleSize = 0;
    // Keeps the scale above 0 and within 32 bits, which allows about 42.9 seconds for a chunk.
    stream.scale = uint32_t(std::clamp(scale, 1.0, double(UINT32_MAX)));
    stream.rate = kTimeScale;
}

// Cheap cameras state the size that they were sold for, and a decoder would take half the height for a field.
// Other writers leave it to the codec.
void AVIFile::CorrectVideoSize(AVIStream& stream) {
    constexpr int64_t kMaxPicture = 16 << 20;
    const AVIBitmapFormat stated(stream.format);
    const bool isStated = stated.width != 0 && stated.height != 0;
    // A stated size is doubted for this Motion JPEG code only. Elsewhere the search runs just when
    // a side is 0.
    if (isStated && stream.codec != FourCC("dmb1")) return;
    const auto picture = ReadStreamStart(stream, kMaxPicture);
    auto coded = GetMotionJPEGFrameSize(picture);
    // The decoder is asked only if no size was stated. A stated one stays when the picture has no
    // JPEG size to offer.
    if (!coded && !isStated) {
        platform::CodecParameters parameters;
        parameters.codec = platform::FindRIFFVideoCodec(stated.compression);
        parameters.extradata.assign(stated.extraData.begin(), stated.extraData.end());
        const auto shape = ReadCodedShape(parameters, platform::Packet(picture));
        coded = {shape.width, shape.height};
    }
    if (!coded || (coded->width == stated.width && coded->height == stated.height)) return;
    // The main header follows only if it repeated the stream's size. A different one is left
    // alone.
    if (int64_t(header_.width) == stated.width && int64_t(header_.height) == stated.height) {
        header_.width = uint32_t(coded->width);
        header_.height = uint32_t(coded->height);
    }
    std::ranges::copy(ByteWriter().LE32(uint32_t(coded->width)).LE32(uint32_t(coded->height)).Get(),
                      stream.format.begin() + 4);  // biWidth, biHeight
}

double AVIFile::GetDuration() const {
    // The longest of the estimates counts, and 1 second is the least, even for a file without
    // chunks.
    double seconds = 1;
    if (video_ && video_->rate > 0)
        seconds = std::max(seconds, double(video_->index.size()) * video_->scale / video_->rate);
    if (!audio_.empty() && !audio_[0].index.empty()) {
        const AVIStream& audio = audio_[0];
        // Being timed by chunk implies a rate above 0, so the division below is sound.
        if (audio.IsTimedByChunk()) {
            seconds = std::max(seconds, double(audio.index.size()) * audio.scale / audio.rate);
        } else if (audio.GetBytesPerSecond() > 0) {
            // 1764000 bytes at 176400 a second make 10 seconds.
            seconds = std::max(seconds, double(audio.totalBytes) / audio.GetBytesPerSecond());
        }
    }
    return std::max(seconds, GetSecondsIfDamaged());
}

double AVIFile::GetStatedSeconds() const {
    // The larger count is used because the main header may leave out the later parts: 1500 frames
    // of 40000 microseconds are 60 seconds.
    const double frames = std::max(header_.totalFrames, openDMLFrames_);
    return frames * header_.microsecondsPerFrame / 1e6;
}
