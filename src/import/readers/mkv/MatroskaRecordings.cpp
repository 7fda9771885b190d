// Recordings that were written behind the first one without headers of their own, as where a stream broke off
// and came back.
#include "import/readers/mkv/MatroskaFile.h"
#include "platform/codecs/containers/ClockSetback.h"

#include <algorithm>
#include <cmath>
#include <ranges>

namespace {

using Clusters = std::span<const MatroskaCluster>;

int64_t GetStart(const MatroskaCluster& cluster) {
    return cluster.GetTime(*std::ranges::min_element(cluster.blocks, {}, &MatroskaBlock::relativeTime));
}
int64_t GetEnd(const MatroskaCluster& cluster) {
    return cluster.GetTime(*std::ranges::max_element(cluster.blocks, {}, &MatroskaBlock::relativeTime));
}

/// With another time, the cluster would lie between those beside it.
bool HasFalseTime(Clusters clusters, size_t index, int64_t second) {
    if (index == 0 || index + 1 >= clusters.size()) return false;
    const int64_t length = GetEnd(clusters[index]) - GetStart(clusters[index]),
                  next = GetEnd(clusters[index - 1]) + length;
    return std::abs(GetStart(clusters[index + 1]) - next) < second / 4;
}

std::vector<int64_t> GetTimes(Clusters clusters, uint64_t track) {
    std::vector<int64_t> times;
    for (const MatroskaCluster& cluster : clusters)
        for (const MatroskaBlock& block : cluster.blocks)
            if (block.trackNumber == track) times.push_back(cluster.GetTime(block));
    return times;
}

/// Whatever is coded before a key picture is shown before it.
bool BeginsWithKey(const MatroskaCluster& cluster, uint64_t track) {
    const auto first = std::ranges::find(cluster.blocks, track, &MatroskaBlock::trackNumber);
    return first != cluster.blocks.end() &&
           (first->isSimple ? first->flags & MatroskaBlock::kKeyFrame : !first->hasReferences);
}

}  // namespace

// How much later a cluster and those behind it have to come for the streams to go on; 0 where they do.
// Clusters of healthy films may go back, too, but no audio does.
int64_t MatroskaFile::FindSetback(size_t index, int64_t shift) {
    constexpr size_t kReach = 3;
    std::vector<MatroskaCluster> around;
    size_t here = 0;
    for (size_t i = index - std::min(index, kReach); i < std::min(index + kReach, clusters_.size()); ++i) {
        if (i == index) here = around.size();
        MatroskaCluster content = ReadContent(clusters_[i]);
        if (i >= index) content.Timecode = uint64_t(content.GetTime() + shift);
        if (!content.blocks.empty()) around.push_back(std::move(content));
    }
    const int64_t second = std::llround(1 / clock_.GetSeconds(1));
    if (here == 0 || here == around.size() || HasFalseTime(around, here - 1, second) ||
        HasFalseTime(around, here, second))
        return 0;
    const auto findSetback = [&](const MatroskaStream& stream) {
        const uint64_t track = stream.entry.TrackNumber;
        return platform::GetClockSetback(GetTimes(Clusters(around).first(here), track),
                                         GetTimes(Clusters(around).subspan(here), track), second)
            .value_or(0);
    };
    int64_t setback = 0;
    for (const MatroskaStream& stream : audio_) setback = std::max(setback, findSetback(stream));
    const bool mayVideoTell =
        audio_.empty() && video_ && BeginsWithKey(around[here], video_->entry.TrackNumber);
    return video_ && (setback > 0 || mayVideoTell) ? std::max(setback, findSetback(*video_)) : setback;
}

void MatroskaFile::JoinRecordings() {
    // Some clusters go back a little again and again.
    constexpr size_t kEnoughLooks = 100, kMostLooks = 1000;
    const auto second = std::llround(1 / clock_.GetSeconds(1));
    int64_t shift = 0;
    for (size_t i = 1, looks = 0; i < clusters_.size(); ++i) {
        const int64_t step = clusters_[i].GetTime() + shift - clusters_[i - 1].GetTime();
        const bool isFarBack = step < -5 * second;
        if (step < second / 4 && looks < (isFarBack ? kMostLooks : kEnoughLooks)) {
            shift += FindSetback(i, shift);
            ++looks;
        }
        clusters_[i].Timecode = uint64_t(clusters_[i].GetTime() + shift);
    }
    if (shift == 0 || !(info_.Duration > 0)) return;
    const MatroskaCluster last = ReadContent(clusters_.back());
    const int64_t lastFrame = last.blocks.empty() ? last.GetTime() : GetEnd(last);
    info_.Duration = std::max(info_.Duration, double(lastFrame + second / 25));
}
