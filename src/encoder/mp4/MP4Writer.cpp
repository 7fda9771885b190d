#include "encoder/mp4/MP4Writer.h"

#include "core/ByteWriter.h"
#include "core/Errors.h"

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <utility>

namespace {

constexpr double kChunkSeconds = 0.5;
constexpr int64_t kReservedStart = 32, kDataHeaderSize = 16;
// A track that falls far behind (audio that begins late) doesn't keep the others in memory.
constexpr size_t kMaxWaitingBytes = 32 << 20;

void Check(int error) {
    const OSStatus status = StatusFromErrno(error);
    if (status == noErr) return;
    const bool lacksRoom = status == kErrDiskFull || status == kErrFileTooLarge;
    ThrowLException(lacksRoom || status == kErrTooManyOpenFiles ? status : OSStatus(kErrWrite));
}

/// Silence takes a few bytes, and its place in the queue more.
size_t GetWeight(const MP4Sample& sample) {
    constexpr size_t kAllocation = 32;
    return sizeof sample + kAllocation + sample.bytes.size();
}

int64_t EstimateHeaderSize(double seconds, double frameRate) {
    // Each picture takes 4 bytes for its size and up to 8 for its display offset, each frame of audio 4; the
    // chunks take some 50 bytes a second.
    constexpr double kAudioFrames = 48000 / 1024.0, kFixed = 8192;
    // Both numbers are the source's claims. Where the room is too small, the header comes last.
    constexpr double kMaxFrameRate = 240, kMaxSize = 16 << 20;
    const double perSecond = 12 * std::min(frameRate, kMaxFrameRate) + 4 * kAudioFrames + 50;
    return std::llround(std::clamp(seconds * perSecond, 0.0, kMaxSize) + kFixed);
}

}  // namespace

MP4Writer::MP4Writer(const TFSSpec& location, size_t trackCount, std::vector<uint8_t> metadata,
                     double expectedSeconds, double expectedFrameRate)
    : metadata_(std::move(metadata)), tracks_(trackCount), states_(trackCount) {
    Check(file_.Create(location.GetPOSIXPath()));
    reservedSize_ = EstimateHeaderSize(expectedSeconds, expectedFrameRate) + int64_t(metadata_.size());
    dataStart_ = kReservedStart + reservedSize_;
    position_ = dataStart_ + kDataHeaderSize;
}

void MP4Writer::BeginFile() {
    ByteWriter out;
    out.BE32(kReservedStart).Text("ftypmp42").BE32(0).Text("mp42isomavc1M4V ");
    out.BE32(uint32_t(reservedSize_)).Text("free").Zeros(size_t(reservedSize_) - 8);
    out.BE32(1).Text("mdat").BE64(kDataHeaderSize);  // the size, in 64 bits, follows at the end
    Check(file_.Write(out.Get()));
    Check(file_.Write(std::exchange(beginning_, {})));
    hasBegun_ = true;
}

void MP4Writer::SetTrack(size_t track, MP4TrackInfo info) {
    static_cast<MP4TrackInfo&>(tracks_[track]) = std::move(info);
}

void MP4Writer::Write(size_t track, MP4Sample sample) {
    State& state = states_[track];
    state.waitingBytes += GetWeight(sample);
    state.waiting.push_back(std::move(sample));
    WriteChunks();
}

void MP4Writer::EndTrack(size_t track) {
    states_[track].ended = true;
    WriteChunks();
}

double MP4Writer::NextTime(size_t track) const {
    return double(states_[track].waiting.front().decodeTime) / tracks_[track].timeScale;
}

bool MP4Writer::HasChunk(size_t track) const {
    const State& state = states_[track];
    if (state.ended) return true;
    if (state.waiting.empty()) return false;
    const int64_t length = state.waiting.back().decodeTime - state.waiting.front().decodeTime;
    return double(length) >= kChunkSeconds * tracks_[track].timeScale;
}

void MP4Writer::WriteChunks() {
    for (;;) {
        bool ready = true, full = false;
        size_t next = SIZE_MAX;
        for (size_t i = 0; i < tracks_.size(); ++i) {
            const State& state = states_[i];
            ready &= HasChunk(i);
            full |= state.waitingBytes > kMaxWaitingBytes;
            // The last sample stays until the next one tells how long it is.
            if (state.waiting.empty() || (state.waiting.size() == 1 && !state.ended)) continue;
            if (next == SIZE_MAX || NextTime(i) < NextTime(next)) next = i;
        }
        if (next == SIZE_MAX || !(ready || full)) return;
        WriteChunk(next);
    }
}

