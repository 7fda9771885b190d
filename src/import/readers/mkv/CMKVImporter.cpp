#include "import/readers/mkv/CMKVImporter.h"

#include "core/Refusals.h"
#include "import/readers/mkv/MatroskaCodecs.h"
#include "import/readers/mkv/MatroskaDescriptions.h"
#include "media/mp4/SampleDescription.h"
#include "movies/Track.h"
#include "movies/decode/DescribedCodec.h"
#include "platform/codecs/Decoders.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

namespace {

// The line "size: 720x576" in the text that VobSub tracks keep of their index.
void ReadVobSubSize(const std::vector<uint8_t>& index, ImporterSubtitleInfo& info) {
    const std::string text(index.begin(), index.end());
    const size_t line = text.find("size:");
    int width = 0, height = 0;
    if (line == std::string::npos || std::sscanf(text.c_str() + line, "size: %dx%d", &width, &height) != 2)
        return;
    if (width < 1 || height < 1 || width > INT16_MAX || height > INT16_MAX) return;
    info.width = width;
    info.height = height;
}

/// Some programs store none of the description that these pictures can't be read without.
bool LacksDescription(const MatroskaStream& video) {
    constexpr OSType kDescribed[] = {FourCC("rle "), FourCC("8BPS"), FourCC("AVUI")};
    if (!std::ranges::count(kDescribed, video.codec)) return false;
    const auto description = MakeMatroskaImageDescription({.codec = video.codec}, video.entry);
    return SampleDescriptionReader(description).Get16(ImageField::kDepth) == 0;
}

}  // namespace

bool CMKVImporter::IsMatroskaFile(const TFSSpec& source) {
    return MatroskaFile(OpenSourceFile(source)).ReadHeader() == noErr;
}

OSType CMKVImporter::GetRefusedVideoCodec() const {
    const MatroskaStream* video = matroska_ ? matroska_->GetVideo() : nullptr;
    if (video && LacksDescription(*video)) return video->codec;
    return video && video->codec == 0 ? NameUnknownMatroskaCodec(video->entry.CodecID) : 0;
}

OSType CMKVImporter::GetRefusedAudioCodec() const {
    if (!matroska_ || matroska_->GetAudio().empty()) return 0;
    const MatroskaStream& audio = matroska_->GetAudio()[0];
    return audio.codec == 0 ? NameUnknownMatroskaCodec(audio.entry.CodecID) : 0;
}

bool CMKVImporter::IsScanning() const {
    return matroska_ && !matroska_->IsIndexed();
}

double CMKVImporter::GetScanProgress() const {
    if (!IsScanning()) return 1.0;
    return double(matroska_->GetParsedClusterCount()) / double(matroska_->GetClusters().size());
}

OSStatus CMKVImporter::OpenStreams(int32_t scanAmount) {
    matroska_.emplace(file_);
    OSStatus status = matroska_->ReadHeader();
    if (status == noErr) status = matroska_->ReadSegment();
    if (status != noErr) return status;

    const MatroskaStream* video = matroska_->GetVideo();
    const auto& audio = matroska_->GetAudio();
    if ((video && video->codec == 0) || (!audio.empty() && audio[0].codec == 0))
        return Missing("codec that can be read from Matroska");
    if (video) probe_ = MatroskaFrameProbe::ForStream(*video);
    for (int32_t i = 0; IsScanning() && (scanAmount < 0 || i < std::max(scanAmount, 1)); ++i) ScanStep();
    return noErr;
}

