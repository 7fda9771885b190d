#include "import/Artwork.h"

#include "core/ByteReader.h"
#include "core/Errors.h"
#include "core/MediaTime.h"
#include "import/atoms/BuiltDescriptions.h"
#include "platform/graphics/ImageFile.h"

#include <algorithm>

namespace {

OSType FindImageKind(uint32_t firstBytes) {
    constexpr uint32_t kPNG = 0x504E47, kBMP = 0x424D, kJPEG = 0xFFD8;
    if ((firstBytes & 0xFFFFFF) == kPNG) return FourCC("PNGf");
    if (firstBytes >> 16 == kBMP) return FourCC("BMPf");
    if (firstBytes >> 16 == kJPEG) return FourCC("JPEG");
    return 0;
}

/// The codes that descriptions use for the formats of picture files.
OSType FindImageCodec(const std::string& format) {
    constexpr struct {
        const char* format;
        OSType codec;
    } kCodecs[] = {{"png", FourCC("png ")},  {"jpeg", FourCC("jpeg")}, {"bmp", FourCC("BMPf")},
                   {"tiff", FourCC("tiff")}, {"gif", FourCC("gif ")},  {"tga", FourCC("tga ")}};
    for (const auto& row : kCodecs)
        if (format == row.format) return row.codec;
    return 0;
}

}  // namespace

std::optional<ArtworkImage> FindArtworkImage(const TFSSpec& file) {
    constexpr int64_t kStart = 4096, kMaxFileSize = 16 << 20;
    constexpr uint32_t kLeastHeader = 284, kLeastItemHeader = 208, kLeastImage = 100;
    if (const OSStatus status = file.GetStatus()) ThrowLException(status);
    const int64_t fileSize = file.GetForkSize();
    if (!file.GetName().EndsWithNoCase(".itc") || fileSize < kStart || fileSize > kMaxFileSize) return {};
    uint8_t start[kStart];
    CBigFile data(file);
    data.OpenDataFork();
    data.ReadAt(start, sizeof start, 0);

    ByteReader in(start);
    const int64_t header = in.BE32();
    if (header < kLeastHeader || in.BE32() != FourCC("itch") || in.At(24).BE32() != FourCC("artw")) return {};
    in.Seek(uint64_t(header));
    const int64_t itemSize = in.BE32();
    if (in.BE32() != FourCC("item")) return {};
    const int64_t itemHeader = in.BE32();
    if (itemHeader < kLeastItemHeader || header + itemHeader + kLeastImage > kStart ||
        itemSize < itemHeader + kLeastImage || header + itemSize > fileSize)
        return {};
    const OSType kind = FindImageKind(in.At(uint64_t(header + itemHeader)).BE32());
    if (kind == 0) return {};
    return ArtworkImage{header + itemHeader, itemSize - itemHeader, kind};
}

std::unique_ptr<Movie> NewMovieFromImageFile(const TFSSpec& file, int64_t ticks) {
    constexpr int64_t kMaxFileSize = 256 << 20;
    constexpr int16_t kComposition = 0x103;
    if (!file.Exists() || file.GetForkSize() > kMaxFileSize) return nullptr;
    const ArtworkImage place = FindArtworkImage(file).value_or(ArtworkImage{0, file.GetForkSize()});
    std::vector<uint8_t> bytes(size_t(place.length));
    CBigFile data(file);
    data.OpenDataFork();
    data.ReadAt(bytes.data(), bytes.size(), place.offset);
    const platform::ImageFileInfo image = platform::ReadImageInfo(bytes);
    const OSType codec = FindImageCodec(image.format);
    if (codec == 0 || image.width > UINT16_MAX || image.height > UINT16_MAX) return nullptr;

    auto movie = std::make_unique<Movie>();
    const int32_t timeScale = movie->GetTimeScale();
    auto duration = int32_t(std::clamp<int64_t>(ticks * timeScale / kTicksPerSecond, 0, INT32_MAX));
    if (duration == 0) duration = timeScale / 3;
    const DataReference source = DataReference::ForFile(file, DataReference::kSelfReference);
    Track& track = movie->NewTrack(image.width, image.height, 0);
    Media& media = track.NewMedia(FourCC("vide"), timeScale, source);
    media.SetGraphicsMode(kComposition);
    const SampleReference picture = {place.offset, int32_t(place.length), duration, 1,
                                     SampleReference::kNotSync};
    media.AddSampleReferences({&picture, 1}, BuildImageDescription(codec, image.width, image.height, 0, 0));
    track.InsertMedia(0, 0, duration);
    return movie;
}
