#include "conversion/PreviewFrames.h"

#include "Lib/AV/codecs/CodecInstance.h"
#include "Lib/AV/codecs/library/PlatformDecoder.h"
#include "core/MediaTime.h"
#include "import/FramePictures.h"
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

/// A picture so far behind its key frame is reached with the few frames that may be decoded.
constexpr int64_t kMaxWayFromKeyFrame = kTicksPerSecond * 3 / 4;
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

/// Decodes an MPEG source's frames, and keeps the first bright one from a time on, else the last.
class MPEGFrameGrabber {
public:
    MPEGFrameGrabber(const MPSVideoInfo& video, int64_t target) : video_(video), target_(target) {}

    bool IsDone() const { return isDone_; }
    /// With a key frame; what came before it is forgotten.
    void Begin(const MPSAccessUnit& unit) {
        av::CodecDescription description = {.codecKind = GetCodecKind(unit.codec),
                                            .pictureFormat = av::kPicturePlanar420,
                                            .width = unit.width,
                                            .height = unit.height,
                                            .inversePixelRatio = unit.pixelRatio > 0 ? float(1 / unit.pixelRatio) : 0,
                                            .frameRate = float(unit.frameRate)};
        inputs_.clear();
        isDone_ = av::CodecInstanceOpen(codec_, description) != noErr;
    }
    void Decode(const MPSAccessUnit& unit) {
        inputs_.push_back({{}, unit.time, unit.position});
        if (unit.width > 0 && unit.height > 0 && unit.pixelRatio > 0)
            shape_.displayAspect = unit.width / (unit.height * unit.pixelRatio);
        Process(unit.bytes);
    }
    void Drain() {
        while (!isDone_ && Process({})) continue;
    }
    PreviewFrame Finish() {
        Drain();
        if (!result_.picture) MakePicture();
        return result_;
    }

private:
    bool Process(std::span<const uint8_t> input) {
        av::CodecPicturePlanes planes;
        if (av::CodecInstanceProcessFrame(codec_, input, &planes) == 0) return false;
        const av::CodecDescription& context = *av::CodecInstanceGetContext(codec_);
        frame_ = platform::VideoFrame::Allocate(platform::PixelFormat::YUV420P, context.width, context.height);
        if (!frame_) ThrowLException(kErrNoMemory);
        CopyPlanar420(planes, av::GetPlanes420(frame_), frame_.width, frame_.height);
        frame_.interlaced = context.fields.interlaced != 0;
        if (video_.hasColorDescription) frame_.color.matrix = video_.matrixCoefficients;

        const auto source = size_t(av::CodecInstanceGetPictureInput(codec_));
        result_ = source < inputs_.size() ? inputs_[source] : inputs_.back();
        constexpr int64_t kNear = kTicksPerSecond / 50;
        if (result_.time == MPSAccessUnit::kNoTime || result_.time + kNear >= target_) MakePicture();
        isDone_ = result_.picture && IsBrightPicture(result_.picture.image);
        return true;
    }
    void MakePicture() {
        if (frame_) result_.picture = CreateCGImageFromFrame(frame_, shape_, kMaxWidth, kMaxHeight);
    }

    const MPSVideoInfo& video_;
    const int64_t target_;
    av::CodecInstance codec_;
    std::vector<PreviewFrame> inputs_;  // their times and positions
    ReaderStream shape_;
    platform::VideoFrame frame_;
    PreviewFrame result_;
    bool isDone_ = false;
};

}  // namespace

PreviewFrame MakeMPEGPreviewFrame(const TFSSpec& source, const MPSFileInfo& info,
                                  const CFileRangeList& ranges, double seconds,
                                  const IsCancelled& isCancelled) {
    CMPSProvider provider;
    if (const OSStatus status = provider.OpenStream(source, info.video.codec, info.titleOrProgram, info.video.streamID, ranges))
        ThrowLException(status);
    const int64_t latest = std::max<int64_t>(0, info.duration - kTicksPerSecond / 2);
    const int64_t target = std::clamp<int64_t>(std::llround(seconds * kTicksPerSecond), 0, latest);
    provider.SeekToTime(target);

    MPEGFrameGrabber grabber(info.video, target);
    bool awaitsKeyFrame = true;
    for (int decoded = 0; decoded < kMaxPictures && !grabber.IsDone() && !(isCancelled && isCancelled());) {
        const MPSAccessUnit* unit = provider.ReadNextFrame();
        if (!unit || (decoded > 0 && unit->time > target + kMaxWayToKeyFrame)) break;
        if (awaitsKeyFrame ? !unit->canStart : !IsReference(*unit)) continue;
        if (awaitsKeyFrame) grabber.Begin(*unit);
        grabber.Decode(*unit);
        // From a key frame that lies too far back the next one is the shorter way; this one stays if none comes.
        awaitsKeyFrame = ++decoded == 1 && unit->time != MPSAccessUnit::kNoTime && unit->time < target - kMaxWayFromKeyFrame;
        if (awaitsKeyFrame) grabber.Drain();
    }
    return grabber.Finish();
}

PreviewFrame MakeReaderPreviewFrame(COwnReader& reader, const BasicMovieInfo& info, int64_t time) {
    ReaderStream shape;
    if (info.video.height > 0) {
        shape.displayAspect = double(info.video.width) / (info.video.height * info.video.pixelRatio);
    }
    PreviewFrame result;
    for (int i = 0; i < kMaxPictures; ++i) {
        ReaderKeyFrame frame = reader.GetKeyFrameAtTime(time);
        if (frame.bytes.empty() && i == 0) frame = reader.GetKeyFrameAtTime(0);  // the only one is the first
        if (frame.bytes.empty()) break;
        const auto adapter = SampleAdapter::Create(FourCC("vide"), frame.description.GetBytes());
        const auto decoder = adapter ? OpenVideoDecoder(*adapter, info.video.codec, kSingleFrames) : nullptr;
        if (!decoder) break;
        for (const platform::Packet& packet : adapter->Convert(platform::Packet(frame.bytes)))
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
