// CFLVImporter finds out the formats of its streams, and makes a movie of them.
#include "import/readers/FrameTypes.h"
#include "import/readers/MovieTracks.h"
#include "import/readers/flv/CFLVImporter.h"
#include "movies/SharedTimes.h"
#include "movies/TimeScale.h"

#include <algorithm>
#include <cmath>
#include <numeric>

FLVVideoFormat CFLVImporter::DetectVideoFormat(size_t frame) {
    constexpr int64_t kHeaderBytes = 16;
    if (video_.empty()) return {};
    const FLVVideoCodec codec = video_[0].GetVideoCodec();
    if (codec != FLVVideoCodec::kAVC) {
        return ParseFLVVideo(codec, Read(video_[0], kHeaderBytes), statedWidth_, statedHeight_);
    }
    if (avcHeaders_.empty()) return {};
    const auto next = std::ranges::upper_bound(avcHeaders_, frame, {}, &DecoderHeader::firstFrame);
    const DecoderHeader& header = next == avcHeaders_.begin() ? *next : *std::prev(next);
    FLVVideoFormat format = ParseFLVVideo(codec, header.bytes, statedWidth_, statedHeight_);
    if (hasStartCodes_ && format.codec != 0) {
        format.codec = FourCC("H264");
        format.avcC.clear();
    }
    return format;
}

FLVAudioFormat CFLVImporter::DetectAudioFormat() {
    constexpr int64_t kHeaderBytes = 16;
    constexpr int32_t kSpeexFrame = 320;
    if (audio_.empty()) return {};
    const FLVFrame& first = audio_[0];
    const bool isAAC = first.GetAudioFormat() == FLVAudioCodecID::kAAC;
    const auto header = !isAAC                ? Read(first, kHeaderBytes)
                        : aacHeaders_.empty() ? std::span<const uint8_t>()
                                              : aacHeaders_[0].bytes;
    FLVAudioFormat format = ParseFLVAudio(first.flags, header, first.size);
    if (format.codec == 0) format.refusedCodec = NameFLVAudio(first.GetAudioFormat());
    if (format.codec == FourCC("XiSp") && audio_.size() > 1) {
        // A packet holds any number of frames, and only the times tell how many.
        const int64_t span = int64_t(audio_.back().timestamp) - audio_.front().timestamp;
        const double frames =
            double(span) * format.sampleRate / 1000 / double(audio_.size() - 1) / kSpeexFrame;
        format.samplesPerPacket = int32_t(std::clamp(std::round(frames), 1.0, 10.0)) * kSpeexFrame;
    }
    int64_t bytes = 0;
    for (const FLVFrame& frame : audio_) bytes += frame.size;
    format.bytesPerPacket = int32_t((bytes + int64_t(audio_.size()) - 1) / int64_t(audio_.size()));
    return format;
}

// Milliseconds from each packet of audio to the next, in ascending order.
std::vector<int64_t> CFLVImporter::GetAudioSteps() const {
    std::vector<int64_t> steps;
    for (size_t i = 1; i < audio_.size(); ++i)
        steps.push_back(int64_t(audio_[i].timestamp) - audio_[i - 1].timestamp);
    std::ranges::sort(steps);
    return steps;
}

// When packets of audio are longer or shorter than their timestamps usually say, the timestamps are wrong:
// all of them. A gap says nothing about that.
CFLVImporter::TimestampScale CFLVImporter::GetTimestampScale(const FLVAudioFormat& audio) const {
    constexpr int64_t kTolerance = 1000;  // milliseconds
    constexpr int64_t kMaxFactor = 1000;  // beyond that the times mean nothing
    if (audio_.size() < 4 || audio.codec == 0 || audio.samplesPerPacket < 1) return {};
    std::vector<int64_t> steps = GetAudioSteps();
    const double usual = double(steps[steps.size() / 2]),
                 length = audio.samplesPerPacket * 1000.0 / audio.sampleRate;
    if (std::abs(usual - length) < 1) return {};
    // Where the pictures come as often as the file states, audio is missing instead.
    if (std::abs(GetFrameRate({}) - statedFrameRate_) < 0.5) return {};
    std::erase_if(steps,
                  [&](int64_t step) { return step < 0 || double(step) > 8 * std::max(usual, length); });
    const int64_t expected = MultiplyDivide(int64_t(steps.size()) * audio.samplesPerPacket, 1000,
                                            audio.sampleRate, Rounding::kDown);
    const int64_t measured = std::accumulate(steps.begin(), steps.end(), int64_t(0));
    if (expected <= 0 || measured <= 0 || std::abs(expected - measured) < kTolerance) return {};
    if (expected / measured > kMaxFactor) return {};
    return {expected, measured};
}

