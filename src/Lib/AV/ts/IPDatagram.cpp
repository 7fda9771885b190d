#include "Lib/AV/ts/IPDatagram.h"

#include "core/ByteReader.h"

#include <algorithm>
#include <cstdio>

namespace av {

namespace {

using Kind = TSDebugKind;

constexpr uint32_t kUDP = 17, kNothing = 59;
constexpr size_t kUDPHeader = 8;

std::string FormatAddress(std::span<const uint8_t> address) {
    std::string text;
    char part[8];
    const bool isV4 = address.size() <= 4;
    for (ByteReader in(address); in.GetLeft() >= (isV4 ? 1 : 2);) {
        if (!text.empty()) text += isV4 ? '.' : ':';
        std::snprintf(part, sizeof part, isV4 ? "%d" : "%X", isV4 ? in.U8() : in.BE16());
        text += part;
    }
    return text;
}

void DescribeUDP(std::span<const uint8_t> packet, TSDebugEntry& entry) {
    entry.AddChild("------    UDP    ------");
    FieldReader in(packet, entry);
    in.Hex("sourcePort", 16);
    in.Hex("destinationPort", 16);
    in.Hex("length", 16);
    in.Hex("checkSum", 16);
    if (in.BytesLeft() == 0) return;
    entry.AddChild("------    DATA    ------");
    entry.AddHexDump(in.TakeRest());
}

/// False when what follows the header isn't worth a look.
bool IsUDP(uint32_t protocol, TSDebugEntry& entry) {
    if (protocol != kUDP && protocol != kNothing) entry.AddChild("!!!unexpected protocol!!!");
    return protocol == kUDP;
}

void DescribeIPv4(std::span<const uint8_t> datagram, FieldReader& in) {
    const size_t headerSize = in.Hex("internetHeaderLength", 4) * 4u;
    in.Hex("typeOfService", 8);
    const size_t totalSize = std::min<size_t>(in.Get(16), datagram.size());
    in.Skip(16);
    in.Hex("flags", 3);
    const uint32_t offset = in.Hex("fragmentOffset", 13);
    in.Hex("timeToLive", 8);
    const uint32_t protocol = in.Hex("protocol", 8);
    in.Hex("headerChecksum", 16);
    in.Show("sourceIPAddress", FormatAddress(in.Take(4)));
    in.Show("destinationIPAddress", FormatAddress(in.Take(4)));
    if (!IsUDP(protocol, in.GetEntry()) || headerSize >= totalSize) return;
    const std::span<const uint8_t> packet = datagram.first(totalSize).subspan(headerSize);
    if (offset == 0 && packet.size() >= kUDPHeader) return DescribeUDP(packet, in.GetEntry());
    in.GetEntry().AddChild("------    UDP FRAGMENT    ------");
    in.GetEntry().AddHexDump(packet);
}

void DescribeIPv6(FieldReader& in) {
    in.Hex("trafficClass", 8);
    in.Hex("flowLabel", 20);
    const size_t size = in.Hex("payloadLength", 16);
    const uint32_t next = in.Hex("nextHeader", 8);
    in.Hex("hopLimit", 8);
    in.Show("sourceAddress", FormatAddress(in.Take(16)));
    in.Show("destinationAddress", FormatAddress(in.Take(16)));
    if (!IsUDP(next, in.GetEntry())) return;
    const std::span<const uint8_t> packet = in.Take(size);
    if (packet.size() >= kUDPHeader) DescribeUDP(packet, in.GetEntry());
}

// ---- The notification table's descriptors, whose tags mean other things elsewhere ----

constexpr size_t kMACAddress = 6, kIPv4Address = 4, kIPv6Address = 16;

/// A mask, then addresses for it.
void MaskAndAddresses(FieldReader& in, size_t size, const char* mask, const char* address) {
    in.HexBytes(mask, size);
    while (in.BytesLeft() >= size) in.HexBytes(address, size);
}

void Slash(FieldReader& in, size_t size, const char* address, const char* mask) {
    while (in.BytesLeft() > size) {
        in.HexBytes(address, size);
        in.Number(mask, 8);
    }
}

void SourceSlash(FieldReader& in, size_t size, const std::string& version) {
    while (in.BytesLeft() >= 2 * (size + 1)) {
        in.HexBytes((version + "_source_addr").c_str(), size);
        in.Number((version + "_source_slash_mask").c_str(), 8);
        in.HexBytes((version + "_dest_addr").c_str(), size);
        in.Number((version + "_dest_slash_mask").c_str(), 8);
    }
}

void NameWithLanguage(FieldReader& in) {
    in.Chars("ISO_639_language_code", 3);
    in.Chars("name", SIZE_MAX);
}

void Telephone(FieldReader& in) {
    in.Skip(2);
    in.Number("foreign_availability", 1);
    in.Number("connection_type", 5);
    in.Skip(1);
    const size_t country = in.Number("country_prefix_length", 2);
    const size_t international = in.Number("international_area_code_length", 3);
    const size_t operatorCode = in.Number("operator_code_length", 2);
    in.Skip(1);
    const size_t national = in.Number("national_area_code_length", 3);
    const size_t core = in.Number("core_number_length", 4);
    in.Chars("country_prefix_char", country);
    in.Chars("international_area_code_char", international);
    in.Chars("operator_code_char", operatorCode);
    in.Chars("national_area_code_char", national);
    in.Chars("core_number_char", core);
}

void TimeSlice(FieldReader& in) {
    in.Number("time_slicing", 1);
    in.Number("mpe_fec", 2);
    in.Number("reserved_for_future_use", 2);
    in.Number("frame_size", 3);
    in.Number("max_burst_duration", 8);
    in.Number("max_average_rate", 4);
    in.Number("time_slice_fec_id", 4);
    if (in.BytesLeft() > 0) in.HexBytes("id_selector_bytes", SIZE_MAX);
}

void DescribeINTDescriptor(const DescriptorView& descriptor, TSDebugEntry& parent) {
    const auto node = [&](const char* name) { return FieldReader(descriptor.data, parent.AddChild(name)); };
    const auto describe = [&](const char* name, auto fields) {
        FieldReader in = node(name);
        fields(in);
    };
    switch (descriptor.tag) {
        case 0x06:
            return describe("target_smartcard", [](FieldReader& in) {
                in.Hex("super_CA_system_id", 32);
                if (in.BytesLeft() > 0) in.HexBytes("private_data", SIZE_MAX);
            });
        case 0x07:
            return describe("target_MAC_address", [](FieldReader& in) {
                MaskAndAddresses(in, kMACAddress, "MAC_addr_mask", "MAC_addr");
            });
        case 0x08:
            return describe("target_serial_number", [](FieldReader& in) { in.Chars("serial", SIZE_MAX); });
        case 0x09:
            return describe("target_IP_address", [](FieldReader& in) {
                MaskAndAddresses(in, kIPv4Address, "IPv4_addr_mask", "IPv4_addr");
            });
        case 0x0A:
            return describe("target_IPv6_address", [](FieldReader& in) {
                MaskAndAddresses(in, kIPv6Address, "IPv6_addr_mask", "IPv6_addr");
            });
        case 0x0C:
            return describe("IP/MAC_platform_name", NameWithLanguage);
        case 0x0D:
            return describe("IP/MAC_platform_provider_name", NameWithLanguage);
        case 0x0E:
            return describe("target_MAC_address_range", [](FieldReader& in) {
                while (in.BytesLeft() >= 2 * kMACAddress) {
                    in.HexBytes("MAC_addr_low", kMACAddress);
                    in.HexBytes("MAC_addr_high", kMACAddress);
                }
            });
        case 0x0F:
            return describe("target_IP_slash",
                            [](FieldReader& in) { Slash(in, kIPv4Address, "IPv4_addr", "IPv4_slash_mask"); });
        case 0x10:
            return describe("target_IP_source_slash",
                            [](FieldReader& in) { SourceSlash(in, kIPv4Address, "IPv4"); });
        case 0x11:
            return describe("target_IPv6_slash",
                            [](FieldReader& in) { Slash(in, kIPv6Address, "IPv6_addr", "IPv6_slash_mask"); });
        case 0x12:
            return describe("target_IPv6_source_slash",
                            [](FieldReader& in) { SourceSlash(in, kIPv6Address, "IPv6"); });
        case 0x13:
            return describe("IP/MAC_stream_location", [](FieldReader& in) {
                in.Hex("network_id", 16);
                in.Hex("original_network_id", 16);
                in.Hex("transport_stream_id", 16);
                in.Hex("service_id", 16);
                in.Hex("component_tag", 8);
            });
        case 0x14:
            return describe("ISP_access_mode", [](FieldReader& in) { in.Hex("access_mode", 8); });
        case 0x57:
            return describe("telephone", Telephone);
        case 0x5F:
            return describe("private_data_specifier",
                            [](FieldReader& in) { in.HexBytes("private_data_specifier", 4); });
        case 0x73:
            if (descriptor.data.size() == 3) return describe("time_slice_fec_identifier", TimeSlice);
            return describe("default_authority", [](FieldReader& in) { in.HexBytes("Data", SIZE_MAX); });
        case 0x77:
            return describe("time_slice_fec_identifier", TimeSlice);
        default: {
            const uint8_t tag[] = {descriptor.tag};
            FieldReader in = node(("Tag 0x" + FormatHexBytes(tag)).c_str());
            in.Show("Length", Kind::kDecimal, descriptor.data.size());
            in.Show("Data", FormatHexBytes(descriptor.data));
            in.Show("Data", FormatChars(descriptor.data));
        }
    }
}

void DescribeINTDescriptors(FieldReader& in) {
    in.Skip(4);
    for (const DescriptorView& descriptor : in.TakeDescriptors(in.Get(12)))
        DescribeINTDescriptor(descriptor, in.GetEntry());
}

}  // namespace

void DescribeIPDatagram(std::span<const uint8_t> datagram, TSDebugEntry& entry) {
    entry.AddChild("------   IP    ------");
    FieldReader in(datagram, entry);
    const uint32_t version = in.Number("version", 4);
    if (version == 4)
        DescribeIPv4(datagram, in);
    else if (version == 6)
        DescribeIPv6(in);
    else
        entry.AddChild("!!!wrong ipVersion!!!");
}

void DescribeIPNotifications(FieldReader& in) {
    if (!in.Require(48)) return;
    in.Hex("platform_id", 24);
    in.Number("processing_order", 8);
    in.GetEntry().AddChild("------    PLATFORM DESCRIPTORS    ------");
    DescribeINTDescriptors(in);
    for (int i = 1; in.BytesLeft() >= 4; ++i) {
        in.GetEntry().AddChild("--------    NOTIFICATION #" + std::to_string(i) + "    --------");
        DescribeINTDescriptors(in);  // for whom
        DescribeINTDescriptors(in);  // where
    }
}

}  // namespace av
