/*
 * Reads a program map section into views over the caller's bytes, then decides from type codes and
 * descriptors what each stream carries. BuildPMTStreamList drives the work: PMTView splits the
 * section, KeyFromStreamType gives a stream its first key, and ApplyDescriptor lets the
 * descriptors correct that key one after another, so their order matters. Two guesses about a
 * missing video stream come last, because they need the keys of the whole program.
 */
#include "Lib/AV/ts/PMTStreams.h"

#include "core/ByteReader.h"
#include "core/Status.h"
#include "core/text/Languages.h"

#include <algorithm>

namespace av {

std::vector<DescriptorView> ReadDescriptorLoop(std::span<const uint8_t> bytes, size_t length) {
    std::vector<DescriptorView> descriptors;
    // The order of these tests matters: the header must fit before its length byte is read. An
    // empty descriptor still advances by 2, so the walk ends. With a length of 4 and bytes 52 01
    // 07 0A 04, the second descriptor begins at 3, inside the loop, and is kept if the bytes reach
    // 9.
    for (size_t at = 0; at < length && at + 2 <= bytes.size() && at + 2 + bytes[at + 1] <= bytes.size();
         at += 2 + bytes[at + 1])
        descriptors.push_back({bytes[at], bytes.subspan(at + 2, bytes[at + 1])});
    return descriptors;
}

uint32_t GetFormatIdentifier(std::span<const DescriptorView> descriptors) {
    for (const DescriptorView& descriptor : descriptors) {
        // Other tags count as 0, just like an identifier of zero, so the search passes both and
        // goes on to a later descriptor.
        const uint32_t identifier = descriptor.tag == 0x05 ? ByteReader(descriptor.data).BE32() : 0;
        if (identifier != 0) return identifier;
    }
    return 0;
}

PMTView::PMTView(std::span<const uint8_t> section) {
    constexpr size_t kCRC = 4;
    ByteReader in(section);
    in.Skip(1);  // table_id
    const size_t sectionLength = std::min<size_t>(in.BE16() & 0xFFF, in.GetLeft());
    in = in.Take(sectionLength - std::min(sectionLength, kCRC));
    programNumber = in.BE16();
    in.Skip(1);  // version_number
    sectionNumber = in.U8();
    lastSectionNumber = in.U8();
    pcrPID = in.BE16() & 0x1FFF;

    const auto readLoop = [&] {
        const size_t length = in.BE16() & 0xFFF;
        // The copy stays at the start of the loop while the main reader jumps the declared length.
        // The copy also sees the bytes after the loop, which a last descriptor may need, yet the
        // next stream is still read from the declared end.
        ByteReader loop = in;
        in.Skip(length);
        return ReadDescriptorLoop(loop.Rest(), length);
    };
    programDescriptors = readLoop();
    // The fixed part of an entry takes 5 bytes: type 1, PID 2, descriptor length 2. A shorter tail
    // is ignored.
    while (in.GetLeft() >= 5) {
        const uint8_t streamType = in.U8();
        const uint16_t elementaryPID = in.BE16() & 0x1FFF;
        streams.push_back({streamType, elementaryPID, readLoop()});
    }
}

bool PMTView::IsHDMV() const {
    return GetFormatIdentifier(programDescriptors) == FourCC("HDMV");
}

bool PMTView::IsAudio(const Stream& stream) const {
    const uint8_t type = stream.streamType;
    if (type == 0x03 || type == 0x04 || type == 0x0F || type == 0x11) return true;
    // Outside HDMV programs 0x80, 0x81 and 0x87 are not enough by themselves and need a descriptor
    // to confirm them, as private type 0x06 does.
    if (IsHDMV() && ((type >= 0x80 && type <= 0x88) || type == 0xA1 || type == 0xA2)) return true;
    if (type != 0x06 && type != 0x80 && type != 0x81 && type != 0x87) return false;
    return std::ranges::any_of(stream.descriptors, [type](const DescriptorView& descriptor) {
        constexpr uint8_t kAudioTags[] = {0x6A, 0x7A, 0x7B, 0x81};  // AC-3, E-AC-3, DTS, ATSC's AC-3
        constexpr OSType kAudioFormats[] = {FourCC("AC-3"), FourCC("BSSD"), FourCC("DRA1"),
                                            FourCC("DTS1"), FourCC("DTS2"), FourCC("DTS3")};
        // A span of one descriptor gives 0 for tags other than 0x05, and 0 matches none of the
        // formats.
        const uint32_t format = GetFormatIdentifier({&descriptor, 1});
        return std::ranges::count(kAudioTags, descriptor.tag) || std::ranges::count(kAudioFormats, format) ||
               (format == FourCC("HDMV") && type == 0x80);
    });
}

// The first switch serves both kinds of program, though 0x87 gets no key under HDMV; the second is
// reached for HDMV alone. Type 0x80 is therefore LPCM there and unspecified elsewhere, which is
// the state the fallback in BuildPMTStreamList looks for.
static int32_t KeyFromStreamType(uint8_t type, bool hdmv) {
    switch (type) {
        case 0x01:
        case 0x02:
            return kStreamMPEGVideo;
        case 0x03:
        case 0x04:
            return kStreamMPEGAudio;
        case 0x0F:
            return kStreamADTS;
        case 0x10:
            return kStreamMPEG4Video;
        case 0x11:
            return kStreamLATM;
        case 0x1B:
            return kStreamH264;
        case 0x42:
            return 33;
        case 0x81:
            return kStreamAC3;
        case 0xEA:
            return kStreamVC1;
        case 0x87:
            return hdmv ? kStreamUnspecified : kStreamEAC3;
    }
    if (!hdmv) return kStreamUnspecified;
    switch (type) {
        case 0x80:
            return kStreamHDMVLPCM;
        case 0x82:
        case 0x85:
        case 0x86:
        case 0xA2:
            return kStreamDTS;
        case 0x83:
            return kStreamMLP;
        case 0x84:
        case 0xA1:
            return kStreamEAC3;
        case 0x90:
            return kStreamPresentationGraphics;
        case 0x91:
            return kStreamInteractiveGraphics;
        case 0x92:
            return kStreamTextSubtitle;
    }
    return kStreamUnspecified;
}

// Hands back the given key when the identifier says nothing for this type, so the caller can
// assign the result untested. AC-3 on type 0x84 gives E-AC-3, while on 0x1B the H.264 key stays.
static int32_t KeyFromRegistration(uint32_t identifier, uint8_t type, int32_t key) {
    switch (identifier) {
        case FourCC("AC-3"):
            if (type == 0x81 || type == 0x06) return kStreamAC3;
            return type == 0x84 || type == 0x87 ? int32_t(kStreamEAC3) : key;
        case FourCC("BSSD"):
            return kStreamS302M;
        case FourCC("DRA1"):
            return kStreamDRA;
        case FourCC("DTS1"):
        case FourCC("DTS2"):
        case FourCC("DTS3"):
            return kStreamDTS;
        case FourCC("HDMV"):
            return type == 0x80 ? int32_t(kStreamHDMVLPCM) : key;
    }
    return key;
}

/// The language of the last entry for an initial or a subtitle page.
static int32_t TeletextLanguage(std::span<const uint8_t> data, int32_t language) {
    for (ByteReader in(data); in.GetLeft() >= 5;) {
        const uint32_t code = in.BE24();
        // The type sits in the upper five bits: 0x10 >> 3 is 2, a subtitle page.
        const int teletextType = in.U8() >> 3;
        in.Skip(1);  // page
        if (teletextType == 1 || teletextType == 2) language = int32_t(NormalizeLanguageCode(code));
    }
    return language;
}

/// A descriptor may change the key that those before it left, or the language.
static void ApplyDescriptor(const DescriptorView& descriptor, uint8_t type, bool hdmv,
                            AVStreamPIDEntry& entry) {
    const std::span<const uint8_t> data = descriptor.data;
    ByteReader in(data);
    switch (descriptor.tag) {
        case 0x05:
            entry.key = KeyFromRegistration(in.BE32(), type, entry.key);
            break;
        case 0x0A:
            // Asks for a full entry of 4 bytes although the code takes 3. Later entries are not
            // read, and a language set earlier is replaced.
            if (data.size() >= 4) entry.language = int32_t(NormalizeLanguageCode(in.BE24()));
            break;
        case 0x45:
            entry.key = kStreamVBI;
            break;
        case 0x46:
        case 0x56:
            entry.language = TeletextLanguage(data, entry.language);
            if (entry.key == kStreamUnspecified) entry.key = kStreamVBI;
            break;
        case 0x52:
            if (data.size() == 1 && type == 0x90 && !hdmv && data[0] != 0) entry.key = kStreamDVBH;
            break;
        case 0x59:
            // Subtitles claim a stream only while it has no key. Their language fills a gap and
            // does not replace one that an earlier language descriptor set.
            if (entry.key != kStreamUnspecified) break;
            entry.key = kStreamDVBSubtitles;
            if (entry.language == 0 && data.size() >= 3)
                entry.language = int32_t(NormalizeLanguageCode(in.BE24()));
            break;
        case 0x6A:
            if (type == 0x81 || type == 0x06) entry.key = kStreamAC3;
            break;
        case 0x7A:
            if (type == 0x06) entry.key = kStreamEAC3;
            break;
        case 0x7B:
            entry.key = kStreamDTS;
            break;
        case 0x81:
            if (type == 0x81) entry.key = kStreamAC3;
            if (type == 0x87) entry.key = kStreamEAC3;
            break;
        case 0xFD:
            if (entry.key != kStreamUnspecified || type != 0x06) break;
            if (const int32_t component = in.BE16();
                component == kARIBCaptionComponent || component == kARIBMobileCaptionComponent) {
                entry.key = kStreamARIBCaption;
                entry.dataComponent = component;
            }
            break;
    }
}

std::vector<AVStreamPIDEntry> BuildPMTStreamList(std::span<const uint8_t> section,
                                                 bool privateVideoFallback) {
    const PMTView pmt(section);
    const bool hdmv = pmt.IsHDMV();
    std::vector<AVStreamPIDEntry> list;
    AVStreamPIDEntry* fallback = nullptr;
    bool hasVideo = false, hasAudio = false;
    uint32_t privateDataSpecifier = 0;
    list.reserve(pmt.streams.size());  // entries are pointed at
    for (const PMTView::Stream& stream : pmt.streams) {
        AVStreamPIDEntry& entry = list.emplace_back(
            AVStreamPIDEntry{stream.elementaryPID, KeyFromStreamType(stream.streamType, hdmv), 0});
        for (const DescriptorView& descriptor : stream.descriptors) {
            ApplyDescriptor(descriptor, stream.streamType, hdmv, entry);
            // Kept across streams, so the last such descriptor in the program decides.
            if (descriptor.tag == 0x5F) privateDataSpecifier = ByteReader(descriptor.data).BE32();
        }
        if (entry.key == kStreamUnspecified && privateVideoFallback && stream.streamType == 0x80)
            fallback = &entry;
        // Tested after the descriptors, so that the corrected key counts.
        hasVideo |= IsVideoStreamKey(entry.key);
        hasAudio |= IsAudioStreamKey(entry.key);
    }
    if (hasVideo) return list;
    // The guesses exclude each other, and the 0x80 stream goes first. In the second, list[0]
    // exists because some entry set hasAudio; it takes a first private stream that also carries
    // the PCR for H.264.
    if (fallback) {
        fallback->key = kStreamMPEGVideo;
    } else if (hasAudio && list[0].key == kStreamUnspecified && list[0].pid == pmt.pcrPID &&
               pmt.streams[0].streamType == 0x06 && privateDataSpecifier == FourCC("FSAT")) {
        list[0].key = kStreamH264;
    }
    return list;
}

}  // namespace av
