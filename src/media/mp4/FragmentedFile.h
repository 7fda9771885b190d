// MP4 files in fragments, as demuxers can follow them to their end: they go from atom to atom, so that one
// damaged header costs all that lies behind it. Other numbers that can't be true are mended on the way.
#pragma once

#include "core/BitStream.h"
#include "core/files/CBigFile.h"
#include "media/mp4/Atoms.h"

#include <cfloat>
#include <functional>
#include <map>
#include <memory>
#include <optional>

/// Of any other MP4 file only the header is mended, and the rest is read as it is.
class CFragmentedFile : public CBigFile {
public:
    using CBigFile::CBigFile;
    void OpenDataFork(int permission = 1) override;
    size_t ReadAtMost(void* buffer, size_t count, int64_t position) override;

    bool IsFragmented() const { return isFragmented_; }
    /// An MP4 file, in the middle of an atom or a fragment.
    bool BreaksOff() const { return breaksOff_ || lacksSamples_; }
    /// Where the fragments behind damaged bytes, or behind others that are gone, begin; in order.
    const std::vector<int64_t>& GetResumptions() const { return resumptions_; }
    /// The file's index knows earlier fragments than the first one that is there.
    bool LacksStart() const { return lacksStart_; }
    /// Where the header lies by which the data at this place are decoded; 0 in other files.
    int64_t GetHeader(int64_t position) const;
    /// All fragments are read, whatever headers stand between them.
    bool HoldsOneStream() const { return isFragmented_ && !goesBack_ && !lacksOtherFilm_; }

private:
    void ReadFragments();
    void CorrectMatrices(const AtomPlace& moov);
    bool PutInOrder();
    void FollowAtoms(const AtomPlace& moov);
    bool HasSameBytes(const AtomPlace& atom, const AtomPlace& other);
    void FollowHeader(const AtomPlace& first, const AtomPlace& moov);
    void LeaveOut(const AtomPlace& moof);
    void ReadFragment(const AtomPlace& moof);
    void CorrectDataOffset(const AtomPlace& moof, const AtomPlace& tfhd);
    void FollowTime(const AtomPlace& moof, const std::vector<AtomPlace>& traf);
    bool BeginsLate(uint32_t track, uint64_t start) const;
    void RestoreTimes();
    /// Of a track's fragment, in the track's time.
    using DurationReader = std::function<int64_t(uint32_t track, size_t index)>;
    void ContinueClock(std::map<uint32_t, std::vector<int64_t>>& allStarts,
                       const DurationReader& readDuration);
    void PlaceLateFragments();
    double GetTimeScale(uint32_t track) const;
    void NoteLostFragments();

    std::unique_ptr<CBigFile> ordered_;  // null when the fragments stand in their order

    struct Patch {
        int64_t position;
        std::vector<uint8_t> bytes;
    };
    std::vector<Patch> patches_;  // what is read in place of the file's bytes; in order
    std::vector<int64_t> resumptions_;
    bool isFragmented_ = false, breaksOff_ = false;
    bool trustsTables_ = false;      // those of fragments, whatever they say
    bool countsFromHeader_ = false;  // data offsets do: from the fragment's own
    bool lacksStart_ = false;
    bool isForeign_ = false,
         lacksOtherFilm_ = false;  // what follows the latest header; some of it was left out
    std::vector<std::pair<int64_t, int64_t>> headers_;  // from where on which one holds; in order
    // By track:
    std::map<uint32_t, uint64_t> indexedStarts_;
    std::map<uint32_t, uint32_t> timeScales_, usualDurations_;
    std::map<uint32_t, uint64_t> trackEnds_;  // where its next fragment should begin, in the track's time
    std::optional<double> startSeconds_;      // of the film, on the clock of its fragments
    struct LateFragment {
        uint32_t track;
        uint64_t start;
        int64_t firstAtom;
        AtomPlace timeAtom;
    };
    std::vector<LateFragment> lateFragments_;
    struct Fragment {
        int64_t start;  // right behind the data of the one before it
        uint32_t number = 0;
        double seconds = DBL_MAX;
    };
    std::vector<Fragment> fragments_;
    struct TimedFragment {
        uint32_t number;
        int64_t start;
        int64_t moofStart;
        AtomPlace atoms, timeAtom;  // all that it has of the track, and its time
    };
    std::map<uint32_t, std::vector<TimedFragment>> timedFragments_;  // by track
    int64_t fragmentStart_ = 0;                                      // of the next one
    bool goesBack_ = false;                                          // in time
    uint32_t lastNumber_ = 0;
    std::vector<int64_t> skips_;          // fragments in front of which numbers are missing
    bool lacksSamples_ = false;           // the latest fragment does, as a table is damaged
    std::vector<int64_t> damagedPlaces_;  // fragments next to which samples are lost
};
