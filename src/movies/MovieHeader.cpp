#include "movies/MovieHeader.h"

#include "core/ByteReader.h"
#include "core/Errors.h"
#include "core/Refusals.h"
#include "core/files/CBigFile.h"
#include "media/ContentCompression.h"
#include "media/mp4/SampleDescription.h"
#include "media/mp4/TrackRoles.h"
#include "media/sources/Probes.h"
#include "media/sources/SourceScanner.h"
#include "movies/SampleTableAtoms.h"
#include "movies/SharedTimes.h"
#include "movies/TimeScale.h"
#include "movies/TrackKinds.h"
#include "movies/decode/DescribedCodec.h"

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <set>

namespace {

using Bytes = std::span<const uint8_t>;

/// Fields of a header atom in order. Version 1 has times of 64 bits, version 0 of 32, in which all ones mean
/// unknown.
class HeaderFields : public ByteReader {
public:
    explicit HeaderFields(std::span<const uint8_t> body)
        : ByteReader(body), wide_(U8() == 1), flags_(BE24()) {}
    uint32_t GetFlags() const { return flags_; }
    int64_t GetTime() { return wide_ ? int64_t(BE64()) : int64_t(BE32()); }
    int64_t GetSignedTime() { return wide_ ? int64_t(BE64()) : int32_t(BE32()); }
    MatrixRecord GetMatrix() {
        uint8_t words[36] = {};
        std::ranges::copy(Bytes(sizeof words), words);
        return CanBeMatrix(words) ? MatrixRecord::FromHeader(words) : MatrixRecord();
    }

private:
    bool wide_;
    uint32_t flags_;
};

struct MediaHeader {
    int32_t timeScale;
    int64_t duration;  // 0 unknown; the samples tell it better, unless they are damaged
    uint16_t language;
};

MediaHeader ReadMDHD(Bytes body) {
    HeaderFields in(body);
    in.GetTime(), in.GetTime();  // creation and modification
    const uint32_t timeScale = in.BE32();
    const int64_t duration = in.GetTime();
    return {timeScale <= INT32_MAX ? int32_t(timeScale) : 0,
            duration > 0 && duration < UINT32_MAX ? duration : 0, in.BE16()};
}

/// A movie from a stranger could name any file as the place of its samples, and the result would hold its
/// bytes. So a reference leads only to another movie in the same folder.
DataReference CheckReference(const DataReference& named, const DataReference& source) {
    namespace fs = std::filesystem;
    std::error_code error;
    const fs::path folder = fs::canonical(source.GetFile().GetPOSIXPath(), error).parent_path();
    TFSSpec file = named.GetFile();
    if (!file.IsValid() && named.type == FourCC("url ")) {  // relative to the movie
        const std::string_view text = ByteReader(named.handle.GetBytes()).Text(named.handle.GetSize());
        file = TFSSpec(folder.native()).Child(text.substr(0, text.find('\0')));
    }
    const fs::path path = fs::canonical(file.GetPOSIXPath(), error);
    if (error || path.parent_path() != folder || !fs::is_regular_file(path, error))
        ThrowLException(kErrForeignData);
    file = TFSSpec(path.native());
    if (!HoldsMovie(file) && !ProbeMPEGSource(file)) ThrowLException(kErrForeignData);
    return DataReference::ForFile(file);
}

/// Entries that no description uses stand for the movie's own file.
std::vector<DataReference> ReadDREF(Bytes body, const SampleTable& samples, const DataReference& source) {
    constexpr size_t kMaxForeign = 64;
    std::set<size_t> used;
    for (const Handle& description : samples.GetSampleDescriptions())
        used.insert(std::max<size_t>(SampleDescriptionReader(description.GetBytes()).Get16(14), 1));
    std::vector<DataReference> references;
    size_t foreign = 0;
    for (AtomWalker walker(body.subspan(std::min<size_t>(body.size(), 8)));
         const std::optional<Atom> atom = walker.Next();) {
        if (atom->body.size() <= 4 || (atom->body[3] & DataReference::kSelfReference) ||
            !used.contains(references.size() + 1)) {
            references.push_back(source);
            references.back().attributes |= DataReference::kSelfReference;
        } else {
            if (++foreign > kMaxForeign) ThrowLException(kErrForeignData);
            references.push_back(CheckReference({atom->type, Handle(atom->body.subspan(4))}, source));
        }
    }
    if (references.empty()) references.push_back(source);
    return references;
}

int16_t ReadGraphicsMode(Bytes minf) {
    Bytes body = FindAtom(minf, FourCC("vmhd"));
    if (body.empty()) body = FindAtom(FindAtom(minf, FourCC("gmhd")), FourCC("gmin"));
    ByteReader in(body);
    in.Skip(4);  // version, flags
    const auto mode = int16_t(in.BE16());
    return in.IsGood() ? mode : 0x40;
}

/// Whole seconds of the media's length that a rounded edit doesn't quite reach belong to it all the same.
int64_t SnapToEnd(int64_t end, int64_t mediaEnd, int64_t tolerance) {
    return std::abs(mediaEnd - end) <= tolerance ? mediaEnd : end;
}

/// The media begins at `start` of the edits' time.
void ReadELST(Bytes body, Track& track, int64_t start) {
    const Media& media = track.GetMedia();
    const int64_t movieScale = track.GetMovie().GetTimeScale(), mediaScale = media.GetTimeScale();
    const int64_t mediaEnd = media.GetDisplayStartTime() + media.GetDisplayDuration();
    const size_t rowSize = !body.empty() && body[0] == 1 ? 20 : 12;
    HeaderFields in(body);
    const uint32_t stated = in.BE32();
    const size_t count = body.size() < 8 ? 0 : std::min<size_t>(stated, (body.size() - 8) / rowSize);
    for (size_t i = 0; i < count; ++i) {
        int64_t duration = in.GetTime();
        int64_t mediaStart = in.GetSignedTime();
        int32_t rate = int32_t(in.BE32());            // 16.16; 0 holds one picture
        if (rate <= 0 && count == 1) rate = 0x10000;  // but not throughout a film
        if (rate == 1) rate = 0x10000;                // written as a whole number
        if (duration < 0 || duration > INT64_MAX / 4 - track.GetDuration() || mediaStart > INT64_MAX / 4)
            ThrowLException(kErrNoUsableStream);
        if (mediaStart < 0) {
            track.AppendEdit(duration, -1, 0);
            continue;
        }
        mediaStart = std::max<int64_t>(mediaStart - start, 0);
        if (!duration)
            duration = ConvertTime(std::max<int64_t>(mediaEnd - mediaStart, 0), mediaScale, movieScale);
        const int64_t length =
            MultiplyDivide(ConvertTime(duration, movieScale, mediaScale), std::max(rate, 0), 0x10000);
        const int64_t end =
            SnapToEnd(mediaStart + std::min(length, INT64_MAX / 4), mediaEnd, mediaScale / movieScale + 1);
        if (end > mediaEnd && length > 0) {
            // Behind the last sample nothing is shown; only what follows the edit keeps its place.
            const int64_t left = std::max<int64_t>(mediaEnd - mediaStart, 0);
            const int64_t shown = std::min(MultiplyDivide(duration, left, length, Rounding::kUp), duration);
            if (shown) track.AppendEdit(shown, mediaStart, left);
            if (i + 1 < count && shown < duration) track.AppendEdit(duration - shown, -1, 0);
        } else if (duration) {
            track.AppendEdit(duration, mediaStart, std::max<int64_t>(end - mediaStart, 1));
        }
    }
}

/// Damaged edits may hide all that the track has.
void DropEditsThatShowNothing(Track& track) {
    if (std::ranges::all_of(track.GetEdits(), &Edit::IsEmpty)) track.DeleteSegment(0, track.GetDuration());
}

/// Edits that show this last timestamp show all pictures that shared it.
void ShowLastPictures(Track& track, int64_t lastTime) {
    if (track.GetEdits().empty()) return;
    const Edit& last = track.GetEdits().back();
    const int64_t end = last.mediaStart + last.mediaDuration,
                  left = track.GetMedia().GetDisplayDuration() - end;
    if (!last.IsEmpty() && end > lastTime && left > 0) track.InsertMedia(track.GetDuration(), end, left);
}

/// Who copies subtitles doesn't always know how long the last one lasts, and gives it no time.
void ShowLastSubtitle(Track& track, int64_t movieDuration) {
    const SampleTable& samples = track.GetMedia().GetSamples();
    const int64_t end = track.GetDuration(), movieScale = track.GetMovie().GetTimeScale();
    if (!samples.GetEntryCount() || samples.GetEntry(samples.GetEntryCount() - 1).duration ||
        end >= movieDuration)
        return;
    const int64_t anHour = 3600 * movieScale;  // more is damage
    track.InsertMedia(
        end, samples.GetDuration(),
        ConvertTime(std::min(movieDuration - end, anHour), movieScale, track.GetMedia().GetTimeScale()));
}

/// Some tables give their samples next to no time, and so do the edits made from them.
bool IsTooShort(int64_t sampleDuration, int32_t timeScale) {
    constexpr int32_t kMostSamples = 2000;  // a second
    return sampleDuration <= timeScale / kMostSamples;
}

bool HasTooManySamplesPerSecond(const SampleTable& samples, int32_t timeScale) {
    const auto count = int64_t(samples.GetEntryCount());
    const bool isUncompressedAudio = samples.GetSampleCount() > count;
    return count >= 2 && !isUncompressedAudio && IsTooShort(samples.GetDuration() / count, timeScale);
}

void ReadTREF(Bytes body, Track& track) {
    for (AtomWalker walker(body); const std::optional<Atom> atom = walker.Next();)
        for (ByteReader in(atom->body); in.GetLeft() > 0;)
            if (const uint32_t id = in.BE32()) track.AddReference(atom->type, id);
}

/// Some writers give it to the track, others to its handler.
std::string ReadTitle(Bytes trak) {
    const Bytes name = FindAtom(FindAtom(trak, FourCC("udta")), FourCC("name"));
    return {name.begin(), name.end()};
}

std::string ReadName(Bytes trak) {
    constexpr size_t kHandlerName = 24;
    const Bytes handler = FindAtom(FindAtom(trak, FourCC("mdia")), FourCC("hdlr"));
    std::string both = ReadTitle(trak);
    if (handler.size() > kHandlerName) both.append(handler.begin() + kHandlerName, handler.end());
    return both;
}

bool IsEncrypted(OSType format) {
    switch (format) {
        case FourCC("encv"):
        case FourCC("enca"):
        case FourCC("enct"):
        case FourCC("encs"):
        case FourCC("drms"):
        case FourCC("drmi"):
        case FourCC("drmt"):
            return true;
        default:
            return false;
    }
}

/// Damaged durations can put a track's samples far behind the end that both its own header and the movie's
/// state. But some writers let the 32 bits of long recordings run over, and others leave there what was true
/// before they made a film longer. Only samples that last long themselves are doubted.
bool PassesStatedEnd(const SampleTable& samples, const MediaHeader& header, double movieSeconds) {
    const double mediaSeconds = double(header.duration) / header.timeScale,
                 seconds = double(samples.GetDuration()) / header.timeScale;
    const bool hasOverflown = (samples.GetDuration() - header.duration) % (int64_t(1) << 32) == 0;
    if (mediaSeconds <= 0 || hasOverflown || movieSeconds <= 0 ||
        seconds <= 2 * std::max(mediaSeconds, movieSeconds) + 1)
        return false;
    for (size_t i = 0; i < samples.GetEntryCount(); ++i)
        if (samples.GetEntry(i).duration > header.timeScale) return true;
    return false;
}

/// For a damaged media header. That of audio is its sample rate, and pictures last as long as the movie.
int32_t RecoverTimeScale(const SampleTable& samples, OSType type, double movieSeconds) {
    if (type == FourCC("soun") && !samples.GetSampleDescriptions().empty())
        return DescribeAudioCodec(samples.GetSampleDescriptions()[0].GetBytes()).sampleRate;
    const double scale = double(samples.GetDuration()) / std::max(movieSeconds, 1e-3);
    return int32_t(std::min(scale, double(INT32_MAX)));
}

/// A hole in the header has taken some of a track's tables. All are there in a healthy file, and hold all
/// samples that it states.
bool LacksSamples(Bytes stbl, const SampleTable& samples) {
    const auto has = [&](OSType type) { return !FindAtom(stbl, type).empty(); };
    return !has(FourCC("stsd")) || !has(FourCC("stts")) || !has(FourCC("stsc")) ||
           !(has(FourCC("stco")) || has(FourCC("co64"))) || !(has(FourCC("stsz")) || has(FourCC("stz2"))) ||
           samples.GetSampleCount() < CountStatedSamples(stbl);
}

/// Phones tell how a picture is turned, but leave out the shift that brings it back into view.
MatrixRecord BringIntoView(MatrixRecord matrix, double width, double height) {
    const Rect place = matrix.Transform({0, 0, int32_t(std::lround(height)), int32_t(std::lround(width))});
    if (place.right <= 0) matrix.tx -= place.left;
    if (place.bottom <= 0) matrix.ty -= place.top;
    return matrix;
}

void ReadTRAK(Bytes trak, Movie& movie, int64_t statedDuration, const DataReference& source,
              ChunkPlaces& places, size_t& entriesLeft) {
    HeaderFields header(FindAtom(trak, FourCC("tkhd")));
    header.GetTime(), header.GetTime();  // creation and modification
    const uint32_t id = header.BE32();
    header.Skip(4);
    header.GetTime();  // the duration: the edits tell it
    header.Skip(8);
    const auto layer = int16_t(header.BE16());
    const int32_t alternateGroup = header.BE16();
    const double volume = int16_t(header.BE16()) / 256.0;
    header.Skip(2);
    const MatrixRecord matrix = header.GetMatrix();
    const double width = header.BE32() / 65536.0, height = header.BE32() / 65536.0;

    const Bytes mdia = FindAtom(trak, FourCC("mdia"));
    const Bytes minf = FindAtom(mdia, FourCC("minf"));
    ByteReader handler(FindAtom(mdia, FourCC("hdlr")));
    handler.Skip(8);  // version, flags, pre_defined
    const OSType type = handler.BE32();
    const Bytes stbl = FindAtom(minf, FourCC("stbl"));
    MediaHeader mediaHeader = ReadMDHD(FindAtom(mdia, FourCC("mdhd")));
    const bool isMain = type == FourCC("vide") || type == FourCC("soun"),
               hasTimeScale = mediaHeader.timeScale > 0;
    if (!handler.IsGood() || (!hasTimeScale && !isMain)) return;

    const bool isFree = id >= 1 && id <= INT32_MAX && !movie.FindTrack(id);
    Track& track = movie.NewTrack(width, height, volume, isFree ? id : 0);
    track.SetEnabled(header.GetFlags() & 1);
    track.SetUsage(header.GetFlags() & 0x0E);
    track.SetLayer(layer);
    track.SetAlternateGroup(alternateGroup);
    track.SetMatrix(type == FourCC("vide") ? BringIntoView(matrix, width, height) : matrix);
    track.SetName(ReadName(trak));
    track.SetTitle(ReadTitle(trak));
    const TrackRole role = ReadTrackRole(FindAtom(trak, FourCC("udta")));
    track.SetKind(type == FourCC("soun") ? role.audioKind : role.subtitleKind);
    ReadTREF(FindAtom(trak, FourCC("tref")), track);

    const double statedSeconds = double(statedDuration) / movie.GetTimeScale();
    auto samples = ReadSampleTables(stbl, type, places, entriesLeft);
    if (!hasTimeScale) mediaHeader.timeScale = std::max(RecoverTimeScale(*samples, type, statedSeconds), 1);
    const bool hasClock = !HasTooManySamplesPerSecond(*samples, mediaHeader.timeScale) &&
                          !PassesStatedEnd(*samples, mediaHeader, statedSeconds);
    if (!hasClock && samples->GetEntryCount() > 0) {
        constexpr int32_t kUsualRate = 25;
        int64_t share = ConvertTime(statedDuration, movie.GetTimeScale(), mediaHeader.timeScale) /
                        int64_t(samples->GetEntryCount());
        if (IsTooShort(share, mediaHeader.timeScale)) share = mediaHeader.timeScale / kUsualRate;
        samples = ReadSampleTables(stbl, type, places, entriesLeft,
                                   int32_t(std::clamp<int64_t>(share, 1, INT32_MAX)));
    }
    entriesLeft -= std::min(samples->GetEntryCount(), entriesLeft);
    if (isMain && LacksSamples(stbl, *samples))
        movie.SetDamage({.statedSeconds = statedSeconds, .breaksOff = true});
    std::optional<SpreadSamples> spread;
    if (type == FourCC("vide") && hasClock) spread = SpreadSharedTimes(*samples, mediaHeader.timeScale);
    if (spread) samples = spread->samples;
    const int64_t start = spread ? spread->firstTime : 0;
    const std::vector<DataReference> data =
        ReadDREF(FindAtom(FindAtom(minf, FourCC("dinf")), FourCC("dref")), *samples, source);
    Media& media = track.NewMedia(type, mediaHeader.timeScale, data[0]);
    for (size_t i = 1; i < data.size(); ++i) media.AddDataReference(data[i]);
    media.SetLanguage(mediaHeader.language);
    media.SetGraphicsMode(ReadGraphicsMode(minf));
    media.SetSamples(samples);
    if (IsEncrypted(media.GetFormat())) movie.SetProtected(true);

    if (hasClock) ReadELST(FindAtom(FindAtom(trak, FourCC("edts")), FourCC("elst")), track, start);
    if (isMain) DropEditsThatShowNothing(track);
    if (spread) ShowLastPictures(track, spread->lastTime - start);
    if (track.GetEdits().empty())
        track.InsertMedia(
            ConvertTime(std::max<int64_t>(start, 0), mediaHeader.timeScale, movie.GetTimeScale()), 0,
            std::max<int64_t>(media.GetDisplayStartTime() + media.GetDisplayDuration(), 0));
    if (IsSubtitleMedia(media)) ShowLastSubtitle(track, statedDuration);
}

/// The body of a header that is stored compressed; empty for any other.
std::vector<uint8_t> UnpackHeader(Bytes moov) {
    const Bytes packed = FindAtom(moov, FourCC("cmov")), data = FindAtom(packed, FourCC("cmvd"));
    constexpr size_t kSizeField = 4;
    if (ByteReader(FindAtom(packed, FourCC("dcom"))).BE32() != FourCC("zlib") || data.size() <= kSizeField)
        return {};
    const auto header = Inflate(data.subspan(kSizeField), kMaxUnpackedHeaderSize);
    const Bytes body = header ? FindAtom(*header, FourCC("moov")) : Bytes();
    return {body.begin(), body.end()};
}

}  // namespace

