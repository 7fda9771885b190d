// CAVIImporter makes a movie of what its indexes list.
#include "core/ByteReader.h"
#include "core/text/Languages.h"
#include "import/readers/MovieTracks.h"
#include "import/readers/avi/AVICodecs.h"
#include "import/readers/avi/AVIDescriptions.h"
#include "import/readers/avi/CAVIImporter.h"
#include "media/bitstream/CodecCodes.h"
#include "media/bitstream/H264AnnexB.h"
#include "media/bitstream/MPEGAudioHeaders.h"
#include "media/bitstream/OggPages.h"
#include "media/mp4/SampleDescription.h"
#include "movies/TimeScale.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

// Audio lies in chunks of any length; samples of a movie are to last about a second at most.
class AudioSplitter {
public:
    AudioSplitter(const ImporterAudioInfo& info, int64_t longest, bool hasPackets)
        : packet_(std::max(info.bytesPerPacket, 1)),
          longest_(std::max<int64_t>(longest, 1)),
          hasPackets_(hasPackets) {}

    /// The chunks' times are guesses; each sample follows the one before it.
    void SetContinuous() { flags_ = SampleReference::kNotSync; }

    void Add(const AVIIndexEntry& chunk, int64_t duration) {
        int64_t offset = chunk.offset, bytes = chunk.size, left = duration;
        while (left > 0) {
            int64_t size = bytes, length = left;
            if (left * 8 >= longest_ * 15 && bytes >= 2 * packet_) {
                // Whole packets that last that long.
                const int64_t target = MultiplyDivide(longest_, chunk.size, duration, Rounding::kUp);
                const int64_t whole = (target + packet_ - 1) / packet_ * packet_;
                const int64_t wholeLength = MultiplyDivide(whole, duration, chunk.size, Rounding::kUp);
                if (whole < bytes && wholeLength < left) size = whole, length = wholeLength;
            }
            Put(offset, size, length);
            offset += size;
            bytes -= size;
            left -= length;
        }
    }
    const TrackSamples& GetSamples() const { return samples_; }

private:
    void Put(int64_t offset, int64_t size, int64_t length) {
        const auto duration = int32_t(std::min<int64_t>(length, INT32_MAX));
        samples_.references.push_back({.offset = offset,
                                       .size = int32_t(size),
                                       .duration = hasPackets_ ? duration : 1,
                                       .count = hasPackets_ ? 1 : duration,
                                       .flags = flags_});
    }

    int64_t packet_, longest_;
    bool hasPackets_;
    int16_t flags_ = 0;
    TrackSamples samples_;
};

/// Counts the samples of MP3 whose bit rate varies: of such, neither the bytes nor the headers tell the time.
class MP3Clock {
public:
    /// Of the frames that have begun so far. Damaged bytes count like the frame before them.
    int64_t Add(std::span<const uint8_t> bytes) {
        constexpr size_t kHeader = 4;
        rest_.insert(rest_.end(), bytes.begin(), bytes.end());
        while (next_ + kHeader <= rest_.size()) {
            const auto frame = ParseMPEGAudioHeader(CBitStream(std::span(rest_).subspan(next_)), false);
            const size_t length = frame ? size_t(frame.frameLength) : 1;
            if (frame) samplesOfByte_ = double(frame.samplesPerFrame) / double(length);
            samples_ += samplesOfByte_ * double(length);
            next_ += length;
        }
        const size_t passed = std::min(next_, rest_.size());
        rest_.erase(rest_.begin(), rest_.begin() + ptrdiff_t(passed));
        next_ -= passed;
        return std::llround(samples_);
    }

private:
    std::vector<uint8_t> rest_;
    size_t next_ = 0;  // where the next frame begins in it, or behind it
    double samples_ = 0, samplesOfByte_ = 0;
};

