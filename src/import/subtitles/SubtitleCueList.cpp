#include "import/subtitles/SubtitleCueList.h"

#include <algorithm>

void SubtitleCueList::AddCue(std::string_view text, int64_t start, int64_t end) {
    if (start >= end || end <= sampleEnd_) return;
    SubtitleCue cue{std::string(text), start, end};
    if (!cue.text.ends_with('\n')) cue.text += '\n';
    cues_.insert(std::move(cue));
}

int64_t SubtitleCueList::GetEnd() const {
    int64_t end = 0;
    for (const SubtitleCue& cue : cues_) end = std::max(end, cue.end);
    return end;
}

bool SubtitleCueList::StopsEarly(int64_t movieEnd) const {
    constexpr size_t kFew = 10;
    int64_t end = 0, longestGap = 0;
    for (const SubtitleCue& cue : cues_) {
        longestGap = std::max(longestGap, cue.start - end);
        end = std::max(end, cue.end);
    }
    const int64_t rest = movieEnd - end;
    return cues_.size() >= kFew && std::min(end, rest) >= movieEnd / 4 && rest / 4 > longestGap;
}

/// Some cue begins after all before it have ended, so that later ones can't change them.
bool SubtitleCueList::CanClose() const {
    int64_t end = cues_.begin()->end;
    for (const SubtitleCue& cue : cues_) {
        if (cue.start >= end) return true;
        end = std::max(end, cue.end);
    }
    return false;
}

std::optional<SubtitleCue> SubtitleCueList::NextSample() {
    if (cues_.empty()) return std::nullopt;
    if (cues_.begin()->start > sampleEnd_) {
        const SubtitleCue gap{"\n", sampleEnd_, cues_.begin()->start};
        sampleEnd_ = gap.end;
        return gap;
    }
    if (!flushing_ && !CanClose()) return std::nullopt;

    // More texts at once than anybody could read come from broken files only.
    constexpr size_t kMaxAtOnce = 64;
    while (cues_.size() > kMaxAtOnce && std::next(cues_.begin(), kMaxAtOnce)->start <= sampleEnd_)
        cues_.erase(cues_.begin());

    SubtitleCue sample{cues_.begin()->text, sampleEnd_, cues_.begin()->end};
    auto next = std::next(cues_.begin());
    for (; next != cues_.end() && next->start < sample.end; ++next) {
        if (next->start <= sample.start) {
            sample.text += next->text;
            sample.end = std::min(sample.end, next->end);
        } else {
            sample.end = next->start;
        }
    }
    for (auto cue = cues_.begin(); cue != next;)
        cue = cue->end <= sample.end ? cues_.erase(cue) : std::next(cue);
    sampleEnd_ = sample.end;
    return sample;
}
