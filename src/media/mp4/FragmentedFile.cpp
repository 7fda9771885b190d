/*
 * Presents a movie file to demuxers as if its damage had been repaired, without writing to it.
 * Opening it walks the atoms behind the header, finds the next fragment where the chain breaks,
 * and gathers patches, fragment times and the places where something is lost. A stream whose
 * pieces lie in the wrong order is read again through a reordered view. The times are then
 * corrected and written as further patches, which ReadAtMost lays over the bytes on each read.
 * Positions count in the reordered file, and patches_ has to be sorted by position whenever
 * ReadAtMost searches it.
 */
#include "media/mp4/FragmentedFile.h"

#include "core/ByteReader.h"
#include "core/Zeros.h"
#include "media/mp4/Atoms.h"
#include "media/mp4/FragmentCheck.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cfloat>
#include <cmath>
#include <functional>
#include <ranges>
#include <utility>

namespace {

constexpr int64_t kHeaderSize = 8;

// In a fragmented file an atom of another type is taken for a sign that the chain of atoms has
// been lost.
bool IsTopLevelType(OSType type) {
    constexpr OSType kTypes[] = {FourCC("mdat"), FourCC("free"), FourCC("skip"), FourCC("sidx"),
                                 FourCC("ssix"), FourCC("styp"), FourCC("emsg"), FourCC("prft"),
                                 FourCC("uuid"), FourCC("mfra"), FourCC("meta"), FourCC("udta"),
                                 FourCC("ftyp"), FourCC("moov"), FourCC("wide"), FourCC("moof")};
    return std::ranges::count(kTypes, type) > 0;
}

/// `attemptsLeft` bounds the work on a file that is full of what only looks like fragments.
std::optional<int64_t> FindFragment(CBigFile& file, const FragmentCheck& check, int64_t position,
                                    int& attemptsLeft) {
    // Looks for the type's four letters, reads the atom that would begin 4 bytes before them, and
    // asks the check whether it is a fragment, since media data can hold the same letters.
    constexpr std::string_view kType = "moof";
    constexpr size_t kFirstPiece = 4096, kMaxPiece = 1 << 20;
    std::vector<char> bytes(kFirstPiece);
    for (const int64_t length = file.GetLength(); position + kHeaderSize <= length;) {
        const std::string_view piece(bytes.data(), file.ReadAtMost(bytes.data(), bytes.size(), position));
        // The search begins at offset 4, as the size must fit in front of the type. A hit there
        // means an atom at position itself.
        for (size_t at = 3; (at = piece.find(kType, at + 1)) != piece.npos;) {
            const int64_t start = position + int64_t(at) - 4;
            const auto atom = ReadAtomPlace(file, start, length);
            if (atom && check.IsSound(*atom)) return start;
            if (--attemptsLeft < 0) return std::nullopt;
        }
        // A short read is the end of the file.
        if (piece.size() < bytes.size()) break;
        // The pieces overlap by 8 bytes, so letters that the cut goes through lie whole in the
        // next piece, with their size before them.
        position += int64_t(piece.size()) - kHeaderSize;
        // A fragment is often near, so the first reads are small; the doubling keeps a long search
        // quick.
        bytes.resize(std::min(2 * bytes.size(), kMaxPiece));
    }
    return std::nullopt;
}

/// When a fragment begins and how long it lasts, in the track's time.
struct FragmentTime {
    // The stated time cut off at 0, for what is counted without a sign. The duration is 0 for
    // 'tfdt', which doesn't state one.
    uint64_t start, duration;
    int64_t stated;  // below 0 where encoders began before
    AtomPlace place;
    bool isKnown;  // to demuxers
};

std::optional<FragmentTime> ReadFragmentTime(CBigFile& file, const std::vector<AtomPlace>& traf) {
    constexpr std::array<uint8_t, 16> kSmoothStreamingTime = {0x6D, 0x1D, 0x9B, 0x05, 0x42, 0xD5, 0x44, 0xE6,
                                                              0x80, 0xE2, 0x14, 0x1D, 0xAF, 0xF7, 0x57, 0xB2};
    std::optional<FragmentTime> time;
    for (const AtomPlace& atom : traf) {
        if (atom.type != FourCC("tfdt") && atom.type != FourCC("uuid")) continue;
        // Room for the longer form: 16 bytes of the identifier, 4 of the version, and two numbers
        // of 64 bits.
        std::array<uint8_t, 36> bytes = {};
        file.ReadAtMost(bytes.data(), bytes.size(), atom.body);
        ByteReader in(bytes);
        const bool isKnown = atom.type == FourCC("tfdt");
        // The comparison also moves the reader past the identifier, so the version comes next for
        // both kinds of atom. 28 bytes are the shorter form, with two numbers of 32 bits.
        if (!isKnown &&
            (atom.end - atom.body < 28 || !std::ranges::equal(in.Bytes(16), kSmoothStreamingTime)))
            continue;
        const bool isLong = in.BE32() >> 24 == 1;
        const int64_t start = isLong ? int64_t(in.BE64()) : in.BE32();
        const uint64_t duration = isLong ? in.BE64() : in.BE32();
        // The number read as a duration behind a 'tfdt' lies outside its time and is dropped here.
        time = {uint64_t(std::max<int64_t>(start, 0)), isKnown ? 0 : duration, start, atom, isKnown};
        // 'tfdt' wins wherever it stands, because demuxers go by it.
        if (isKnown) break;
    }
    return time;
}

/// The table of samples is as long as their stated number makes it.
bool IsWholeRun(CBigFile& file, const AtomPlace& trun) {
    // FragmentCheck lets very long tables and, when it trusts them, any table pass unmeasured;
    // here those are measured too.
    std::array<uint8_t, 8> bytes = {};
    file.ReadAtMost(bytes.data(), bytes.size(), trun.body);
    ByteReader in(bytes);
    const uint32_t flags = in.BE32(), count = in.BE32();
    const int64_t fieldsSize = 4 * std::popcount(flags & 0x5), entrySize = 4 * std::popcount(flags & 0xF00);
    return trun.end - trun.body == int64_t(bytes.size()) + fieldsSize + count * entrySize;
}

/// How long a sample of each track lasts where its fragments don't tell.
std::map<uint32_t, uint32_t> ReadUsualDurations(CBigFile& file, const AtomPlace& moov) {
    std::map<uint32_t, uint32_t> durations;
    const std::vector<AtomPlace> children = ReadChildren(file, moov);
    const auto mvex = std::ranges::find(children, FourCC("mvex"), &AtomPlace::type);
    // Both branches give a vector by value, and the loop keeps it alive.
    for (const AtomPlace& trex :
         mvex != children.end() ? ReadChildren(file, *mvex) : std::vector<AtomPlace>()) {
        if (trex.type != FourCC("trex")) continue;
        std::array<uint8_t, 16> bytes = {};
        file.ReadAtMost(bytes.data(), bytes.size(), trex.body);
        ByteReader in(bytes);
        in.Skip(4);  // version, flags
        const uint32_t track = in.BE32();
        in.Skip(4);  // default_sample_description_index
        // The fourth number is the default duration. A track that is described twice keeps the
        // last one.
        durations[track] = in.BE32();
    }
    return durations;
}

/// Of the samples that a fragment has of a track.
int64_t ReadFragmentDuration(CBigFile& file, const AtomPlace& traf, uint32_t usual) {
    // The cap holds the sum far from overflow, whatever the tables state.
    constexpr uint64_t kLongest = uint64_t(1) << 40;
    uint64_t duration = 0;
    for (const AtomPlace& atom : ReadChildren(file, traf)) {
        // The header of the track's part comes before its runs, so its default has replaced the
        // usual one when they are counted.
        if (atom.type != FourCC("tfhd") && atom.type != FourCC("trun")) continue;
        if (atom.end - atom.body > kMaxAtomSizeInMemory) return 0;
        std::vector<uint8_t> bytes(size_t(atom.end - atom.body));
        file.ReadAtMost(bytes.data(), bytes.size(), atom.body);
        ByteReader in(bytes);
        const uint32_t flags = in.BE32();
        if (atom.type == FourCC("tfhd")) {
            in.Skip(4 + (flags & 1 ? 8 : 0) + (flags & 2 ? 4 : 0));  // track, data offset, description
            if (flags & 8) usual = in.BE32();
            continue;
        }
        const uint32_t count = in.BE32();
        // 30 samples of 1001 units each give 30,030. The product is made in 64 bits.
        if (!(flags & 0x100)) duration += std::min(uint64_t(count) * usual, kLongest);
        in.Skip(4 * size_t(std::popcount(flags & 0x5)));  // data_offset, first_sample_flags
        // IsGood ends the loop where a false count passes the end of the table.
        for (uint32_t i = 0; flags & 0x100 && i < count && in.IsGood(); ++i) {
            duration += in.BE32();
            // The duration is the first field of an entry; up to three more follow it.
            in.Skip(4 * size_t(std::popcount(flags & 0xE00)));  // size, flags, composition offset
        }
        duration = std::min(duration, kLongest);
    }
    return int64_t(duration);
}

/// Finds the times of a track's fragments that contradict those around them. These are damage, as fragments
/// lie side by side.
class FragmentClock {
public:
    FragmentClock(std::vector<int64_t> starts, std::vector<uint32_t> numbers, double timeScale,
                  std::function<int64_t(size_t)> readDuration)
        : starts_(std::move(starts)),
          numbers_(std::move(numbers)),
          durations_(starts_.size()),
          longestPause_(86400 * timeScale),
          readDuration_(std::move(readDuration)) {}

