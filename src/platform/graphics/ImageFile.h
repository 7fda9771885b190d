// Picture files: PNG, JPEG, TIFF, BMP, GIF and others are read, PNG, JPEG and TIFF written.
#pragma once

#include "platform/graphics/Image.h"

#include <span>
#include <string>
#include <vector>

namespace platform {

struct ImageFileInfo {
    std::string format;  // "png", "jpeg", "tiff", "bmp", "gif", …; empty when the bytes are no picture
    int width = 0, height = 0;
    int depth = 0;  // bits a pixel, 32 with alpha
};

/// What the bytes say about themselves, without decoding them.
ImageFileInfo ReadImageInfo(std::span<const uint8_t> bytes);
/// A plain file that begins like a picture.
bool IsImageFile(const std::string& path);
/// No picture when the bytes don't decode. Turned upright when the file says so.
Image ReadImage(std::span<const uint8_t> bytes);
Image ReadImageFile(const std::string& path);
/// Only for our own drawings, since SVG can name other files: ReadImage refuses it. A unit becomes a point.
Image ReadSVGFile(const std::string& path, double density);

std::vector<uint8_t> WriteTIFF(const Image& image);  /// A picture of a resources folder or of the skin in it.
                                                     /// For "name.png" a drawing "name.svg" comes first.
Image ReadSkinImage(const std::string& resources, const std::string& name);

std::vector<uint8_t> WritePNG(const Image& image);
std::vector<uint8_t> WriteJPEG(const Image& image, int quality = 90);  // 0 to 100; on black where transparent

}  // namespace platform
