// What a source has seen of its file's damage. Whether frames were lost there, the decoders' output tells.
#pragma once

#include "movies/decode/FrameReader.h"

struct SourceDamage {
    /// Packets of one stream are missing.
    struct Gap {
        platform::StreamKind kind;
        ReaderTimeRange range;
        bool isLoss;  // else only if another stream goes on meanwhile: where all pause, a recorder did
    };
    std::vector<Gap> gaps;
    std::vector<ReaderTimeRange> holes;  // between the packets around missing or unreadable bytes
    /// The pictures' times leap within a group. Encoders may leave out pictures that don't change; but behind
    /// a torn one, others are missing.
    std::vector<ReaderTimeRange> leaps;
    /// Recordings were joined here, up to the first key picture or sound of the second: nothing is missing.
    std::vector<ReaderTimeRange> joints;
    int64_t closedTime = 0;  // of holes that the source's times pass over
    /// Time codes, or a clock that leaps within a group, leave out something behind these pictures.
    struct Seam {
        ReaderTimeRange range;
        int64_t missingTime;
        bool isLoss;  // else an editor has left it out, unless the decoder finds one of the pictures torn
    };
    std::vector<Seam> seams;
    int64_t gapTime = 0;        // where the first piece of unknown length is missing
    int64_t pauseTime = 0;      // as ReaderLoss has it
    int64_t statedEnd = 0;      // of a file whose end is damaged; 0 unknown
    bool breaksOff = false;     // the end is damaged
    bool hasTail = false;       // other bytes follow the last frame; if that is damaged, they took its place
    bool lacksLengths = false;  // nothing says how long each stream is
    bool mayLackAudio = false;  // its stream is there in any case
    bool lacksSubtitles = false;  // that a table names and the file doesn't hold

    static constexpr int64_t kShortHole = kReaderTimeScale / 5;  // a few frames that nobody misses
    /// Frames are shown in another order than they are decoded in.
    static constexpr int64_t kReordering = kReaderTimeScale / 4;
    /// The chosen audio may end so long before the others, as that of credits does.
    static constexpr int64_t kSilentCredits = 10 * kReaderTimeScale;

    void AddHole(const ReaderTimeRange& range);
    /// Where frames are only counted, a hole has no time. It is as long as what lies before it: so many
    /// bytes, which last so long.
    void AddCountedHole(int64_t size, int64_t before, int64_t timeBefore);
    void Add(const SourceDamage& other);
};
