#include "import/subtitles/SubtitleCueList.h"

#include <algorithm>

void SubtitleCueList::AddCue(std::string_view text, int64_t start, int64_t end) {
    if (start >= end || end <= sampleEnd_) return;
    SubtitleCue cue{std::string(text), start, end};
    if (!cue.text.ends_with('\n')) cue.text += '\n';
    const auto place =
        std::upper_bound(cues_.begin(), cues_.end(), start,
                         [](int64_t time, const SubtitleCue& other) { return time < other.start; });
    cues_.insert(place, std::move(cue));
}

/// Some cue begins after all before it have ended, so that later ones can't change them.
bool SubtitleCueList::CanClose() const {
    int64_t end = cues_.front().end;
    for (size_t i = 1; i < cues_.size(); ++i) {
        if (cues_[i].start >= end) return true;
        end = std::max(end, cues_[i].end);
    }
    return false;
}

std::optional<SubtitleCue> SubtitleCueList::NextSample() {
    if (cues_.empty()) return std::nullopt;
    if (cues_.front().start > sampleEnd_) {
        const SubtitleCue gap{"\n", sampleEnd_, cues_.front().start};
        sampleEnd_ = gap.end;
        return gap;
    }
    if (!flushing_ && !CanClose()) return std::nullopt;

    // More texts at once than anybody could read come from broken files only.
    constexpr size_t kMaxAtOnce = 64;
    while (cues_.size() > kMaxAtOnce && cues_[kMaxAtOnce].start <= sampleEnd_) cues_.pop_front();

    SubtitleCue sample{cues_.front().text, sampleEnd_, cues_.front().end};
    size_t next = 1;
    for (; next < cues_.size() && cues_[next].start < sample.end; ++next) {
        const SubtitleCue& cue = cues_[next];
        if (cue.start <= sample.start) {
            sample.text += cue.text;
            sample.end = std::min(sample.end, cue.end);
        } else {
            sample.end = cue.start;
        }
    }
    const auto first = cues_.begin(), looked = first + long(next);
    cues_.erase(std::remove_if(first, looked, [&](const SubtitleCue& cue) { return cue.end <= sample.end; }),
                looked);
    sampleEnd_ = sample.end;
    return sample;
}
