#include "media/mp4/SampleDescription.h"

#include "core/ByteReader.h"
#include "media/bitstream/CodecCodes.h"

#include <algorithm>

namespace {

constexpr uint32_t k72DotsPerInch = 72 << 16;

int16_t ClampTo16(int value) {
    return int16_t(std::clamp<int>(value, INT16_MIN, INT16_MAX));
}

size_t AudioFixedSize(int version) {
    return version == 1 ? 52 : version == 2 ? 72 : 36;
}

void SetHost32(std::vector<uint8_t>& description, size_t offset, uint32_t value) {
    std::memcpy(description.data() + offset, &value, 4);
}

// The atoms end where the walk over them ends; what follows is cut off.
void AddAtom(std::vector<uint8_t>& description, AtomWalker atoms, OSType type, std::span<const uint8_t> body,
             size_t terminatorSize) {
    if (body.empty()) return;
    while (atoms.Next()) {
    }
    const size_t end = size_t(atoms.GetRest().data() - description.data());
    ByteWriter atom;
    AppendAtom(atom, type, body);
    atom.Zeros(terminatorSize);
    description.resize(end);
    description.insert(description.end(), atom.Get().begin(), atom.Get().end());
    SetHost32(description, 0, uint32_t(description.size()));
}

// The widths of the number fields behind the 16 bytes that all descriptions begin with; negative ones are
// bytes to pass over, 0 ends the list.
constexpr int kImageFields[] = {2, 2, 4, 4, 4, 2, 2, 4, 4, 4, 2, -32, 2, 2, 0};
constexpr int kAudioFields[] = {2, 2, 4, 2, 2, 2, 2, 4, 0};
constexpr int kAudio1Fields[] = {2, 2, 4, 2, 2, 2, 2, 4, 4, 4, 4, 4, 0};
constexpr int kAudio2Fields[] = {2, 2, 4, 2, 2, 2, 2, 4, 4, 8, 4, 4, 4, 4, 4, 4, 0};
constexpr int kTimedTextFields[] = {4, -6, 2, 2, 2, 2, 2, 2, 2, 0};
constexpr int kTextFields[] = {4, 4, 2, 2, 2, 2, 2, 2, 2, 4, 2, 2, 2, -2, 2, 2, 2, 2, 0};
constexpr int kTimeCodeFields[] = {4, 4, 4, 4, 0};
constexpr int kNoFields[] = {0};

const int* FieldsOf(OSType mediaType, OSType format, int version) {
    switch (mediaType) {
        case FourCC("vide"):
        case FourCC("subp"):
            return kImageFields;
        case FourCC("soun"):
            return version == 1 ? kAudio1Fields : version == 2 ? kAudio2Fields : kAudioFields;
        case FourCC("tmcd"):
        case FourCC("tc64"):
            return kTimeCodeFields;
        default:
            return format == FourCC("tx3g")   ? kTimedTextFields
                   : format == FourCC("text") ? kTextFields
                                              : kNoFields;
    }
}

/// The color table that stands behind the fields of an image description when its id is 0.
void SwapColorTable(std::vector<uint8_t>& bytes) {
    constexpr size_t kTable = ImageField::kAtoms, kEntries = kTable + 8;
    const ByteReader in(bytes);
    if (bytes.size() < kEntries || in.At(ImageField::kColorTable).BE16() != 0) return;
    const size_t end = std::min(kEntries + 8 * (in.At(kTable + 6).BE16() + size_t(1)), bytes.size());
    std::reverse(&bytes[kTable], &bytes[kTable + 4]);
    for (size_t i = kTable + 4; i + 2 <= end; i += 2) std::swap(bytes[i], bytes[i + 1]);
}

/// Many QuickTime files have the description of timed text under the name of QuickTime's own text.
bool IsMisnamedTimedText(std::span<const uint8_t> description) {
    constexpr size_t kFontTable = 50;
    const ByteReader in(description);
    return in.At(4).BE32() == FourCC("text") && in.At(kFontTable).BE32() == FourCC("ftab");
}

}  // namespace

std::vector<uint8_t> MakeHostOrderDescription(std::span<const uint8_t> stored, OSType mediaType) {
    std::vector<uint8_t> bytes(stored.begin(), stored.end());
    if (bytes.size() < 16) return bytes;
    if (IsMisnamedTimedText(bytes)) std::ranges::copy(std::string_view("tx3g"), &bytes[4]);
    const ByteReader in(bytes);
    // With an atom that tells a high rate, version 1 has only the fields of version 0.
    if (mediaType == FourCC("soun") && bytes.size() >= 52 && in.At(40).BE32() == FourCC("srat"))
        bytes[17] = 0;
    const int* field = FieldsOf(mediaType, in.At(4).BE32(), in.At(16).BE16());
    const auto swapAt = [&](size_t position, int width) {
        const auto place = bytes.begin() + ptrdiff_t(position);
        if (position + size_t(width) <= bytes.size()) std::reverse(place, place + width);
    };
    swapAt(0, 4);
    swapAt(4, 4);
    swapAt(14, 2);
    for (size_t position = 16; *field != 0; position += size_t(std::abs(*field++))) {
        if (*field > 0) swapAt(position, *field);
    }
    if (mediaType == FourCC("vide")) SwapColorTable(bytes);
    return bytes;
}