Handle ReadMovieHeaderOfFile(CBigFile& file) {
    const auto moov = FindAtom(file, {FourCC("moov")});
    if (!moov || moov->end - moov->start > kMaxAtomSizeInMemory) return {};
    std::vector<uint8_t> body(size_t(moov->end - moov->body));
    file.ReadAt(body.data(), body.size(), moov->body);
    std::vector<uint8_t> unpacked = UnpackHeader(body);
    return Handle(unpacked.empty() ? std::move(body) : std::move(unpacked));
}

std::unique_ptr<Movie> ParseMovieHeader(std::span<const uint8_t> moov, const DataReference& source) {
    HeaderFields header(FindAtom(moov, FourCC("mvhd")));
    header.GetTime(), header.GetTime();  // creation and modification
    const uint32_t timeScale = header.BE32();
    const bool hasTimeScale = timeScale >= 1 && timeScale <= INT32_MAX;
    int64_t duration = header.GetTime();       // the tracks tell it better
    if (duration == UINT32_MAX) duration = 0;  // unknown
    header.Skip(4);                            // the preferred rate

    auto movie = hasTimeScale ? std::make_unique<Movie>(int32_t(timeScale)) : std::make_unique<Movie>();
    movie->SetVolume(int16_t(header.BE16()) / 256.0);
    header.Skip(10);
    movie->SetMatrix(header.GetMatrix());
    // A table of a few bytes can state any number of samples; the file must have room for them.
    size_t entriesLeft =
        GetMaxSampleCount(std::max(uint64_t(source.GetFile().GetForkSize()), uint64_t(moov.size())));
    ChunkPlaces places(moov, source.GetFile());
    for (AtomWalker walker(moov); const std::optional<Atom> atom = walker.Next();)
        if (atom->type == FourCC("trak")) ReadTRAK(atom->body, *movie, duration, source, places, entriesLeft);
    // Only now: what is left to the demuxer has passed the same checks.
    const bool isFragmented = !FindAtom(moov, FourCC("mvex")).empty();
    if ((isFragmented || !hasTimeScale) && !movie->IsProtected()) ThrowLException(kErrNoUsableStream);
    for (AtomWalker walker(FindAtom(moov, FourCC("udta"))); const std::optional<Atom> atom = walker.Next();)
        if (!movie->GetUserData(atom->type)) movie->SetUserData(atom->type, Handle(atom->body));
    if (!movie->GetTrackCount()) ThrowLException(Missing("track in moov"));
    return movie;
}