    // Tries each run of up to eight neighbors as the damaged one. Short runs come first, so the
    // fewest times are changed, and a time put right serves as a witness for the later tries.
    std::vector<int64_t> GetCorrectedStarts() {
        constexpr size_t kMostInARow = 8;
        // The first pass wants the run to fill its hole exactly. The second one also accepts room
        // behind it.
        for (const bool mayLeaveGap : {false, true})  // others may be missing
            for (size_t length = 1; length <= kMostInARow; ++length)
                for (size_t first = 0; first + length <= starts_.size(); ++first)
                    Correct(first, first + length, mayLeaveGap);
        return starts_;
    }

private:
    // Takes the fragments from first up to end as suspects and replaces their times if those
    // around them agree with each other and the suspects don't fit.
    void Correct(size_t first, size_t end, bool mayLeaveGap) {
        const size_t count = starts_.size();
        const bool isAtStart = first == 0, isAtEnd = end == count;
        // Two others tell what the clock says there.
        if (count - (end - first) < 2) return;
        // The witnesses are the nearest on both sides, or the nearest two on one side at an edge.
        // Of ten fragments, suspect 3 has 2 and 4, suspect 0 has 1 and 2, and suspect 9 has 7 and
        // 8.
        const size_t before = isAtStart ? end : isAtEnd ? first - 2 : first - 1;
        const size_t behind = isAtStart ? end + 1 : isAtEnd ? first - 1 : end;
        // Fragment numbers that don't rise across suspects and witnesses point to joined
        // recordings, which ContinueClock handles, and not to a damaged time.
        if (!IsBefore(before, behind) || !IsCounted(std::min(first, before), std::max(end - 1, behind)))
            return;
        const size_t from = isAtStart ? 0 : first - 1, to = isAtEnd ? end - 1 : end;
        // Suspects that rise with their neighbors contradict nothing. Those that touch one another
        // agree on a clock, which must not be overwritten.
        if (IsInOrder(from, to) || HasNeighbors(from, to)) return;

        int64_t length = 0;
        for (size_t i = first; i < end; ++i) length += GetDuration(i);
        // At the beginning the run is laid back from the fragment behind it, elsewhere forth from
        // the end of the one before it.
        int64_t start = isAtStart ? starts_[end] - length : starts_[first - 1] + GetDuration(first - 1);
        const int64_t gap = isAtStart || isAtEnd ? 0 : starts_[end] - start - length;
        // Starts of 0, 100, 5000, 300 and 400 with durations of 100 make the third a suspect: it
        // gets 100 + 100 = 200, and the gap of 300 - 200 - 100 = 0 lies within the tolerance of
        // 50.
        const int64_t tolerance = GetDuration(end - 1) / 2;
        // Else a new clock begins there.
        if ((isAtStart && start < 0) || gap <= -tolerance || (gap >= tolerance && !mayLeaveGap)) return;
        // The inner assignment stores the time before the duration moves it on to the next
        // fragment.
        for (size_t i = first; i < end; ++i) start = (starts_[i] = start) + GetDuration(i);
    }