double CFLVImporter::GetFrameRate(const TimestampScale& scale) const {
    constexpr double kUsual = 30;
    if (video_.size() < 2) return kUsual;
    const int64_t span = scale.Apply(int64_t(video_.back().timestamp) - video_.front().timestamp);
    if (span == 0 && statedFrameRate_ >= 1) return statedFrameRate_;
    const double rate = span != 0 ? double(video_.size() - 1) * 1000 / double(span) : 0;
    return rate < 1 ? kUsual : rate;
}

double CFLVImporter::GetDuration(const TimestampScale& scale) {
    const auto seconds = [&](const std::vector<FLVFrame>& frames, const TimestampScale& clock) {
        const int64_t span = clock.Apply(int64_t(frames.back().timestamp) - frames.front().timestamp);
        return span > 0 ? double(span) / 1000 : double(frames.size() - 1) / GetFrameRate(scale);
    };
    double duration = 0;
    if (video_.size() >= 2) {
        duration = seconds(video_, scale);
    } else if (audio_.size() >= 2) {
        duration = seconds(audio_, {});
    }
    if (IsScanning()) {
        // A guess, for what follows may take more bytes or fewer. The file's word counts unless it's far off.
        // The last timestamp may confirm it, or tell of more than the guess. It tells of less where
        // recordings were joined: it's that of the last one, and what is stated is the first one's. It may
        // jump by days.
        duration /= GetScanProgress();
        const int64_t span = int64_t(ReadLastTimestamp()) - video_.front().timestamp;
        const double end = double(scale.Apply(span)) / 1000;
        const bool isJoined = statedSize_ > 0 && statedSize_ * 1.5 < double(window_->GetFileSize());
        const bool isConfirmed = end > 0 && std::abs(end - statedSeconds_) < 1 && !isJoined;
        const bool isLikely = statedSeconds_ > duration / 2 && statedSeconds_ < duration * 2;
        if (isConfirmed || isLikely)
            duration = statedSeconds_;
        else if (end > duration && end < duration * 10)
            duration = end;
    }
    return std::max(duration, 1.0);
}

void CFLVImporter::BuildTracks(Movie& movie) {
    const FLVVideoFormat video = DetectVideoFormat();
    const FLVAudioFormat audio = DetectAudioFormat();
    const TimestampScale scale = GetTimestampScale(audio);
    if (video.codec != 0) BuildVideoTrack(movie, video, scale);
    if (audio.codec != 0) BuildAudioTrack(movie, audio, scale);
    movie.SetDamage(GetDamage(scale, audio));
}

// Behind most packets comes a gap of their own length: no pause is like that.
bool CFLVImporter::LacksEverySecondPacket(const TimestampScale& scale, const FLVAudioFormat& audio) const {
    if (audio_.size() < 4 || audio.codec == 0 || audio.samplesPerPacket < 1) return false;
    const std::vector<int64_t> steps = GetAudioSteps();
    const auto usual = double(scale.Apply(steps[steps.size() / 2]));
    return std::lround(usual * audio.sampleRate / 1000 / audio.samplesPerPacket) == 2;
}

// Whole tags may be missing, which only the stated size tells: the stated length alone is often wrong, and
// silences are usual.
Movie::Damage CFLVImporter::GetDamage(const TimestampScale& scale, const FLVAudioFormat& audio) const {
    const auto seconds = [&](int32_t timestamp) { return double(scale.Apply(timestamp)) / 1000; };
    const bool lacksTags = statedSeconds_ > 0 && statedSize_ > double(window_->GetFileSize());
    Movie::Damage damage;
    if (isEndDamaged_ || lacksTags)
        damage = {.statedSeconds = statedSeconds_, .breaksOff = statedSeconds_ <= 0};
    const auto addHoles = [&](const std::vector<std::pair<int32_t, int32_t>>& holes) {
        for (const auto& [before, behind] : holes) damage.holes.push_back({seconds(before), seconds(behind)});
    };
    addHoles(holes_);
    constexpr double kTolerance = 1;
    const bool hasEnd = std::abs(seconds(lastTimestamp_) - statedSeconds_) < kTolerance;
    if (lacksTags && hasEnd) addHoles(silences_);
    damage.lacksAudio = LacksEverySecondPacket(scale, audio);
    return damage;
}

bool CFLVImporter::HasBPictures(const FLVVideoFormat& format) {
    constexpr size_t kEnoughPictures = 250;
    if (format.avcC.empty()) return false;
    const int lengthSize = (format.avcC[4] & 3) + 1;
    const std::span pictures(video_.data(), std::min(video_.size(), kEnoughPictures));
    return std::ranges::any_of(pictures, [&](const FLVFrame& picture) {
        return ClassifyAVCFrame(Read(picture, kFrameTypeBytes), lengthSize) == FrameType::kB;
    });
}