/// Adds up how long the pages of Vorbis last. Each tells when it ends, counted from where its recording
/// began.
class OggClock {
public:
    /// The samples in all pages that have begun so far.
    int64_t Add(std::span<const uint8_t> bytes) {
        constexpr int64_t kLongestPage = 255 * 4096;  // packets, and the most samples in each
        rest_.insert(rest_.end(), bytes.begin(), bytes.end());
        for (const OggPageHeader& page : FindOggPageHeaders(rest_)) {
            if (page.end < 0) continue;
            ++untimed_;
            const int64_t length = page.end - std::exchange(lastEnd_, page.end);
            if (length < 0 || length > kLongestPage) continue;  // an editor has cut here
            samples_ += length * std::exchange(untimed_, 0);
        }
        rest_.erase(rest_.begin(), rest_.end() - ptrdiff_t(std::min(rest_.size(), kOggHeaderSize - 1)));
        return samples_;
    }

private:
    std::vector<uint8_t> rest_;  // a header may go on in the next chunk
    int64_t samples_ = 0, lastEnd_ = 0;
    int untimed_ = 0;  // pages; they count like the next one
};

int64_t GetLongestSample(const AVIWaveFormat& format, const ImporterAudioInfo& info) {
    constexpr int kOnePacket[] = {8, 0x50, 0x55, 0x2000, 0x2001};
    const int64_t packet = std::max(info.samplesPerPacket, 1);
    if (format.tag == 1 || format.tag == 3) return info.sampleRate;
    if (std::ranges::find(kOnePacket, format.tag) != std::end(kOnePacket)) return packet;
    return packet < info.sampleRate ? info.sampleRate - info.sampleRate % packet : info.sampleRate;
}

bool IsBPicture(OSType codec, std::span<const uint8_t> bytes) {
    ByteReader in(bytes);
    if (in.BE24() != 1) return false;
    const uint8_t code = in.U8(), first = in.U8(), second = in.U8();
    return IsMPEG4ASPFourCC(codec) ? code == 0xB6 && first >> 6 == 2 : code == 0 && (second >> 3 & 7) == 3;
}

// When pictures are shown, counted in chunks.
struct PictureTimes {
    std::vector<int64_t> times;  // of all that there are, and the end of the last one
    int64_t delay = 0;           // how many chunks a decoder takes before it shows the first one
};

// Reordered pictures come out of the decoder late, each when the one goes in that stands `depth` behind it.
// For the last ones there is none; they follow as the last two did.
PictureTimes TimePictures(const AVIStream& video, size_t depth) {
    PictureTimes result;
    std::vector<int64_t>& times = result.times;
    for (size_t i = 0; i < video.index.size(); ++i)
        if (video.index[i].size > 0) times.push_back(int64_t(i));  // an empty one says "the picture stays"
    auto end = int64_t(video.index.size());
    if (depth > 0 && times.size() > depth) {
        const int64_t step = times.back() - times[times.size() - 2];
        result.delay = times[depth] - times[0];
        for (size_t i = 0; i < depth; ++i) times.push_back(times.back() + step);
        times.erase(times.begin(), times.begin() + ptrdiff_t(depth));
        for (int64_t& time : times) time -= result.delay;
        end += int64_t(depth) * step - result.delay;
    }
    times.push_back(end);
    return result;
}

// "[00:00:01.500-00:00:03.000]" in front of a subtitle's picture.
struct SubtitleTimestamp {
    static constexpr int64_t kSize = 27;
    int64_t start = -1, end = -1;  // milliseconds

    explicit SubtitleTimestamp(std::span<const uint8_t> bytes) {
        if (int64_t(bytes.size()) < kSize || bytes[0] != '[' || bytes[13] != '-' || bytes[26] != ']') return;
        start = ParseTime(bytes.subspan(1, 12));
        end = ParseTime(bytes.subspan(14, 12));
    }
    static int64_t ParseTime(std::span<const uint8_t> text) {
        constexpr std::string_view kForm = "00:00:00.000";
        constexpr int64_t kUnits[] = {36'000'000, 3'600'000, 0, 600'000, 60'000, 0,
                                      10'000,     1'000,     0, 100,     10,     1};
        int64_t time = 0;
        for (size_t i = 0; i < kForm.size(); ++i) {
            const bool isDigit = text[i] >= '0' && text[i] <= '9';
            if (kForm[i] == '0' ? !isDigit : text[i] != uint8_t(kForm[i])) return -1;
            if (isDigit) time += (text[i] - '0') * kUnits[i];
        }
        return time;
    }
};

}  // namespace