    bool IsBefore(size_t one, size_t other) const {
        // Subtracted as doubles, so times at opposite ends of the range can't overflow. Equal
        // times aren't in order.
        const double step = double(starts_[other]) - double(starts_[one]);
        return step > 0 && step < longestPause_;
    }
    bool IsInOrder(size_t first, size_t last) const {
        while (first < last && IsBefore(first, first + 1)) ++first;
        return first == last;
    }
    bool IsCounted(size_t first, size_t last) const {
        while (first < last && numbers_[first] < numbers_[first + 1]) ++first;
        return first == last;
    }
    /// One begins where the one before it ends; so they have a clock, if a new one.
    bool HasNeighbors(size_t first, size_t last) {
        for (; first < last; ++first) {
            const int64_t duration = GetDuration(first);
            // Half a duration of slack allows for rounding. A duration of 0 matches nothing.
            if (std::abs(starts_[first + 1] - starts_[first] - duration) < duration / 2) return true;
        }
        return false;
    }
    int64_t GetDuration(size_t i) {
        // Read on first use and then kept, since each one costs reads of the file and the tries
        // ask for it again and again.
        if (!durations_[i]) durations_[i] = readDuration_(i);
        return *durations_[i];
    }

    // Stands before durations_, which takes its length from it: members are made in this order.
    std::vector<int64_t> starts_;
    const std::vector<uint32_t> numbers_;
    std::vector<std::optional<int64_t>> durations_;
    const double longestPause_;  // no film has a longer one
    const std::function<int64_t(size_t)> readDuration_;
};

/// Of each track, as the header has them.
std::map<uint32_t, uint32_t> ReadTimeScales(CBigFile& file, const AtomPlace& moov) {
    // Both atoms hold two dates, and then what is looked for.
    const auto readBehindDates = [&](const std::vector<AtomPlace>& atoms, OSType type) -> uint32_t {
        const auto atom = std::ranges::find(atoms, type, &AtomPlace::type);
        if (atom == atoms.end()) return 0;
        // The longer form needs 4 bytes of version, 16 of dates and 4 of the number.
        std::array<uint8_t, 24> bytes = {};
        file.ReadAtMost(bytes.data(), bytes.size(), atom->body);
        ByteReader in(bytes);
        // Version 1 has dates of 8 bytes, the other of 4. Behind them 'tkhd' has the track's
        // number and 'mdhd' its time scale.
        in.Skip(in.BE32() >> 24 == 1 ? 16 : 8);
        return in.BE32();
    };
    std::map<uint32_t, uint32_t> scales;
    for (const AtomPlace& trak : ReadChildren(file, moov)) {
        if (trak.type != FourCC("trak")) continue;
        const std::vector<AtomPlace> children = ReadChildren(file, trak);
        const auto media = std::ranges::find(children, FourCC("mdia"), &AtomPlace::type);
        if (media == children.end()) continue;
        const uint32_t scale = readBehindDates(ReadChildren(file, *media), FourCC("mdhd"));
        // Scales of 0 are left out, because times get divided by them; such a track is treated
        // like an unknown one.
        if (scale > 0) scales[readBehindDates(children, FourCC("tkhd"))] = scale;
    }
    return scales;
}

/// When the first fragment of each track begins, as the index at the end of the file has it.
std::map<uint32_t, uint64_t> ReadIndexedStarts(CBigFile& file) {
    std::map<uint32_t, uint64_t> starts;
    const int64_t length = file.GetLength();
    std::array<uint8_t, 4> size = {};  // the last field of 'mfro', which ends 'mfra'
    file.ReadAtMost(size.data(), size.size(), std::max<int64_t>(length - int64_t(size.size()), 0));
    // The field holds the size of the whole index, counted back from the end: 200 in a file of
    // 10,000 bytes leads to 9800. Other bytes there lead anywhere, so the type is checked next.
    const auto mfra = ReadAtomPlace(file, std::max<int64_t>(length - ByteReader(size).BE32(), 0), length);
    if (!mfra || mfra->type != FourCC("mfra")) return starts;
    for (const AtomPlace& tfra : ReadChildren(file, *mfra)) {
        if (tfra.type != FourCC("tfra")) continue;
        std::array<uint8_t, 24> bytes = {};
        file.ReadAtMost(bytes.data(), bytes.size(), tfra.body);
        ByteReader in(bytes);
        const bool isLong = in.BE32() >> 24 == 1;
        const uint32_t track = in.BE32();
        in.Skip(4);  // the sizes of numbers
        // Just the first entry is read. An empty table says nothing about the start.
        if (in.BE32() > 0) starts[track] = isLong ? in.BE64() : in.BE32();
    }
    return starts;
}

/// Tags or empty space may follow the last fragment. What was never written is empty, too, but begins within
/// a frame.
bool IsTrailer(CBigFile& file, int64_t position) {
    constexpr size_t kZeros = 16;
    std::array<uint8_t, kZeros + kHeaderSize> bytes = {};
    // Reads 16 bytes before the position and the atom's header behind it, all of which the last
    // line needs.
    file.ReadAtMost(bytes.data(), bytes.size(), position - int64_t(kZeros));
    const OSType type = ByteReader(std::span(bytes).subspan(kZeros + 4)).BE32();
    return !IsTopLevelType(type) && !IsAllZero(std::span(bytes).first(kZeros));
}

}  // namespace

