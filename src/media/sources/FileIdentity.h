// How files, their volumes and the devices behind them are known again.
#pragma once

#include "core/files/TFSSpec.h"
#include "core/text/TCFString.h"

#include <cstdint>
#include <string>

/// What a file was when it was last looked at. Empty for a folder or a missing file.
struct TFileCache {
    std::string path;
    int64_t size = 0;
    double modificationTime = 0;

    bool operator==(const TFileCache&) const = default;
};
TFileCache MakeFileIdentity(const TFSSpec& location);
inline bool FileIdentityEquals(const TFileCache& a, const TFileCache& b) {
    return a == b;
}
/// The current number of the volume that a remembered number belonged to; unchanged when none is known.
uint64_t UpdateVolumeRefNum(uint64_t number);

struct SourceDeviceNames {
    TCFString vendor, product;  // of the USB device that holds the volume
    TCFString media;            // the whole disk
    TCFString volume;           // its label
};
SourceDeviceNames GetSourceDeviceNames(const TFSSpec& location);
