/*
 * Takes decoder headers and picture properties out of the atoms behind the fixed fields of a
 * sample description. Each function starts from the description alone and keeps no state; most go
 * through GetAtoms, which shuts out descriptions with a color table. Two functions build on a
 * sibling to put the same configuration behind start codes. What fails a check is answered by an
 * empty vector, an empty optional, -1 or 0.
 */
#include "media/mp4/DecoderConfigs.h"

#include "core/ByteReader.h"
#include "media/bitstream/H264AnnexB.h"
#include "media/mp4/SampleDescription.h"

namespace {

using Bytes = std::span<const uint8_t>;
// As 32 bits in big endian this is 00 00 00 01, the long start code of Annex B.
constexpr uint32_t kStartCode = 1;

// The atoms of an image description; none behind a color table, for nothing that is decoded with them has
// one.
AtomWalker GetAtoms(Bytes description) {
    const SampleDescriptionReader reader(description);
    // By the QuickTime format an ID of 0 says that the table itself is part of the description,
    // where atoms would otherwise begin.
    return reader.Get16(ImageField::kColorTable) == 0 ? AtomWalker({}) : reader.GetImageAtoms();
}

// The 'esds' atom, which QuickTime files keep inside a 'wave' atom.
Bytes FindStreamDescriptor(AtomWalker atoms) {
    const Bytes descriptor = FindAtom(atoms, FourCC("esds"));
    // Looking in a missing 'wave' finds nothing, so the inner result needs no check.
    return descriptor.empty() ? FindAtom(FindAtom(atoms, FourCC("wave")), FourCC("esds")) : descriptor;
}

// A parameter set in an atom of its own, behind a start code; empty when it is of another type.
std::vector<uint8_t> TakeParameterSet(Bytes body, uint8_t type, size_t leastSize) {
    constexpr size_t kMaxSize = 252;
    // The mask keeps the bit that has to be 0 and the five bits of the type, and drops the two of
    // the importance: 0x67 and 0x27 both give 7. The size is asked first, as an empty body has no
    // first byte.
    if (body.size() < leastSize || body.size() > kMaxSize || (body[0] & 0x9F) != type) return {};
    return ByteWriter().BE32(kStartCode).Bytes(body).Take();
}

}  // namespace

// The first byte tells the two results apart: 1 is the version of an 'avcC' record, 0 begins a
// start code. GetAVCStartCodeConfig relies on that.
std::vector<uint8_t> GetAVCDecoderConfig(Bytes description) {
    constexpr size_t kLeastRecord = 24;
    constexpr size_t kFirstSet = 8;  // where the first sequence parameter set begins
    std::vector<uint8_t> sequence, picture;
    AtomWalker atoms = GetAtoms(description);
    // An 'avcC' record ends the search at once. Parameter sets in their own atoms may come in
    // either order, and both are needed; until then a later atom replaces an earlier one of its
    // type, even by nothing.
    while (sequence.empty() || picture.empty()) {
        const auto atom = atoms.Next();
        if (!atom) return {};
        const Bytes body = atom->body;
        if (atom->type == FourCC("avcC")) {
            // Six bytes of fields and the two of the first set's length lie before that set. The
            // size check has to come first, or the bytes might not be there.
            if (body.size() < kLeastRecord || body[0] != 1 || (body[kFirstSet] & 0x9F) != 7) return {};
            return {body.begin(), body.end()};
        }
        if (atom->type == FourCC("spsn")) sequence = TakeParameterSet(body, 7, 8);
        if (atom->type == FourCC("ppsn")) picture = TakeParameterSet(body, 8, 4);
    }
    // The picture parameter set refers to the sequence parameter set, so a decoder must get the
    // latter first.
    sequence.insert(sequence.end(), picture.begin(), picture.end());
    return sequence;
}

AVCStartCodeConfig GetAVCStartCodeConfig(Bytes description) {
    std::vector<uint8_t> config = GetAVCDecoderConfig(description);
    // Nothing to convert. The samples keep the default length size of 4, as no record states
    // another.
    if (config.empty() || config[0] != 1) return {std::move(config)};
    // The two lowest bits hold the size less one: 0xFF gives 4 bytes, 0xFD gives 2.
    return {ConvertAVCCToAnnexB(config), (config[4] & 3) + 1};
}

std::vector<uint8_t> GetMPEG4VideoConfig(Bytes description) {
    constexpr uint32_t kObject = 0x100, kLayer = 0x120, kSequence = 0x1B0, kVisualObject = 0x1B5;
    constexpr size_t kLeastSize = 12;
    const auto stream = ParseElementaryStreamDescriptor(FindAtom(GetAtoms(description), FourCC("esds")));
    if (!stream || stream->objectType != ElementaryStreamDescriptor::kVisual ||
        stream->config.size() < kLeastSize)
        return {};
    const uint32_t code = ByteReader(stream->config).BE32();
    // The configuration must begin with one of these headers; other bytes would reach the decoder
    // as garbage.
    if (code != kObject && code != kLayer && code != kSequence && code != kVisualObject) return {};
    ByteWriter out;
    // A layer belongs to an object, so one that stands alone gets the start code of an object in
    // front.
    if (code == kLayer) out.BE32(kObject);
    return out.Bytes(stream->config).Take();
}

