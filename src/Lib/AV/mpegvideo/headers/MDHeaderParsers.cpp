/*
 * Reads sequence, GOP, picture and slice headers from behind their start codes into records, and
 * returns whether decoding can go on with them. Sequence and picture headers first set what MPEG-1
 * implies, and the MPEG-2 extensions overwrite or add to it, so a header must be parsed before its
 * extensions. Fields are stored while reading, so a record may be partly changed after a failure.
 * Quantiser matrices are kept in raster order and copied from there into each scan order.
 * MDHeaderWatch::Accepts runs the same parsers over an access unit just for their verdict.
 */
#include "Lib/AV/mpegvideo/headers/MDHeaderParsers.h"

#include "Lib/AV/mpegvideo/records/MDScanTables.h"
#include "core/BitStream.h"

#include <algorithm>

namespace av {

namespace {

/// Reads on where the bit source stands, and leaves it where it stopped.
class HeaderBits : public CBitStream {
public:
    // The stream starts at the beginning of the buffer and skips to the current position, so that
    // its own position can be handed back as it is.
    explicit HeaderBits(CBitSource& source)
        : CBitStream(source.data, size_t(source.bitsAvailable) / 8), source_(source) {
        SkipBits(size_t(source.bitPosition));
    }
    // The source moves only here, on failure as well as on success. While this object lives, the
    // source still shows the old position.
    ~HeaderBits() { source_.bitPosition = int32_t(GetBytePosition() * 8 + GetBitOffset()); }
    bool Has(size_t bits) const { return BitsLeft() >= bits; }
    bool Flag() { return GetBit() != 0; }

private:
    CBitSource& source_;
};

// Indexed by frame_rate_code; entry 0 holds the place of a code that the parser refuses.
constexpr double kFrameRates[] = {0, 24000 / 1001.0, 24, 25, 30000 / 1001.0, 30, 50, 60000 / 1001.0, 60};

/// Pel height over width by aspect_ratio_information of MPEG-1. Codes 2 and 3 are display aspect ratios in
/// all streams.
constexpr double kPelAspectRatios[] = {0,      1,      0,      0,      0.7615, 0.8055, 0.8437, 0.8935,
                                       0.9157, 0.9815, 1.0255, 1.0695, 1.0950, 1.1575, 1.2015};

/// Height over width of the whole picture by aspect_ratio_information of MPEG-2.
constexpr double kDisplayAspectRatios[] = {0, 0, 0.75, 0.5625, 1 / 2.21};

constexpr MDQuantMatrix kDefaultIntraMatrix = {
    8,  16, 19, 22, 26, 27, 29, 34, 16, 16, 22, 24, 27, 29, 34, 37, 19, 22, 26, 27, 29, 34,
    34, 38, 22, 22, 26, 27, 29, 34, 37, 40, 22, 26, 27, 29, 32, 35, 40, 48, 26, 27, 29, 32,
    35, 40, 48, 58, 26, 27, 29, 34, 38, 46, 56, 69, 27, 29, 35, 38, 46, 56, 69, 83};

bool ReadMatrix(HeaderBits& bits, MDQuantMatrix& matrix) {
    // Checked for all 64 bytes at once, so that a short header leaves the matrix as it was.
    if (!bits.Has(64 * 8)) return false;
    // The bytes come in the order of the first scan; each goes to its place in raster order.
    for (uint8_t place : kMDScans[0]) matrix[place] = uint8_t(bits.GetByte());
    return true;
}

// Gives each scan its own copy, in which entry i belongs to the i-th coefficient of that scan. It
// has to run after every change of the raster matrices, since SetUpPicture hands out only these
// copies.
void OrderMatricesByScan(MDSequenceHeader& sequence) {
    for (size_t scan = 0; scan < kMDScans.size(); ++scan) {
        for (MDQuantMatrix MDQuantMatrices::*matrix :
             {&MDQuantMatrices::intra, &MDQuantMatrices::chromaIntra, &MDQuantMatrices::nonIntra,
              &MDQuantMatrices::chromaNonIntra}) {
            for (size_t i = 0; i < 64; ++i)
                (sequence.scanMatrices[scan].*matrix)[i] =
                    (sequence.rasterMatrices.*matrix)[kMDScans[scan][i]];
        }
    }
}

// Called after both sequence extensions, because either can change the sizes that the ratio comes
// from. MPEG-1 keeps the ratio that the sequence header gave.
bool UpdatePelAspectRatio(MDSequenceHeader& sequence) {
    if (!sequence.isMPEG2) return true;
    const int32_t code = sequence.aspectRatioCode;
    if (code < 1 || code > 4) return false;
    if (code == 1) {
        sequence.pelAspectRatio = 1;
        return true;
    }
    int32_t width = sequence.displayWidth ? sequence.displayWidth : sequence.width;
    int32_t height = sequence.displayHeight ? sequence.displayHeight : sequence.height;
    // A display size too small to be meant falls back to the coded size in both directions.
    if (width < 16 || height < 16) width = sequence.width, height = sequence.height;
    // 720 by 576 with code 2 gives 1.25 * 0.75 = 0.9375.
    sequence.pelAspectRatio = double(width) / height * kDisplayAspectRatios[code];
    return true;
}

/// Bytes of extra information, each behind a set bit, up to a clear one.
bool SkipExtraInformation(HeaderBits& bits) {
    while (bits.Flag()) {
        // Eight bits of information and the flag behind them, which the loop reads next.
        if (!bits.Has(9)) return false;
        bits.SkipBits(8);
    }
    return true;
}

/// f_code of a direction that the picture uses; 15 in it counts as the smallest range.
bool CheckFCodes(std::array<uint8_t, 2>& codes) {
    for (uint8_t& code : codes) {
        if (code == 15) code = 1;
        if (code < 1 || code > 9) return false;
    }
    return true;
}

}  // namespace

bool MDParseSequenceHeader(MDSequenceHeader& sequence, CBitSource& in) {
    // Clearing this flag also lets MDParseSequenceExtension read the next extension instead of
    // taking it for a repeated one.
    sequence.isMPEG2 = false;
    sequence.progressiveSequence = true;
    sequence.lowDelay = false;
    sequence.videoFormat = 5;
    sequence.colorPrimaries = sequence.transferCharacteristics = sequence.matrixCoefficients = 2;
    sequence.chromaFormat = 1;
    sequence.profileAndLevel = 0;
    sequence.displayWidth = sequence.displayHeight = 0;

    HeaderBits bits(in);
    // The fields up to the matrix flags take 62 bits, and the two flags make it 64; matrices come
    // on top and are checked by ReadMatrix.
    if (!bits.Has(64)) return false;
    sequence.width = int32_t(bits.GetBits(12));
    sequence.height = int32_t(bits.GetBits(12));
    if (sequence.width == 0 || sequence.height == 0) return false;
    // 1080 isn't a multiple of 16, so streams may give the height of the whole macroblocks. The
    // number of macroblock rows is 68 either way.
    if (sequence.height == 1088) sequence.height = 1080;

    sequence.aspectRatioCode = int32_t(bits.GetBits(4));
    // The table of MPEG-1 ends at code 14.
    if (sequence.aspectRatioCode == 0 || sequence.aspectRatioCode == 15) return false;
    const bool isDisplayRatio = sequence.aspectRatioCode == 2 || sequence.aspectRatioCode == 3;
    // 1440 by 1080 with code 3 gives 1440 * 0.5625 / 1080 = 0.75. For MPEG-2 this is provisional
    // until the extension has been read.
    sequence.pelAspectRatio =
        isDisplayRatio ? sequence.width * kDisplayAspectRatios[sequence.aspectRatioCode] / sequence.height
                       : kPelAspectRatios[sequence.aspectRatioCode];

    sequence.frameRateCode = int32_t(bits.GetBits(4));
    if (sequence.frameRateCode == 0 || sequence.frameRateCode > 8) return false;
    sequence.frameRate = kFrameRates[sequence.frameRateCode];

    constexpr uint32_t kVariableBitRate = 0x3FFFF;
    const uint32_t bitRate = bits.GetBits(18);
    // Counted in units of 400 bits per second: 3750 means 1.5 million. A variable rate is stored
    // as 0.
    sequence.bitRate = bitRate == kVariableBitRate ? 0 : bitRate * 400.0;
    if (!bits.Flag()) return false;
    sequence.vbvBufferSize = int32_t(bits.GetBits(10));
    sequence.constrainedParameters = bits.Flag();

    MDQuantMatrices& matrices = sequence.rasterMatrices;
    // The defaults come back with each sequence header, so matrices sent earlier don't live on
    // past it.
    matrices.intra = kDefaultIntraMatrix;
    if (bits.Flag() && !ReadMatrix(bits, matrices.intra)) return false;
    // Chroma follows luma here; only the quantiser matrix extension can set it apart.
    matrices.chromaIntra = matrices.intra;
    matrices.nonIntra.fill(16);
    if (bits.Flag() && !ReadMatrix(bits, matrices.nonIntra)) return false;
    matrices.chromaNonIntra = matrices.nonIntra;
    OrderMatricesByScan(sequence);
    return true;
}

bool MDParseSequenceExtension(MDSequenceHeader& sequence, CBitSource& in) {
    // Sizes and rates below are added to or multiplied, so a second reading would count them
    // twice.
    if (sequence.isMPEG2) return true;  // repeated: its additions are in the record already
    HeaderBits bits(in);
    if (!bits.Has(44)) return false;
    sequence.isMPEG2 = true;

    const uint32_t profileAndLevel = bits.GetBits(8);
    constexpr uint32_t kMain = 4, kSimple = 5, kEscape = 8;  // 4:2:2 profile
    // The upper four bits, so the escape bit counts too: 0x48 gives 4 and 0x85 gives 8.
    const uint32_t profile = profileAndLevel >> 4;
    if (profile != kMain && profile != kSimple && profile != kEscape) return false;
    const bool isProgressive = bits.Flag();
    sequence.chromaFormat = int32_t(bits.GetBits(2));
    if (sequence.chromaFormat == 0) return false;
    sequence.profileAndLevel = int32_t(profileAndLevel);
    sequence.progressiveSequence = isProgressive;

    // The extension holds the two bits above the header's twelve: 904 in the header and 1 here
    // make 5000.
    sequence.width += int32_t(bits.GetBits(2) << 12);
    sequence.height += int32_t(bits.GetBits(2) << 12);
    constexpr int32_t kMaxPixels = 4096 * 4096;  // four times what the highest level allows
    // Both sizes are below 16384 here, so the product fits into 32 bits.
    if (sequence.width * sequence.height > kMaxPixels) return false;
    sequence.bitRate += double(bits.GetBits(12) << 18) * 400;
    bits.SkipBits(1);
    sequence.vbvBufferSize += int32_t(bits.GetBits(8) << 10);
    sequence.lowDelay = bits.Flag();
    // Read in a statement of its own, because two reads within one expression would have no
    // certain order. Fields of 0 and 1 turn a rate of 24 into 24 * 1 / 2 = 12.
    const uint32_t numerator = bits.GetBits(2) + 1;
    sequence.frameRate *= double(numerator) / (bits.GetBits(5) + 1);
    return UpdatePelAspectRatio(sequence);
}

bool MDParseSequenceDisplayExtension(MDSequenceHeader& sequence, CBitSource& in) {
    HeaderBits bits(in);
    if (!bits.Has(32)) return false;
    sequence.videoFormat = std::min(5, int32_t(bits.GetBits(3)));
    if (bits.Flag()) {
        sequence.colorPrimaries = uint8_t(bits.GetByte());
        sequence.transferCharacteristics = uint8_t(bits.GetByte());
        sequence.matrixCoefficients = uint8_t(bits.GetByte());
    }
    // Checked anew, since the optional colour description may have used up 24 bits.
    if (!bits.Has(29)) return false;
    sequence.displayWidth = int32_t(bits.GetBits(14));
    if (!bits.Flag()) return false;
    sequence.displayHeight = int32_t(bits.GetBits(14));
    // A display area larger than the picture in one direction is dropped in both, so that width
    // and height still belong together.
    if (sequence.displayWidth > sequence.width || sequence.displayHeight > sequence.height) {
        sequence.displayWidth = sequence.width;
        sequence.displayHeight = sequence.height;
    }
    // The display size takes part in the pel aspect ratio, which the sequence extension worked out
    // without it.
    return UpdatePelAspectRatio(sequence);
}

bool MDParseQuantMatrixExtension(MDSequenceHeader& sequence, CBitSource& in) {
    HeaderBits bits(in);
    if (!bits.Has(4)) return false;
    MDQuantMatrices& matrices = sequence.rasterMatrices;
    if (bits.Flag()) {
        if (!ReadMatrix(bits, matrices.intra)) return false;
        // Luma matrices reach chroma first, and chroma matrices of their own overwrite that
        // further down. The order of the four steps is also that of the bits.
        matrices.chromaIntra = matrices.intra;
    }
    if (bits.Flag()) {
        if (!ReadMatrix(bits, matrices.nonIntra)) return false;
        matrices.chromaNonIntra = matrices.nonIntra;
    }
    if (bits.Flag() && !ReadMatrix(bits, matrices.chromaIntra)) return false;
    if (bits.Flag() && !ReadMatrix(bits, matrices.chromaNonIntra)) return false;
    // After a failure above, the scan copies keep their old values. What is set here holds for
    // later pictures too, until another extension or sequence header.
    OrderMatricesByScan(sequence);
    return true;
}

bool MDParseGOPHeader(MDGOPHeader& gop, CBitSource& in) {
    HeaderBits bits(in);
    if (!bits.Has(27)) return false;
    gop.timeCode = bits.GetBits(25);
    gop.closedGOP = bits.Flag();
    gop.brokenLink = bits.Flag();
    return true;
}

bool MDParsePictureHeader(MDPictureHeader& picture, CBitSource& in, int64_t accessPosition) {
    constexpr int kStartCodeBits = 32, kDCPicture = 4;
    const int64_t position = in.GetStreamPosition() - kStartCodeBits;
    HeaderBits bits(in);
    // Fixed fields of 29 bits and the flag that ends the extra information: all that an intra
    // picture needs.
    if (!bits.Has(30)) return false;
    picture.picturePosition = position;
    // 0 means that no sequence or GOP header came before; the access unit then starts at the
    // picture itself.
    picture.accessPosition = accessPosition != 0 ? accessPosition : position;
    picture.temporalReference = uint16_t(bits.GetBits(10));
    const int32_t type = int32_t(bits.GetBits(3));
    if (type == 0 || type > kDCPicture) return false;
    picture.codingType = type;
    picture.isReference = type == kMDIntra || type == kMDPredicted;
    picture.vbvDelay = uint16_t(bits.GetBits(16));

    for (size_t direction : {0, 1}) {
        // Predicted pictures have only the forward direction, bidirectional ones have both.
        const bool isUsed = type == kMDBidirectional || (type == kMDPredicted && direction == 0);
        // The bit is read only if the direction is used; otherwise the stream doesn't hold it, and
        // reading would shift everything behind.
        picture.fullPelVector[direction] = isUsed && bits.Flag();
        const uint8_t code = isUsed ? uint8_t(bits.GetBits(3)) : 1;
        if (code == 0) return false;
        // MPEG-1 has one code for horizontal and vertical vectors, while the picture coding
        // extension sets four separate ones.
        picture.fCode[direction] = {code, code};
    }
    if (!SkipExtraInformation(bits)) return false;

    // What MPEG-1 implies. For MPEG-2 the picture coding extension replaces most of it;
    // displayCount stays 1 unless a progressive sequence repeats the frame.
    picture.structure = kMDFrame;
    picture.displayCount = 1;
    picture.topFieldFirst = true;
    picture.repeatFirstField = false;
    picture.progressiveFrame = true;
    picture.intraDCPrecision = 0;
    picture.framePredFrameDCT = true;
    picture.concealmentMotionVectors = false;
    picture.qScaleType = false;
    picture.intraVLCFormat = false;
    picture.alternateScan = false;
    // Pictures of DC coefficients alone are read to the end but not decoded.
    return type != kDCPicture;
}

bool MDParsePictureCodingExtension(MDPictureHeader& picture, CBitSource& in) {
    HeaderBits bits(in);
    // 16 bits of f_codes, 4 for precision and structure, and 10 flags.
    if (!bits.Has(30)) return false;
    for (auto& codes : picture.fCode)
        for (uint8_t& code : codes) code = uint8_t(bits.GetBits(4));
    picture.intraDCPrecision = int32_t(bits.GetBits(2));
    picture.structure = int32_t(bits.GetBits(2));
    if (picture.structure == 0) return false;
    picture.topFieldFirst = bits.Flag();
    picture.framePredFrameDCT = bits.Flag();
    picture.concealmentMotionVectors = bits.Flag();
    picture.qScaleType = bits.Flag();
    picture.intraVLCFormat = bits.Flag();
    picture.alternateScan = bits.Flag();
    picture.repeatFirstField = bits.Flag();
    bits.SkipBits(1);  // chroma_420_type
    picture.progressiveFrame = bits.Flag();
    if (bits.Flag()) bits.SkipBits(20);  // composite display

    // Intra pictures have vectors only to conceal errors with.
    const bool usesForward = picture.codingType != kMDIntra || picture.concealmentMotionVectors;
    const bool usesBackward = picture.codingType == kMDBidirectional;
    auto& [forward, backward] = picture.fCode;
    // An unused direction gets 15 whatever the stream held, and isn't checked, so a stray value
    // there doesn't cost the picture.
    if (!usesForward) forward = {15, 15};
    if (!usesBackward) backward = {15, 15};
    if ((usesForward && !CheckFCodes(forward)) || (usesBackward && !CheckFCodes(backward))) return false;

    // A progressive sequence has frame pictures only, and the repeat flag then asks for whole
    // frames: shown 3 times with topFieldFirst, else twice. A progressive frame must also use
    // frame prediction and frame DCT.
    if (picture.GetSequence().progressiveSequence) {
        if (!picture.IsFrame()) return false;
        if (picture.repeatFirstField) picture.displayCount = picture.topFieldFirst ? 3 : 2;
        return !picture.progressiveFrame || picture.framePredFrameDCT;
    }
    // Otherwise a progressive frame can't be a field picture, and only a progressive frame may
    // repeat its first field.
    return picture.progressiveFrame ? picture.IsFrame() : !picture.repeatFirstField;
}

bool MDParseSliceHeader(MDSliceHeader& slice, const MDPictureHeader& picture, CBitSource& in,
                        int32_t verticalPosition) {
    HeaderBits bits(in);
    slice.verticalPosition = verticalPosition;
    // Five bits of scale code and the first flag of the extra information.
    if (!bits.Has(6)) return false;
    // The same code means different scales by qScaleType, so the picture's extension must have
    // been read. A scale of 0 refuses the slice.
    slice.quantiserScale = kMDQuantiserScales[picture.qScaleType][bits.GetBits(5)];
    // intra_slice with its reserved bits has the form of extra information.
    return slice.quantiserScale != 0 && SkipExtraInformation(bits);
}

// The sequence lives in the object, so an access unit without a sequence header is judged by the
// one read in an earlier call. The picture is local, as only the verdict on it counts.
bool MDHeaderWatch::Accepts(std::span<const uint8_t> accessUnit) {
    constexpr int32_t kPicture = 0x100, kSequenceHeader = 0x1B3, kSequenceExtension = 0x201,
                      kPictureCodingExtension = 0x208;
    // Slice codes run from 0x101 to 0x1AF, which makes 175 rows of 16 lines, or 2800.
    constexpr int32_t kMaxHeight = 2800;  // slices of taller frames tell their row in another way
    CBitSource in(new CBitSourceInlineManager(const_cast<uint8_t*>(accessUnit.data()),  // it only reads them
                                              int32_t(accessUnit.size())));
    MDPictureHeader picture;
    picture.gop = &gop_;
    bool isAccepted = true;
    for (int32_t code; isAccepted && (code = in.FindNextStartCode(false)) != 0;) {
        switch (code) {
            case kSequenceHeader:
                isAccepted = MDParseSequenceHeader(sequence_, in);
                break;
            case kSequenceExtension:
                isAccepted = MDParseSequenceExtension(sequence_, in) && sequence_.height <= kMaxHeight;
                break;
            case kPicture:
                isAccepted = MDParsePictureHeader(picture, in, 0);
                break;
            case kPictureCodingExtension:
                // The last header that matters here, so its result is the verdict.
                return MDParsePictureCodingExtension(picture, in);
            default:
                // A slice means that every header before it was accepted; this is how MPEG-1
                // pictures, which have no coding extension, get through.
                if (code > kPicture && code <= 0x1AF) return true;  // a slice
        }
    }
    // Reached when a header was refused or the data ended before a slice; data without any of
    // these headers is accepted.
    return isAccepted;
}

}  // namespace av
