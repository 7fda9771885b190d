#include "import/readers/avi/CAVIImporter.h"

#include "core/MediaTime.h"
#include "import/readers/avi/AVICodecs.h"
#include "import/readers/avi/AVIDescriptions.h"
#include "movies/TimeScale.h"
#include "movies/Track.h"

#include <algorithm>
#include <cmath>

namespace {

using Audio = ImporterAudioInfo;

// Only the beginning of the layer's rows depends on the format; 0 for codecs whose packets have other
// lengths.
int FixedPacketLength(const AVIWaveFormat& format, int computed) {
    switch (format.tag) {
        case 0x50:
            if (format.mpegLayer == 1) return 384;
            return format.mpegLayer >= 3 && format.sampleRate < 32000 ? 576 : 1152;
        case 0x55:
            return format.sampleRate >= 32000 ? 1152 : 576;
        case 0xFF:
        case 0x4143:
        case 0x706D:
            return 1024;
        case 0x2000:
            return 1536;
        case 0x2001:
            return computed <= 383    ? 256
                   : computed <= 767  ? 512
                   : computed <= 1535 ? 1024
                   : computed < 3072  ? 2048
                                      : 4096;
        default:
            return 0;
    }
}

int PCMFlags(int bits) {
    const int packing = bits % 8 == 0 ? Audio::kPacked : Audio::kAlignedHigh;
    return bits <= 8 ? packing : packing | Audio::kSigned;
}

}  // namespace

AVITimeBase SnapNTSCTimeBase(AVITimeBase base) {
    if (base.numerator <= 0 || base.denominator <= 0) return base;
    switch (MultiplyDivide(base.denominator, 1000, base.numerator)) {
        case 59940:
            return {1001, 60000};
        case 29970:
            return {1001, 30000};
        case 23976:
            return {1001, 24000};
        default:
            return base;
    }
}

bool CAVIImporter::IsAVIFile(const TFSSpec& source) {
    return AVIFile(OpenSourceFile(source)).ReadHeader();
}

OSStatus CAVIImporter::OpenStreams(int32_t) {
    avi_.emplace(file_);
    return avi_->ReadHeader() ? avi_->ReadStreams() : kErrNoUsableStream;
}

// The stream's own, else such that the pictures last as long as the audio.
AVITimeBase CAVIImporter::GetVideoTimeBase() const {
    const AVIStream* video = avi_->GetVideo();
    if (video && video->scale > 0 && video->rate > 0) return {video->scale, video->rate};
    if (!video || avi_->GetAudio().empty() || avi_->GetAudio()[0].index.empty()) return {};
    const AVIStream& audio = avi_->GetAudio()[0];
    const auto frames = int64_t(video->index.size());
    const AVITimeBase base =
        audio.IsTimedByChunk()
            ? AVITimeBase{int64_t(audio.index.size()) * audio.scale, int64_t(audio.rate) * frames}
            : AVITimeBase{audio.totalBytes, int64_t(double(frames) * audio.GetBytesPerSecond())};
    return base.numerator > 0 && base.denominator > 0 ? base : AVITimeBase();
}

ImporterVideoInfo CAVIImporter::GetVideoInfo() const {
    constexpr uint32_t kMaxValue = 4096;
    constexpr double kUsualRate = 30;
    const AVIStream* stream = avi_->GetVideo();
    if (!stream || stream->codec == 0 || stream->index.empty()) return {};
    const AVIBitmapFormat format(stream->format);
    const int64_t height = std::abs(int64_t(format.height));  // negative for pictures from the top down
    if (format.width <= 0 || format.width > INT16_MAX || height == 0 || height > INT16_MAX) return {};

    ImporterVideoInfo info;
    info.codec = stream->codec;
    info.width = format.width;
    info.height = int32_t(height);
    const AVITimeBase base = GetVideoTimeBase();
    info.frameRate = double(base.denominator) / double(base.numerator);
    if (info.frameRate < 1) info.frameRate = kUsualRate;
    const AVIMainHeader& shown = avi_->GetMainHeader();
    const bool isScaled = int64_t(shown.width) != info.width || int64_t(shown.height) != info.height;
    if (isScaled && shown.width - 1 < kMaxValue && shown.height - 1 < kMaxValue) {
        info.pixelRatio = std::clamp(info.width * (double(shown.height) / shown.width) / info.height,
                                     1 / kMaxPixelRatio, kMaxPixelRatio);
    }
    return info;
}

