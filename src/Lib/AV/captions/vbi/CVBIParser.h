// Collects the pieces of a stream of VBI or subtitle packets, and cuts them into units.
#pragma once

#include "core/ByteReader.h"

#include <vector>

namespace av {

struct AVVBITimeHeader {
    int64_t referenceTime = 0;  // continuous time of the last piece
    int64_t pts = 0;            // of the last piece
    int64_t unitPTS = -1;       // -1: none
};

struct VBIUnit {
    enum Type : int32_t {
        kNone = 0,
        kTeletext = 1,     // 45 bytes, from the clock run-in on
        kVPS = 2,          // from the third byte on
        kWideScreen = 4,   // a big-endian word, with the first bit sent as its lowest
        kCaptionPair = 5,  // as CheckCaptionParity leaves them
        kDVBSubtitle = 6,
        kDVDSubpicture = 8,
        kBluRayGraphics = 9,
        kBluRayText = 10,
        kARIBCaption = 11,
    };
    Type type = kNone;
    std::span<const uint8_t> bytes;  // valid during the call
    int32_t field = 0, line = 0, id = 0;
};

class CVBIParserClient {
public:
    virtual void OnUnit(const AVVBITimeHeader& times, const VBIUnit& unit) = 0;

protected:
    ~CVBIParserClient() = default;
};

class CVBIParser {
public:
    /// kDataField: the PES data fields of EN 301 775 and EN 300 743, and sliced lines.
    enum class Input { kDataField, kDVDSubpicture, kBluRayGraphics, kBluRayText, kARIBCaption };
    struct Piece {
        std::span<const uint8_t> bytes;
        size_t expectedLength = 0;  // of the packet that it begins; 0 unknown
        bool isUnitStart = false;
        int64_t pts = 0, referenceTime = 0;
    };

    explicit CVBIParser(CVBIParserClient& client) : client_(client) {}
    void AddData(Input input, const Piece& piece);
    /// Forgets the unit that has begun.
    void Reset();

private:
    void AddDataField(const Piece& piece);
    void AddSubtitleData(Input input, const Piece& piece);

    void ProcessVBIData(ByteReader in);
    void ReadDataUnit(uint8_t id, ByteReader in);
    void ReadSlicedLines(ByteReader in, uint32_t prefix);
    void HandleSlicedLine(uint8_t service, std::span<const uint8_t> data, VBIUnit unit);
    void HandleSlicedWideScreen(std::span<const uint8_t> data, VBIUnit unit);
    void Deliver(VBIUnit unit, VBIUnit::Type type, std::span<const uint8_t> bytes);

    CVBIParserClient& client_;
    AVVBITimeHeader times_;
    std::vector<uint8_t> collected_;
    size_t expectedLength_ = 0;
    uint16_t wideScreenWord_ = 0;
    int wideScreenRepeats_ = 0;
};

}  // namespace av