SampleDescriptionReader::SampleDescriptionReader(std::span<const uint8_t> description) : bytes_(description) {
    uint32_t size = Get32(0);
    bigEndian_ = size > 0xFFFF;  // no description is that long, so the bytes stand the other way round
    if (bigEndian_) size = Get32(0);
    bytes_ = bytes_.first(std::min<size_t>(size, bytes_.size()));
}

uint16_t SampleDescriptionReader::Get16(size_t offset) const {
    ByteReader field = ByteReader(bytes_).At(offset);
    return bigEndian_ ? field.BE16() : field.LE16();
}

uint32_t SampleDescriptionReader::Get32(size_t offset) const {
    ByteReader field = ByteReader(bytes_).At(offset);
    return bigEndian_ ? field.BE32() : field.LE32();
}

double SampleDescriptionReader::GetDouble(size_t offset) const {
    ByteReader field = ByteReader(bytes_).At(offset);
    return std::bit_cast<double>(bigEndian_ ? field.BE64() : field.LE64());
}

std::span<const uint8_t> SampleDescriptionReader::From(size_t offset) const {
    return bytes_.subspan(std::min(offset, bytes_.size()));
}

AtomWalker SampleDescriptionReader::GetImageAtoms() const {
    size_t start = ImageField::kAtoms;
    if (GetSize() >= start + 8 && Get16(ImageField::kColorTable) == 0) {
        const size_t lastEntry = Get16(start + 6);
        const size_t end = start + 8 + 8 * (lastEntry + 1);
        if (lastEntry <= 255 && end <= GetSize()) start = end;
    }
    return AtomWalker(From(start));
}

AtomWalker SampleDescriptionReader::GetAudioAtoms() const {
    return AtomWalker(From(AudioFixedSize(Get16(AudioField::kVersion))));
}

std::vector<uint8_t> MakeImageDescription(const ImageDescriptionFields& fields) {
    const size_t nameLength = std::min<size_t>(fields.name.size(), 31);
    ByteWriter out;
    out.Host<uint32_t>(ImageField::kAtoms).Host(fields.codec).Zeros(6).Host<uint16_t>(1);  // data reference
    out.Host<uint16_t>(1).Host(fields.revision).Host(fields.vendor);
    out.Host(fields.quality).Host(fields.quality);
    out.Host(uint16_t(fields.width)).Host(uint16_t(fields.height)).Host(k72DotsPerInch).Host(k72DotsPerInch);
    out.Zeros(4).Host<uint16_t>(1);  // data size, frames in a sample
    out.U8(uint32_t(nameLength)).Text(fields.name.substr(0, nameLength)).Zeros(31 - nameLength);
    out.Host(uint16_t(fields.depth)).Host<int16_t>(-1);  // no color table
    return out.Take();
}

std::vector<uint8_t> MakeSoundDescription(const SoundDescriptionFields& fields) {
    ByteWriter out;
    out.Host<uint32_t>(52).Host(fields.format).Zeros(6).Host<uint16_t>(1);  // data reference
    out.Host<uint16_t>(1).Zeros(6);                                         // revision, vendor
    out.Host(uint16_t(fields.channels)).Host(uint16_t(fields.sampleSize)).Host(fields.compression).Zeros(2);
    out.Host(uint32_t(fields.sampleRate) << 16);
    out.Host<uint32_t>(fields.samplesPerPacket).Host<uint32_t>(fields.bytesPerPacket);
    out.Host<uint32_t>(fields.bytesPerFrame).Host<uint32_t>(fields.bytesPerSample);
    return out.Take();
}

std::vector<uint8_t> MakeSoundDescription2(const SoundDescription2Fields& fields) {
    ByteWriter out;
    out.Host<uint32_t>(72).Host(fields.format).Zeros(6).Host<uint16_t>(1);  // data reference
    out.Host<uint16_t>(2).Zeros(6);                                         // revision, vendor
    out.Host(uint16_t(fields.channels)).Host(uint16_t(fields.sampleSize)).Host(kVariableCompression).Zeros(2);
    out.Host(uint32_t(fields.sampleRate) << 16);
    out.Host<uint32_t>(72).Host(double(fields.sampleRate)).Host<uint32_t>(fields.channels);
    out.Host<uint32_t>(0x7F000000).Host<uint32_t>(fields.bitsPerChannel).Host<uint32_t>(fields.formatFlags);
    out.Host<uint32_t>(fields.bytesPerPacket).Host<uint32_t>(fields.framesPerPacket);
    return out.Take();
}

