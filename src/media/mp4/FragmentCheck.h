// Tells whether the header of an MP4 file's fragment is damaged. Demuxers give up the whole film at such a
// one, or show its pictures at any time.
#pragma once

#include "media/mp4/Atoms.h"

#include <map>
#include <vector>

/// None when they don't fill their parent. Throws read errors.
std::vector<AtomPlace> ReadChildren(CBigFile& file, const AtomPlace& parent);

class FragmentCheck {
public:
    /// `timeScales` are those of the film's tracks. Who trusts the tables only wants the atoms to be whole.
    FragmentCheck(CBigFile& file, const std::map<uint32_t, uint32_t>& timeScales, bool trustsTables)
        : file_(file), timeScales_(timeScales), trustsTables_(trustsTables) {}

    bool IsSound(const AtomPlace& moof) const;

private:
    struct Defaults {
        int64_t dataStart = -1;       // where it can be known
        int64_t longest = 0;          // that a sample may last or wait, in the track's time
        uint32_t size = 0;            // of each sample
        bool lacksDurations = false;  // samples whose duration their table doesn't state
    };
    bool HasSoundTables(const AtomPlace& moof, const std::vector<AtomPlace>& traf) const;
    std::optional<Defaults> ReadDefaults(const AtomPlace& moof, const AtomPlace& tfhd) const;
    bool IsSoundRun(const AtomPlace& trun, const Defaults& defaults, int64_t dataEnd) const;

    CBigFile& file_;
    const std::map<uint32_t, uint32_t>& timeScales_;
    const bool trustsTables_;
};