// Puts together what is known of the file in several rounds. The order matters: a second or third
// ReadFragments throws away what the one before it found, so the steps that write times come after
// the last of them, and lost fragments are noted at the end.
void CFragmentedFile::OpenDataFork(int permission) {
    CBigFile::OpenDataFork(permission);
    // Reads must go to the file as it lies, or an earlier order would be applied to a file just
    // opened.
    ordered_.reset();
    trustsTables_ = false;
    ReadFragments();
    // Some writers make others than the standard has.
    trustsTables_ = isFragmented_ && fragments_.size() <= resumptions_.size();
    // With at least as many breaks as fragments, say five to three, the tables are unlike what the
    // check expects. The second reading asks just for whole atoms.
    if (trustsTables_) ReadFragments();
    // The new order changes what each position means, so places and patches from before are
    // worthless.
    if (PutInOrder()) ReadFragments();
    // Times within the fragments come first, as this may take back a resumption and the next step
    // adds patches of its own.
    RestoreTimes();
    PlaceLateFragments();
    NoteLostFragments();
}

/// Who joins a stream's pieces by name gets 10 before 9.
bool CFragmentedFile::PutInOrder() {
    // Times that go back point to a wrong order just where nothing is damaged and one header holds
    // for all fragments.
    if (!goesBack_ || !resumptions_.empty() || headers_.size() > 1) return false;
    std::vector<Fragment> fragments = fragments_;
    // Sorted by time, the fragment numbers must rise strictly; one that repeats or falls stops the
    // reordering.
    std::ranges::stable_sort(fragments, {}, &Fragment::seconds);
    // Else they are recordings with clocks of their own.
    if (std::ranges::adjacent_find(fragments, std::ranges::greater_equal(), &Fragment::number) !=
        fragments.end())
        return false;
    // What lies before the first fragment, the header with it, stays in front.
    std::vector<CVectoredFile::Extent> extents = {{0, fragments_[0].start}};
    for (const Fragment& fragment : fragments) {
        // A fragment reaches to the next one as the file lies, not as sorted. With starts of 1000,
        // 5000 and 8000 in 9000 bytes, the one at 5000 takes 3000 bytes along wherever it goes.
        // The extents together are as long as the file.
        const auto next = std::ranges::upper_bound(fragments_, fragment.start, {}, &Fragment::start);
        const int64_t end = next == fragments_.end() ? GetLength() : next->start;
        extents.push_back({fragment.start, end - fragment.start});
    }
    // The view gets a file object of its own on the same location, apart from the patches of this
    // one.
    ordered_ = std::make_unique<CVectoredFile>(std::make_shared<CBigFile>(GetLocation()), extents);
    return true;
}

void CFragmentedFile::ReadFragments() {
    // Cleared before the first read below, or old patches would change what is read.
    patches_.clear();
    resumptions_.clear();
    trackEnds_.clear();
    startSeconds_.reset();
    skips_.clear();
    lateFragments_.clear();
    fragments_.clear();
    timedFragments_.clear();
    damagedPlaces_.clear();
    headers_.clear();
    lastNumber_ = 0;
    lacksSamples_ = false;
    breaksOff_ = countsFromHeader_ = lacksStart_ = isForeign_ = lacksOtherFilm_ = goesBack_ = false;
    const auto moov = FindAtom(*this, {FourCC("moov")});
    // 'mvex' announces fragments. Without it their tables aren't read and a broken chain isn't
    // searched for a new start.
    isFragmented_ = moov && FindAtom(*this, {FourCC("moov"), FourCC("mvex")});
    if (isFragmented_) {
        indexedStarts_ = ReadIndexedStarts(*this);
        timeScales_ = ReadTimeScales(*this, *moov);
        usualDurations_ = ReadUsualDurations(*this, *moov);
    }
    if (!moov) return;
    // Pairs of a position and the header that holds from there on; this one holds from the
    // beginning of the file.
    headers_.emplace_back(0, moov->start);
    // Its patches lie inside the header, before those that FollowAtoms adds behind it, so the list
    // begins in order.
    CorrectMatrices(*moov);
    FollowAtoms(*moov);
}

