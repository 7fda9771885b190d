// The texts of one subtitle stream, in any order and overlapping as they like, handed out as samples laid end
// to end.
#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <string_view>

struct SubtitleCue {
    std::string text;  // UTF-8 with the markup of TimedText.h; ends with a newline
    int64_t start = 0, end = 0;
    std::string words = {};  // the text without its markup
    std::string place = {};  // of a sign in the picture, as its file puts it; empty for what is said

    bool IsBlank() const { return text == "\n"; }
};

/// The kind of track that texts are read for.
enum class SubtitleMode {
    kVideo = 0,      // 'vide': the texts as they are, styled as SSA has it
    kText = 1,       // 'text' and
    kSubtitles = 2,  // 'sbtl': timed text
};

class SubtitleCueList {
public:
    SubtitleMode mode = SubtitleMode::kSubtitles;
    uint32_t language = 0;  // when the file says it for this stream
    /// Of the picture that the sizes of fonts are meant for; 0: the movie's own.
    int pictureHeight = 0;
    /// Of a damaged file: where nothing is shown from this time on, a text may be missing.
    std::optional<int64_t> damageStart;

    /// Nothing happens unless the start lies before the end, and for what was handed out already. The same
    /// words at the same time are layers of one text, of which the last is kept.
    void AddCue(std::string_view text, int64_t start, int64_t end, std::string_view place = {});
    /// No more cues will come.
    void SetFlushing() { flushing_ = true; }
    bool IsEmpty() const { return cues_.empty(); }
    int64_t GetEnd() const;  // of all texts
    /// Texts all along, and then none for a good part of the movie.
    bool StopsEarly(int64_t movieEnd) const;

    /// The next stretch in which the same texts are shown, joined, signs last; blank ones fill the gaps. None
    /// when the list is empty, or as long as cues yet to come may belong to it.
    std::optional<SubtitleCue> NextSample();

private:
    struct IsEarlier {
        bool operator()(const SubtitleCue& a, const SubtitleCue& b) const { return a.start < b.start; }
    };

    void RemoveLayerBelow(const SubtitleCue& cue);
    bool CanClose() const;

    std::multiset<SubtitleCue, IsEarlier> cues_;  // those that start together as they came
    int64_t sampleEnd_ = 0;
    bool flushing_ = false;
};
