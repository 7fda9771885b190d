// Watches the pictures of a stream without a container go by, and notes where pieces of it are missing.
#pragma once

#include "media/bitstream/H263References.h"
#include "media/bitstream/HEVCReferences.h"
#include "movies/packets/PacketSource.h"

#include <optional>
#include <string_view>

class CBigFile;

/// Of a container that lacks its beginning only the pictures are found, and taken for a raw stream. In
/// between lie its marks, which no such stream holds.
bool HoldsPiecesOfContainer(CBigFile& file);

class RawStreamWatch {
public:
    /// Without timestamps a packet holds all that comes up to the next picture.
    void AddPicture(const platform::Packet& packet, std::string_view codec, int64_t time,
                    SourceDamage& damage);

    /// The last picture isn't whole.
    bool EndsTorn() const;
    int64_t CountForeignBytes() const { return last_.foreignBytes; }  // in the last picture: not its own

private:
    struct {
        int64_t foreignBytes = 0, place = 0, time = 0;
        bool isTorn = false;
        platform::Packet picture = {};  // of H.265
    } last_;
    std::optional<platform::Packet> key_;  // the last one of H.265
    bool hasWholePictures_ = false;        // JPEG with end marks
    HEVCReferences hevcReferences_;
    H263References h263References_;
};