CMKVImporter::Span CMKVImporter::MeasureStream(const MatroskaStream& stream) {
    constexpr int64_t kEnoughFrames = 100;
    Span span;
    int64_t start = 0, end = 0;
    int lastBlock = 1;
    for (size_t i = 0; i < matroska_->GetClusters().size() && !matroska_->IsIndexed(); ++i) {
        if (span.frames < kEnoughFrames) matroska_->ParseCluster(i);
        const MatroskaCluster& cluster = matroska_->GetClusters()[i];
        for (const MatroskaBlock& block : cluster.blocks) {
            if (block.trackNumber != stream.entry.TrackNumber) continue;
            const int64_t time = cluster.GetTime(block);
            if (span.frames == 0) {
                start = end = time;
                span.firstPosition = block.position;
                span.firstSize = block.GetFrameSize(0);
            }
            end = std::max(end, time);
            lastBlock = block.GetFrameCount();
            span.frames += lastBlock;
        }
    }
    if (!matroska_->IsIndexed()) {
        span.frames = std::max<int64_t>(span.frames - (lastBlock - 1), 0);
        span.duration = end - start;
        span.start = start;
        return span;
    }
    const auto& samples = stream.samples;
    return samples.empty() ? Span()
                           : Span{.frames = int64_t(samples.size()),
                                  .duration = samples.back().time - samples.front().time,
                                  .start = samples.front().time,
                                  .firstPosition = samples.front().position,
                                  .firstSize = samples.front().size};
}

double CMKVImporter::GetDuration() const {
    const MatroskaClock& clock = matroska_->GetClock();
    const auto duration = [&](const std::vector<MatroskaSample>& samples) {
        const int64_t span = samples.back().time - samples.front().time;
        return span > 0 ? clock.GetSeconds(double(span)) : double(samples.size() - 1) / 30;
    };
    const MatroskaStream* video = matroska_->GetVideo();
    const auto& audio = matroska_->GetAudio();
    const auto& clusters = matroska_->GetClusters();
    double seconds = 0;
    if (video && video->samples.size() >= 2) {
        seconds = duration(video->samples);
    } else if (!audio.empty() && audio[0].samples.size() >= 2) {
        seconds = duration(audio[0].samples);
    } else if (clusters.size() < 2) {
        seconds = clock.GetSeconds(std::trunc(matroska_->GetStatedDuration()));
    } else {
        // The last cluster's own length is known only from the stated duration; blocks lie at most INT16_MAX
        // behind their cluster's time.
        const int64_t span = clusters.back().GetTime() - clusters.front().GetTime();
        const double stated = std::trunc(matroska_->GetStatedDuration());
        const bool isStatedRight = stated > double(span) && stated - double(span) <= INT16_MAX;
        seconds = span > 0 ? clock.GetSeconds(isStatedRight ? stated : double(span))
                           : double(clusters.size() - 1) * 2;
    }
    return std::max(seconds, 1.0);
}

// Of pictures whose size the container doesn't tell.
CodedPictureSize CMKVImporter::ReadVideoSize(const Span& span) {
    const MatroskaStream& stream = *matroska_->GetVideo();
    const auto description = MakeMatroskaImageDescription({.codec = stream.codec}, stream.entry);
    return ReadCodedSize(description, [&] {
        return platform::Packet(matroska_->ReadFrame(stream, span.firstPosition, span.firstSize));
    });
}

ImporterVideoInfo CMKVImporter::GetVideoInfo() {
    constexpr double kUsualRate = 30;
    const MatroskaStream* stream = matroska_->GetVideo();
    if (!stream || stream->codec == 0 || LacksDescription(*stream)) return {};
    MatroskaVideo video = stream->entry.Video;
    const auto isSize = [](uint64_t pixels) { return pixels > 0 && pixels <= INT16_MAX; };
    const Span span = MeasureStream(*stream);
    if (span.frames > 0 && (video.PixelWidth == 0 || video.PixelHeight == 0)) {
        const CodedPictureSize coded = ReadVideoSize(span);
        video.PixelWidth = uint64_t(coded.width);
        video.PixelHeight = uint64_t(coded.height);
    }
    if (span.frames == 0 || !isSize(video.PixelWidth) || !isSize(video.PixelHeight)) return {};

    ImporterVideoInfo info;
    info.codec = stream->codec;
    info.width = int32_t(video.PixelWidth);
    info.height = int32_t(video.PixelHeight);
    if (video.DisplayWidth == 0) video.DisplayWidth = video.PixelWidth;
    if (video.DisplayHeight == 0) video.DisplayHeight = video.PixelHeight;
    if (video.DisplayWidth != video.PixelWidth || video.DisplayHeight != video.PixelHeight) {
        info.pixelRatio = double(video.PixelWidth) *
                          (double(video.DisplayHeight) / double(video.DisplayWidth)) /
                          double(video.PixelHeight);
        if (info.pixelRatio > kMaxPixelRatio || info.pixelRatio < 1 / kMaxPixelRatio) info.pixelRatio = 1;
    }
    const auto frameDuration = double(stream->entry.DefaultDuration);  // nanoseconds
    info.frameRate = frameDuration > 0 ? 1e9 / frameDuration : video.FrameRate;
    if (span.duration > 0) {
        info.frameRate = double(span.frames - 1) / matroska_->GetClock().GetSeconds(double(span.duration));
    }
    if (!(info.frameRate >= 1)) info.frameRate = kUsualRate;
    info.interlaced = video.FlagInterlaced == MatroskaVideo::kInterlaced;
    return info;
}

