// Writes DVB-H recordings: RTP in UDP in IP in the MPE sections of a transport stream.
#pragma once

#include "Lib/AV/core/input/AVParserERT.h"
#include "core/BitStream.h"
#include "core/ByteReader.h"
#include "core/ByteWriter.h"
#include "support/Frames.h"

/// The RTP packets that ffmpeg sends for a file. Its muxer writes each one at once, which a socket keeps
/// apart.
inline std::vector<std::vector<uint8_t>> Packetize(const std::string& path, int payloadType,
                                                   const std::string& options = "") {
    const std::string all = RunCommand(
        kPython + " -c " + Quoted(R"(
import socket, subprocess, sys
ours, theirs = socket.socketpair(socket.AF_UNIX, socket.SOCK_SEQPACKET)
ffmpeg = subprocess.Popen(sys.argv[1], shell=True, stdout=theirs)
theirs.close()
while packet := ours.recv(65536):
    sys.stdout.buffer.write(len(packet).to_bytes(2, 'big') + packet)
sys.exit(ffmpeg.wait()))") +
        " " +
        Quoted("ffmpeg -v error -i " + Quoted(path) + " -c copy -payload_type " +
               std::to_string(payloadType) +
               " -ssrc 1 -sdp_file /dev/null -packetsize 700 -flush_packets 1 " + options + " -f rtp -"));
    std::vector<std::vector<uint8_t>> packets;
    for (ByteReader in({reinterpret_cast<const uint8_t*>(all.data()), all.size()}); in.GetLeft() > 0;) {
        const auto packet = in.Bytes(in.BE16());
        packets.emplace_back(packet.begin(), packet.end());
    }
    return packets;
}

class DVBHWriter {
public:
    using Bytes = std::vector<uint8_t>;
    static constexpr int kIdlePID = 0x100, kPID = 0x101;

    explicit DVBHWriter(int32_t streamKey = av::kStreamDVBH) { AddRecordingInformation(streamKey); }

    void AddRecordingInformation(int32_t streamKey = av::kStreamDVBH) {
        ByteWriter streams;
        streams.U8(0xFE)
            .U8(18)
            .U8(1)
            .U8(2)
            .BE32(uint32_t(streamKey))
            .BE32(kIdlePID)
            .BE32(uint32_t(streamKey))
            .BE32(kPID);
        AddSection(av::AVParserERT::kPID, 0xFE,
                   ByteWriter().Zeros(5).Text("Gorm").BE16(1).BE16(20).Bytes(streams.Get()).Take());
    }

    /// Even ports go by IPv6, odd ones by IPv4 in fragments.
    void AddUDP(uint16_t port, const Bytes& payload, bool isChecksumRight = true) {
        const Bytes addresses(port % 2 ? 8 : 32, 0x2A);
        const auto length = uint32_t(payload.size() + 8);
        const auto udp = [&](uint32_t checksum) {
            return ByteWriter().BE16(9).BE16(port).BE16(length).BE16(checksum).Bytes(payload).Take();
        };
        const Bytes packet =
            udp(Checksum(ByteWriter().Bytes(addresses).BE16(17).BE16(length).Bytes(udp(0)).Take()) ^
                !isChecksumRight * 0x5555);
        if (port % 2 == 0)
            return AddDatagram(
                ByteWriter().BE32(6 << 28).BE16(length).U8(17).U8(1).Bytes(addresses).Bytes(packet).Take());
        for (uint32_t offset = 0; offset < length; offset += 256) {
            const uint32_t size = std::min(256u, length - offset);
            const auto header = [&](uint32_t checksum) {
                return ByteWriter()
                    .BE16(0x4500)
                    .BE16(20 + size)
                    .BE16(length)
                    .BE16(offset / 8 | (offset + size < length) << 13)
                    .U8(1)
                    .U8(17)
                    .BE16(checksum)
                    .Bytes(addresses)
                    .Take();
            };
            AddDatagram(ByteWriter()
                            .Bytes(header(Checksum(header(0))))
                            .Bytes(std::span(packet).subspan(offset, size))
                            .Take());
        }
    }
    void AddDatagram(const Bytes& datagram) {
        AddSection(kPID, 0x3E, ByteWriter().BE24(0xC1).Zeros(6).Bytes(datagram).Take());
    }

    std::span<const uint8_t> GetBytes() const { return file_.Get(); }

private:
    static uint16_t Checksum(const Bytes& bytes) {
        uint64_t sum = 0;
        for (size_t i = 0; i < bytes.size(); ++i) sum += uint64_t(bytes[i]) << (i % 2 ? 0 : 8);
        return uint16_t(0xFFFF - sum % 0xFFFF);
    }

    void AddSection(int pid, uint8_t table, const Bytes& body) {
        ByteWriter section;
        section.U8(table).BE16(0xB000 | uint32_t(body.size() + 4)).Bytes(body);
        Bytes payload = ByteWriter().U8(0).Bytes(section.Get()).BE32(CalcMPEGCRC32(section.Get())).Take();
        payload.resize((payload.size() + 184) / 184 * 184, 0xFF);
        for (size_t at = 0; at < payload.size(); at += 184)
            file_.U8(av::kTSSyncByte)
                .BE16(uint32_t((at == 0) << 14 | pid))
                .U8(0x10 | counter_++ % 16)
                .Bytes(std::span(payload).subspan(at, 184));
    }

    ByteWriter file_;
    uint32_t counter_ = 0;
};