std::vector<uint8_t> MakeTimedTextDescription(int boxWidth, int boxHeight, int fontSize) {
    ByteWriter out;
    out.Host<uint32_t>(68).Host(FourCC("tx3g")).Zeros(6).Host<uint16_t>(1);  // data reference
    out.Host<uint32_t>(0x10).U8(1).U8(0xFF);                                 // centred, at the bottom
    out.U8(0).U8(0).U8(0).U8(0x80);                                          // half transparent black
    out.Zeros(4).Host(ClampTo16(boxHeight)).Host(ClampTo16(boxWidth));       // top, left, bottom, right
    out.Zeros(4).Host<uint16_t>(1).U8(0).U8(uint32_t(std::clamp(fontSize, 0, 255)));  // font 1, plain
    out.Host<uint32_t>(0xFFFFFFFF);                                                   // opaque white
    out.BE32(22).BE32(FourCC("ftab")).BE16(1).BE16(1).U8(9).Text("Helvetica");
    return out.Take();
}

void AddImageDescriptionAtom(std::vector<uint8_t>& description, OSType type, std::span<const uint8_t> body) {
    AddAtom(description, SampleDescriptionReader(description).GetImageAtoms(), type, body, 4);
}

void AddSoundDescriptionAtom(std::vector<uint8_t>& description, OSType type, std::span<const uint8_t> body) {
    AddAtom(description, SampleDescriptionReader(description).GetAudioAtoms(), type, body, 0);
}

void AppendDescriptionBytes(std::vector<uint8_t>& description, std::span<const uint8_t> bytes) {
    description.insert(description.end(), bytes.begin(), bytes.end());
    SetHost32(description, 0, uint32_t(description.size()));
}

void SetDescriptionFormat(std::vector<uint8_t>& description, OSType format) {
    SetHost32(description, 4, format);
}

void SetDescription16(std::vector<uint8_t>& description, size_t offset, uint16_t value) {
    std::memcpy(description.data() + offset, &value, 2);
}

namespace {

enum DescriptorTag : uint8_t { kStream = 3, kDecoderConfig = 4, kDecoderInfo = 5, kSyncLayer = 6 };

// Goes behind the header of the descriptor with that tag; its length, when all of it is there.
std::optional<size_t> EnterDescriptor(std::span<const uint8_t>& in, uint8_t tag) {
    if (in.empty() || in[0] != tag) return std::nullopt;
    const auto [length, used] = ReadMPEG4DescriptorLength(in.subspan(1));
    if (length < 0 || 1 + used + size_t(length) > in.size()) return std::nullopt;
    in = in.subspan(1 + used);
    return length;
}

void PutDescriptorHeader(ByteWriter& out, uint8_t tag, size_t length, DescriptorLengths lengths) {
    out.U8(tag);
    if (lengths == DescriptorLengths::kLong) {
        for (int shift = 21; shift > 0; shift -= 7) out.U8(0x80 | (length >> shift & 0x7F));
    }
    out.U8(length & 0x7F);
}

}  // namespace

std::optional<ElementaryStreamDescriptor> ParseElementaryStreamDescriptor(std::span<const uint8_t> body) {
    constexpr size_t kStreamHeader = 3, kConfigHeader = 13;
    if (body.size() < 4) return std::nullopt;
    auto in = body.subspan(4);
    // The flags tell of a stream it depends on, an address or a clock stream; none of these is read.
    if (!EnterDescriptor(in, kStream) || in.size() < kStreamHeader || in[2] > 0x1F) return std::nullopt;
    in = in.subspan(kStreamHeader);
    if (!EnterDescriptor(in, kDecoderConfig) || in.size() < kConfigHeader) return std::nullopt;
    ElementaryStreamDescriptor stream = {in[0]};
    in = in.subspan(kConfigHeader);
    if (const auto length = EnterDescriptor(in, kDecoderInfo)) stream.config = in.first(*length);
    return stream;
}

std::vector<uint8_t> MakeElementaryStreamDescriptor(const ElementaryStreamDescriptor& stream,
                                                    uint16_t streamId, DescriptorLengths lengths) {
    const size_t header = lengths == DescriptorLengths::kLong ? 5 : 2;
    const size_t infoSize = stream.config.empty() ? 0 : header + stream.config.size();
    const size_t configSize = 13 + infoSize;
    const bool audio = stream.objectType == ElementaryStreamDescriptor::kAudio;

    ByteWriter out;
    out.Zeros(4);  // version and flags of the atom
    PutDescriptorHeader(out, kStream, 3 + header + configSize + header + 1, lengths);
    out.BE16(streamId).U8(0);
    PutDescriptorHeader(out, kDecoderConfig, configSize, lengths);
    out.U8(stream.objectType).U8(audio ? 0x15 : 0x11).Zeros(11);  // buffer size and bit rates are not known
    if (infoSize > 0) {
        PutDescriptorHeader(out, kDecoderInfo, stream.config.size(), lengths);
        out.Bytes(stream.config);
    }
    PutDescriptorHeader(out, kSyncLayer, 1, lengths);
    out.U8(2);
    return out.Take();
}