ImporterAudioInfo CMKVImporter::GetAudioInfo(const MatroskaStream& stream) {
    MatroskaAudio audio = stream.entry.Audio.value_or(MatroskaAudio());
    const Span span = MeasureStream(stream);
    ImporterAudioInfo info;
    if (span.frames == 0) return {};
    info.refusedCodec = stream.codec ? stream.codec : NameUnknownMatroskaCodec(stream.entry.CodecID);
    // Some writers leave out what the codec says itself, or say it wrong.
    const MatroskaCodedAudio coded =
        ReadMatroskaCodedAudio(stream.codec, stream.entry.CodecPrivate,
                               matroska_->ReadFrame(stream, span.firstPosition, span.firstSize));
    if (coded.sampleRate > 0)
        audio.SamplingFrequency = coded.sampleRate;
    else if (audio.SamplingFrequency == 0)
        audio.SamplingFrequency = MatroskaAudio().SamplingFrequency;
    if (coded.channels > 0) audio.Channels = uint64_t(coded.channels);
    if (!(audio.SamplingFrequency >= 1 && audio.SamplingFrequency <= ImporterAudioInfo::kMaxSampleRate))
        return info;
    if (audio.Channels < 1 || audio.Channels > 255) return info;
    info.sampleRate = int32_t(std::lround(audio.SamplingFrequency));
    info.channels = int32_t(audio.Channels);
    const double seconds = matroska_->GetClock().GetSeconds(double(span.duration));
    const double meanSamples = span.frames > 1 ? info.sampleRate * seconds / double(span.frames - 1) : 0;
    SetMatroskaPacketLayout(stream.entry, int32_t(std::clamp(std::round(meanSamples), 0.0, 1e9)), info);
    info.codec = stream.codec;
    info.bytesPerPacket = 1;
    info.language = MatroskaLanguageCode(stream.entry.Language);
    info.kind = stream.entry.FlagVisualImpaired    ? kAudioDescription
                : stream.entry.FlagCommentary      ? kAudioCommentary
                : stream.entry.FlagHearingImpaired ? kAudioForHardOfHearing
                                                   : 0;
    info.name = TCFString::FromDamagedUTF8(stream.entry.Name);
    info.isDefault = stream.entry.FlagDefault;
    info.start = matroska_->GetClock().GetSeconds(double(span.start));
    return info;
}

ImporterSubtitleInfo CMKVImporter::GetSubtitleInfo(const MatroskaStream& stream) const {
    ImporterSubtitleInfo info;
    info.codec = stream.codec;
    info.language = MatroskaLanguageCode(stream.entry.Language);
    info.kind = stream.entry.FlagForced            ? kForcedSubtitles
                : stream.entry.FlagCommentary      ? kSubtitleCommentary
                : stream.entry.FlagHearingImpaired ? kSubtitlesForDeaf
                                                   : 0;
    info.name = TCFString::FromDamagedUTF8(stream.entry.Name);
    info.isDefault = stream.entry.FlagDefault;
    if (stream.entry.CodecID.starts_with("S_VOBSUB")) ReadVobSubSize(stream.entry.CodecPrivate, info);
    const MatroskaStream* video = matroska_->GetVideo();
    if (info.width == 0 && !IsTextSubtitle(stream.codec) && video) {
        info.width = int32_t(std::min<uint64_t>(video->entry.Video.PixelWidth, INT16_MAX));
        info.height = int32_t(std::min<uint64_t>(video->entry.Video.PixelHeight, INT16_MAX));
    }
    return info;
}

