#include "conversion/pictures/PreviewFrames.h"

#include "Lib/AV/codecs/CodecInstance.h"
#include "Lib/AV/codecs/library/PlatformDecoder.h"
#include "core/Errors.h"
#include "core/MediaTime.h"
#include "import/FramePictures.h"
#include "import/readers/MovieTracks.h"
#include "media/bitstream/StartCodes.h"
#include "media/mpeg/CMPSProvider.h"
#include "movies/decode/SampleAdapter.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int kMaxPictures = 8;  // looked at for one that isn't black

/// List rows are small; larger pictures only cost time.
constexpr int kMaxWidth = 960, kMaxHeight = 960;

constexpr platform::VideoDecoderOptions kSingleFrames = {.lowDelay = true};

/// How far behind the wanted time a key frame is looked for.
constexpr int64_t kMaxWayToKeyFrame = 20 * kTicksPerSecond;

OSType GetCodecKind(OSType codec) {
    if (codec == FourCC("mp4v")) return av::kCodecMPEG4Video;
    if (codec == FourCC("h264")) return av::kCodecH264;
    return codec == FourCC("WVC1") ? av::kCodecVC1 : av::kCodecMPEG2Video;
}

/// Others may refer to it; in H.264 B pictures can be such, too.
bool IsReference(const MPSAccessUnit& unit) {
    constexpr int kBidirectional = 3;
    if (unit.frameType != kBidirectional) return true;
    if (unit.codec != FourCC("h264")) return false;
    NALUnitWalker units(unit.bytes);
    while (const std::optional<std::span<const uint8_t>> nal = units.Next())
        if (((*nal)[0] & 0x1F) == 1) return ((*nal)[0] & 0x60) != 0;  // a slice's nal_ref_idc
    return false;
}

struct CodedFrame : MPSAccessUnit {
    std::vector<uint8_t> copy;  // of its bytes
};

bool IsAtOrBehind(int64_t time, int64_t target) {
    constexpr int64_t kNear = kTicksPerSecond / 50;
    return time == kNoTime || time + kNear >= target;
}

/// A key frame and the few reference frames behind it: those around the target, else the next ones, else the
/// last ones before it.
std::vector<CodedFrame> ReadFramesAround(CMPSProvider& provider, int64_t target,
                                         const IsCancelled& isCancelled) {
    std::vector<CodedFrame> frames;
    bool holdsTarget = false;
    provider.SeekToTime(target);
    while (!(holdsTarget && frames.size() == kMaxPictures) && !(isCancelled && isCancelled())) {
        const MPSAccessUnit* unit = provider.ReadNextFrame();
        if (!unit || (!frames.empty() && unit->time > target + kMaxWayToKeyFrame)) break;
        if (unit->canStart && !holdsTarget) frames.clear();
        if (frames.size() == kMaxPictures || !(frames.empty() ? unit->canStart : IsReference(*unit)))
            continue;
        frames.push_back({*unit, {unit->bytes.begin(), unit->bytes.end()}});
        holdsTarget |= IsAtOrBehind(unit->time, target);
    }
    return frames;
}

TCGImage MakePicture(const av::CodecPicturePlanes& planes, const av::CodecDescription& context,
                     const MPSVideoInfo& video, double pixelRatio) {
    auto frame =
        platform::VideoFrame::Allocate(platform::PixelFormat::YUV420P, context.width, context.height);
    if (!frame) ThrowLException(kErrNoMemory);
    CopyPlanar420(planes, av::GetPlanes420(frame), frame.width, frame.height);
    frame.interlaced = context.fields.interlaced != 0;
    if (video.hasColorDescription) frame.color.matrix = video.matrixCoefficients;
    ReaderStream shape;
    if (pixelRatio > 0) shape.displayAspect = frame.width / (frame.height * pixelRatio);
    return CreateCGImageFromFrame(frame, shape, kMaxWidth, kMaxHeight);
}

}  // namespace

