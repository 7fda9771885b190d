#include "movies/MovieHeader.h"

#include "core/ByteReader.h"
#include "core/CBigFile.h"
#include "core/Errors.h"
#include "media/mp4/SampleDescription.h"
#include "movies/SampleTableAtoms.h"
#include "movies/TimeScale.h"

#include <algorithm>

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
        return MatrixRecord::FromHeader(words);
    }

private:
    bool wide_;
    uint32_t flags_;
};

struct MediaHeader {
    int32_t timeScale;
    uint16_t language;
};

MediaHeader ReadMDHD(Bytes body) {
    HeaderFields in(body);
    in.GetTime(), in.GetTime();  // creation and modification
    const uint32_t timeScale = in.BE32();
    in.GetTime();  // the duration: the samples tell it better
    return {timeScale <= INT32_MAX ? int32_t(timeScale) : 0, in.BE16()};
}

std::vector<DataReference> ReadDREF(Bytes body, const DataReference& source) {
    std::vector<DataReference> references;
    for (AtomWalker walker(body.subspan(std::min<size_t>(body.size(), 8)));
         const std::optional<Atom> atom = walker.Next();) {
        const bool self = atom->body.size() <= 4 || (atom->body[3] & DataReference::kSelfReference);
        references.push_back(self ? source : DataReference{atom->type, Handle(atom->body.subspan(4)), 0});
        if (self) references.back().attributes |= DataReference::kSelfReference;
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

void ReadELST(Bytes body, Track& track) {
    const Media& media = track.GetMedia();
    const int64_t movieScale = track.GetMovie().GetTimeScale(), mediaScale = media.GetTimeScale();
    const int64_t mediaEnd = media.GetDisplayStartTime() + media.GetDisplayDuration();
    const size_t rowSize = !body.empty() && body[0] == 1 ? 20 : 12;
    HeaderFields in(body);
    const uint32_t stated = in.BE32();
    const size_t count = body.size() < 8 ? 0 : std::min<size_t>(stated, (body.size() - 8) / rowSize);
    for (size_t i = 0; i < count; ++i) {
        int64_t duration = in.GetTime();
        const int64_t mediaStart = in.GetSignedTime();
        const int32_t rate = int32_t(in.BE32());  // 16.16; 0 holds one picture
        if (duration < 0 || duration > INT64_MAX / 4 - track.GetDuration())
            ThrowLException(kErrNoUsableStream);
        if (mediaStart < 0) {
            track.AppendEdit(duration, -1, 0);
            continue;
        }
        if (!duration)
            duration = ConvertTime(std::max<int64_t>(mediaEnd - mediaStart, 0), mediaScale, movieScale);
        const int64_t length =
            MultiplyDivide(ConvertTime(duration, movieScale, mediaScale), std::max(rate, 0), 0x10000);
        const int64_t end =
            SnapToEnd(mediaStart + std::min(length, INT64_MAX / 4), mediaEnd, mediaScale / movieScale + 1);
        if (duration) track.AppendEdit(duration, mediaStart, std::max<int64_t>(end - mediaStart, 1));
    }
}

void ReadTREF(Bytes body, Track& track) {
    for (AtomWalker walker(body); const std::optional<Atom> atom = walker.Next();)
        for (ByteReader in(atom->body); in.GetLeft() > 0;)
            if (const uint32_t id = in.BE32()) track.AddReference(atom->type, id);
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

void ReadTRAK(Bytes trak, Movie& movie, const DataReference& source) {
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
    const MediaHeader mediaHeader = ReadMDHD(FindAtom(mdia, FourCC("mdhd")));
    if (!id || movie.FindTrack(id) || !handler.IsGood() || mediaHeader.timeScale < 1) return;

    Track& track = movie.NewTrack(width, height, volume, id);
    track.SetEnabled(header.GetFlags() & 1);
    track.SetUsage(header.GetFlags() & 0x0E);
    track.SetLayer(layer);
    track.SetAlternateGroup(alternateGroup);
    track.SetMatrix(matrix);
    ReadTREF(FindAtom(trak, FourCC("tref")), track);

    const std::vector<DataReference> data =
        ReadDREF(FindAtom(FindAtom(minf, FourCC("dinf")), FourCC("dref")), source);
    Media& media = track.NewMedia(type, mediaHeader.timeScale, data[0]);
    for (size_t i = 1; i < data.size(); ++i) media.AddDataReference(data[i]);
    media.SetLanguage(mediaHeader.language);
    media.SetGraphicsMode(ReadGraphicsMode(minf));
    media.SetSamples(ReadSampleTables(FindAtom(minf, FourCC("stbl")), type));
    if (IsEncrypted(media.GetFormat())) movie.SetProtected(true);

    ReadELST(FindAtom(FindAtom(trak, FourCC("edts")), FourCC("elst")), track);
    if (track.GetEdits().empty())
        track.InsertMedia(0, 0,
                          std::max<int64_t>(media.GetDisplayStartTime() + media.GetDisplayDuration(), 0));
}

}  // namespace

Handle ReadMovieHeaderOfFile(CBigFile& file) {
    const auto moov = FindAtom(file, {FourCC("moov")});
    if (!moov || moov->end - moov->start > kMaxAtomSizeInMemory) return {};
    std::vector<uint8_t> body(size_t(moov->end - moov->body));
    file.ReadAt(body.data(), body.size(), moov->body);
    return Handle(std::move(body));
}

std::unique_ptr<Movie> ParseMovieHeader(std::span<const uint8_t> moov, const DataReference& source) {
    HeaderFields header(FindAtom(moov, FourCC("mvhd")));
    header.GetTime(), header.GetTime();  // creation and modification
    const uint32_t timeScale = header.BE32();
    if (timeScale < 1 || timeScale > INT32_MAX || !FindAtom(moov, FourCC("mvex")).empty())
        ThrowLException(kErrNoUsableStream);
    header.GetTime();  // the duration: the tracks tell it
    header.Skip(4);    // the preferred rate

    auto movie = std::make_unique<Movie>(int32_t(timeScale));
    movie->SetVolume(int16_t(header.BE16()) / 256.0);
    header.Skip(10);
    movie->SetMatrix(header.GetMatrix());
    for (AtomWalker walker(moov); const std::optional<Atom> atom = walker.Next();)
        if (atom->type == FourCC("trak")) ReadTRAK(atom->body, *movie, source);
    for (AtomWalker walker(FindAtom(moov, FourCC("udta"))); const std::optional<Atom> atom = walker.Next();)
        if (!movie->GetUserData(atom->type)) movie->SetUserData(atom->type, Handle(atom->body));
    if (!movie->GetTrackCount()) ThrowLException(kErrNoUsableStream);
    return movie;
}
