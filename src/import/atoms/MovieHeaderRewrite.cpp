/*
 * Reads a movie header from a file and rewrites the MP4 form of one in place, so that it has the
 * headers and descriptions of a QuickTime movie. The rewriter goes through the root's children
 * once, in file order, and takes each track from its header through its media to its sample
 * description. The largest video size so far and its matrix are carried from track to track,
 * because subpicture tracks are laid over the video with them. Replacing an atom moves what
 * follows it, so offsets are looked up again after each such step.
 */
#include "import/atoms/MovieHeaderRewrite.h"

#include "core/BitStream.h"
#include "core/ByteReader.h"
#include "core/Errors.h"
#include "core/files/CBigFile.h"
#include "import/atoms/SubpictureDescription.h"
#include "media/mp4/DecoderConfigs.h"
#include "media/mp4/SampleDescription.h"
#include "movies/MovieHeader.h"

#include <algorithm>

namespace {

constexpr int64_t kNone = CAtomTree::kNone;

class HeaderRewriter {
public:
    explicit HeaderRewriter(CAtomTree& tree) : tree_(tree) {}

    void Run() {
        // The loop may go on from an atom that was just rewritten: its offset stays, and the next
        // child is found through its new size.
        for (int64_t atom = kNone; (atom = tree_.GetNextChild(0, atom)) != kNone;) {
            if (tree_.GetType(atom) == FourCC("mvhd"))
                NarrowHeader(atom, 4, 108);
            else if (tree_.GetType(atom) == FourCC("trak"))
                RewriteTrack(atom);
        }
    }

private:
    struct Size {
        uint32_t width = 0, height = 0;
        bool IsSet() const { return width > 0 && height > 0; }
    };

    // Fields of a track's header, version 0.
    static constexpr size_t kMatrix = 48, kWidth = 84, kHeight = 88, kTrackHeaderSize = 92;

    bool HasPlainTrackHeader(int64_t header) const {
        return tree_.GetSize(header) >= kTrackHeaderSize && tree_.Get32(header, 8) >> 24 == 0;
    }

    /// Version 1 becomes version 0, whose times have 32 bits. What lies between the times and the duration
    /// (a time scale or a track's number) has `between` bytes.
    void NarrowHeader(int64_t atom, size_t between, size_t newSize) {
        ByteReader in(tree_.GetAtom(atom));
        ByteWriter out;
        // Version 1 is 12 bytes longer, 4 for each of two times and the duration. A header too
        // short for that is left alone, which also covers the shorter version 0: 'mvhd' has 108
        // bytes there and 120 in version 1.
        if (in.GetLeft() < newSize + 12) return;
        in.Skip(4);  // size
        out.BE32(uint32_t(newSize)).BE32(in.BE32());
        const uint32_t versionAndFlags = in.BE32();
        if (versionAndFlags >> 24 != 1) return;
        out.BE32(versionAndFlags & 0xFFFFFF);
        for (int i = 0; i < 2; ++i) out.BE32(uint32_t(in.BE64()));  // creation and modification time
        out.Bytes(in.Bytes(between));
        // Long durations stop at 0x7FFFFFFF. The signed comparison lets 64 set bits, the mark of
        // an unknown duration, through as -1, which is written as 32 set bits.
        out.BE32(uint32_t(std::min(int64_t(in.BE64()), int64_t(INT32_MAX))));
        out.Bytes(in.Bytes(newSize - out.GetSize()));
        tree_.ReplaceAtom(atom, out.Get());
    }

    void RewriteTrack(int64_t track) {
        // The kind is read once at the start, because RewriteMedia later turns the handler of a
        // subpicture track into 'vide'.
        const OSType kind = tree_.GetTrackHandlerType(track);
        switch (kind) {
            case FourCC("crsm"):
            case FourCC("ipsm"):
            case FourCC("m7sm"):
            case FourCC("mjsm"):
            case FourCC("ocsm"):
                // Only the type changes, so the track keeps its bytes and no offset moves, while
                // CAtomTree no longer finds children in it.
                return tree_.Set32(track, 4, FourCC("free"));
            default:
                break;
        }
        const Size size = RewriteTrackHeader(tree_.FindChild(track, FourCC("tkhd")), kind);
        RewriteMedia(tree_.FindChild(track, FourCC("mdia")), kind);
        if (kind == FourCC("vide")) RewriteVideoDescription(track);
        if (kind == FourCC("subp")) RewriteSubpictures(track, size);
        if (kind == FourCC("soun")) RewriteSoundDescription(tree_.GetSampleDescription(track));
    }

