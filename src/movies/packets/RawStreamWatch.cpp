#include "movies/packets/RawStreamWatch.h"

#include "core/Zeros.h"
#include "core/files/CBigFile.h"
#include "media/bitstream/JPEGHeaders.h"
#include "media/mpeg/splitting/TornPictures.h"
#include "movies/TimeScale.h"

#include <algorithm>
#include <span>
#include <string>
#include <string_view>

bool HoldsPiecesOfContainer(CBigFile& file) {
    using namespace std::string_view_literals;
    constexpr std::string_view kMarks[] = {
        "\6\16\53\64"sv,     // MXF
        "\0\0\0\0\1\277"sv,  // GXF
        "00dc"sv,
        "01wb"sv,  // AVI
        "stsc"sv,
        "stsz"sv,
        "stco"sv,
        "moof"sv,                              // MP4
        "\37\103\266\165"sv,                   // Matroska
        "\116\113\344\255\356\312\105\151"sv,  // NUT
    };
    constexpr int64_t kBlock = 1 << 20;
    constexpr int kEnough = 3;
    int count = 0;
    for (const int64_t place : {int64_t(0), std::max(file.GetLength() - kBlock, kBlock)}) {
        std::string bytes(size_t(kBlock), '\0');
        bytes.resize(file.ReadAtMost(bytes.data(), bytes.size(), place));
        for (const std::string_view mark : kMarks)
            for (size_t at = 0; count < kEnough && (at = bytes.find(mark, at)) != bytes.npos; ++at) ++count;
    }
    return count >= kEnough;
}

/// Bytes in whole pieces of zeros, which were never downloaded.
static int64_t CountEmptyPieces(std::span<const uint8_t> bytes) {
    constexpr size_t kPiece = 4096;
    int64_t count = 0;
    for (; bytes.size() >= kPiece; bytes = bytes.subspan(kPiece))
        if (IsAllZero(bytes.first(kPiece))) count += kPiece;
    return count;
}

void RawStreamWatch::AddPicture(const platform::Packet& packet, std::string_view codec, int64_t time,
                                SourceDamage& damage) {
    // What lies behind the last picture may be anything.
    if (last_.isTorn)
        damage.closedTime +=
            MultiplyDivide(last_.foreignBytes, last_.time, std::max<int64_t>(last_.place, 1));
    else
        damage.AddCountedHole(last_.foreignBytes, last_.place, last_.time);
    last_ = {.foreignBytes = CountEmptyPieces(packet.Data()), .place = packet.position, .time = time};

    if (codec == "mjpeg") {
        const auto [size, isWhole] = MeasureJPEGPicture(packet.Data());
        const int64_t empty = CountEmptyPieces(packet.Data().first(size));
        hasWholePictures_ |= isWhole;  // some never write the end mark
        last_.isTorn = hasWholePictures_ && (!isWhole || empty > 0);
        if (hasWholePictures_) last_.foreignBytes = empty + int64_t(packet.Size() - size);
    }
    if (codec == "hevc") {
        if (packet.key || !key_) key_ = packet;
        last_.picture = packet;
    }
    const bool lacksReference = (codec == "hevc" && hevcReferences_.AddPicture(packet.Data())) ||
                                (codec == "h263" && h263References_.AddPicture(packet.Data()));
    if (lacksReference && damage.gapTime == 0) damage.gapTime = std::max<int64_t>(time, 1);
}

bool RawStreamWatch::EndsTorn() const {
    return last_.isTorn || (key_ && IsCutOff(*key_, last_.picture, "hevc"));
}
