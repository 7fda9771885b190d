// The index of MXF files, and their pictures where it is missing.
#pragma once

#include "platform/codecs/Demuxer.h"

#include <optional>
#include <vector>

namespace platform {

/// An MXF file that was written and copied to its end has the index there. Without one nobody can say where
/// in the file a time lies.
bool HasMXFIndex(const ByteSource& file);

/// Finds the pictures of such a file by the keys before them, up to where it is damaged. It remembers them
/// and looks no further than it is asked to.
class MXFPictures {
public:
    explicit MXFPictures(const ByteSource& file);

    struct Picture {
        int64_t number, position, size;  // `size` without its key
    };
    /// The last one up to this number; only in files that keep pictures and audio side by side.
    std::optional<Picture> Find(int64_t number);

private:
    void FindNext();

    const ByteSource file_;
    int64_t next_;                 // the first key that wasn't looked at; -1 behind the last
    std::vector<uint8_t> track_;   // the key of all its pictures
    std::vector<int64_t> places_;  // of the pictures
};

}  // namespace platform