/// Demuxers turn and stretch pictures by whatever stands there.
void CFragmentedFile::CorrectMatrices(const AtomPlace& moov) {
    constexpr int64_t kSize = 36;
    const auto correct = [this](const AtomPlace& header, int64_t sizeBehind) {
        // Counted back from the atom's end, because the fields before the matrix have two lengths,
        // depending on the version.
        const int64_t place = header.end - sizeBehind - kSize;
        std::array<uint8_t, kSize> words = {};
        // An atom too short for a matrix is left as it is.
        if (place < header.body || ReadAtMost(words.data(), words.size(), place) < words.size()) return;
        if (CanBeMatrix(words)) return;
        ByteWriter identity;
        // The ones of the picture's plane are 16.16 numbers, the last one is 2.30. With the zeros
        // between them they fill 36 bytes.
        identity.BE32(1 << 16).Zeros(12).BE32(1 << 16).Zeros(12).BE32(1 << 30);
        patches_.push_back({place, identity.Take()});
    };
    for (const AtomPlace& atom : ReadChildren(*this, moov)) {
        if (atom.type == FourCC("mvhd")) correct(atom, 28);  // pre_defined, next_track_ID
        if (atom.type != FourCC("trak")) continue;
        for (const AtomPlace& child : ReadChildren(*this, atom))
            if (child.type == FourCC("tkhd")) correct(child, 8);  // width, height
    }
}

bool CFragmentedFile::HasSameBytes(const AtomPlace& atom, const AtomPlace& other) {
    constexpr int64_t kMaxSize = 1 << 20;
    const int64_t size = atom.end - atom.start;
    // Large headers count as different without being read, which costs no more than an entry in
    // headers_.
    if (size != other.end - other.start || size > kMaxSize) return false;
    std::vector<uint8_t> bytes(static_cast<size_t>(size)), otherBytes(bytes.size());
    return ReadAtMost(bytes.data(), bytes.size(), atom.start) == bytes.size() &&
           ReadAtMost(otherBytes.data(), otherBytes.size(), other.start) == bytes.size() &&
           bytes == otherBytes;
}

// Goes from atom to atom behind the header. Sound ones are handed on by their type; at a break it
// looks for the next sound fragment and covers what lies between with the header of one atom, so
// demuxers can step over it.
void CFragmentedFile::FollowAtoms(const AtomPlace& moov) {
    const int64_t length = GetLength();
    const FragmentCheck check(*this, timeScales_, trustsTables_);
    // The attempts are shared by all searches in the file, so many breaks can't multiply the work.
    int attemptsLeft = 1000, atomsLeft = 1 << 24;
    std::optional<AtomPlace> last;
    fragmentStart_ = moov.end;
    for (int64_t position = moov.end; position < length && atomsLeft > 0; --atomsLeft) {
        const auto atom = ReadAtomPlace(*this, position, length);
        // Without fragments any atom that can be read will do. With them a 'moof' must pass the
        // check and the others must have a known type.
        const bool isSound =
            atom && (!isFragmented_ ||
                     (atom->type == FourCC("moof") ? check.IsSound(*atom) : IsTopLevelType(atom->type)));
        if (isSound) {
            if (atom->type == FourCC("moof")) isForeign_ ? LeaveOut(*atom) : ReadFragment(*atom);
            // What stands between this media data and the next fragment, such as an index, belongs
            // to that fragment and moves with it in PutInOrder.
            if (atom->type == FourCC("mdat")) fragmentStart_ = atom->end;
            if (atom->type == FourCC("moov")) FollowHeader(moov, *atom);
            last = atom;
            position = atom->end;
            continue;
        }
        // When bytes are missing from the media data, the next fragment lies inside the stated size.
        const bool isBehindData = last && last->type == FourCC("mdat");
        // Example: media data at 1000 state 5000 bytes, but the next fragment is at 4200. The
        // search starts inside them at 1008, finds it, and the patch below states 3200.
        const int64_t place = isBehindData ? last->start : position;
        const auto next = isFragmented_ ? FindFragment(*this, check, place + kHeaderSize, attemptsLeft)
                                        : std::optional<int64_t>();
        if (!next) {
            const bool lacksData = last && last->type == FourCC("moof");
            // A fragment without its data was cut off. Otherwise the file broke off unless its
            // rest looks like a trailer.
            breaksOff_ = !isFragmented_ || lacksData || !IsTrailer(*this, position);
            return;
        }
        const int64_t size = *next - place;
        ByteWriter header;
        // A size of 1 announces the 64 bits that follow the type when the distance doesn't fit in
        // 32.
        header.BE32(size <= UINT32_MAX ? uint32_t(size) : 1);
        header.BE32(isBehindData ? FourCC("mdat") : FourCC("free"));
        if (size > UINT32_MAX) header.BE64(uint64_t(size));
        patches_.push_back({place, header.Take()});
        resumptions_.push_back(*next);
        // The covered stretch has been dealt with, so a break right behind it must not be traced
        // to the atom before.
        last.reset();
        position = *next;
    }
    // A fragment that is the last atom has lost its media data.
    breaksOff_ = last && last->type == FourCC("moof");
}

