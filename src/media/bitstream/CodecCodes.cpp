/*
 * Sorts four-character codes into codec families, mostly by looking them up in short lists, and
 * decodes the length of MPEG-4 descriptors. Look-ups through Contains ignore the case of letters,
 * while VC-1, audio families and file types are compared exactly. The functions keep no state;
 * only IsAudioDecoderAvailable asks the platform.
 */
#include "media/bitstream/CodecCodes.h"

#include "platform/codecs/Decoders.h"

#include <algorithm>
#include <iterator>

// Works on one byte at a time. The subtraction can't borrow from the next byte, since a small
// letter is at least 0x61 and loses 0x20. Digits, spaces and punctuation stay, so 'avc1' becomes
// 'AVC1'.
OSType UpperCaseFourCC(OSType code) {
    for (int shift = 0; shift < 32; shift += 8) {
        const OSType character = code >> shift & 255;
        if (character >= 'a' && character <= 'z') code -= OSType('a' - 'A') << shift;
    }
    return code;
}

namespace {

constexpr OSType kH264[] = {FourCC("H264"), FourCC("AVC1"), FourCC("JVT2"),
                            FourCC("X264"), FourCC("VSSH"), FourCC("DAVC")};

constexpr OSType kMPEG4[] = {
    FourCC("3IV2"), FourCC("BLZ0"), FourCC("DCOD"), FourCC("DIGI"), FourCC("DIV1"), FourCC("DIVX"),
    FourCC("DM4V"), FourCC("DMK2"), FourCC("DREX"), FourCC("DX50"), FourCC("DXGM"), FourCC("DYM4"),
    FourCC("EM4A"), FourCC("EPHV"), FourCC("FFDS"), FourCC("FMP4"), FourCC("FVFW"), FourCC("G264"),
    FourCC("GEOV"), FourCC("GEOX"), FourCC("GLV4"), FourCC("GMP4"), FourCC("GTM4"), FourCC("HDX4"),
    FourCC("M4CC"), FourCC("M4S2"), FourCC("M4T3"), FourCC("MNM4"), FourCC("MP4S"), FourCC("MP4V"),
    FourCC("MVXM"), FourCC("PLV1"), FourCC("PM4V"), FourCC("QMP4"), FourCC("RMP4"), FourCC("SEDG"),
    FourCC("SIPP"), FourCC("SM4V"), FourCC("SMP4"), FourCC("SN40"), FourCC("ULDX"), FourCC("UMP4"),
    FourCC("VIDM"), FourCC("VSPX"), FourCC("WAWV"), FourCC("WV1F"), FourCC("XVID"), FourCC("XVIX"),
    FourCC("ZMP4"),
};

constexpr OSType kMSMPEG4V3[] = {FourCC("AP41"), FourCC("COL0"), FourCC("COL1"),
                                 FourCC("DIV3"), FourCC("DIV4"), FourCC("DIV5"),
                                 FourCC("DIV6"), FourCC("DVX3"), FourCC("MPG3")};

// Only the code is folded, not the list: an entry with a small letter would never match. Taking
// the array by reference lets N be deduced from a braced list too. The order of entries doesn't
// matter.
template <size_t N>
bool Contains(const OSType (&codes)[N], OSType code) {
    return std::find(std::begin(codes), std::end(codes), UpperCaseFourCC(code)) != std::end(codes);
}

}  // namespace

bool IsH264FourCC(OSType code) {
    return Contains(kH264, code);
}

bool IsMPEG4ASPFourCC(OSType code) {
    return Contains(kMPEG4, code);
}

bool IsMSMPEG4V1FourCC(OSType code) {
    return Contains({FourCC("MP41"), FourCC("MPG4")}, code);
}

bool IsMSMPEG4V2FourCC(OSType code) {
    return Contains({FourCC("DIV2"), FourCC("MP42"), FourCC("MP43")}, code);
}

bool IsMSMPEG4V3FourCC(OSType code) {
    return Contains(kMSMPEG4V3, code);
}

bool IsVC1FourCC(OSType code) {
    return code == FourCC("WVC1") || code == FourCC("WMVA") || code == FourCC("WMV3");
}

// The comparison is exact, with small letters and the padding space: 'aac ' is known, 'AAC '
// isn't. For DTS and MLP the answer depends on the decoders of the machine.
bool IsAudioDecoderAvailable(OSType family) {
    switch (family) {
        case FourCC(".mp3"):
        case FourCC("aac "):
        case FourCC("loas"):
        case FourCC("lpcm"):
        case FourCC("dra1"):
        case FourCC("mpa "):
        case FourCC("ac-3"):
        case FourCC("ec-3"):
            return true;
        case FourCC("dts "):
            return platform::HasDecoder("dts");
        case FourCC("mlp "):
            return platform::HasDecoder("mlp");
        default:
            return false;
    }
}

MPEG4DescriptorLength ReadMPEG4DescriptorLength(std::span<const uint8_t> bytes) {
    int32_t length = 0;
    for (uint32_t i = 0; i < 4 && i < bytes.size(); ++i) {
        // The first byte holds the highest bits, and a set top bit says that another follows. 0x81
        // 0x05 gives 1 << 7 | 5 = 133 with two bytes used. Four bytes make 28 bits, so the length
        // can't turn negative.
        length = length << 7 | (bytes[i] & 0x7F);
        if (!(bytes[i] & 0x80)) return {length, i + 1};
    }
    // Reached for empty input, for bytes that stop too early, and when the fourth byte still
    // announces another.
    return {};
}

bool IsMPEGFileType(OSType type) {
    constexpr OSType kTypes[] = {FourCC("MPEG"), FourCC("m1s "), FourCC("m1v "),
                                 FourCC("m1a "), FourCC("m2s "), FourCC("m2v "),
                                 FourCC("m2a "), FourCC("m2t "), FourCC("m2ts")};
    return std::ranges::count(kTypes, type) > 0;
}
