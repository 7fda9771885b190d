#include "media/mp4/DecoderConfigs.h"

#include "core/BitStream.h"
#include "media/mp4/SampleDescription.h"

namespace {

using Bytes = std::span<const uint8_t>;
constexpr uint32_t kStartCode = 1;

// The atoms of an image description; none behind a color table, for nothing that is decoded with them has
// one.
AtomWalker GetAtoms(Bytes description) {
    const SampleDescriptionReader reader(description);
    return reader.Get16(ImageField::kColorTable) == 0 ? AtomWalker({}) : reader.GetImageAtoms();
}

std::optional<Bytes> FindAtom(AtomWalker atoms, OSType type) {
    while (const auto atom = atoms.Next())
        if (atom->type == type) return atom->body;
    return std::nullopt;
}

// The 'esds' atom, which QuickTime files keep inside a 'wave' atom.
std::optional<Bytes> FindStreamDescriptor(AtomWalker atoms) {
    while (const auto atom = atoms.Next()) {
        if (atom->type == FourCC("esds")) return atom->body;
        if (atom->type != FourCC("wave")) continue;
        if (const auto inner = FindAtom(AtomWalker(atom->body), FourCC("esds"))) return inner;
    }
    return std::nullopt;
}

// A parameter set in an atom of its own, behind a start code; empty when it is of another type.
std::vector<uint8_t> TakeParameterSet(Bytes body, uint8_t type, size_t leastSize) {
    constexpr size_t kMaxSize = 252;
    if (body.size() < leastSize || body.size() > kMaxSize || (body[0] & 0x9F) != type) return {};
    return ByteWriter().BE32(kStartCode).Bytes(body).Take();
}

}  // namespace

std::vector<uint8_t> GetAVCDecoderConfig(Bytes description) {
    constexpr size_t kLeastRecord = 24;
    constexpr size_t kFirstSet = 8;  // where the first sequence parameter set begins
    std::vector<uint8_t> sequence, picture;
    AtomWalker atoms = GetAtoms(description);
    while (sequence.empty() || picture.empty()) {
        const auto atom = atoms.Next();
        if (!atom) return {};
        const Bytes body = atom->body;
        if (atom->type == FourCC("avcC")) {
            if (body.size() < kLeastRecord || body[0] != 1 || (body[kFirstSet] & 0x9F) != 7) return {};
            return {body.begin(), body.end()};
        }
        if (atom->type == FourCC("spsn")) sequence = TakeParameterSet(body, 7, 8);
        if (atom->type == FourCC("ppsn")) picture = TakeParameterSet(body, 8, 4);
    }
    sequence.insert(sequence.end(), picture.begin(), picture.end());
    return sequence;
}

std::vector<uint8_t> GetVC1DecoderConfig(Bytes description) {
    constexpr size_t kBitmapHeader = 40, kExtension = 264, kExtensionData = 256;
    std::vector<uint8_t> config;
    AtomWalker atoms = GetAtoms(description);
    while (const auto atom = atoms.Next()) {
        const Bytes body = atom->body;
        if (atom->type == FourCC("WMVE") && body.size() == kExtension) {
            const uint32_t code = GetBE32(&body[kExtensionData + 4]);
            if (code != FourCC("WMV3") && code != FourCC("3VMW")) continue;
            config.assign(body.begin() + kExtensionData, body.begin() + kExtensionData + 4);
        } else if (atom->type == FourCC("strf") && body.size() > kBitmapHeader) {
            config.assign(body.begin() + kBitmapHeader, body.end());
        }
    }
    return config;
}

std::vector<uint8_t> GetMPEG4AudioConfig(Bytes description) {
    const auto body = FindStreamDescriptor(SampleDescriptionReader(description).GetAudioAtoms());
    const auto stream = body ? ParseElementaryStreamDescriptor(*body) : std::nullopt;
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
    return horizontal > 0 && vertical > 0 ? double(vertical) / horizontal : 0;
}

std::optional<FieldInfo> GetFieldInfo(Bytes description) {
    const auto body = FindAtom(GetAtoms(description), FourCC("fiel"));
    if (!body || body->size() != 2) return std::nullopt;
    return FieldInfo{(*body)[0], (*body)[1]};
}

std::optional<ColorInfo> GetColorInfo(Bytes description) {
    const auto body = FindAtom(GetAtoms(description), FourCC("colr"));
    if (!body || body->size() < 10) return std::nullopt;
    const OSType type = GetBE32(body->data());
    if (type != FourCC("nclc") && type != FourCC("nclx")) return std::nullopt;
    return ColorInfo{GetBE16(&(*body)[4]), GetBE16(&(*body)[6]), GetBE16(&(*body)[8])};
}
