#include "media/sources/Probes.h"

#include "Lib/AV/ts/TSPacket.h"
#include "core/ASCII.h"
#include "core/ByteReader.h"
#include "core/Errors.h"
#include "media/mp4/Atoms.h"
#include "media/mpeg/CMPSDemuxer.h"
#include "media/mpeg/analysis/ContainerDetection.h"
#include "media/sources/Recordings.h"
#include "media/sources/SourceFiles.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr size_t kFirstPackets = 1024, kFirstBlock = 65536, kFirstMegabyte = 1 << 20;

/// The open file, or one of our own for the length of a probe.
class ProbedFile {
public:
    ProbedFile(const TFSSpec& location, CBigFile* openFile) : file_(openFile) {
        if (file_) return;
        own_ = std::make_shared<CBigFile>(location);
        own_->OpenDataFork();
        file_ = own_.get();
    }
    CBigFile& operator*() const { return *file_; }
    /// For what shares its file; the caller's own stays the caller's.
    std::shared_ptr<CBigFile> Share() const {
        return own_ ? own_ : std::shared_ptr<CBigFile>(std::shared_ptr<CBigFile>(), file_);
    }

private:
    CBigFile* file_;
    std::shared_ptr<CBigFile> own_;
};

/// A probe never throws: what can't be read is none of ours.
template <class Probe>
auto Guarded(const Probe& probe) -> decltype(probe()) {
    try {
        return probe();
    } catch (const LException&) {
        return {};
    }
}

int32_t TrackNumberFromName(const TFSSpec& location) {
    const std::string& name = location.GetNameBytes();
    if (name.size() < 7 || strncasecmp(name.c_str(), "AVSEQ", 5) != 0) return 0;
    const auto digit = [&](size_t i) { return IsDigit(name[i]) ? name[i] - '0' : -1; };
    return digit(5) < 0 || digit(6) < 0 ? 0 : digit(5) * 10 + digit(6);
}

/// The first packet of the recorder's own section.
bool HasRecorderSection(std::span<const uint8_t> bytes, size_t first, size_t packetSize) {
    constexpr int kRecordingPID = 0x1FFE;
    for (size_t at = first; at + av::kTSPacketSize <= bytes.size(); at += packetSize) {
        const av::TSPacketRef packet{&bytes[at]};
        if (packet.GetPID() != kRecordingPID || !packet.StartsUnit()) continue;
        const std::span<const uint8_t> payload = av::TSPacketGetPayload(packet);
        // Behind the pointer field: the table id, and after 8 bytes of header the magic.
        const ByteReader in(payload);
        if (in.At(1).U8() == 0xFE && in.At(9).BE32() == FourCC("Gorm")) return true;
    }
    return false;
}

}  // namespace

std::optional<VideoCDProbe> ProbeVideoCD(const TFSSpec& location, CBigFile* openFile) {
    return Guarded([&]() -> std::optional<VideoCDProbe> {
        const ProbedFile file(location, openFile);
        const bool isTrack = dynamic_cast<CVCDFile*>(&*file) || CVCDFile::FindSectors(*file) >= 0;
        if (!isTrack) return {};
        return VideoCDProbe{TrackNumberFromName(location)};
    });
}

std::optional<ProgramStreamProbe> ProbeProgramStream(const TFSSpec& location, CBigFile* openFile) {
    return Guarded([&]() -> std::optional<ProgramStreamProbe> {
        const ProbedFile file(location, openFile);
        std::shared_ptr<CBigFile> stream = file.Share();
        if (CVCDFile::FindSectors(*file) >= 0 && !dynamic_cast<CVCDFile*>(&*file)) {
            stream = std::make_shared<CVCDFile>(location);
            stream->OpenDataFork();
        }
        if (DetectContainer(*stream) != ContainerKind::kProgramStream) return {};

        const TCFString name = location.GetName();
        const bool isDiscFile =
            name.EndsWithNoCase(".VOB") || name.EndsWithNoCase(".AOB") || name.EndsWithNoCase(".EVO");
        const int64_t limit = int64_t(kFirstMegabyte) * (isDiscFile ? 16 : 1);
        constexpr int64_t kSeveral = 10;
        ProgramStreamProbe result{};
        CMPSDemuxer demuxer;
        if (demuxer.Open(location, {}, stream) != noErr) return {};
        std::vector<uint8_t> video;
        bool isVideoKnown = false;
        MPSPacket packet;
        demuxer.SetEnd(limit);
        while (demuxer.GetScrambledPackets() < kSeveral && demuxer.ReadNextPacket(packet)) {
            if (isVideoKnown || packet.streamID < 0xE0 || packet.streamID > 0xEF) continue;
            video.insert(video.end(), packet.payload.begin(), packet.payload.end());
            if (const OSType codec = DetectVideoCodec(video)) {
                // Only MPEG-2 has an extension behind the sequence header.
                constexpr uint8_t kExtension[] = {0, 0, 1, 0xB5};
                result.isMPEG2 =
                    codec == FourCC("mpv ") && std::search(video.begin(), video.end(), std::begin(kExtension),
                                                           std::end(kExtension)) != video.end();
                isVideoKnown = true;
            } else if (video.size() > kFirstBlock * 4) {
                isVideoKnown = true;  // nothing that we know
            }
        }
        result.isScrambled = demuxer.GetScrambledPackets() >= kSeveral;
        return result;
    });
}