/// A stream may change its codecs, as for an advertisement. Demuxers know only the first header: where tracks
/// or times mean something else, they would misread the fragments.
void CFragmentedFile::FollowHeader(const AtomPlace& first, const AtomPlace& moov) {
    constexpr size_t kMostHeaders = 1000;
    if (!isFragmented_) return;
    // Decided anew at each header, so fragments count again when the film returns with its own
    // tracks after something foreign.
    isForeign_ = headers_.size() >= kMostHeaders || ReadTimeScales(*this, moov) != timeScales_ ||
                 ReadUsualDurations(*this, moov) != usualDurations_;
    // A repeated header is led back to the first one. With the first at 32, an equal one at 90,000
    // also means 32, and no entry is added when that is already in force.
    const int64_t header = HasSameBytes(first, moov) ? first.start : moov.start;
    if (!isForeign_ && header != GetHeader(moov.start)) headers_.emplace_back(moov.start, header);
}

int64_t CFragmentedFile::GetHeader(int64_t position) const {
    // Finds the last entry at or before the position; the entries rise because headers are met in
    // file order.
    const auto next = std::ranges::upper_bound(headers_, position, {}, &std::pair<int64_t, int64_t>::first);
    return next == headers_.begin() ? 0 : std::prev(next)->second;
}

void CFragmentedFile::LeaveOut(const AtomPlace& moof) {
    // Just the type is replaced, 4 bytes behind the start. The size still leads to the next atom,
    // and demuxers pass over free space.
    patches_.push_back({moof.start + 4, ByteWriter().BE32(FourCC("free")).Take()});
    lacksOtherFilm_ = true;
}

void CFragmentedFile::ReadFragment(const AtomPlace& moof) {
    // The fragment begins where the last media data ended. Until new data come, the next one would
    // begin right behind this atom.
    fragments_.push_back({std::exchange(fragmentStart_, moof.end)});
    // A table cut short is noticed in one fragment but noted at the next, where playing can go on.
    if (std::exchange(lacksSamples_, false)) damagedPlaces_.push_back(moof.start);
    for (const AtomPlace& child : ReadChildren(*this, moof)) {
        if (child.type == FourCC("mfhd")) {
            std::array<uint8_t, 8> bytes = {};
            ReadAtMost(bytes.data(), bytes.size(), child.body);
            const uint32_t number = ByteReader(std::span(bytes).subspan(4)).BE32();
            // From 7 to 9 a fragment is missing, from 7 to 8 none is. The first fragment of a file
            // may have any number.
            if (fragments_.size() > 1 && number > lastNumber_ && number - lastNumber_ > 1)
                skips_.push_back(moof.start);
            fragments_.back().number = number;
            // A number that goes back doesn't lower the mark, so the return to the higher ones
            // isn't counted as a loss.
            lastNumber_ = std::max(lastNumber_, number);
        } else if (child.type == FourCC("traf")) {
            const std::vector<AtomPlace> traf = ReadChildren(*this, child);
            // CorrectDataOffset and FollowTime both read the track from the first child.
            if (traf.empty() || traf[0].type != FourCC("tfhd")) continue;
            CorrectDataOffset(moof, traf[0]);
            FollowTime(moof, traf);
            lacksSamples_ |= std::ranges::any_of(traf, [this](const AtomPlace& atom) {
                return atom.type == FourCC("trun") && !IsWholeRun(*this, atom);
            });
        }
    }
}

/// Some writers state where a fragment lies in the file. That is wrong when bytes are missing before it.
void CFragmentedFile::CorrectDataOffset(const AtomPlace& moof, const AtomPlace& tfhd) {
    std::array<uint8_t, 16> bytes = {};
    ReadAtMost(bytes.data(), bytes.size(), tfhd.body);
    ByteReader in(bytes);
    const bool isStated = in.BE32() & 1;  // base-data-offset-present
    in.Skip(4);                           // track_ID
    const auto offset = int64_t(in.BE64());
    // Once one fragment has stated its own start, the others of the file are expected to do so as
    // well.
    countsFromHeader_ |= isStated && offset == moof.start;
    if (!isStated || offset == moof.start) return;
    const auto data = ReadAtomPlace(*this, moof.end, GetLength());
    const bool isOutsideData = data && data->type == FourCC("mdat") &&
                               (offset < (countsFromHeader_ ? moof.start : 0) || offset >= data->end);
    // Bytes or whole fragments went missing earlier, so a stated place lies too far behind. After
    // a loss of 2000 bytes a fragment at 5000 still states 7000, and the patch makes that 5000.
    const bool lacksBytes = !resumptions_.empty() || !skips_.empty();
    if (isOutsideData || (countsFromHeader_ && lacksBytes))
        patches_.push_back({tfhd.body + 8, ByteWriter().BE64(uint64_t(moof.start)).Take()});
}

