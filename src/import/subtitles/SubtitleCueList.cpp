#include "import/subtitles/SubtitleCueList.h"

#include "import/subtitles/TimedText.h"

#include <algorithm>

namespace {

// More texts at once than anybody could read.
constexpr size_t kMaxAtOnce = 64;
// More signs share lines, and leave more of the picture to be seen.
constexpr size_t kMaxSignLines = 4;

}  // namespace

void SubtitleCueList::AddCue(std::string_view text, int64_t start, int64_t end, std::string_view place) {
    if (start >= end || end <= sampleEnd_) return;
    SubtitleCue cue{std::string(text), start, end, RemoveMarkup(text), std::string(place)};
    if (!cue.text.ends_with('\n')) cue.text += '\n';
    RemoveLayerBelow(cue);
    cues_.insert(std::move(cue));
}

void SubtitleCueList::RemoveLayerBelow(const SubtitleCue& cue) {
    const auto [first, last] = cues_.equal_range(cue);
    auto other = last;
    for (size_t i = 0; i < kMaxAtOnce && other != first; ++i) {
        --other;
        if (other->end != cue.end || other->words != cue.words || other->place != cue.place) continue;
        cues_.erase(other);
        return;
    }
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

    while (cues_.size() > kMaxAtOnce && std::next(cues_.begin(), kMaxAtOnce)->start <= sampleEnd_) {
        const auto end = std::next(cues_.begin(), kMaxAtOnce);
        const auto sign =
            std::find_if(cues_.begin(), end, [](const SubtitleCue& cue) { return !cue.place.empty(); });
        cues_.erase(sign == end ? cues_.begin() : sign);
    }

    // What is said comes first: where there is no room for all, the last lines lie below the picture.
    SubtitleCue sample{"", sampleEnd_, cues_.begin()->end};
    std::string signs;
    size_t signCount = 0;
    auto next = cues_.begin();
    for (; next != cues_.end() && next->start < sample.end; ++next) {
        if (next->start <= sample.start) {
            signCount += !next->place.empty();
            (next->place.empty() ? sample.text : signs) += next->text;
            sample.end = std::min(sample.end, next->end);
        } else {
            sample.end = next->start;
        }
    }
    // Songs may have a sign for each syllable.
    if (signCount > kMaxSignLines) std::replace(signs.begin(), signs.end() - 1, '\n', ' ');
    sample.text += signs;
    for (auto cue = cues_.begin(); cue != next;)
        cue = cue->end <= sample.end ? cues_.erase(cue) : std::next(cue);
    sampleEnd_ = sample.end;
    return sample;
}