PreviewFrame MakeMPEGPreviewFrame(const TFSSpec& source, const MPSFileInfo& info,
                                  const CFileRangeList& ranges, double seconds,
                                  const IsCancelled& isCancelled) {
    CMPSProvider provider;
    if (const OSStatus status =
            provider.OpenStream(source, info.video.codec, info.titleOrProgram, info.video.streamID, ranges))
        ThrowLException(status);
    const int64_t latest = std::max<int64_t>(0, info.duration - kTicksPerSecond / 2);
    const int64_t target = std::clamp<int64_t>(std::llround(seconds * kTicksPerSecond), 0, latest);
    const std::vector<CodedFrame> frames = ReadFramesAround(provider, target, isCancelled);
    if (frames.empty()) return {};

    av::CodecInstance codec;
    const av::CodecDescription description = {.codecKind = GetCodecKind(frames[0].codec),
                                              .pictureFormat = av::kPicturePlanar420,
                                              .width = frames[0].width,
                                              .height = frames[0].height,
                                              .frameRate = float(frames[0].frameRate)};
    if (av::CodecInstanceOpen(codec, description) != noErr) return {};
    PreviewFrame result;
    for (size_t next = 0; !(isCancelled && isCancelled()); ++next) {
        const bool isDrain = next >= frames.size();
        av::CodecPicturePlanes planes;
        if (av::CodecInstanceProcessFrame(codec, isDrain ? std::span<const uint8_t>() : frames[next].copy,
                                          &planes) == 0) {
            if (isDrain) break;
            continue;
        }
        const CodedFrame& frame =
            frames[std::min(size_t(av::CodecInstanceGetPictureInput(codec)), frames.size() - 1)];
        // Of the pictures before the target one is enough, in case no other comes.
        const bool isWanted = IsAtOrBehind(frame.time, target);
        if (!isWanted && result.picture) continue;
        if (TCGImage picture =
                MakePicture(planes, *av::CodecInstanceGetContext(codec), info.video, frame.pixelRatio))
            result = {picture, frame.time, frame.position};
        if (isWanted && result.picture && IsBrightPicture(result.picture.image)) break;
    }
    // Some streams have their headers at the start alone.
    if (!result.picture && target > 0) return MakeMPEGPreviewFrame(source, info, ranges, 0, isCancelled);
    return result;
}

PreviewFrame MakeReaderPreviewFrame(COwnReader& reader, const BasicMovieInfo& info, int64_t time) {
    ReaderStream shape;
    if (info.video.height > 0 && info.video.pixelRatio != 1) {  // else the picture may tell it
        shape.displayAspect = double(info.video.width) / (info.video.height * info.video.pixelRatio);
    }
    PreviewFrame result;
    for (int i = 0; i < kMaxPictures; ++i) {
        ReaderKeyFrame frame = reader.GetKeyFrameAtTime(time);
        if (frame.bytes.empty() && i == 0) frame = reader.GetKeyFrameAtTime(0);  // the only one is the first
        if (frame.bytes.empty()) break;
        shape.rotation = frame.rotation;
        shape.mirrored = frame.mirrored;
        const auto adapter = SampleAdapter::Create(FourCC("vide"), frame.description.GetBytes());
        const auto decoder = adapter ? OpenVideoDecoder(*adapter, info.video.codec, kSingleFrames) : nullptr;
        if (!decoder) break;
        std::vector<uint8_t> sample(size_t(GetBytesBeforeFrame(frame.description)));
        sample.insert(sample.end(), frame.bytes.begin(), frame.bytes.end());
        for (const platform::Packet& packet : adapter->Convert(platform::Packet(sample)))
            decoder->Send(packet);
        decoder->Finish();
        platform::VideoFrame decoded;
        if (decoder->Receive(decoded) == platform::DecodeResult::Done) {
            if (TCGImage picture = CreateCGImageFromFrame(decoded, shape, kMaxWidth, kMaxHeight)) {
                result = {picture, frame.time, -1};
                if (IsBrightPicture(picture.image)) break;
            }
        }
        time = frame.time + kTicksPerSecond;  // a second further on
    }
    return result;
}