/// Demuxers don't know the times of Smooth Streaming: they lay each fragment behind the one before it. One
/// that begins later than that has to get its time in the usual atom.
void CFragmentedFile::FollowTime(const AtomPlace& moof, const std::vector<AtomPlace>& traf) {
    const std::optional<FragmentTime> time = ReadFragmentTime(*this, traf);
    if (!time) return;
    std::array<uint8_t, 8> bytes = {};
    ReadAtMost(bytes.data(), bytes.size(), traf[0].body);
    const uint32_t id = ByteReader(std::span(bytes).subspan(4)).BE32();
    // A quarter of the range leaves room to add and subtract times and durations without overflow.
    constexpr int64_t kLatest = INT64_MAX / 4;
    // The range kept for the durations has its body at the first child, so ReadChildren walks the
    // same atoms again without their parent.
    if (time->isKnown)
        timedFragments_[id].push_back({fragments_.back().number,
                                       std::clamp(time->stated, -kLatest, kLatest),
                                       moof.start,
                                       {traf[0].start, traf[0].start, traf.back().end},
                                       time->place});
    const auto [track, isFirst] = trackEnds_.try_emplace(id);
    uint64_t& end = track->second;
    // A 'tfdt' has a duration of 0 here, so end is the start of the fragment before, and an equal
    // time counts as going back.
    goesBack_ |= time->isKnown && !isFirst && time->start <= end;
    double& seconds = fragments_.back().seconds;
    // The earliest time among the tracks stands for the whole fragment when PutInOrder sorts.
    seconds = std::min(seconds, double(time->start) / GetTimeScale(id));
    if (isFirst) {
        const bool isLate = BeginsLate(id, time->start);
        // One mark is enough, even if several tracks begin late.
        if (isLate && !std::exchange(lacksStart_, true) && resumptions_.empty())
            resumptions_.push_back(moof.start);
        // The film's start is the earliest first time of any track, and the index tells it for
        // late ones. Behind a break a first fragment doesn't show where the film began, so it
        // doesn't count.
        if (isLate || resumptions_.empty())
            startSeconds_ = std::min(startSeconds_.value_or(DBL_MAX),
                                     double(isLate ? indexedStarts_[id] : time->start) / GetTimeScale(id));
    }
    // Up to a quarter of the fragment's length passes for rounding: at a length of 20,000,000 a
    // gap of 2,000,000 is none, one of 6,000,000 is.
    const bool isBehindGap = isFirst || (time->start > end && time->start - end > time->duration / 4);
    end = time->start + time->duration;
    // The second child exists: the first is 'tfhd', and the atom with the time is another one.
    if (!time->isKnown && isBehindGap)
        lateFragments_.push_back({id, time->start, traf[1].start, time->place});
}

/// The index knows of earlier fragments.
bool CFragmentedFile::BeginsLate(uint32_t track, uint64_t start) const {
    const auto indexed = indexedStarts_.find(track);
    // Half the time is a wide margin for an inexact index: with 600 in the index a start of 1000
    // isn't late, one of 2000 is.
    return indexed != indexedStarts_.end() && indexed->second < start / 2;
}

void CFragmentedFile::RestoreTimes() {
    if (timedFragments_.empty()) return;
    // The film's default may be missing; the duration is then 0 unless the fragment states one
    // itself.
    const DurationReader readDuration = [&](uint32_t track, size_t i) {
        const auto usual = usualDurations_.find(track);
        return ReadFragmentDuration(*this, timedFragments_[track][i].atoms,
                                    usual == usualDurations_.end() ? 0 : usual->second);
    };
    std::map<uint32_t, std::vector<int64_t>> allStarts;
    for (const auto& [track, fragments] : timedFragments_) {
        std::vector<int64_t> starts;
        std::vector<uint32_t> numbers;
        for (const TimedFragment& fragment : fragments) {
            starts.push_back(fragment.start);
            numbers.push_back(fragment.number);
        }
        // Each track is put right by itself first, so that single damaged times aren't taken for a
        // new clock below.
        allStarts[track] = FragmentClock(std::move(starts), std::move(numbers), GetTimeScale(track),
                                         std::bind_front(readDuration, track))
                               .GetCorrectedStarts();
    }
    ContinueClock(allStarts, readDuration);

    std::vector<Patch> patches;
    // The list is emptied just here, as the durations read above come from it.
    for (const auto& [track, fragments] : std::exchange(timedFragments_, {})) {
        const std::vector<int64_t>& starts = allStarts[track];
        for (size_t i = 0; i < fragments.size(); ++i) {
            if (starts[i] == fragments[i].start) continue;
            // The first time itself was damaged and only seemed late. The corrected one isn't, so
            // the mark that FollowTime set is taken back.
            if (i == 0 && lacksStart_ && !BeginsLate(track, uint64_t(starts[i]))) {
                lacksStart_ = false;
                std::erase(resumptions_, fragments[i].moofStart);
            }
            const AtomPlace& atom = fragments[i].timeAtom;
            ByteWriter time;
            // The atom keeps its length, so nothing behind it moves. 12 bytes hold version 1 with
            // 64 bits, fewer hold version 0 with 32.
            if (atom.end - atom.body >= 12)
                time.BE32(1 << 24).BE64(uint64_t(starts[i]));
            else
                time.BE32(0).BE32(uint32_t(starts[i]));
            patches.push_back({atom.body, time.Take()});
        }
    }
    patches_.insert(patches_.end(), patches.begin(), patches.end());
    // The new patches lie among the old ones, and ReadAtMost needs them in order.
    std::ranges::sort(patches_, {}, &Patch::position);
}