std::vector<uint8_t> GetVC1DecoderConfig(Bytes description) {
    constexpr size_t kBitmapHeader = 40, kExtension = 264, kExtensionData = 256;
    std::vector<uint8_t> config;
    AtomWalker atoms = GetAtoms(description);
    // The loop runs to the end, so the last atom that fits wins, whichever of the two types it
    // has.
    while (const auto atom = atoms.Next()) {
        const Bytes body = atom->body;
        if (atom->type == FourCC("WMVE") && body.size() == kExtension) {
            // The code stands in the last 4 of the 264 bytes, behind the 4 that are wanted. It is
            // accepted in either byte order.
            const uint32_t code = ByteReader(body).At(kExtensionData + 4).BE32();
            if (code != FourCC("WMV3") && code != FourCC("3VMW")) continue;
            config.assign(body.begin() + kExtensionData, body.begin() + kExtensionData + 4);
        } else if (atom->type == FourCC("strf") && body.size() > kBitmapHeader) {
            // The decoder's data follow the 40 bytes of the Windows bitmap header. A body of just
            // that size has none.
            config.assign(body.begin() + kBitmapHeader, body.end());
        }
    }
    return config;
}

std::vector<uint8_t> GetVC1StartCodeConfig(Bytes description) {
    constexpr uint32_t kSequenceHeader = 0x10F;
    std::vector<uint8_t> config = GetVC1DecoderConfig(description);
    if (config.empty()) return config;
    const SampleDescriptionReader fields(description);
    if (fields.GetFormat() == FourCC("WVC1") || fields.GetFormat() == FourCC("WMVA")) {
        // A start code begins with 0, so another first byte can't be part of it.
        if (config[0] != 0) config.erase(config.begin());  // the binding byte of ASF
        return config;
    }
    ByteWriter out;
    // These profiles leave the picture's size to the container, so it is written between the start
    // code and the header.
    out.BE32(kSequenceHeader).BE16(fields.Get16(ImageField::kWidth)).BE16(fields.Get16(ImageField::kHeight));
    return out.Bytes(config).Take();
}

std::vector<uint8_t> GetMPEG4AudioConfig(Bytes description) {
    const auto body = FindStreamDescriptor(SampleDescriptionReader(description).GetAudioAtoms());
    const auto stream = ParseElementaryStreamDescriptor(body);
    if (!stream || stream->objectType != ElementaryStreamDescriptor::kAudio) return {};
    return {stream->config.begin(), stream->config.end()};
}

int GetESDSObjectTypeIndication(Bytes description) {
    const auto body = FindAtom(GetAtoms(description), FourCC("esds"));
    const auto stream = ParseElementaryStreamDescriptor(body);
    return stream ? stream->objectType : -1;
}

std::optional<PixelSpacing> GetPixelSpacing(Bytes description) {
    ByteReader in(FindAtom(SampleDescriptionReader(description).GetImageAtoms(), FourCC("pasp")));
    // Braces make the reads happen from left to right, horizontal first. Zero is refused below
    // because GetPixelAspectFromDescription divides by it.
    const PixelSpacing spacing{int32_t(in.BE32()), int32_t(in.BE32())};
    if (spacing.horizontal <= 0 || spacing.vertical <= 0) return std::nullopt;
    return spacing;
}

double GetPixelAspectFromDescription(Bytes description) {
    const auto spacing = GetPixelSpacing(description);
    // A spacing of 10 by 11 gives 1.1, a pixel that is taller than wide.
    return spacing ? double(spacing->vertical) / spacing->horizontal : 0;
}

std::optional<FieldInfo> GetFieldInfo(Bytes description) {
    const Bytes body = FindAtom(GetAtoms(description), FourCC("fiel"));
    if (body.size() != 2) return std::nullopt;
    return FieldInfo{body[0], body[1]};
}

std::optional<ColorInfo> GetColorInfo(Bytes description) {
    ByteReader in(FindAtom(SampleDescriptionReader(description).GetImageAtoms(), FourCC("colr")));
    const OSType type = in.BE32();
    ColorInfo color{in.BE16(), in.BE16(), in.BE16()};
    // Checked before the next read, so an 'nclx' atom must have its three numbers to count.
    // Profiles of other types are refused here.
    if (!in.IsGood() || (type != FourCC("nclc") && type != FourCC("nclx"))) return std::nullopt;
    // The range is the top bit of the byte behind the numbers. 'nclc' has no such byte, and the
    // order of the && keeps it from being read.
    color.isFullRange = type == FourCC("nclx") && in.U8() >> 7;
    return color;
}