void CFLVImporter::BuildVideoTrack(Movie& movie, const FLVVideoFormat& format, const TimestampScale& scale) {
    constexpr int32_t kTimeScale = 1000;
    const int32_t usualDuration = std::max(1, int32_t(std::lround(1000 / GetFrameRate(scale))));
    TrackSamples samples;
    bool hasOffsets = false;
    std::vector<int64_t> times, displayTimes;
    for (const FLVFrame& frame : video_) {
        times.push_back(scale.Apply(frame.timestamp));
        displayTimes.push_back(times.back() + scale.Apply(frame.compositionOffset));
    }
    std::ranges::sort(displayTimes);
    const bool areTimesShared = SpreadSharedTimes(displayTimes, kTimeScale, GetFrameRate(scale));
    if (areTimesShared) times = displayTimes;
    int64_t start = times.empty() ? 0 : std::max<int64_t>(times[0], 0);
    int64_t time = start;
    for (size_t i = 0; i < video_.size(); ++i) {
        const FLVFrame& frame = video_[i];
        int64_t duration = samples.IsEmpty() ? usualDuration : samples.references.back().duration;
        if (i + 1 < video_.size()) duration = times[i + 1] - time;
        duration = std::max<int64_t>(duration, 1);  // the frames behind it need it, however short it is

        samples.references.push_back(
            {.offset = frame.offset,
             .size = frame.size,
             .duration = duration,
             .flags = frame.IsKeyFrame() ? int16_t(0) : int16_t(SampleReference::kNotSync)});
        samples.displayOffsets.push_back(scale.Apply(frame.compositionOffset));
        hasOffsets |= frame.compositionOffset != 0;
        time += duration;
    }
    if (video_[0].GetVideoCodec() != FLVVideoCodec::kAVC || !hasOffsets || areTimesShared) {
        samples.displayOffsets.clear();
    } else {
        start += ShiftDisplayOffsets(samples);
    }
    // Some recorders leave the offsets out. Then the times are those of decoding, and the pictures come late.
    if (!hasOffsets && format.reorderDepth > 0 && HasBPictures(format))
        start += format.reorderDepth * usualDuration;
    Track& track = movie.NewTrack(format.width, format.height, 0, kVideoTrackID);
    track.NewMedia(FourCC("vide"), kTimeScale, DataReference::ForFile(source_));
    for (const DecoderHeader& header : avcHeaders_)
        if (const Handle changed = MakeFLVImageDescription(DetectVideoFormat(header.firstFrame)))
            samples.changes.emplace_back(header.firstFrame, changed);
    InsertVideo(track, samples, MakeFLVImageDescription(format), start);
}

void CFLVImporter::BuildAudioTrack(Movie& movie, const FLVAudioFormat& format, const TimestampScale& scale) {
    const auto timeOf = [&](const FLVFrame& frame) {
        return scale.Apply(frame.timestamp) * format.sampleRate / 1000;
    };
    const int32_t packetLength = format.samplesPerPacket > 0 ? format.samplesPerPacket : 1024;
    const bool hasClock =
        audio_.empty() ||
        LeavesTimeForPackets(timeOf(audio_.back()) - timeOf(audio_.front()), audio_.size(), packetLength);
    TrackSamples samples;
    int64_t start = 0, time = 0;
    for (size_t i = 0; i < audio_.size(); ++i) {
        const FLVFrame& frame = audio_[i];
        if (time == 0) start = time = timeOf(frame);
        int64_t duration = packetLength;
        if (!samples.IsEmpty()) duration = samples.references.back().duration;
        if (hasClock && i + 1 < audio_.size()) duration = timeOf(audio_[i + 1]) - time;
        duration = std::max<int64_t>(duration, 1);
        samples.references.push_back({.offset = frame.offset, .size = frame.size, .duration = duration});
        time += duration;
    }
    Track& track = movie.NewTrack(0, 0, 1, kFirstAudioTrackID);
    track.NewMedia(FourCC("soun"), format.sampleRate, DataReference::ForFile(source_));
    for (const DecoderHeader& header : aacHeaders_) {
        FLVAudioFormat next = ParseFLVAudio(audio_[0].flags, header.bytes, 0);
        next.bytesPerPacket = format.bytesPerPacket;
        if (const Handle changed = MakeFLVSoundDescription(next))
            samples.changes.emplace_back(header.firstFrame, changed);
    }
    InsertAudio(track, samples, MakeFLVSoundDescription(format), start);
}
