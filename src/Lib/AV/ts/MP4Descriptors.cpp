// Descriptors of ISO/IEC 14496-1 as transport streams carry them.
#include "Lib/AV/ts/FieldReader.h"
#include "core/BitStream.h"

#include <algorithm>
#include <map>

namespace av {

namespace {

using Kind = TSDebugKind;

enum Tag : uint8_t {
    kObjectDescriptor = 1,
    kInitialObjectDescriptor = 2,
    kESDescriptor = 3,
    kDecoderConfig = 4,
    kDecoderSpecificInfo = 5,
    kSLConfig = 6,
    kProfileLevelIndex = 20,
    kFirstExtension = 0x80,
    kLastExtension = 0xFE,
};

std::string Hex(uint32_t code) {
    const uint8_t byte[] = {uint8_t(code)};
    return "0x" + FormatHexBytes(byte);
}

std::string NameOr(const char* const* names, size_t count, uint32_t index, uint32_t code) {
    return index < count ? names[index] : Hex(code);
}

std::string GetMP4DescriptorTagName(uint32_t tag) {
    static constexpr const char* kNames[] = {"ObjectDescrTag",
                                             "InitialObjectDescrTag",
                                             "ES_DescrTag",
                                             "DecoderConfigDescrTag",
                                             "DecSpecificInfoTag",
                                             "SLConfigDescrTag",
                                             "ContentIdentDescrTag",
                                             "SupplContentIdentDescrTag",
                                             "IPI_DescrPointerTag",
                                             "IPMP_DescrPointerTag",
                                             "IPMP_DescrTag",
                                             "QoS_DescrTag",
                                             "RegistrationDescrTag",
                                             "ES_ID_IncTag",
                                             "ES_ID_RefTag",
                                             "MP4_IOD_Tag",
                                             "MP4_OD_Tag",
                                             "IPL_DescrPointerRefTag",
                                             "ExtendedProfileLebelDescrTag",
                                             "ProfileLevelIndicationIndexDescrTag"};
    static constexpr const char* kContentNames[] = {"ContentClassificationDescrTag",
                                                    "KeyWordDescrTag",
                                                    "RatingDescrTag",
                                                    "LanguageDescrTag",
                                                    "ShortTextualDescrTag",
                                                    "ExpandedTextualDescrTag",
                                                    "ContentCreatorNameDescrTag",
                                                    "ContentCreationDateDescrTag",
                                                    "OCICreatorNameDescrTag",
                                                    "OCICreationDateDescrTag",
                                                    "SmpteCameraPositionDescrTag"};
    if (tag >= 0x40) return NameOr(kContentNames, std::size(kContentNames), tag - 0x40, tag);
    return NameOr(kNames, std::size(kNames), tag - 1, tag);
}

std::string GetMP4CommandTagName(uint32_t tag) {
    constexpr const char* kNames[] = {"ObjectDescrUpdateTag", "ObjectDescrRemoveTag", "ES_DescrUpdateTag",
                                      "ES_DescrRemoveTag",    "IPMP_DescrUpdateTag",  "IPMP_DescrRemoveTag",
                                      "ES_DescrRemoveRefTag"};
    return tag - 1 < std::size(kNames) ? kNames[tag - 1] : Hex(tag);
}

std::string GetMP4StreamTypeName(uint32_t type) {
    static constexpr const char* kNames[] = {"ObjectDescriptorStream",
                                             "ClockReferenceStream",
                                             "SceneDescriptionStream",
                                             "VisualStream",
                                             "AudioStream",
                                             "MPEG7Stream",
                                             "IPMPStream",
                                             "ObjectContentInfoStream",
                                             "MPEGJStream"};
    return NameOr(kNames, std::size(kNames), type - 1, type);
}

std::string GetMP4ObjectTypeName(uint32_t type) {
    static const std::map<uint32_t, const char*> kNames = {
        {0x01, "Systems ISO/IEC 14496-1 v1"},
        {0x02, "Systems ISO/IEC 14496-1 v2"},
        {0x20, "Visual ISO/IEC 14496-2"},
        {0x21, "Visual ISO/IEC 14496-10"},
        {0x22, "Visual ISO/IEC 14496-10 Parameter Sets"},
        {0x40, "Audio ISO/IEC 14496-3"},
        {0x60, "Visual ISO/IEC 13818-2 Simple Profile"},
        {0x61, "Visual ISO/IEC 13818-2 Main Profile"},
        {0x62, "Visual ISO/IEC 13818-2 SNR Profile"},
        {0x63, "Visual ISO/IEC 13818-2 Spatial Profile"},
        {0x64, "Visual ISO/IEC 13818-2 High Profile"},
        {0x65, "Visual ISO/IEC 13818-2 422 Profile"},
        {0x66, "Audio ISO/IEC 13818-7 Main Profile"},
        {0x67, "Audio ISO/IEC 13818-7 LowComplexity Profile"},
        {0x68, "Audio ISO/IEC 13818-7 Scaleable Sampling Rate Profile"},
        {0x69, "Audio ISO/IEC 13818-3"},
        {0x6A, "Visual ISO/IEC 11172-2"},
        {0x6B, "Audio ISO/IEC 11172-3"},
        {0x6C, "Visual ISO/IEC 10918-1"},
        {0xFF, "no object type specified"},
    };
    const auto name = kNames.find(type);
    return name == kNames.end() ? Hex(type) : name->second;
}

/// Walks the descriptors that follow; one that doesn't fit or isn't taken ends the walk.
template <class Take>
void Walk(FieldReader& in, const Take& take) {
    while (in.BytesLeft() >= 2) {
        const auto tag = uint8_t(in.Get(8));
        uint64_t size = 0;
        uint32_t byte = 0x80;
        while (byte & 0x80 && in.BytesLeft() > 0) {
            byte = in.Get(8);
            size = (size << 7 | (byte & 0x7F)) & UINT32_MAX;
        }
        if (size > in.BytesLeft() || !take(tag, in.Take(size))) return;
    }
}

/// Gives the descriptors of one kind their numbers.
class Numbering {
public:
    explicit Numbering(TSDebugEntry& entry) : entry_(entry) {}
    TSDebugEntry& Add(const char* name) {
        return entry_.AddChild(std::string(name) + " #" + std::to_string(++counts_[name]));
    }

private:
    TSDebugEntry& entry_;
    std::map<std::string, int> counts_;
};

FieldReader Begin(uint8_t tag, std::span<const uint8_t> body, TSDebugEntry& entry) {
    entry.AddField("tag", GetMP4DescriptorTagName(tag));
    entry.AddField("length", std::to_string(body.size()));
    return FieldReader(body, entry);
}

void DescribePlain(uint8_t tag, std::span<const uint8_t> body, TSDebugEntry& entry) {
    Begin(tag, body, entry).HexBytes("data", SIZE_MAX);
}

void DescribeDecoderConfig(std::span<const uint8_t> body, TSDebugEntry& entry) {
    FieldReader in = Begin(kDecoderConfig, body, entry);
    in.Show("objectTypeIndication", GetMP4ObjectTypeName(in.Get(8)));
    in.Show("streamType", GetMP4StreamTypeName(in.Get(6)));
    in.Number("upStream", 1);
    in.Skip(1);
    in.Number("bufferSizeDB", 24);
    in.Number("maxBitrate", 32);
    in.Number("avgBitrate", 32);
    Numbering numbering(entry);
    bool hasInfo = false;
    Walk(in, [&](uint8_t tag, std::span<const uint8_t> nested) {
        if (tag != kProfileLevelIndex && (tag != kDecoderSpecificInfo || std::exchange(hasInfo, true)))
            return false;
        DescribePlain(tag, nested,
                      tag == kProfileLevelIndex ? numbering.Add("profileLevelIndicationIndexDescriptor")
                                                : entry.AddChild("decSpecificInfo"));
        return true;
    });
}

void DescribeTimeStamp(FieldReader& in, const char* name, unsigned length) {
    uint64_t time = 0;
    for (; length > 0; --length) time = time << 1 | in.Get(1);
    in.Show(name, Kind::kDecimal, time);
}

void DescribeSLConfig(std::span<const uint8_t> body, TSDebugEntry& entry) {
    constexpr uint32_t kOwn = 0, kNull = 1, kNullTimeStampLength = 32;
    FieldReader in = Begin(kSLConfig, body, entry);
    const uint32_t predefined = in.Number("predefined", 8);
    uint32_t timeStampLength = predefined == kNull ? kNullTimeStampLength : 0;
    bool usesTimeStamps = predefined != kNull;
    if (predefined == kOwn) {
        in.Number("useAccessUnitStartFlag", 1);
        in.Number("useAccessUnitEndFlag", 1);
        in.Number("useRandomAccessPointFlag", 1);
        in.Number("hasRandomAccessUnitsOnlyFlag", 1);
        in.Number("usePaddingFlag", 1);
        usesTimeStamps = in.Number("useTimeStampsFlag", 1);
        in.Number("useIdleFlag", 1);
        const bool hasDuration = in.Number("durationFlag", 1);
        in.Number("timeStampResolution", 32);
        in.Number("OCRResolution", 32);
        timeStampLength = in.Number("timeStampLength", 8);
        in.Number("OCRLength", 8);
        in.Number("AU_Length", 8);
        in.Number("instantBitrateLength", 8);
        in.Number("degradationPriorityLength", 4);
        in.Number("AU_seqNumLength", 5);
        in.Number("packetSeqNumLength", 5);
        in.Skip(2);
        if (hasDuration) {
            in.Number("timeScale", 32);
            in.Number("accessUnitDuration", 16);
            in.Number("compositionUnitDuration", 16);
        }
    }
    if (usesTimeStamps) return;
    DescribeTimeStamp(in, "startDecodingTimeStamp", timeStampLength);
    DescribeTimeStamp(in, "startCompositionTimeStamp", timeStampLength);
}

void DescribeURL(FieldReader& in) {
    const size_t length = in.Number("URLlength", 8);
    in.Chars("URLstring", length);
}

void DescribeES(std::span<const uint8_t> body, TSDebugEntry& entry) {
    FieldReader in = Begin(kESDescriptor, body, entry);
    in.Number("ES_ID", 16);
    const bool dependsOnOther = in.Number("streamDependenceFlag", 1), hasURL = in.Number("URL_Flag", 1),
               hasClock = in.Number("OCRstreamFlag", 1);
    in.Number("streamPriority", 5);
    if (dependsOnOther) in.Number("dependsOn_ES_ID", 16);
    if (hasURL) DescribeURL(in);
    if (hasClock) in.Number("OCR_ES_ID", 16);
    static const std::map<uint8_t, const char*> kLists = {
        {7, "ipIDS"},     {8, "ipIDS"},     {9, "ipiPtr"},      {10, "ipmpDescrPtr"},
        {12, "qosDescr"}, {13, "regDescr"}, {0x43, "langDescr"}};
    Numbering numbering(entry);
    bool hasDecoder = false, hasSL = false;
    Walk(in, [&](uint8_t tag, std::span<const uint8_t> nested) {
        if (tag == kDecoderConfig && !std::exchange(hasDecoder, true)) {
            DescribeDecoderConfig(nested, entry.AddChild("decConfigDescr"));
            return true;
        }
        if (tag == kSLConfig && !std::exchange(hasSL, true)) {
            DescribeSLConfig(nested, entry.AddChild("slConfigDescr"));
            return true;
        }
        const auto list = kLists.find(tag);
        const bool isExtension = tag >= kFirstExtension && tag <= kLastExtension;
        if (list == kLists.end() && !isExtension) return false;
        DescribePlain(tag, nested, numbering.Add(isExtension ? "extDescr" : list->second));
        return true;
    });
}

}  // namespace

void DescribeObjectDescriptor(uint8_t tag, std::span<const uint8_t> body, TSDebugEntry& entry) {
    constexpr uint8_t kIPMPPointer = 10;
    const bool isInitial = tag == kInitialObjectDescriptor;
    FieldReader in = Begin(tag, body, entry);
    in.Number("ObjectDescriptorID", 10);
    const bool hasURL = in.Number("URL_Flag", 1);
    if (isInitial)
        in.Number("includeInlineProfileLevelFlag", 1);
    else
        in.Skip(1);
    in.Skip(4);
    if (hasURL) {
        DescribeURL(in);
    } else if (isInitial) {
        for (const char* name :
             {"ODProfileLevelIndication", "sceneProfileLevelIndication", "audioProfileLevelIndication",
              "visualProfileLevelIndication", "graphicsProfileLevelIndication"})
            in.Number(name, 8);
    }
    Numbering numbering(entry);
    Walk(in, [&](uint8_t nestedTag, std::span<const uint8_t> nested) {
        if (nestedTag == kESDescriptor)
            DescribeES(nested, numbering.Add("esDescr"));
        else if (nestedTag >= 0x40 && nestedTag <= 0x5F)
            DescribePlain(nestedTag, nested, numbering.Add("ociDescr"));
        else if (nestedTag == kIPMPPointer)
            DescribePlain(nestedTag, nested, numbering.Add("ipmpDescrPtr"));
        else if (nestedTag >= kFirstExtension && nestedTag <= kLastExtension)
            DescribePlain(nestedTag, nested, numbering.Add("extDescr"));
        else
            return false;
        return true;
    });
}

void DescribeObjectDescriptorUpdate(std::span<const uint8_t> command, TSDebugEntry& entry) {
    constexpr uint8_t kUpdateCommand = 1;
    entry.AddField("tag", GetMP4CommandTagName(kUpdateCommand));
    entry.AddField("length", std::to_string(command.size()));
    Numbering numbering(entry);
    FieldReader in(command, entry);
    Walk(in, [&](uint8_t tag, std::span<const uint8_t> body) {
        if (tag != kObjectDescriptor && tag != kInitialObjectDescriptor) return false;
        DescribeObjectDescriptor(tag, body, numbering.Add("odDescr"));
        return true;
    });
}

}  // namespace av