    Size RewriteTrackHeader(int64_t header, OSType kind) {
        if (tree_.GetSize(header) < kTrackHeaderSize) return {};
        NarrowHeader(header, 8, kTrackHeaderSize);
        // The version is tested after narrowing, since the offsets of matrix and size hold for
        // version 0 only.
        if ((kind != FourCC("vide") && kind != FourCC("subp")) || !HasPlainTrackHeader(header)) return {};
        // Track sizes are 16.16 fixed point, so 0x02D00000 is a width of 720.
        const Size size{tree_.Get32(header, kWidth) >> 16, tree_.Get32(header, kHeight) >> 16};
        // Both sides have to be larger. After 720 by 576, a track of 1280 by 544 changes nothing.
        // Size and matrix are taken together, so they belong to the same track.
        if (kind == FourCC("vide") && size.width > largest_.width && size.height > largest_.height) {
            largest_ = size;
            for (size_t i = 0; i < matrix_.size(); ++i) matrix_[i] = tree_.Get32(header, kMatrix + 4 * i);
        }
        return size;
    }

    void RewriteMedia(int64_t media, OSType kind) {
        if (media == kNone) return;
        NarrowHeader(tree_.FindChild(media, FourCC("mdhd")), 4, 32);
        const int64_t information = tree_.FindChild(media, FourCC("minf"));
        int64_t mediaHeader = tree_.FindChild(information, FourCC("hmhd"));
        if (mediaHeader == kNone) mediaHeader = tree_.FindChild(information, FourCC("nmhd"));
        // Tracks with a hint or null media header get one that QuickTime knows: the video header
        // for subpictures, the generic one for the rest.
        if (mediaHeader != kNone && kind != FourCC("odsm") && kind != FourCC("sdsm")) {
            constexpr uint32_t kGrey = 0x8000, kDitherCopy = 0x40, kStraightAlpha = 0x100;
            const bool isPicture = kind == FourCC("subp");
            ByteWriter graphics;
            graphics.BE32(0)
                .BE16(isPicture ? kStraightAlpha : kDitherCopy)
                .BE16(kGrey)
                .BE16(kGrey)
                .BE16(kGrey);
            if (!isPicture) graphics.BE32(0);  // balance
            tree_.ReplaceAtom(mediaHeader,
                              isPicture
                                  ? MakeAtom(FourCC("vmhd"), {graphics.Get()})
                                  : MakeAtom(FourCC("gmhd"), {MakeAtom(FourCC("gmin"), {graphics.Get()})}));
        }
        // Empty references mean the file itself.
        const int64_t references = tree_.FindPath(information, {FourCC("dinf"), FourCC("dref")});
        for (int64_t entry = kNone; (entry = tree_.GetNextChild(references, entry)) != kNone;) {
            const OSType type = tree_.GetType(entry);
            // Twelve bytes are the header, version and flags with no location behind them. Bit 0
            // of the flags marks the data as being in the same file.
            if (tree_.GetSize(entry) == 12 && (type == FourCC("alis") || type == FourCC("url ")))
                tree_.Set32(entry, 8, tree_.Get32(entry, 8) | 1);
        }
        if (kind == FourCC("subp")) tree_.Set32(tree_.FindChild(media, FourCC("hdlr")), 16, FourCC("vide"));
    }

