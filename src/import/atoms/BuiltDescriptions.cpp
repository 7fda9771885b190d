/*
 * Builds image descriptions for pictures handed over by the program and picks format codes for
 * uncompressed audio. Both functions work from their arguments alone and share no state. The
 * optional atoms of a picture are gathered in a writer of their own and appended behind the
 * finished description in one step.
 */
#include "import/atoms/BuiltDescriptions.h"

#include "import/atoms/PictureSize.h"
#include "import/readers/ImporterMovieInfo.h"
#include "media/mp4/SampleDescription.h"

Handle BuildImageDescription(OSType format, int width, int height, int rowBytes, double pixelAspect,
                             const FieldInfo& fields) {
    constexpr int kMaxPart = 255;
    auto description = MakeImageDescription({.codec = format,
                                             .width = width,
                                             .height = height,
                                             .revision = 0,
                                             .quality = 1024,
                                             .depth = format == FourCC("raw ") ? 32 : 24});
    ByteWriter atoms;
    if (rowBytes > 0) atoms.BE32(12).BE32(FourCC("rowb")).BE32(uint32_t(rowBytes));
    if (pixelAspect > 0) {
        // The aspect is height over width, but 'pasp' stores the horizontal part first, so the
        // denominator goes out first: 0.75 is 3/4 and is written as 4, 3.
        const Fraction aspect = NearestFraction(pixelAspect, kMaxPart, kMaxPart);
        atoms.BE32(16)
            .BE32(FourCC("pasp"))
            .BE32(uint32_t(aspect.denominator))
            .BE32(uint32_t(aspect.numerator));
    }
    if (fields.count != 0) atoms.BE32(10).BE32(FourCC("fiel")).U8(fields.count).U8(fields.ordering);
    AppendDescriptionBytes(description, atoms.Get());
    return Handle(std::move(description));
}

OSType LPCMFormatFromFlags(int bitsPerSample, int formatFlags) {
    using Audio = ImporterAudioInfo;
    const bool isBig = formatFlags & Audio::kBigEndian;
    if (formatFlags & Audio::kFloat) {
        if (bitsPerSample == 32) return isBig ? FourCC("fl32") : FourCC("23lf");
        if (bitsPerSample == 64) return isBig ? FourCC("fl64") : FourCC("46lf");
        return FourCC("lpcm");
    }
    // Only 8 bits depend on the sign flag. Wider samples differ by byte order alone, and each
    // little-endian code is the big-endian one reversed, as 'in24' and '42ni'.
    switch (bitsPerSample) {
        case 8:
            return formatFlags & Audio::kSigned ? FourCC("NONE") : FourCC("raw ");
        case 16:
            return isBig ? FourCC("twos") : FourCC("sowt");
        case 24:
            return isBig ? FourCC("in24") : FourCC("42ni");
        case 32:
            return isBig ? FourCC("in32") : FourCC("23ni");
        default:
            return FourCC("lpcm");
    }
}