void MP4Writer::WriteChunk(size_t index) {
    MP4Track& track = tracks_[index];
    State& state = states_[index];
    if (track.sizes.empty()) track.lead = -state.waiting.front().decodeTime;
    const double end = double(state.waiting.front().decodeTime) + kChunkSeconds * track.timeScale;

    MP4Track::Chunk chunk{position_, 0};
    std::vector<uint8_t> bytes;
    while (!state.waiting.empty() && double(state.waiting.front().decodeTime) < end) {
        if (state.waiting.size() == 1 && !state.ended) break;
        const MP4Sample sample = std::move(state.waiting.front());
        state.waiting.pop_front();
        state.waitingBytes -= GetWeight(sample);

        track.shownDuration = std::max(track.shownDuration, sample.displayTime + sample.duration);
        // Decoding times lag behind by some frames, and those may be long ones: the last step makes up for
        // it.
        const int64_t neededDuration = track.shownDuration + std::min<int64_t>(track.lead, 0);
        const int64_t duration = state.waiting.empty()
                                     ? std::max(sample.duration, neededDuration - track.mediaDuration)
                                     : state.waiting.front().decodeTime - sample.decodeTime;
        track.sizes.push_back(uint32_t(sample.bytes.size()));
        track.durations.Add(uint32_t(duration));
        track.displayOffsets.Add(uint32_t(sample.displayTime - sample.decodeTime));
        if (sample.isKey && !track.isAudio) track.keySamples.push_back(uint32_t(track.sizes.size()));
        track.mediaDuration += duration;
        bytes.insert(bytes.end(), sample.bytes.begin(), sample.bytes.end());
        ++chunk.samples;
    }
    track.chunks.push_back(chunk);
    Append(bytes);
}

void MP4Writer::Append(std::span<const uint8_t> bytes) {
    position_ += int64_t(bytes.size());
    if (hasBegun_) return Check(file_.Write(bytes));
    beginning_.insert(beginning_.end(), bytes.begin(), bytes.end());
    // The expected length is the source's claim: the room never outweighs the film.
    if (int64_t(beginning_.size()) >= reservedSize_) BeginFile();
}

TFSSpec MP4Writer::Finish(bool replace) {
    for (size_t i = 0; i < tracks_.size(); ++i) EndTrack(i);
    std::erase_if(tracks_, [](const MP4Track& track) { return track.sizes.empty(); });
    if (!hasBegun_) {
        FitRoomToHeader();
        BeginFile();
    }

    ByteWriter dataSize;
    dataSize.BE64(uint64_t(position_ - dataStart_));
    Check(file_.WriteAt(dataSize.Get(), dataStart_ + 8));
    WriteHeader();
    constexpr int kMaxTries = 100;  // others may take each free name first
    const TFSSpec location(file_.GetPath());
    TFSSpec place = location;
    int error = file_.CommitAs(place.GetPOSIXPath(), replace);
    bool isTaken = replace ? platform::OutputFile::MayTakeOtherName(error) : error == EEXIST;
    for (int i = 0; i < kMaxTries && isTaken; ++i) {
        place = location.MakeUniqueName();
        error = file_.CommitAs(place.GetPOSIXPath(), false);
        isTaken = error == EEXIST;
    }
    Check(error);
    return place;
}

void MP4Writer::FitRoomToHeader() {
    const int64_t excess = reservedSize_ - int64_t(BuildMP4Header(tracks_, metadata_, creationTime_).size());
    for (MP4Track& track : tracks_)
        for (MP4Track::Chunk& chunk : track.chunks) chunk.position -= excess;
    for (int64_t* const place : {&reservedSize_, &dataStart_, &position_}) *place -= excess;
}

void MP4Writer::WriteHeader() {
    const std::vector<uint8_t> header = BuildMP4Header(tracks_, metadata_, creationTime_);
    const int64_t rest = reservedSize_ - int64_t(header.size());
    if (rest != 0 && rest < 8) return Append(header);
    ByteWriter out;
    out.Bytes(header);
    if (rest != 0) out.BE32(uint32_t(rest)).Text("free");
    Check(file_.WriteAt(out.Get(), kReservedStart));
}