    void RewriteVideoDescription(int64_t track) {
        const int64_t description = tree_.GetSampleDescription(track);
        if (description == kNone) return;
        // If no track header has given a usable size so far, the coded size in the sample
        // description is used and written to this track's header too.
        if (!largest_.IsSet()) {
            largest_ = {tree_.Get16(description, 32), tree_.Get16(description, 34)};
            SetTrackSize(tree_.FindChild(track, FourCC("tkhd")), largest_);
        }
        if (tree_.GetType(description) == FourCC("s263")) tree_.Set32(description, 4, FourCC("h263"));
        if (tree_.GetType(description) == FourCC("mp4v")) {
            const int coding = GetESDSObjectTypeIndication(tree_.GetAtom(description));
            // These object types are the MPEG-2 video profiles and MPEG-1 video, which MP4 files
            // also label 'mp4v'.
            if ((coding >= 0x60 && coding <= 0x65) || coding == 0x6A)
                tree_.Set32(description, 4, FourCC("m2v1"));
        }
        constexpr size_t kColorTableID = 84, kLastColor = 92, kColors = 102;
        const uint32_t size = tree_.GetSize(description);
        const uint16_t lastColor = tree_.Get16(description, kLastColor);
        // The table's 8-byte entries begin at 94 and the field holds the last index, one less than
        // their number. With 255 the description needs 102 + 2040 = 2142 bytes.
        const bool hasTable = size >= kLastColor + 2 && lastColor <= 255 && size >= kColors + 8u * lastColor;
        // An ID of 0 promises a table inside the description. Where none fits, the ID becomes
        // 0xFFFF, for no table.
        if (tree_.Get16(description, kColorTableID) == 0 && !hasTable)
            tree_.Set16(description, kColorTableID, 0xFFFF);
    }

    void RewriteSubpictures(int64_t track, Size size) {
        const int64_t description = tree_.GetSampleDescription(track);
        if (description == kNone) return;
        if (tree_.GetType(description) != FourCC("mp4s")) return tree_.Set32(track, 4, FourCC("free"));
        // The track's own size comes first, then that of the largest video so far, and 640 by 480
        // when neither is known.
        if (!size.IsSet()) size = largest_;
        SubpictureInfo info = GetSubpicturePalette(tree_.GetAtom(description)).value_or(SubpictureInfo());
        info.width = size.IsSet() ? int32_t(size.width) : 640;
        info.height = size.IsSet() ? int32_t(size.height) : 480;
        tree_.ReplaceAtom(description, BuildSPUDescription(info));
        const int64_t header = tree_.FindChild(track, FourCC("tkhd"));
        if (!largest_.IsSet() || !HasPlainTrackHeader(header)) return;
        // Size and matrix of the video are copied so that both tracks cover the same area. Only
        // video tracks that stand earlier in the file count here.
        SetTrackSize(header, largest_);
        for (size_t i = 0; i < matrix_.size(); ++i) tree_.Set32(header, kMatrix + 4 * i, matrix_[i]);
    }

    void SetTrackSize(int64_t header, Size size) {
        if (!HasPlainTrackHeader(header)) return;
        tree_.Set32(header, kWidth, size.width << 16);
        tree_.Set32(header, kHeight, size.height << 16);
    }

