/*
 * Finds the decoder's settings in the atoms behind a sample description's fixed fields and brings
 * them into the form that a decoder takes. The getters share the same path: walk the atoms, check
 * the size or the leading bytes of the body, then copy the values out. A body that fails its check
 * gives the same empty answer as a missing one. The last two functions go the other way and make a
 * description or a format code from plain values.
 */
#include "import/atoms/DecoderConfigs.h"

#include "core/BitStream.h"
#include "import/atoms/PictureSize.h"
#include "import/readers/ImporterMovieInfo.h"
#include "media/H264Forms.h"
#include "media/SampleDescription.h"

#include <algorithm>

namespace {

using Bytes = std::span<const uint8_t>;
constexpr uint32_t kStartCode = 1;

// The atoms of an image description; none behind a colour table, for nothing that is decoded with them has
// one.
AtomWalker GetAtoms(Bytes description) {
    const SampleDescriptionReader reader(description);
    return reader.Get16(ImageField::kColorTable) == 0 ? AtomWalker({}) : reader.GetImageAtoms();
}

std::optional<Bytes> FindAtom(AtomWalker atoms, OSType type) {
    // The first match wins. The optional keeps an atom with an empty body apart from a missing
    // one.
    while (const auto atom = atoms.Next())
        if (atom->type == type) return atom->body;
    return std::nullopt;
}

// The 'esds' atom, which QuickTime files keep inside a 'wave' atom.
std::optional<Bytes> FindStreamDescriptor(AtomWalker atoms) {
    // An 'esds' directly in the description is taken as well, and a 'wave' without one doesn't end
    // the search.
    while (const auto atom = atoms.Next()) {
        if (atom->type == FourCC("esds")) return atom->body;
        if (atom->type != FourCC("wave")) continue;
        if (const auto inner = FindAtom(AtomWalker(atom->body), FourCC("esds"))) return inner;
    }
    return std::nullopt;
}

// A parameter set in an atom of its own, behind a start code; empty when it is of another type.
std::vector<uint8_t> TakeParameterSet(Bytes body, uint8_t type, size_t leastSize) {
    constexpr size_t kMostSize = 252;
    // The mask drops the two bits of reference importance and keeps the type and the top bit,
    // which must be 0: 0x67 counts as type 7 and 0x68 as type 8. The size is tested first because
    // body[0] needs at least one byte.
    if (body.size() < leastSize || body.size() > kMostSize || (body[0] & 0x9F) != type) return {};
    return ByteWriter().BE32(kStartCode).Bytes(body).Take();
}

}  // namespace

std::vector<uint8_t> GetMPEG4VideoConfig(Bytes description) {
    constexpr size_t kLeastSize = 12;
    constexpr uint32_t kVideoObject = 0x100, kVideoObjectLayer = 0x120, kSequence = 0x1B0,
                       kVisualObject = 0x1B5;
    const auto body = FindAtom(GetAtoms(description), FourCC("esds"));
    const auto stream = body ? ParseElementaryStreamDescriptor(*body) : std::nullopt;
    if (!stream || stream->objectType != ElementaryStreamDescriptor::kVisual) return {};
    if (stream->config.size() < kLeastSize) return {};
    const uint32_t startCode = GetBE32(stream->config.data());
    ByteWriter config;
    // Headers that begin with the layer lack the video object's start code, so it is put in front.
    // Those that begin with one of the other three codes are copied as they are.
    if (startCode == kVideoObjectLayer) {
        config.BE32(kVideoObject);
    } else if (startCode != kVideoObject && startCode != kSequence && startCode != kVisualObject) {
        return {};
    }
    return config.Bytes(stream->config).Take();
}