void CAVIImporter::BuildTracks(Movie& movie) {
    const ImporterVideoInfo video = GetVideoInfo();
    if (video.codec != 0) BuildVideoTrack(movie, video);
    const double pictureSeconds = movie.GetSeconds();
    uint32_t id = kFirstAudioTrackID;
    for (const AVIStream& stream : avi_->GetAudio()) BuildAudioTrack(movie, stream, id++);
    for (const AVIStream& stream : avi_->GetSubtitles()) BuildSubtitleTrack(movie, stream, id++);
    // It is the pictures' length that an AVI file states, though not always to the frame.
    constexpr double kLongEnd = 2;
    const double statedSeconds = avi_->GetSecondsIfDamaged();
    Movie::Damage damage{.statedSeconds = statedSeconds, .breaksOff = avi_->IsFollowedByFile()};
    if (statedSeconds > pictureSeconds + kLongEnd) damage.holes.push_back({pictureSeconds, statedSeconds});
    movie.SetDamage(damage);
}

// How many pictures stand at most before one that is shown earlier.
size_t CAVIImporter::GetReorderDepth() {
    constexpr int64_t kHeaderBytes = 4096;
    constexpr size_t kEnoughPictures = 250;
    const AVIStream& video = *avi_->GetVideo();
    const auto read = [&](const AVIIndexEntry& entry) {
        return avi_->Read(entry.offset, std::min<int64_t>(entry.size, kHeaderBytes));
    };
    const auto begin = video.index.begin(),
               end = begin + ptrdiff_t(std::min(video.index.size(), kEnoughPictures));
    if (!IsH264FourCC(video.codec)) {
        const bool mayReorder = IsMPEG4ASPFourCC(video.codec) || IsMPEGVideoFourCC(video.codec);
        const auto isB = [&](const AVIIndexEntry& entry) { return IsBPicture(video.codec, read(entry)); };
        return mayReorder && std::any_of(begin, end, isB) ? 1 : 0;
    }
    const auto first = std::find_if(begin, end, [](const AVIIndexEntry& entry) { return entry.size > 0; });
    const auto parameterSets = ConvertAVCCToAnnexB(AVIBitmapFormat(video.format).extraData);
    H264StreamInfo info;
    if (!parameterSets.empty())
        ParseH264AccessUnit(parameterSets, info);
    else if (first != end)
        ParseH264AccessUnit(read(*first), info);
    return std::min<size_t>(info.sps.max_num_reorder_frames, 16);
}

void CAVIImporter::BuildVideoTrack(Movie& movie, const ImporterVideoInfo& info) {
    constexpr double kHighestRate = 10'000;
    const AVIStream& stream = *avi_->GetVideo();
    const AVITimeBase base = SnapNTSCTimeBase(GetVideoTimeBase());
    const auto timeScale = int32_t(std::lround(std::min(info.frameRate, kHighestRate)) * 1000);
    const Handle description(MakeAVIImageDescription(info, stream));
    const int extraByte = GetBytesBeforeFrame(description);

    TrackSamples samples;
    const auto [times, delay] = TimePictures(stream, GetReorderDepth());
    pictureDelay_ = delay;
    int64_t time = 0;
    for (const AVIIndexEntry& entry : stream.index) {
        if (entry.size == 0) continue;
        const int64_t next = times[samples.references.size() + 1];
        const int64_t end = MultiplyDivide(next * base.numerator, timeScale, base.denominator);
        samples.references.push_back(
            {.offset = entry.offset - extraByte,
             .size = entry.size + extraByte,
             .duration = int32_t(std::clamp<int64_t>(end - time, 0, INT32_MAX)),
             .flags = entry.isKeyFrame ? int16_t(0) : int16_t(SampleReference::kNotSync)});
        time = end;
    }
    Track& track = movie.NewTrack(std::round(info.width / info.pixelRatio), info.height, 0, kVideoTrackID);
    track.NewMedia(FourCC("vide"), timeScale, DataReference::ForFile(source_));
    InsertVideo(track, samples, description, std::llround(stream.GetStartSeconds() * timeScale));
}