int32_t CMKVImporter::FindHeardRate(const MatroskaStream& stream, const ImporterAudioInfo& audio) {
    const Span span = MeasureStream(stream);
    return platform::FindHeardAACRate(
        DescribeAudioCodec(MakeMatroskaSoundDescription(audio, stream.entry)),
        platform::Packet(matroska_->ReadFrame(stream, span.firstPosition, span.firstSize)));
}

ImporterMovieInfo CMKVImporter::DescribeStreams() {
    ImporterMovieInfo info;
    info.duration = GetDuration();
    info.video = GetVideoInfo();
    if (info.video.codec != 0 && matroska_->GetVideo()->entry.Video.GetQuarterTurns() % 2 != 0) {
        std::swap(info.video.width, info.video.height);
        info.video.pixelRatio = 1 / info.video.pixelRatio;
    }
    info.hasOtherVideo = matroska_->HasOtherVideo();
    info.hasPartsInOtherFiles = matroska_->HasPartsInOtherFiles();
    for (const MatroskaStream& stream : matroska_->GetAudio()) {
        ImporterAudioInfo& audio = info.audio.emplace_back(GetAudioInfo(stream));
        if (audio.codec == FourCC("mp4a")) audio.sampleRate = FindHeardRate(stream, audio);
    }
    for (const MatroskaStream& stream : matroska_->GetSubtitles())
        info.subtitles.push_back(GetSubtitleInfo(stream));
    return info;
}

ReaderKeyFrame CMKVImporter::FindKeyFrame(int64_t time) {
    const MatroskaStream* video = matroska_->GetVideo();
    if (!keyFrameDescription_) {
        const ImporterVideoInfo info = GetVideoInfo();
        if (info.codec == 0) return {};
        keyFrameDescription_ =
            Handle(MakeMatroskaImageDescription(info, video->entry, MatroskaPacking::kUndone));
    }
    // Before the index is complete, the clusters from that time on are looked through.
    const auto& clusters = matroska_->GetClusters();
    const auto later =
        std::ranges::find_if(clusters, [&](const auto& c) { return ToTicks(c.GetTime()) > time; });
    for (size_t i = later == clusters.begin() ? 0 : size_t(later - clusters.begin()) - 1; i < clusters.size();
         ++i) {
        if (!matroska_->IsIndexed()) matroska_->ParseCluster(i);
        if (matroska_->IsIndexed()) break;
        for (const MatroskaBlock& block : clusters[i].blocks) {
            const int64_t blockTime = clusters[i].GetTime(block);
            if (block.trackNumber != video->entry.TrackNumber || ToTicks(blockTime) < time) continue;
            if (!matroska_->IsKeyBlock(block, blockTime)) continue;
            const auto frame = ReadKeyFrame(block.position, block.GetFrameSize(0), blockTime);
            if (!frame.bytes.empty()) return frame;
        }
    }
    if (!matroska_->IsIndexed()) return {};
    for (const MatroskaSample& sample : video->samples) {
        const int64_t shown = matroska_->GetDisplayTime(sample);
        if (!sample.isKeyFrame || ToTicks(shown) < time) continue;
        const auto frame = ReadKeyFrame(sample.position, sample.size, shown);
        if (!frame.bytes.empty()) return frame;
    }
    return {};
}

// Without bytes when the frame turns out to be none that a decoder can start with.
ReaderKeyFrame CMKVImporter::ReadKeyFrame(int64_t position, int64_t size, int64_t timeCode) {
    const auto bytes = matroska_->ReadFrame(*matroska_->GetVideo(), position, size);
    if (probe_ && !IsKeyFrame(probe_->Classify(bytes))) return {};
    const MatroskaVideo& video = matroska_->GetVideo()->entry.Video;
    return {bytes, keyFrameDescription_, ToTicks(timeCode), video.GetQuarterTurns() * 90, video.IsMirrored()};
}
