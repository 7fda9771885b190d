#include "Lib/AV/ts/PMTStreams.h"

#include "core/BitStream.h"
#include "core/Status.h"
#include "core/text/Languages.h"

#include <algorithm>

namespace av {

std::vector<DescriptorView> ReadDescriptorLoop(std::span<const uint8_t> bytes, size_t length) {
    std::vector<DescriptorView> descriptors;
    for (size_t at = 0; at < length && at + 2 <= bytes.size() && at + 2 + bytes[at + 1] <= bytes.size();
         at += 2 + bytes[at + 1])
        descriptors.push_back({bytes[at], bytes.subspan(at + 2, bytes[at + 1])});
    return descriptors;
}

uint32_t GetFormatIdentifier(std::span<const DescriptorView> descriptors) {
    for (const DescriptorView& descriptor : descriptors)
        if (descriptor.tag == 0x05 && descriptor.data.size() >= 4) return GetBE32(descriptor.data.data());
    return 0;
}

PMTView::PMTView(std::span<const uint8_t> section) {
    constexpr size_t kLongHeader = 8, kCRC = 4;
    if (section.size() < kLongHeader + 4) return;
    programNumber = GetBE16(&section[3]);
    sectionNumber = section[6];
    lastSectionNumber = section[7];
    // What section_length counts, without the CRC at its end.
    size_t end = std::min<size_t>((GetBE16(&section[1]) & 0xFFF) + 3u, section.size());
    end -= std::min(end, kCRC);
    if (end < kLongHeader + 4) return;

    pcrPID = GetBE16(&section[8]) & 0x1FFF;
    auto readLoop = [&](size_t start, size_t length) {
        return ReadDescriptorLoop(section.first(end).subspan(start), length);
    };
    const size_t programInfoLength = GetBE16(&section[10]) & 0xFFF;
    programDescriptors = readLoop(12, programInfoLength);
    for (size_t at = 12 + programInfoLength; at + 5 <= end;) {
        const size_t infoLength = GetBE16(&section[at + 3]) & 0xFFF;
        streams.push_back(
            {section[at], uint16_t(GetBE16(&section[at + 1]) & 0x1FFF), readLoop(at + 5, infoLength)});
        at += 5 + infoLength;
    }
}

bool PMTView::IsHDMV() const {
    return GetFormatIdentifier(programDescriptors) == FourCC("HDMV");
}

bool PMTView::IsAudio(const Stream& stream) const {
    const uint8_t type = stream.streamType;
    if (type == 0x03 || type == 0x04 || type == 0x0F || type == 0x11) return true;
    if (IsHDMV() && ((type >= 0x80 && type <= 0x88) || type == 0xA1 || type == 0xA2)) return true;
    if (type != 0x06 && type != 0x80 && type != 0x81 && type != 0x87) return false;
    return std::ranges::any_of(stream.descriptors, [type](const DescriptorView& descriptor) {
        constexpr uint8_t kAudioTags[] = {0x6A, 0x7A, 0x7B, 0x81};  // AC-3, E-AC-3, DTS, ATSC's AC-3
        constexpr OSType kAudioFormats[] = {FourCC("AC-3"), FourCC("BSSD"), FourCC("DRA1"),
                                            FourCC("DTS1"), FourCC("DTS2"), FourCC("DTS3")};
        const uint32_t format = GetFormatIdentifier({&descriptor, 1});
        return std::ranges::count(kAudioTags, descriptor.tag) || std::ranges::count(kAudioFormats, format) ||
               (format == FourCC("HDMV") && type == 0x80);
    });
}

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
    for (; data.size() >= 5; data = data.subspan(5)) {
        const int teletextType = data[3] >> 3;
        if (teletextType == 1 || teletextType == 2)
            language = int32_t(NormalizeLanguageCode(GetBE24(data.data())));
    }
    return language;
}

/// A descriptor may change the key that those before it left, or the language.
static void ApplyDescriptor(const DescriptorView& descriptor, uint8_t type, bool hdmv,
                            AVStreamPIDEntry& entry) {
    const std::span<const uint8_t> data = descriptor.data;
    switch (descriptor.tag) {
        case 0x05:
            if (data.size() >= 4) entry.key = KeyFromRegistration(GetBE32(data.data()), type, entry.key);
            break;
        case 0x0A:
            if (data.size() >= 4) entry.language = int32_t(NormalizeLanguageCode(GetBE24(data.data())));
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
            if (entry.key != kStreamUnspecified) break;
            entry.key = kStreamDVBSubtitles;
            if (entry.language == 0 && data.size() >= 3)
                entry.language = int32_t(NormalizeLanguageCode(GetBE24(data.data())));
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
            if (entry.key != kStreamUnspecified || type != 0x06 || data.size() < 2) break;
            if (const int32_t component = GetBE16(data.data());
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
            if (descriptor.tag == 0x5F && descriptor.data.size() >= 4)
                privateDataSpecifier = GetBE32(descriptor.data.data());
        }
        if (entry.key == kStreamUnspecified && privateVideoFallback && stream.streamType == 0x80)
            fallback = &entry;
        hasVideo |= IsVideoStreamKey(entry.key);
        hasAudio |= IsAudioStreamKey(entry.key);
    }
    if (hasVideo) return list;
    if (fallback) {
        fallback->key = kStreamMPEGVideo;
    } else if (hasAudio && list[0].key == kStreamUnspecified && list[0].pid == pmt.pcrPID &&
               pmt.streams[0].streamType == 0x06 && privateDataSpecifier == FourCC("FSAT")) {
        list[0].key = kStreamH264;
    }
    return list;
}

}  // namespace av
