#include "media/mpeg/StreamPieces.h"

#include "core/Errors.h"
#include "core/MediaTime.h"
#include "media/mpeg/CMPSProvider.h"
#include "media/mpeg/MPEGAnalysis.h"
#include "media/mpeg/MPSFileInfo.h"
#include "media/mpeg/StreamKinds.h"
#include "media/mpeg/analysis/ContainerDetection.h"
#include "media/mpeg/splitting/TornPictures.h"
#include "media/mpeg/timestamps/Timestamp.h"
#include "media/sources/Probes.h"
#include "media/sources/SourceFiles.h"

#include <algorithm>
#include <array>

namespace {

/// When the next picture from a position on is shown that can be decoded alone.
int64_t ReadToKeyPicture(CMPSProvider& provider, int64_t position) {
    const MPSAccessUnit* unit = provider.ReadNextFrame();
    while (unit && !(unit->canStart && unit->position >= position)) unit = provider.ReadNextFrame();
    return unit ? unit->time : kNoTime;
}

/// The last picture that begins before a position of a raw stream, behind those that it may need: a key
/// picture, and as many others as a decoder remembers. None when the next one doesn't follow it.
std::vector<platform::Packet> ReadLastPictures(const std::shared_ptr<CBigFile>& file, OSType codec,
                                               int64_t position) {
    constexpr int64_t kLongestGroup = 64 << 20;
    constexpr size_t kMostPictures = 40;
    CMPSProvider provider;
    if (const OSStatus status = provider.OpenStream({}, codec, 0, CMPSDemuxer::kElementaryStreamID, {}, file))
        ThrowLException(status);
    std::vector<platform::Packet> pictures;
    const auto add = [&](const MPSAccessUnit& unit) {
        platform::Packet& picture = pictures.emplace_back(unit.bytes);
        picture.pts = unit.position;
        picture.key = unit.canStart;
    };
    const MPSAccessUnit* unit = provider.ReadNextFrame();
    if (unit) add(*unit);  // some streams have their headers there only
    provider.Seek(std::max<int64_t>(position - kLongestGroup, 0));
    while ((unit = provider.ReadNextFrame()) && unit->position < position) {
        add(*unit);
        if (pictures.size() > kMostPictures) pictures.erase(pictures.begin() + (pictures[2].key ? 1 : 2));
    }
    if (unit && (unit->followsGap || unit->mayFollowGap)) pictures.clear();
    return pictures;
}

}  // namespace

bool IsContinuedBy(const TFSSpec& piece, const TFSSpec& next) try {
    constexpr int64_t kNear = 4 << 20;
    if (CVOBFile::IsSetPartFile(piece)) return false;  // read with its whole set
    const int64_t joint = OpenMPEGFile(piece)->GetLength();
    CMPSDemuxer demuxer;
    if (demuxer.Open({}, {}, OpenMPEGPieces(std::array{piece, next})) != noErr) return false;
    demuxer.SetEnd(joint + kNear);
    demuxer.Seek(joint - kNear);
    int64_t last = -1, largestStep = 0;  // of decoding times
    int64_t unreadable = 0;
    uint32_t losses = 0;
    MPSPacket packet;
    while (demuxer.ReadNextPacket(packet)) {
        if (packet.pts == 0 || !packet.IsVideo()) continue;
        if (last < 0) demuxer.SelectStreams({&packet.streamID, 1});  // others may be scrambled
        const int64_t time = packet.dts != 0 ? packet.dts : packet.pts;
        const int64_t step = last < 0 ? 0 : (time - last) & kTimestampMask;
        if (packet.position >= joint) {
            return step > 0 && step <= 2 * largestStep && demuxer.GetUnreadableBytes() == unreadable &&
                   (packet.losses == losses || BeginsWithTables(*OpenMPEGFile(next)));
        }
        if (step <= kTicksPerSecond) largestStep = std::max(largestStep, step);
        last = time;
        losses = packet.losses;
        unreadable = demuxer.GetUnreadableBytes();
    }
    return false;
} catch (const LException&) {
    return false;
}

bool GoesOnInPicture(std::span<const TFSSpec> pieces) try {
    const std::optional<ElementaryStreamProbe> probe = ProbeElementaryStream(pieces.front());
    if (!probe) return false;
    const int64_t joint = OpenMPEGPieces(pieces.first(pieces.size() - 1))->GetLength();
    std::vector<platform::Packet> pictures = ReadLastPictures(OpenMPEGPieces(pieces), probe->codec, joint);
    if (pictures.empty()) return false;
    const std::string decoder = GetDecoderName(probe->codec);
    platform::Packet& last = pictures.back();
    const auto sizeBefore = size_t(joint - last.pts);
    if (last.Size() <= sizeBefore || !IsLastWhole(pictures, decoder)) return false;
    last = last.Slice(0, sizeBefore);
    return !IsLastWhole(pictures, decoder);
} catch (const LException&) {
    return false;
}

std::vector<PieceTime> FindPieceTimes(std::span<const TFSSpec> pieces, int32_t program) {
    const MPSFileInfo first = AnalyzeMPEGStreams(pieces.front(), program).info;
    const OSType codec = first.video.codec;
    const int32_t id = first.video.streamID;
    CMPSProvider film;
    if (const OSStatus status = film.OpenStream({}, codec, 0, id, {}, OpenMPEGPieces(pieces)))
        ThrowLException(status);

    std::vector<PieceTime> times = {{}};
    for (size_t i = 0; i < pieces.size(); ++i) {
        const int64_t end = times[i].zero + AnalyzeMPEGStreams(pieces[i], program).info.duration;
        PieceTime next{end, end};
        CMPSProvider alone;
        if (i + 1 < pieces.size() && alone.OpenStream(pieces[i + 1], codec, 0, id) == noErr) {
            const int64_t position = OpenMPEGPieces(pieces.first(i + 1))->GetLength();
            const int64_t inPiece = ReadToKeyPicture(alone, 0);
            const int64_t inFilm = inPiece == kNoTime ? inPiece : ReadToKeyPicture(film, position);
            if (inFilm != kNoTime) next.zero = inFilm - inPiece;
            next.begin = std::min(next.begin, next.zero);
        }
        times.push_back(next);
    }
    return times;
}
