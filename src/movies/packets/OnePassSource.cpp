#include "movies/packets/OnePassSource.h"

#include "movies/Pauses.h"

#include <algorithm>
#include <iterator>
#include <ranges>
#include <utility>

namespace {

/// Packets of one moment lie at most this far apart in a file.
constexpr int64_t kInterleaving = 5 * kReaderTimeScale;
/// Where only the time of showing is told, a picture may come before others that are shown earlier.
constexpr int64_t kReordering = kReaderTimeScale / 2;
/// Larger steps forward are damage: one packet with a wrong time, or a clock that jumped when many follow.
constexpr int64_t kMaxStep = 3600 * kReaderTimeScale;
constexpr size_t kMaxStrays = 50;
/// How much earlier to look when a jump went behind the wanted picture; the last one means the start.
constexpr int64_t kEarlier[] = {0, 2 * kReaderTimeScale, 15 * kReaderTimeScale, INT64_MAX};

int64_t GetShownTime(const platform::Packet& packet) {
    return packet.pts == platform::kNoTime ? packet.dts : packet.pts;
}

int64_t GetLatestTime(const SourcePacket& packet) {
    return std::max(packet.packet.pts, packet.packet.dts);
}

}  // namespace

size_t OnePassSource::GetLeadingStream() const {
    for (const StreamKind kind : {StreamKind::Video, StreamKind::Audio})
        for (size_t i = 0; i < streams_.size(); ++i)
            if (streams_[i].kind == kind) return i;
    return 0;
}

void OnePassSource::Start(const ReaderTimeRange& range) {
    range_ = range;
    clockJump_ = 0;
    strays_.clear();
    isOver_ = false;
    firstBehindEnd_.reset();
    ended_.assign(streams_.size(), false);
    overBy_.resize(streams_.size(), INT64_MAX);
    std::deque<SourcePacket> subtitles = FetchSubtitlesBefore(range.start);
    FindStart();
    lastTime_ = 0;
    if (fetched_.empty()) return;  // all is read from the very start
    // The clock may jump between there and what is wanted.
    for (const SourcePacket& packet : fetched_)
        if (GetLatestTime(packet) <= range.start) lastTime_ = std::max(lastTime_, GetLatestTime(packet));
    const auto placeOf = [](const SourcePacket& packet) { return packet.packet.position; };
    const int64_t place = placeOf(*std::ranges::min_element(fetched_, {}, placeOf));
    std::erase_if(subtitles, [&](const SourcePacket& packet) { return placeOf(packet) >= place; });
    fetched_.insert(fetched_.begin(), subtitles.begin(), subtitles.end());
}

void OnePassSource::FindStart() {
    const int64_t start = range_.start;
    int64_t place = start;
    for (const int64_t earlier : kEarlier) {
        const int64_t time = place > earlier ? place - earlier : 0;
        JumpTo(time);
        fetched_.clear();
        // Audio may have a gap there: looking once more is enough.
        if (time == 0 || BeginsBy(start, earlier ? INT64_MAX : start)) return;
        // Audio may lie before the picture with which it is heard, by as long as that is shown.
        for (const SourcePacket& read : fetched_) {
            const int64_t shown = GetShownTime(read.packet);
            if (read.stream == GetLeadingStream() && shown != platform::kNoTime)
                place = std::min(place, shown);
        }
    }
}

/// Some that are still shown at this time may have begun long before.
std::deque<SourcePacket> OnePassSource::FetchSubtitlesBefore(int64_t start) {
    constexpr int64_t kLongest = 20 * kReaderTimeScale;
    std::deque<SourcePacket> subtitles;
    const auto isSubtitle = [](const Stream& stream) { return stream.kind == StreamKind::Subtitle; };
    if (start <= 0 || std::ranges::none_of(streams_, isSubtitle)) return subtitles;
    const SourceDamage damage = damage_;
    JumpTo(std::max<int64_t>(start - kLongest, 0));
    for (SourcePacket packet; Fetch(packet);) {
        if (isSubtitle(streams_[packet.stream]))
            subtitles.push_back(packet);
        else if (packet.stream == GetLeadingStream() && GetShownTime(packet.packet) > start + kReordering)
            break;
    }
    damage_ = damage;
    return subtitles;
}

/// What comes first of each stream tells where a jump really went. Audio before the first timestamp can't be
/// placed.
bool OnePassSource::BeginsBy(int64_t start, int64_t audioStart) {
    std::vector<bool> isFound(streams_.size());
    const size_t leading = GetLeadingStream();
    const auto isAwaited = [&](size_t stream) {
        return !isFound[stream] && (stream == leading || streams_[stream].kind == StreamKind::Audio);
    };
    SourcePacket packet;
    while (std::ranges::any_of(std::views::iota(size_t(0), streams_.size()), isAwaited) && Fetch(packet)) {
        const int64_t time = GetShownTime(packet.packet);
        const bool isAudio = streams_[packet.stream].kind == StreamKind::Audio;
        if (isAwaited(packet.stream)) {
            if (isAudio && time == platform::kNoTime) continue;
            // Some formats lead to any picture, and decoding begins with the next key picture.
            if (isAudio || packet.packet.key) {
                if (time > (packet.stream == leading ? start : audioStart)) return false;
                isFound[packet.stream] = true;
            }
        }
        fetched_.push_back(packet);
        if (time > start + kInterleaving) break;
    }
    return isFound[leading];
}