// Some writers let the audio wait, by empty chunks behind the first, until a decoder shows its first picture.
// Here the pictures don't come late.
size_t CAVIImporter::CountWaitingChunks(const AVIStream& audio) {
    if (pictureDelay_ == 0 || !audio.IsTimedByChunk()) return 0;
    const auto behindFirst = audio.index.begin() + 1;
    const auto next =
        std::find_if(behindFirst, audio.index.end(), [](const auto& entry) { return entry.size; });
    if (next == behindFirst || next == audio.index.end()) return 0;
    const AVITimeBase base = GetVideoTimeBase();
    const double delay =
        double(pictureDelay_) * double(base.numerator) / double(base.denominator) * audio.GetRate();
    return std::min(size_t(next - behindFirst), size_t(std::ceil(delay)));
}

// The lowest and the highest that frames of MP3 have, kbit/s; 0 when unknown. Headers may state another one.
std::pair<int, int> CAVIImporter::FindBitRates(const AVIStream& audio) {
    constexpr size_t kProbes = 32;
    constexpr size_t kProbe = 4096;
    std::pair<int, int> rates;
    if (audio.codec != FourCC(".mp3") || audio.IsTimedByChunk()) return rates;
    for (size_t i = 0; i < kProbes; ++i) {
        std::vector<uint8_t> bytes;  // a chunk may hold less than a frame
        for (size_t j = audio.index.size() * i / kProbes; j < audio.index.size() && bytes.size() < kProbe;
             ++j) {
            const auto chunk =
                avi_->Read(audio.index[j].offset, std::min(size_t(audio.index[j].size), kProbe));
            bytes.insert(bytes.end(), chunk.begin(), chunk.end());
        }
        const auto frame = ParseMPEGAudioHeader(CBitStream(bytes), true);
        const auto next = size_t(frame.headerOffset) + size_t(frame.frameLength);
        if (!frame || next >= bytes.size() ||
            !ParseMPEGAudioHeader(CBitStream(std::span(bytes).subspan(next)), false))
            continue;
        rates.first = rates.first == 0 ? frame.bitRate : std::min(rates.first, frame.bitRate);
        rates.second = std::max(rates.second, frame.bitRate);
    }
    return rates;
}

