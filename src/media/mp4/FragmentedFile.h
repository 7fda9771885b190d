// MP4 files in fragments, as demuxers can follow them to their end: they go from atom to atom, so that one
// damaged header costs all that lies behind it.
#pragma once

#include "core/BitStream.h"
#include "core/files/CBigFile.h"

struct AtomPlace;

/// Any other file is read as it is.
class CFragmentedFile : public CBigFile {
public:
    using CBigFile::CBigFile;
    void OpenDataFork(int permission = 1) override;
    size_t ReadAtMost(void* buffer, size_t count, int64_t position) override;

    bool IsFragmented() const { return isFragmented_; }
    bool BreaksOff() const { return breaksOff_; }  // an MP4 file, in the middle of an atom or a fragment
    /// Where the fragments behind damaged bytes begin, in order.
    const std::vector<int64_t>& GetResumptions() const { return resumptions_; }

private:
    void FollowAtoms(int64_t start);
    void CorrectDataOffsets(const AtomPlace& moof);

    struct Patch {
        int64_t position;
        std::vector<uint8_t> bytes;
    };
    std::vector<Patch> patches_;  // what is read in place of the file's bytes; in order
    std::vector<int64_t> resumptions_;
    bool isFragmented_ = false, breaksOff_ = false;
    bool countsFromHeader_ = false;  // data offsets do: from the fragment's own
};