/// Where recordings of one encoder were joined, another clock begins. Each is laid behind the one before it.
void CFragmentedFile::ContinueClock(std::map<uint32_t, std::vector<int64_t>>& allStarts,
                                    const DurationReader& readDuration) {
    struct Place {
        int64_t position;
        uint32_t track;
        size_t index;
    };
    std::vector<Place> places;
    // A joined recording changes the clock of all its tracks, so their fragments are looked at
    // together, in the order of the file.
    for (const auto& [track, fragments] : timedFragments_)
        for (size_t i = 0; i < fragments.size(); ++i) places.push_back({fragments[i].moofStart, track, i});
    std::ranges::stable_sort(places, {}, &Place::position);

    constexpr double kLongestPause = 60, kSideBySide = 0.25, kLatest = 1e18;
    // What is added to the stated times since the last joint; 0 while the film's first clock runs.
    double shift = 0;                   // all times are in seconds
    std::map<uint32_t, size_t> latest;  // of each track since the clock began
    const auto getEnd = [&](const std::pair<uint32_t, size_t>& fragment) {
        const auto [track, i] = fragment;
        return double(allStarts[track][i] + readDuration(track, i)) / GetTimeScale(track);
    };
    for (const auto& [position, track, index] : places) {
        int64_t& time = allStarts[track][index];
        const double second = GetTimeScale(track), start = double(time) / second;
        if (const auto last = latest.find(track); last != latest.end()) {
            // Behind an advertisement the film's own clock goes on.
            if (std::abs(shift) > kSideBySide && std::abs(start - getEnd(*last)) < kSideBySide) shift = 0;
            // The earlier time has been shifted already, so this one is shifted before they are
            // compared.
            const double step = start + shift - double(allStarts[track][last->second]) / second;
            const bool goesBack = step <= 0 && readDuration(track, last->second) > 0;
            // A clock that starts anew shows as a step back. Once times are shifted, a long leap
            // ahead means a joint as well, while an unshifted film may have such pauses.
            if (goesBack || (shift != 0 && step > kLongestPause)) {
                // The new recording begins where the longest track of the old one ends. If that is
                // at 600 seconds and the new clock begins at 0, each time gets 600 more.
                shift = std::ranges::max(latest | std::views::transform(getEnd)) - start;
                // The other tracks must take over this shift at their next fragment and not be
                // compared with times of the old clock.
                latest.clear();
            }
        }
        // The clamp keeps the rounded number within 64 bits.
        if (shift != 0) time = std::llround(std::clamp(double(time) + shift * second, -kLatest, kLatest));
        latest[track] = index;
    }
    goesBack_ = false;
}

/// The first fragment of the film, whichever track's it is, begins at 0. The atom with the time has to stand
/// before the samples.
void CFragmentedFile::PlaceLateFragments() {
    for (const auto& [track, start, firstAtom, timeAtom] : std::exchange(lateFragments_, {})) {
        // The start of the film is in seconds and is brought to the track's units before it is
        // taken off.
        const double time = double(start) - startSeconds_.value_or(0) * GetTimeScale(track);
        // Less than one unit is the beginning, where demuxers start without being told.
        if (time < 1) continue;
        ByteWriter moved;
        moved.BE32(20).BE32(FourCC("tfdt")).BE32(1 << 24).BE64(uint64_t(std::llround(time)));
        // The atom found by ReadFragmentTime has at least 36 bytes, so 16 or more are left for
        // free space. One of 44 becomes 20 of time and 24 free, with 16 zeros as their body.
        moved.BE32(uint32_t(timeAtom.end - timeAtom.start - 20)).BE32(FourCC("free"));
        moved.Zeros(size_t(timeAtom.end - timeAtom.start - 28));
        // The atoms that stood before the old time move behind the new one. The patch covers the
        // same stretch, so sizes and offsets still hold.
        std::vector<uint8_t> others(size_t(timeAtom.start - firstAtom));
        ReadAtMost(others.data(), others.size(), firstAtom);
        patches_.push_back({firstAtom, moved.Bytes(others).Take()});
    }
    std::ranges::sort(patches_, {}, &Patch::position);
}

double CFragmentedFile::GetTimeScale(uint32_t track) const {
    constexpr double kUsual = 10'000'000;
    // A track that the header lacks gets the usual unit of Smooth Streaming, 100 nanoseconds. The
    // result is above 0, since ReadTimeScales keeps no scale of 0.
    const auto scale = timeScales_.find(track);
    return scale == timeScales_.end() ? kUsual : scale->second;
}

void CFragmentedFile::NoteLostFragments() {
    // With 100 fragments, 3 jumps are losses. A writer that counts in tens makes 99 of them, which
    // say nothing.
    const bool countsOneByOne = 2 * skips_.size() <= fragments_.size();  // some writers don't
    if (countsOneByOne) resumptions_.insert(resumptions_.end(), skips_.begin(), skips_.end());
    resumptions_.insert(resumptions_.end(), damagedPlaces_.begin(), damagedPlaces_.end());
    // Three lists have been put together, so their order has to be made again.
    std::ranges::sort(resumptions_);
}

// Reads from the file or its reordered view and then lays the patches over the buffer. They
// replace bytes and never add any, so the count read stays as it was.
size_t CFragmentedFile::ReadAtMost(void* buffer, size_t count, int64_t position) {
    const size_t read = ordered_ ? ordered_->ReadAtMost(buffer, count, position)
                                 : CBigFile::ReadAtMost(buffer, count, position);
    const auto endOf = [](const Patch& patch) { return patch.position + int64_t(patch.bytes.size()); };
    const int64_t end = position + int64_t(read);
    // Begins at the first patch that ends behind the position, which may have started before it.
    for (auto patch = std::ranges::upper_bound(patches_, position, {}, endOf);
         patch != patches_.end() && patch->position < end; ++patch) {
        // A patch of 8 bytes at 100 and a read from 104 on share four bytes: those from the fifth
        // on go to the front of the buffer.
        const int64_t start = std::max(position, patch->position);
        std::copy_n(&patch->bytes[size_t(start - patch->position)], std::min(end, endOf(*patch)) - start,
                    static_cast<uint8_t*>(buffer) + (start - position));
    }
    return read;
}