void CAVIImporter::BuildAudioTrack(Movie& movie, const AVIStream& stream, uint32_t id) {
    constexpr int64_t kHeaderBytes = 65536, kMostRead = 1 << 20;
    const ImporterAudioInfo info = GetAudioInfo(stream);
    if (info.codec == 0) return;
    const AVIWaveFormat format(stream.format);
    const auto first =
        avi_->Read(stream.index[0].offset, std::min<int64_t>(stream.index[0].size, kHeaderBytes));
    const auto description = MakeAVISoundDescription(info, stream, first);
    const auto compression = int16_t(SampleDescriptionReader(description).Get16(AudioField::kCompression));

    double bytesPerSecond = stream.GetBytesPerSecond();
    bool isTimedByChunk = stream.IsTimedByChunk();
    const Track* video = movie.FindTrack(kVideoTrackID);
    constexpr int kVorbisByPackets = 0x566F;
    constexpr double kBytes = 1000.0 / 8;  // of a kilobit
    const bool isVorbis = format.IsVorbis() && format.tag != kVorbisByPackets;
    const auto [lowest, highest] = FindBitRates(stream);
    const bool hasVaryingRate = lowest != highest;
    if (lowest > 0 && !hasVaryingRate) bytesPerSecond = lowest * kBytes;
    if (isVorbis && video && video->GetMedia().GetDuration() > 0) {
        // Its stated rate is a guess; it lasts as long as the pictures.
        const Media& media = video->GetMedia();
        const double mean = double(stream.totalBytes) * media.GetTimeScale() / double(media.GetDuration());
        if (mean >= 1) {
            bytesPerSecond = mean;
            isTimedByChunk = false;
        }
    }
    const size_t waiting = isTimedByChunk ? CountWaitingChunks(stream) : 0;
    AudioSplitter splitter(info, GetLongestSample(format, info), compression == kVariableCompression);
    if ((format.IsVorbis() && !isTimedByChunk) || hasVaryingRate) splitter.SetContinuous();
    const bool hasOggPages = isVorbis && !FindOggPageHeaders(first).empty();
    MP3Clock mp3Clock;
    OggClock oggClock;
    int64_t bytes = 0, time = 0;
    for (size_t i = 0; i < stream.index.size(); ++i) {
        const AVIIndexEntry& entry = stream.index[i];
        if (entry.size == 0) continue;
        bytes += entry.size;
        int64_t end = time;
        if (stream.isHalfOfDV) {
            end = time + info.samplesPerPacket;
        } else if (hasVaryingRate || hasOggPages) {
            const auto chunk = avi_->Read(entry.offset, std::min<int64_t>(entry.size, kMostRead));
            const int64_t counted = hasOggPages ? oggClock.Add(chunk) : mp3Clock.Add(chunk);
            end = std::max(counted, time + 1);  // a frame may go on in several chunks
        } else if (isTimedByChunk) {
            end = MultiplyDivide(int64_t(i > waiting ? i + 1 - waiting : i + 1) * stream.scale,
                                 info.sampleRate, stream.rate);
        } else if (bytesPerSecond > 0) {
            end = std::llround(double(bytes) / bytesPerSecond * info.sampleRate);
        }
        splitter.Add(entry, end - time);
        time = end;
    }
    Track& track = movie.NewTrack(0, 0, 1, id);
    track.NewMedia(FourCC("soun"), info.sampleRate, DataReference::ForFile(source_))
        .SetLanguage(ISO639ToQuickTimeLanguage(info.language));
    InsertAudio(track, splitter.GetSamples(), Handle(description),
                std::llround(stream.GetStartSeconds() * info.sampleRate));
}

void CAVIImporter::BuildSubtitleTrack(Movie& movie, const AVIStream& stream, uint32_t id) {
    constexpr int32_t kTimeScale = 1000;
    SubtitlePictureList pictures(kTimeScale);
    int64_t time = 0;
    for (const AVIIndexEntry& entry : stream.index) {
        const SubtitleTimestamp timestamp(
            avi_->Read(entry.offset, std::min<int64_t>(entry.size, SubtitleTimestamp::kSize)));
        // One without a usable time is shown right behind the last one, for a moment.
        const bool isValid = timestamp.start >= time && timestamp.start < timestamp.end;
        const int64_t start = isValid ? timestamp.start : time;
        time = isValid ? timestamp.end : time + 1;
        pictures.Add(entry.offset, entry.size, start, time - start);
    }
    const ImporterSubtitleInfo info = GetSubtitleInfo(stream);
    const PictureSize movieSize = GetPictureSize(movie);
    const bool hasSize = info.width > 0 && info.height > 0;
    const auto description = MakeImageDescription({.codec = info.codec,
                                                   .width = hasSize ? info.width : movieSize.width,
                                                   .height = hasSize ? info.height : movieSize.height,
                                                   .depth = 32});
    Track& track =
        NewSubtitlePictureTrack(movie, id, info.language, kTimeScale, DataReference::ForFile(source_));
    InsertSubtitlePictures(track, pictures, Handle(description));
}