ImporterAudioInfo CAVIImporter::GetAudioInfo(const AVIStream& stream) const {
    const AVIWaveFormat format(stream.format);
    if (stream.codec == 0 || stream.index.empty() || format.sampleRate == 0 || format.channels == 0)
        return {};
    if (format.sampleRate > ImporterAudioInfo::kMaxSampleRate) return {.refusedCodec = stream.codec};
    ImporterAudioInfo info;
    info.codec = stream.codec;
    info.sampleRate = format.sampleRate;
    info.channels = format.channels;
    info.bitsPerSample = format.bitsPerSample > 0 ? format.bitsPerSample : format.tag == 3 ? 32 : 16;
    info.bytesPerPacket = stream.isHalfOfDV ? int32_t(stream.sampleSize) : std::max(format.blockAlign, 1);
    info.language = AVILanguageCode(stream.language);
    info.name = TCFString::FromDamagedUTF8(stream.name);
    info.start = stream.GetStartSeconds();

    double samples = 1;
    if (stream.isHalfOfDV || stream.IsTimedByChunk()) {
        if (stream.rate > 0) samples = double(format.sampleRate) * stream.scale / stream.rate;
        if (stream.isHalfOfDV) samples = std::ceil(samples);
    } else if (stream.GetBytesPerSecond() > 0) {
        samples = double(info.bytesPerPacket) * format.sampleRate / stream.GetBytesPerSecond();
    }
    const int computed = int(std::clamp(std::round(samples), 1.0, 1e9));
    const int fixed = FixedPacketLength(format, computed);
    info.samplesPerPacket = fixed > 0 ? fixed : computed;
    if (fixed > 0) info.bitsPerSample = 16;
    if (format.tag == 1) info.formatFlags = PCMFlags(info.bitsPerSample);
    if (format.tag == 3) info.formatFlags = Audio::kFloat | Audio::kPacked;
    if (format.tag >= 0x160 && format.tag <= 0x163) {  // Windows Media: blocks of 128 samples
        info.bitsPerSample = format.bitsPerSample;
        info.samplesPerPacket = std::max((computed + 64) / 128 * 128, 1);
    }
    return info;
}

ImporterSubtitleInfo CAVIImporter::GetSubtitleInfo(const AVIStream& stream) const {
    const AVIBitmapFormat format(stream.format);
    const auto pixels = [](int32_t size) { return std::clamp<int32_t>(size, 0, INT16_MAX); };
    return {.codec = stream.codec,
            .width = pixels(format.width),
            .height = pixels(format.height),
            .language = AVILanguageCode(stream.language),
            .name = TCFString::FromDamagedUTF8(stream.name)};
}

ImporterMovieInfo CAVIImporter::DescribeStreams() {
    ImporterMovieInfo info;
    info.duration = avi_->GetDuration();
    info.video = GetVideoInfo();
    info.hasOtherVideo = avi_->HasOtherVideo();
    for (const AVIStream& stream : avi_->GetAudio()) info.audio.push_back(GetAudioInfo(stream));
    for (const AVIStream& stream : avi_->GetSubtitles()) info.subtitles.push_back(GetSubtitleInfo(stream));
    return info;
}

ReaderKeyFrame CAVIImporter::FindKeyFrame(int64_t time) {
    const ImporterVideoInfo info = GetVideoInfo();
    if (info.codec == 0) return {};
    const AVIStream& stream = *avi_->GetVideo();
    const auto vc1 = ParseVC1BitmapFormat(stream.codec, stream.format, info.width, info.height);
    const auto duration = int64_t(avi_->GetDuration() * kTicksPerSecond);
    if (time >= duration) time = duration - kTicksPerSecond;
    time = std::max<int64_t>(time, 0);
    const AVITimeBase base = SnapNTSCTimeBase(GetVideoTimeBase());
    const auto first = size_t(MultiplyDivide(int64_t(stream.index.size()), time, duration, Rounding::kDown));
    for (size_t i = first; i < stream.index.size(); ++i) {
        const AVIIndexEntry& entry = stream.index[i];
        const int64_t entryTime =
            MultiplyDivide(int64_t(i) * base.numerator, kTicksPerSecond, base.denominator);
        if (entry.size == 0 || (!entry.isKeyFrame && i > 0) || entryTime < time) continue;
        if (!keyFrameDescription_) keyFrameDescription_ = Handle(MakeAVIImageDescription(info, stream));
        const auto bytes = avi_->Read(entry.offset, entry.size);
        if (bytes.empty()) return {};
        if (!vc1 || IsKeyFrame(ClassifyVC1Frame(bytes, *vc1)))
            return {bytes, keyFrameDescription_, entryTime};
    }
    return {};
}