/// Takes clock jumps out of the packet's times; false for one that is too far off. It is read once more when
/// many follow it.
bool OnePassSource::FollowClock(SourcePacket& packet) {
    const SourcePacket asFetched = packet;
    for (int64_t* time : {&packet.packet.pts, &packet.packet.dts})
        if (*time != platform::kNoTime) *time -= clockJump_;
    const int64_t latest = GetLatestTime(packet);
    // How long all pauses are together is known only at the end. Longer films do without any, but for time
    // lapses, which have no silence that would have to be encoded.
    const bool hasAudio = std::ranges::find(streams_, StreamKind::Audio, &Stream::kind) != streams_.end();
    const bool mayPause = (HasSteadyTimes() || latest <= GetDuration()) &&
                          (!hasAudio || GetDuration() <= kMostPauses * kReaderTimeScale);
    if (latest > lastTime_ + (mayPause ? kMaxStep : kMaxStepBehindEnd)) {
        strays_.push_back(asFetched);
        if (strays_.size() >= kMaxStrays) FollowStrays();
        return false;
    }
    strays_.clear();
    lastTime_ = std::max(lastTime_, latest);
    return true;
}

void OnePassSource::FollowStrays() {
    const SourcePacket& first = *std::ranges::min_element(strays_, {}, GetLatestTime);
    clockJump_ = GetLatestTime(first) - lastTime_ - std::min(first.packet.duration, kReaderTimeScale);
    if (clockJump_ > kMaxStep) damage_.pauseTime = std::max(damage_.pauseTime, clockJump_);
    fetched_.insert(fetched_.begin(), strays_.begin(), strays_.end());
    strays_.clear();
}

/// The film may end soon behind a jump of its clock, or behind pauses that are left out.
bool OnePassSource::EndsInStrays() const {
    std::vector<int64_t> times;
    std::ranges::transform(strays_, std::back_inserter(times), GetLatestTime);
    std::ranges::sort(times);
    const auto isTooFar = [](int64_t time, int64_t next) { return next - time >= kMaxStep; };
    if (times.empty() || std::ranges::adjacent_find(times, isTooFar) != times.end()) return false;
    const bool isBehindPause = times[0] <= GetDuration() && !isTooFar(lastTime_ + clockJump_, times[0]);
    return times.size() > 1 || isBehindPause;  // else it is a wrong time
}

/// Slides may be reordered over any time. But whatever is shown before the first picture behind the end comes
/// before the next one there.
bool OnePassSource::IsFirstBehindEnd(int64_t time) {
    if (!firstBehindEnd_) firstBehindEnd_ = time;
    return time <= *firstBehindEnd_;
}

bool OnePassSource::HasAllButSubtitles() const {
    for (size_t i = 0; i < streams_.size(); ++i)
        if (streams_[i].kind != StreamKind::Subtitle && !ended_[i] && range_.start < overBy_[i]) return false;
    return true;
}

/// So that no later range is read on up to there for a stream that has ended.
void OnePassSource::NoteEndedStreams() {
    for (size_t i = 0; i < streams_.size(); ++i)
        if (!ended_[i]) overBy_[i] = std::min(overBy_[i], range_.end);
}

bool OnePassSource::Read(SourcePacket& packet) {
    while (!isOver_) {
        if (!fetched_.empty()) {
            packet = std::move(fetched_.front());
            fetched_.pop_front();
        } else if (!Fetch(packet)) {
            if (EndsInStrays()) {
                FollowStrays();
                continue;
            }
            NoteEndedStreams();
            break;
        }
        if (!FollowClock(packet)) continue;
        const int64_t time = packet.packet.dts == platform::kNoTime ? packet.packet.pts : packet.packet.dts;
        const bool isVideo = streams_[packet.stream].kind == StreamKind::Video;
        const int64_t end = range_.end + (isVideo ? kReordering : 0);
        if (time == platform::kNoTime || time < end || (isVideo && IsFirstBehindEnd(time))) {
            if (!ended_[packet.stream]) return true;
            continue;
        }
        // There may be no more subtitles: don't read on for them. But pictures may be held back until the
        // next one comes, and writers that forget a pause of the audio leave what follows far behind its
        // pictures.
        if (time > end + kInterleaving && HasAllButSubtitles()) break;
        if (ended_[packet.stream]) continue;
        ended_[packet.stream] = true;
        const size_t stream = packet.stream;
        packet = {};
        packet.stream = stream;
        packet.packet.pts = time;
        packet.isEnd = true;
        return true;
    }
    isOver_ = true;
    return false;
}
