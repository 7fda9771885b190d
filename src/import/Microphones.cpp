/*
 * Picks, among mono PCM tracks that look like parallel microphones, the first one that carries
 * sound. The overload for a file opens it as a movie, translates the stream numbers into track IDs
 * in a copy of the info, and calls the overload for movies. That one collects the tracks that
 * match the selected one and listens to them in turn.
 */
#include "import/Microphones.h"

#include "core/Errors.h"
#include "import/readers/MovieTracks.h"
#include "movies/MovieOpening.h"
#include "movies/decode/DescribedCodec.h"
#include "movies/decode/FrameReader.h"
#include "platform/codecs/Resampler.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <tuple>

namespace {

bool IsMonoPCM(const Track& track) {
    const Media& media = track.GetMedia();
    const Handle description = media.GetSampleDescription();
    const platform::CodecParameters codec = DescribeAudioCodec(description.GetBytes());
    return codec.channels == 1 && codec.codec.starts_with("pcm") && media.GetSampleCount() > 0;
}

/// Tracks in other languages and commentaries aren't alike.
bool AreAlike(const Track& a, const Track& b) {
    const auto getMarks = [](const Track& track) {
        return std::tuple(track.GetMedia().GetFormat(), track.GetMedia().GetLanguage(), track.GetName());
    };
    return getMarks(a) == getMarks(b);
}

// Reads one plane as floats, so the caller's resampler must deliver mono float samples.
bool IsAboveNoise(const platform::AudioFrame& frame) {
    constexpr float kNoise = 0.001F;  // of an open input
    const auto* const samples = reinterpret_cast<const float*>(frame.Plane());
    return std::any_of(samples, samples + frame.samples,
                       [](float sample) { return std::abs(sample) > kNoise; });
}

/// Listens here and there: a microphone that is plugged in hardly ever hears nothing. Not far into the film,
/// for where that lacks its index, a jump reads all before it.
bool IsPluggedIn(const Movie& movie, int32_t id) {
    constexpr int64_t kSecond = kReaderTimeScale, kTimeAtEach = kSecond / 2, kFarthest = 32 * kSecond;
    const auto reader = FrameReader::Open(movie, {.video = -1, .audio = id, .subtitle = -1});
    const int64_t end = std::min(reader->GetDuration(), kFarthest);
    platform::Resampler resampler({.channels = 1});
    // Listens for half a second each at 0, 1, 3, 7, 15 and 31 seconds, as far as the film lasts,
    // and stops at the first sound.
    for (int64_t start = 0; start < end; start = 2 * start + kSecond) {
        reader->Seek(start);
        for (auto item = reader->Read(); item && item->time < start + kTimeAtEach; item = reader->Read())
            if (const auto frame = resampler.Convert(item->audioFrame); frame && IsAboveNoise(frame))
                return true;
    }
    return false;
}

}  // namespace

// The stream IDs in the info must be track IDs of this movie, as they are looked up there.
void ChooseMicrophone(const Movie& movie, BasicMovieInfo& info) {
    const auto getTrack = [&](int32_t i) {
        return movie.FindTrack(uint32_t(info.audio[size_t(i)].streamID));
    };
    const Track* const selected = info.audioCount > 1 ? getTrack(info.selectedAudio) : nullptr;
    if (!selected || !IsMonoPCM(*selected)) return;
    std::vector<int32_t> microphones;
    for (int32_t i = 0; i < info.audioCount; ++i)
        if (const Track* const track = getTrack(i); IsMonoPCM(*track) && AreAlike(*track, *selected))
            microphones.push_back(i);
    // The selected track matches itself, so a single entry means that it has no companions.
    if (microphones.size() < 2) return;
    info.microphones = int32_t(microphones.size());
    // The search goes in track order, so an earlier track with sound replaces the selected one. If
    // all are silent, the selection stays.
    const auto pluggedIn = std::ranges::find_if(
        microphones, [&](int32_t i) { return IsPluggedIn(movie, info.audio[size_t(i)].streamID); });
    if (pluggedIn != microphones.end()) info.selectedAudio = *pluggedIn;
}

void ChooseMicrophone(const TFSSpec& source, BasicMovieInfo& info) try {
    const std::span<const BasicAudioInfo> audio = info.GetAudio();
    // Spares opening the file when fewer than two tracks are mono.
    if (std::ranges::count(audio, 1, &BasicAudioInfo::channels) < 2) return;
    // Our own readers would index the whole file first.
    const std::unique_ptr<Movie> movie = NewMovieFromDataRef(DataReference::ForFile(source));
    std::vector<int32_t> ids;
    for (size_t i = 0; i < movie->GetTrackCount(); ++i)
        if (const Track& track = movie->GetTrack(i); track.GetMedia().GetType() == FourCC("soun"))
            ids.push_back(int32_t(track.GetID()));
    // The translated IDs stay in this copy; after an early return or an exception the caller's
    // info is unchanged.
    BasicMovieInfo found = info;
    for (BasicAudioInfo& track : std::span(found.audio).first(audio.size())) {
        // The distance from the first audio ID is the track's place among the sound tracks. A
        // smaller ID wraps around to a huge number and fails the range check below.
        const auto place = size_t(track.streamID) - kFirstAudioTrackID;
        if (place >= ids.size()) return;
        track.streamID = ids[place];
    }
    ChooseMicrophone(*movie, found);
    // Only the two results go back, so the caller keeps its own stream IDs.
    info.microphones = found.microphones;
    info.selectedAudio = found.selectedAudio;
} catch (const LException&) {  // the conversion will tell
}