AVCDecoderConfig GetAVCDecoderConfig(Bytes description, AVCForm form) {
    constexpr size_t kLeastRecord = 24;
    constexpr size_t kFirstSet = 8;  // where the first sequence parameter set begins
    std::vector<uint8_t> sequence, picture;
    AtomWalker atoms = GetAtoms(description);
    // An 'avcC' record ends the search at once, whatever was collected before. Without it both
    // kinds of set are needed, and running out of atoms with only one of them gives an empty
    // result.
    while (sequence.empty() || picture.empty()) {
        const auto atom = atoms.Next();
        if (!atom) return {};
        const Bytes body = atom->body;
        if (atom->type == FourCC("avcC")) {
            // Six bytes of the record and a 16-bit length stand before the first sequence set,
            // hence its place at 8. The low bits of byte 4 hold the length size less one, so 0xFF
            // means 4 bytes.
            if (body.size() < kLeastRecord || body[0] != 1 || (body[kFirstSet] & 0x9F) != 7) return {};
            const int lengthSize = (body[4] & 3) + 1;
            if (form == AVCForm::kStartCodes) return {ConvertAVCCToAnnexB(body), lengthSize};
            return {{body.begin(), body.end()}, lengthSize};
        }
        if (atom->type == FourCC("spsn")) sequence = TakeParameterSet(body, 7, 8);
        if (atom->type == FourCC("ppsn")) picture = TakeParameterSet(body, 8, 4);
    }
    // The sequence set goes first because the picture set refers to it. The length size keeps its
    // default here.
    sequence.insert(sequence.end(), picture.begin(), picture.end());
    return {std::move(sequence)};
}

VC1DecoderConfig GetVC1DecoderConfig(Bytes description, VC1Form form) {
    constexpr size_t kBitmapHeader = 40, kExtension = 264, kExtensionData = 256;
    constexpr uint32_t kSequenceHeader = 0x10F, kNoWord = 0xFFFFFFFF;
    VC1DecoderConfig config;
    AtomWalker atoms = GetAtoms(description);
    // The walk goes through all atoms, since words and headers may come from different ones. What
    // a later atom brings replaces what an earlier one set.
    while (const auto atom = atoms.Next()) {
        const Bytes body = atom->body;
        if (atom->type == FourCC("ASF ")) {
            config.word1 = body.size() == 8 ? GetLE32(&body[0]) : kNoWord;
            config.word2 = body.size() == 8 ? GetLE32(&body[4]) : 0;
        } else if (atom->type == FourCC("WMVE") && body.size() == kExtension) {
            // The last 8 bytes of this atom are 4 bytes of header and then the codec's code,
            // accepted in either byte order.
            const uint32_t code = GetBE32(&body[kExtensionData + 4]);
            if (code != FourCC("WMV3") && code != FourCC("3VMW")) continue;
            config = {{body.begin() + kExtensionData, body.begin() + kExtensionData + 4}, kNoWord, 0};
        } else if (atom->type == FourCC("strf") && body.size() > kBitmapHeader) {
            // Whatever follows the 40 bytes of the bitmap header is the codec's own data.
            config.bytes.assign(body.begin() + kBitmapHeader, body.end());
        }
    }
    if (config.bytes.empty() || form == VC1Form::kStored) return config;
    const SampleDescriptionReader reader(description);
    if (reader.GetFormat() == FourCC("WVC1") || reader.GetFormat() == FourCC("WMVA")) {
        // A byte of the container's own stands in front of the start code.
        if (config.bytes[0] != 0) config.bytes.erase(config.bytes.begin());
    } else {
        ByteWriter headers;
        // The start code is followed by 16-bit width and height and then the stored header: 320 by
        // 240 gives 00 00 01 0F 01 40 00 F0.
        headers.BE32(kSequenceHeader)
            .BE16(reader.Get16(ImageField::kWidth))
            .BE16(reader.Get16(ImageField::kHeight));
        config.bytes = headers.Bytes(config.bytes).Take();
    }
    return config;
}

std::vector<uint8_t> GetMPEG4AudioConfig(Bytes description) {
    const auto body = FindStreamDescriptor(SampleDescriptionReader(description).GetSoundAtoms());
    const auto stream = body ? ParseElementaryStreamDescriptor(*body) : std::nullopt;
    // The descriptor must say that it holds audio; otherwise its configuration isn't passed on.
    if (!stream || stream->objectType != ElementaryStreamDescriptor::kAudio) return {};
    return {stream->config.begin(), stream->config.end()};
}

