// VobSub: an index of texts (".idx") beside a file of DVD subpictures (".sub").
#pragma once

#include "import/subtitles/TextEncoding.h"

#include <cstdint>
#include <string>
#include <vector>

struct VobSubEntry {
    int64_t time;      // milliseconds
    int64_t position;  // in the ".sub"
    int32_t duration;
    int32_t size;
};

struct VobSubStream {
    std::string language;  // as the index writes it
    std::vector<VobSubEntry> entries;
    bool isDamaged = false;  // pictures or entries are missing
};

struct VobSubIndex {
    TFSSpec pictures;  // the ".sub"; invalid when it can't be read
    int32_t width = 0, height = 0;
    std::string header;  // size, palette and other settings
    std::vector<VobSubStream> streams;
};

/// Every entry is checked against the pictures; one without a picture stands behind their end.
VobSubIndex ReadVobSubIndex(const TFSSpec& index, const TextFile& text);

/// The file beside this one with another extension, in whatever case it is written; invalid when there is
/// none.
TFSSpec FindCompanionFile(const TFSSpec& file, std::string_view extension);
