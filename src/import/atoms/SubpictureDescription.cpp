#include "import/atoms/SubpictureDescription.h"

#include "core/ByteReader.h"
#include "media/mp4/SampleDescription.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

namespace {

using Palette = std::array<uint32_t, 16>;

bool IsSubpictureFormat(OSType format) {
    return format == FourCC("SPU ") || format == FourCC("spu ") || format == FourCC("spub");
}

// "palette: 000000, 9ba4fb, …"
std::optional<Palette> ReadIndexPalette(std::span<const uint8_t> body) {
    constexpr std::string_view kKey = "palette:";
    const std::string text(body.begin(), body.end());
    const size_t line = text.find(kKey);
    if (line == std::string::npos) return std::nullopt;
    const char* place = text.c_str() + line + kKey.size();
    Palette palette;
    for (uint32_t& color : palette) {
        char* end = nullptr;
        color = RGBToYCrCb(uint32_t(std::strtoul(place, &end, 16)) & 0xFFFFFF);
        if (end == place) return std::nullopt;
        place = end + (*end == ',');
    }
    return palette;
}

std::optional<Palette> ReadStreamPalette(std::span<const uint8_t> body) {
    const auto stream = ParseElementaryStreamDescriptor(body);
    if (!stream || stream->objectType != ElementaryStreamDescriptor::kSubpicture) return std::nullopt;
    Palette palette;
    ByteReader in(stream->config);
    for (uint32_t& color : palette) color = in.BE32() & 0xFFFFFF;
    return in.IsGood() ? std::optional(palette) : std::nullopt;
}

// The atoms behind the general part of 'mp4s' entries, or behind the fields of a picture's description.
std::optional<AtomWalker> GetAtoms(const SampleDescriptionReader& reader,
                                   std::span<const uint8_t> description) {
    constexpr size_t kGeneralPart = 16;
    if (IsSubpictureFormat(reader.GetFormat())) return reader.GetImageAtoms();
    if (reader.GetFormat() != FourCC("mp4s") || reader.GetSize() < kGeneralPart) return std::nullopt;
    return AtomWalker(description.first(reader.GetSize()).subspan(kGeneralPart));
}

// A part of a color that runs from -range/2 or 0 to range, as a fraction of it.
double Normalize(uint32_t value, int low, int high, int zero) {
    return double(std::clamp(int(value & 0xFF), low, high) - zero) / (high - low);
}

uint32_t ToByte(double value) {
    return uint32_t(std::clamp(int(255 * value), 0, 255));
}

}  // namespace

std::optional<SubpictureInfo> GetSubpicturePalette(std::span<const uint8_t> description) {
    const SampleDescriptionReader reader(description);
    auto atoms = GetAtoms(reader, description);
    if (!atoms) return std::nullopt;
    SubpictureInfo info;
    if (IsSubpictureFormat(reader.GetFormat())) {
        info.width = reader.Get16(ImageField::kWidth);
        info.height = reader.Get16(ImageField::kHeight);
    }
    while (const auto atom = atoms->Next()) {
        if (atom->type != FourCC(".IDX") && atom->type != FourCC("esds")) continue;
        const auto palette =
            atom->type == FourCC("esds") ? ReadStreamPalette(atom->body) : ReadIndexPalette(atom->body);
        if (!palette) return std::nullopt;
        info.palette = *palette;
        return info;
    }
    return std::nullopt;
}

std::vector<uint8_t> BuildSPUDescription(const SubpictureInfo& info) {
    constexpr uint32_t k72DotsPerInch = 72 << 16;
    const bool hasSize = info.width > 0 && info.height > 0;
    const std::string text = FormatVobSubIdxHeader(info);
    ByteWriter out;
    out.BE32(uint32_t(94 + text.size())).BE32(FourCC("SPU ")).Zeros(6).BE16(1);  // data reference
    out.BE16(1).BE16(1).BE32(0).BE32(512).BE32(512);  // version, revision, vendor, quality
    out.BE16(uint32_t(hasSize ? info.width : 640)).BE16(uint32_t(hasSize ? info.height : 480));
    out.BE32(k72DotsPerInch).BE32(k72DotsPerInch).BE32(0).BE16(1).Zeros(32);  // data size, frames, name
    out.BE16(32).BE16(0xFFFF);                                                // depth, no color table
    out.BE32(uint32_t(8 + text.size())).BE32(FourCC(".IDX")).Text(text);
    return out.Take();
}

std::string FormatVobSubIdxHeader(const SubpictureInfo& info) {
    std::string text = "size: " + std::to_string(info.width) + "x" + std::to_string(info.height) +
                       "\n"
                       "org: 0, 0\n"
                       "scale: 100%, 100%\n"
                       "alpha: 100%\n"
                       "smooth: OFF\n"
                       "fade in/out: 0, 0\n"
                       "align: OFF at LEFT TOP\n"
                       "time offset: 0\n"
                       "forced subs: OFF\n";
    if (std::ranges::any_of(info.palette, [](uint32_t color) { return (color & 0xFFFFFF) != 0; })) {
        text += "palette:";
        for (const uint32_t& color : info.palette) {
            char number[16];
            std::snprintf(number, sizeof number, " %06x", unsigned(YCrCbToRGB(color)));
            text += number;
            text += &color == &info.palette.back() ? '\n' : ',';
        }
    }
    return text +
           "custom colors: OFF, tridx: 1000, colors: 000000, 444444, 888888, cccccc\n"
           "langidx: 0\n";
}

uint32_t RGBToYCrCb(uint32_t rgb) {
    const double r = (rgb >> 16 & 0xFF) / 255.0, g = (rgb >> 8 & 0xFF) / 255.0, b = (rgb & 0xFF) / 255.0;
    const auto y = uint32_t(16 + 219 * (0.299 * r + 0.587 * g + 0.114 * b));
    const auto cr = uint32_t(128 + 224 * (0.5 * r - 0.419 * g - 0.081 * b));
    const auto cb = uint32_t(128 + 224 * (-0.169 * r - 0.331 * g + 0.5 * b));
    return y << 16 | cr << 8 | cb;
}

uint32_t YCrCbToRGB(uint32_t color) {
    const double y = Normalize(color >> 16, 16, 235, 16);
    const double cr = Normalize(color >> 8, 16, 240, 128), cb = Normalize(color, 16, 240, 128);
    const uint32_t red = ToByte(y + 1.402 * cr);
    const uint32_t green = ToByte(y - 0.34414 * cb - 0.71414 * cr);
    return red << 16 | green << 8 | ToByte(y + 1.772 * cb);
}