int GetESDSObjectTypeIndication(Bytes description) {
    const auto body = FindAtom(GetAtoms(description), FourCC("esds"));
    const auto stream = body ? ParseElementaryStreamDescriptor(*body) : std::nullopt;
    return stream ? stream->objectType : -1;
}

double GetPixelAspectFromDescription(Bytes description) {
    const auto body = FindAtom(GetAtoms(description), FourCC("pasp"));
    if (!body || body->size() != 8) return 0;
    const auto horizontal = int32_t(GetBE32(body->data())), vertical = int32_t(GetBE32(body->data() + 4));
    // For 4 and 3 the result is 0.75. Zeros and values from 2^31 up, which turn negative in the
    // cast, count as not stated.
    return horizontal > 0 && vertical > 0 ? double(vertical) / horizontal : 0;
}

std::optional<FieldInfo> GetFieldInfo(Bytes description) {
    const auto body = FindAtom(GetAtoms(description), FourCC("fiel"));
    if (!body || body->size() != 2) return std::nullopt;
    return FieldInfo{(*body)[0], (*body)[1]};
}

std::optional<ColorInfo> GetColorInfo(Bytes description) {
    const auto body = FindAtom(GetAtoms(description), FourCC("colr"));
    // Four bytes of kind and three 16-bit codes make 10. Other kinds of colour atom are passed
    // over as if there were none.
    if (!body || body->size() != 10 || GetBE32(body->data()) != FourCC("nclc")) return std::nullopt;
    return ColorInfo{GetBE16(&(*body)[4]), GetBE16(&(*body)[6]), GetBE16(&(*body)[8])};
}

Handle BuildImageDescription(OSType format, int width, int height, int rowBytes, double pixelAspect,
                             const FieldInfo& fields) {
    constexpr int kLargestPart = 255;
    auto description = MakeImageDescription({.codec = format,
                                             .width = width,
                                             .height = height,
                                             .revision = 0,
                                             .quality = 1024,
                                             .depth = format == FourCC("raw ") ? 32 : 24});
    // Each atom's size includes its 8 bytes of header, so 'rowb' has 12, 'pasp' 16 and 'fiel' 10.
    // GetFieldInfo and GetPixelAspectFromDescription accept only bodies of exactly 2 and 8 bytes,
    // so these sizes have to agree with them.
    ByteWriter atoms;
    if (rowBytes > 0) atoms.BE32(12).BE32(FourCC("rowb")).BE32(uint32_t(rowBytes));
    if (pixelAspect > 0) {
        // The fraction is height over width and its denominator is written first, the order in
        // which GetPixelAspectFromDescription reads it: 1.5 goes out as 2, 3 and comes back as
        // 1.5.
        const Fraction aspect = NearestFraction(pixelAspect, kLargestPart, kLargestPart);
        atoms.BE32(16)
            .BE32(FourCC("pasp"))
            .BE32(uint32_t(aspect.denominator))
            .BE32(uint32_t(aspect.numerator));
    }
    if (fields.count != 0) atoms.BE32(10).BE32(FourCC("fiel")).U8(fields.count).U8(fields.ordering);
    AppendDescriptionBytes(description, atoms.Get());
    return Handle(std::move(description));
}

OSType LPCMFormatFromFlags(int bitsPerSample, int formatFlags) {
    using Audio = ImporterAudioInfo;
    const bool isBig = formatFlags & Audio::kBigEndian;
    // Floats are settled first, since 32 bits mean another code for integers. A float of any other
    // size than 32 or 64 bits gets 'lpcm'.
    if (formatFlags & Audio::kFloat) {
        if (bitsPerSample == 32) return isBig ? FourCC("fl32") : FourCC("23lf");
        if (bitsPerSample == 64) return isBig ? FourCC("fl64") : FourCC("46lf");
        return FourCC("lpcm");
    }
    switch (bitsPerSample) {
        case 8:
            return formatFlags & Audio::kSigned ? FourCC("NONE") : FourCC("raw ");
        case 16:
            return isBig ? FourCC("twos") : FourCC("sowt");
        case 24:
            return isBig ? FourCC("in24") : FourCC("42ni");
        case 32:
            return isBig ? FourCC("in32") : FourCC("23ni");
        default:
            return FourCC("lpcm");
    }
}