std::optional<TransportStreamProbe> ProbeTransportStream(const TFSSpec& location, CBigFile* openFile) {
    return Guarded([&]() -> std::optional<TransportStreamProbe> {
        const ProbedFile file(location, openFile);
        const std::optional<TransportLayout> layout = TransportLayout::Find(*file);
        if (!layout) return {};
        std::vector<uint8_t> bytes(kFirstMegabyte);
        bytes.resize((*file).ReadAtMost(bytes.data(), bytes.size(), layout->first));
        return TransportStreamProbe{HasRecorderSection(bytes, layout->prefixSize, layout->packetSize) ||
                                    FindRecordingFiles(location).has_value()};
    });
}

std::optional<ElementaryStreamProbe> ProbeElementaryStream(const TFSSpec& location, CBigFile* openFile) {
    return Guarded([&]() -> std::optional<ElementaryStreamProbe> {
        const ProbedFile file(location, openFile);
        // Containers hold such streams, too, but only a raw one begins with a start code.
        std::vector<uint8_t> bytes = ReadBeginning(*file, kFirstPackets);
        const auto start = std::find_if(bytes.begin(), bytes.end(), [](uint8_t byte) { return byte != 0; });
        if (bytes.end() - start < 3 || *start != 1 || start - bytes.begin() < 2) return {};
        constexpr uint8_t kFirstSystemCode = 0xB9;  // of program streams, and GXF has such packets
        if (start[1] >= kFirstSystemCode) return {};
        // With one of these H.265 begins, and all that is read on would be in vain.
        constexpr uint8_t kParameterSet = 0x40, kDelimiter = 0x46, kBaseLayer = 1;
        if ((start[1] == kParameterSet || start[1] == kDelimiter) && start[2] == kBaseLayer) return {};
        for (const size_t size : {kFirstMegabyte, size_t(kFarthestKeyPicture)}) {
            bytes = ReadBeginning(*file, size);
            if (FindPack(bytes) < bytes.size()) return {};
            if (const OSType codec = DetectVideoCodec(bytes)) return ElementaryStreamProbe{codec};
            if (bytes.size() < size) return {};
        }
        return {};
    });
}

MPEGSourceProbe ProbeMPEGSource(const TFSSpec& location, CBigFile* openFile) {
    MPEGSourceProbe found;
    found.videoCD = ProbeVideoCD(location, openFile);
    if (!found) found.program = ProbeProgramStream(location, openFile);
    if (!found) found.transport = ProbeTransportStream(location, openFile);
    if (!found) found.elementary = ProbeElementaryStream(location, openFile);
    return found;
}

bool ProbeASFFile(const TFSSpec& location) {
    constexpr std::array<uint8_t, 16> kHeaderObject = {0x30, 0x26, 0xB2, 0x75, 0x8E, 0x66, 0xCF, 0x11,
                                                       0xA6, 0xD9, 0x00, 0xAA, 0x00, 0x62, 0xCE, 0x6C};
    return Guarded([&] {
        const ProbedFile file(location, nullptr);
        const std::vector<uint8_t> bytes = ReadBeginning(*file, 30);
        return bytes.size() == 30 && std::equal(kHeaderObject.begin(), kHeaderObject.end(), bytes.begin());
    });
}

bool ProbeQuickTimeFile(const TFSSpec& location) {
    return Guarded([&] {
        const ProbedFile file(location, nullptr);
        const std::vector<uint8_t> bytes = ReadBeginning(*file, 16);
        ByteReader in(bytes);
        int64_t size = in.BE32();
        const OSType type = in.BE32();
        if (size == 1 && in.GetLeft() == 8) size = int64_t(in.BE64());
        if (size != 0 && (size < 8 || size > (*file).GetLength())) return false;  // 0: up to the end
        constexpr OSType kAtoms[] = {FourCC("ftyp"), FourCC("moov"), FourCC("mdat"), FourCC("wide"),
                                     FourCC("free"), FourCC("skip"), FourCC("pnot")};
        return std::find(std::begin(kAtoms), std::end(kAtoms), type) != std::end(kAtoms);
    });
}

bool ProbeHeaderlessQuickTimeFile(const TFSSpec& location) {
    return ProbeQuickTimeFile(location) && Guarded([&] {
               const ProbedFile file(location, nullptr);
               // Pictures have the same container, without that header.
               return !FindAtom(*file, {FourCC("moov")}) && !FindAtom(*file, {FourCC("meta")});
           });
}
