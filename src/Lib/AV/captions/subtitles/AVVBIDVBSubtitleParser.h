// DVB subtitles (ETSI EN 300 743): objects are drawn into regions, and a page says which regions show where.
#pragma once

#include "Lib/AV/captions/subtitles/AVVBIBitmapSubtitleParser.h"
#include "Lib/AV/captions/subtitles/DVBPixelData.h"
#include "core/ByteReader.h"

#include <array>
#include <map>
#include <optional>

namespace av {

class AVVBIDVBSubtitleParser : public AVVBIBitmapSubtitleParser {
public:
    void Reset() override { *this = {}; }
    /// The segments of one PES packet.
    bool Parse(std::span<const uint8_t> unit) override;

private:
    enum SegmentType : uint8_t { kPage = 0x10, kRegion, kCLUT, kObject, kDisplay };
    struct Place {
        int x, y;
    };
    struct Display {
        int width = 720, height = 576;
        int windowX = 0, windowY = 0;  // from where a page's addresses count
    };
    struct Region {
        DVBBitmap bitmap;
        uint8_t clutID = 0;
        std::optional<uint8_t> fillCode;
        std::map<uint16_t, Place> objects;
        bool isNew = true;  // since it was last rendered
    };
    struct Object {
        std::vector<uint8_t> topField, bottomField;
        bool isNonModifying = false;
        bool isNew = true;
    };
    struct CLUT {
        std::array<platform::Color, 4> twoBit;
        std::array<platform::Color, 16> fourBit;
        std::array<platform::Color, 256> eightBit;

        static CLUT MakeDefault();
        std::span<platform::Color> GetColors(int depth);
    };

    void SelectPage(uint16_t pageID);
    void ParseDisplayDefinition(ByteReader in);
    void ParsePageComposition(ByteReader in);
    void ParseRegionComposition(ByteReader in);
    void ParseCLUTDefinition(ByteReader in);
    void ParseObjectData(ByteReader in);
    void RenderRegion(Region& region) const;
    void PurgeUnusedObjects();
    void Render();

    std::optional<uint16_t> pageID_;
    Display display_;
    bool hasDisplayDefinition_ = false;  // since the last page composition
    int timeout_ = 0;                    // seconds
    std::map<uint8_t, Place> page_;
    std::map<uint8_t, Region> regions_;
    std::map<uint8_t, CLUT> cluts_;
    std::map<uint16_t, Object> objects_;
};

}  // namespace av