    /// Decoders find their settings in the 'wave' atom.
    void RewriteSoundDescription(int64_t description) {
        const OSType format = tree_.GetType(description);
        if (format != FourCC("alac") && format != FourCC("mp4a") && format != FourCC("samr") &&
            format != FourCC("sawb") && format != FourCC("sawp"))
            return;
        // These are the lengths of the fixed fields in sound descriptions of version 0, 1 and 2;
        // the atoms begin behind them.
        constexpr size_t kFixedSizes[] = {36, 52, 72}, kMaxValue = 1024;
        const uint16_t version = tree_.Get16(description, AudioField::kVersion);
        const size_t size = tree_.GetSize(description);
        const size_t fixedSize = kFixedSizes[std::min<size_t>(version, 2)];
        if (size < fixedSize) return;
        // This and the channel count are changed in place before the fixed part is copied below,
        // so the rebuilt description has them too.
        tree_.Set16(description, AudioField::kCompression, uint16_t(kVariableCompression));
        if (format == FourCC("mp4a")) SetChannelsFromConfig(description);

        ByteWriter wave, end, name;
        AppendAtom(wave, FourCC("frma"), name.BE32(format).Get());
        if (format == FourCC("mp4a")) AppendAtom(wave, format, std::array<uint8_t, 4>());
        // The size at this point shows later whether any atom of the old description was added. If
        // none was, the description isn't rebuilt.
        const size_t before = wave.GetSize();
        AtomWalker atoms(tree_.GetAtom(description).subspan(fixedSize));
        while (const std::optional<Atom> atom = atoms.Next()) {
            // A description that has a 'wave' atom already is in QuickTime's form and keeps its
            // atoms.
            if (atom->type == FourCC("wave")) return;
            const bool isOldName = format == FourCC("samr") && atom->type == FourCC("damr");
            // The channel layout stays outside, behind 'wave'; if there are several, the last one
            // is kept.
            if (atom->type == FourCC("chan"))
                end = {}, AppendAtom(end, atom->type, atom->body);
            else
                AppendAtom(wave, isOldName ? format : atom->type, atom->body);
        }
        // At most 40 bytes are added: 8 for the header of 'wave', 12 each for 'frma' and 'mp4a',
        // and 8 for the terminator. The limit therefore keeps the result within 1024 bytes.
        if (wave.GetSize() == before || size + 64 > kMaxValue) return;
        AppendAtom(wave, 0, {});  // the terminator
        ByteWriter out;
        out.Bytes(tree_.GetAtom(description).first(fixedSize));
        AppendAtom(out, FourCC("wave"), wave.Get());
        std::vector<uint8_t> bytes = out.Bytes(end.Get()).Take();
        // The copied fixed part still states the old size. Its two upper bytes are 0 under the
        // limit above, so only the lower two are set.
        bytes[2] = uint8_t(bytes.size() >> 8), bytes[3] = uint8_t(bytes.size());
        tree_.ReplaceAtom(description, bytes);
    }

    /// ISO/IEC 14496-3; the description's own field says 2 for everything in many files.
    void SetChannelsFromConfig(int64_t description) {
        const std::vector<uint8_t> config = GetMPEG4AudioConfig(tree_.GetAtom(description));
        if (config.size() < 2) return;
        CBitStream in(config);
        // An object type of 31 has 6 more bits, and a rate index of 15 is followed by the rate
        // itself in 24. The bytes 12 10 read as type 2, index 4 and 2 channels.
        if (in.GetBits(5) == 31) in.GetBits(6);
        if (in.GetBits(4) == 15) in.GetBits(24);
        const uint32_t channels = in.GetBits(4);
        // A channel value of 0 leaves the layout to other data and is taken as stereo. Above 2 the
        // description's own field stays.
        if (channels <= 2) tree_.Set16(description, AudioField::kChannels, uint16_t(channels ? channels : 2));
    }

    CAtomTree& tree_;
    Size largest_;  // of the pictures so far, with their matrix
    // This is the identity matrix: 1.0 is 0x10000 in 16.16, but 0x40000000 in the last element,
    // which is 2.30.
    std::array<uint32_t, 9> matrix_{0x10000, 0, 0, 0, 0x10000, 0, 0, 0, 0x40000000};
};

}  // namespace

std::vector<uint8_t> ReadMovieAtomFromFile(const TFSSpec& source) {
    constexpr int64_t kSmallestFile = 1024;
    CBigFile file(source);
    file.OpenDataFork();
    if (file.GetLength() < kSmallestFile) return {};
    const Handle body = ReadMovieHeaderOfFile(file);
    // The header's contents are wrapped in an atom again, because CAtomTree wants a root with its
    // size in front. Without a header the result is empty, as for files under 1024 bytes.
    return body ? MakeAtom(FourCC("moov"), {body.GetBytes()}) : std::vector<uint8_t>();
}

void RewriteMP4MovieHeader(CAtomTree& tree) {
    constexpr int kMaxTracks = 1000;
    // The count is checked before the first change, so a refused tree is left as it was.
    if (tree.CountTracks() > kMaxTracks) ThrowLException(kErrBadParameter);
    HeaderRewriter(tree).Run();
}
