/*
 * Read checks the RTP header, picks the video or audio stream by payload type and hands the
 * payload to a codec reader. Those readers rebuild elementary stream bytes and pass them through
 * EmitVideo or EmitAudio to Emit, which joins bytes of one kind and time into one output. A
 * reader's answer matters: the first payload understood ties the stream to its port. Audio is
 * dropped until a video packet has come, because its times are counted from the video's. A loss is
 * remembered in isBroken until the stream's next output carries it.
 */
#include "Lib/AV/core/dvbh/AVRTPDepacketizer.h"

#include "core/ByteReader.h"
#include "core/MediaTime.h"
#include "import/AudioConversion.h"
#include "import/atoms/CodecSettings.h"
#include "media/bitstream/H264Headers.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace av {
namespace {

using Bytes = std::span<const uint8_t>;

constexpr uint8_t kVideoPayloadType = 96, kAudioPayloadType = 97;

/// A streaming protocol whose packets may begin like RTP's.
bool IsMMS(Bytes packet) {
    // These packets hold their own size at byte 6, followed by 0x82 or 0x92.
    ByteReader in = ByteReader(packet).At(6);
    return in.LE16() == packet.size() && (in.U8() | 0x10) == 0x92;
}

/// A recording has no session description; most services used this one.
Bytes GetDefaultParameterSets() {
    static const std::vector<uint8_t> sets = SpropParameterSetsToAnnexB(
        "a=fmtp:96 profile-level-id=42C01E; packetization-mode=1; "
        "sprop-parameter-sets=Z0IAC5Z0Cg/YAgAg,aN48gA==\n");
    return sets;
}

/// RFC 3640 with 13 bits of size for each unit; none unless they fill the payload.
std::vector<Bytes> SplitByAUHeaders(Bytes payload) {
    constexpr unsigned kMaxUnits = 15;
    ByteReader in(payload);
    // The length of the header block is in bits, 16 for each unit: 32 means two units.
    const unsigned headerBits = in.BE16();
    if (headerBits % 16 != 0 || headerBits / 16 > kMaxUnits) return {};
    std::vector<Bytes> units;
    // The headers come together before the data, so two readers run in step. The low 3 bits aren't
    // size: 0x0BA0 >> 3 gives 372 bytes.
    for (ByteReader headers = in.Take(headerBits / 8); headers.GetLeft() > 0;)
        units.push_back(in.Bytes(headers.BE16() >> 3));
    return in.IsGood() && in.GetLeft() == 0 ? units : std::vector<Bytes>();
}

/// RFC 3016: one unit behind its PayloadLengthInfo.
std::vector<Bytes> SplitByLength(Bytes payload) {
    ByteReader in(payload);
    size_t size = 0;
    // Bytes of 255 go on, and a smaller one ends the length: 300 is written as 255, 45.
    for (uint8_t part = 0xFF; part == 0xFF; size += part) part = in.U8();
    return size == in.GetLeft() ? std::vector{in.Rest()} : std::vector<Bytes>();
}

/// Nothing in the packets tells it; services ran at about 64 kbit/s.
int32_t GuessSampleRate(size_t unitSize) {
    // A unit holds 1024 samples, so 186 bytes give 8'192'000 / 186 = 44'043, which is taken as
    // 44'100. The size must not be 0; ReadAAC turns empty units away first.
    const size_t rate = 64000 / 8 * 1024 / unitSize;
    return rate < 28000 ? 24000 : rate < 38000 ? 32000 : rate < 46000 ? 44100 : 48000;
}

}  // namespace

void AVRTPDepacketizer::Read(const AVUDPPacket& packet) {
    ByteReader in(packet.payload);
    const uint8_t first = in.U8(), payloadType = in.U8() & 0x7F;
    const uint16_t sequenceNumber = in.BE16();
    const uint32_t timestamp = in.BE32();
    in.Skip(4 + 4 * (first & 0x0F));                      // SSRC, CSRCs
    if (first & 0x10) in.Skip(4 * (in.BE32() & 0xFFFF));  // extension
    // The last byte of the packet tells how much padding there is, itself included.
    const size_t padding = first & 0x20 ? packet.payload.back() : 0;
    const Bytes payload = in.Bytes(in.GetLeft() - padding);
    // The codec readers look at payload[0] and payload[1] without a check of their own, so two
    // bytes are the minimum.
    if (first >> 6 != 2 || payload.size() < 2 || IsMMS(packet.payload)) return;
    if (payloadType != kVideoPayloadType && payloadType != kAudioPayloadType) return;

    Stream& stream = payloadType == kVideoPayloadType ? video_ : audio_;
    if (stream.port && stream.port != packet.destinationPort) return;
    const std::optional<uint16_t> last = std::exchange(stream.lastSequenceNumber, sequenceNumber);
    // A port is set only after a number was stored, so last has a value here. The cast lets 0
    // follow 65535. A repeated or late packet counts as a break too.
    stream.isBroken |= stream.port && sequenceNumber != uint16_t(*last + 1);
    const bool isAMR = payload[0] == 0xF0 && payload[1] == 0xC4;
    const bool isUnderstood = &stream == &video_ ? ReadVideo(payload, timestamp)
                              : firstVideoTime_  ? (isAMR ? ReadAMR(payload) : ReadAAC(payload))
                                                 : false;
    if (isUnderstood) stream.port = packet.destinationPort;
}

bool AVRTPDepacketizer::ReadVideo(Bytes payload, uint32_t timestamp) {
    if (!firstVideoTime_) firstVideoTime_ = timestamp;
    videoTime_ = timestamp;
    return (payload[0] & ~0x04) == 0 && payload[1] == 0 ? ReadH263(payload) : ReadH264(payload);
}

bool AVRTPDepacketizer::ReadH263(Bytes payload) {
    // This bit says that the data belongs behind two zero bytes which the packet leaves out; they
    // are put back below. Output starts only with a picture, so earlier payloads are refused and
    // don't settle the port.
    const bool hasStartCode = payload[0] != 0;  // without its two zero bytes
    const Bytes data = payload.subspan(2);
    const bool beginsPicture = hasStartCode && !data.empty() && (data[0] & 0xFC) == 0x80;
    if (videoBytes_ == 0 && !beginsPicture) return false;
    constexpr uint8_t kZeros[2] = {};
    if (hasStartCode) EmitVideo(AVRTPOutput::kH263, kZeros);
    EmitVideo(AVRTPOutput::kH263, data);
    return true;
}

bool AVRTPDepacketizer::ReadH264(Bytes payload) {
    constexpr int kAggregate = 24, kFragment = 28;
    constexpr uint8_t kStart = 0x80, kEnd = 0x40;
    // With that bit kept, a damaged header gives a type of 128 or more, which BeginNALUnit
    // refuses.
    const int type = payload[0] & 0x9F;  // with forbidden_zero_bit
    // The flag is cleared for each packet and set again only by a fragment that leaves its unit
    // open. After a loss the rest of the unit is dropped, as it would be joined to the wrong
    // bytes.
    const bool wasInFragments = std::exchange(isInFragments_, false) && !video_.isBroken;
    if (type == kFragment) {
        const uint8_t header = payload[1];
        const Bytes data = payload.subspan(2);
        // The unit's header is split over two bytes: 0x7C and 0x85 give 0x60 | 0x05 = 0x65, an IDR
        // slice.
        if (header & kStart)
            return isInFragments_ =
                       !(header & kEnd) && BeginNALUnit((payload[0] & 0xE0) | (header & 0x1F), data);
        if (wasInFragments) EmitVideo(AVRTPOutput::kH264, data);
        isInFragments_ = wasInFragments && !(header & kEnd);
        return wasInFragments;
    }
    if (type != kAggregate) return BeginNALUnit(payload[0], payload.subspan(1));
    // Each unit in an aggregate follows its 16-bit size. Units before a bad one have already been
    // emitted.
    for (ByteReader in(payload.subspan(1)); in.GetLeft() > 0;) {
        const Bytes unit = in.Bytes(in.BE16());
        if (unit.empty() || !BeginNALUnit(unit[0], unit.subspan(1))) return false;
    }
    return true;
}

bool AVRTPDepacketizer::BeginNALUnit(uint8_t header, Bytes rest) {
    constexpr int kIDR = 5, kSPS = 7, kLastType = 12;
    const int type = header & 0x9F;
    if (type == 0 || type > kLastType) return false;
    hasSeenSPS_ |= type == kSPS;
    // Macroblock 0 marks the first slice, so a picture of several slices counts once and gets the
    // parameter sets at most once. The count stands first in the inner condition so that it goes
    // up for other slice types too.
    if ((type == 1 || type == 2 || type == kIDR) && GetH264SliceType(rest, {}).first_mb_in_slice == 0) {
        // The first picture may have been joined behind its own parameter sets.
        if (pictureCount_++ > 0 && type == kIDR && !hasSeenSPS_)
            EmitVideo(AVRTPOutput::kH264, GetDefaultParameterSets());
    }
    const uint8_t start[] = {0, 0, 0, 1, header};
    EmitVideo(AVRTPOutput::kH264, start);
    EmitVideo(AVRTPOutput::kH264, rest);
    return true;
}

bool AVRTPDepacketizer::ReadAAC(Bytes payload) {
    std::vector<Bytes> units = SplitByAUHeaders(payload);
    // Nothing in the packet names its layout. Both splitters insist that the sizes fill the
    // payload exactly, which is what tells them apart.
    if (units.empty()) units = SplitByLength(payload);
    if (units.empty() || std::ranges::any_of(units, &Bytes::empty)) return false;
    if (sampleRate_ == 0) sampleRate_ = GuessSampleRate(units[0].size());
    // The duration stays a double: at 44'100 Hz a unit lasts about 2'089.8 ticks, and rounding
    // each one would add up to a drift.
    for (const Bytes unit : units)
        EmitAudio(AVRTPOutput::kADTS, WriteADTSHeader(sampleRate_, 2, unit.size(), false), unit,
                  1024.0 * kTicksPerSecond / sampleRate_);
    return true;
}

bool AVRTPDepacketizer::ReadAMR(Bytes payload) {
    // Indexed by four bits of an entry: 0x44 >> 3 & 15 is 8, a frame of 60 bytes. Indices 10 to 15
    // are zero and take no data.
    constexpr uint8_t kFrameSizes[16] = {17, 23, 32, 36, 40, 46, 50, 58, 60, 5}, kFollows = 0x80;
    constexpr size_t kMaxFrames = 32;
    ByteReader in(payload.subspan(1));  // behind CMR
    std::vector<uint8_t> contents;
    size_t size = 0;
    // All entries come before the first frame; the one without kFollows is the last.
    do size += kFrameSizes[contents.emplace_back(in.U8()) >> 3 & 15];
    while (contents.back() & kFollows);
    if (contents.size() > kMaxFrames || !in.IsGood() || size != in.GetLeft()) return false;
    for (const uint8_t entry : contents) {
        // Each frame now stands alone, so the mark that another follows is taken off. At 50 frames
        // a second each lasts 1'800 ticks.
        const uint8_t tag[] = {'A', 'M', 'R', 'W', uint8_t(entry & ~kFollows)};
        EmitAudio(AVRTPOutput::kAMR, tag, in.Bytes(kFrameSizes[entry >> 3 & 15]), kTicksPerSecond / 50);
    }
    return true;
}

void AVRTPDepacketizer::EmitVideo(AVRTPOutput::Kind kind, Bytes bytes) {
    videoBytes_ += std::ssize(bytes);
    Emit(video_, kind, videoTime_, bytes);
}

void AVRTPDepacketizer::EmitAudio(AVRTPOutput::Kind kind, Bytes header, Bytes frame, double duration) {
    const double time = audioTime_.value_or(videoTime_);
    // Both parts carry the same rounded time, so Emit puts the frame behind its header in one
    // output.
    for (const Bytes bytes : {header, frame}) Emit(audio_, kind, std::llround(time), bytes);
    audioTime_ = time + duration;
}

void AVRTPDepacketizer::Emit(Stream& stream, AVRTPOutput::Kind kind, int64_t time, Bytes bytes) {
    // Video and audio alternate in output_, so the newest output of this kind needn't be the last
    // one. After a break a new output is begun even for the same time, to carry the flag.
    auto last = std::find_if(output_.rbegin(), output_.rend(),
                             [kind](const AVRTPOutput& other) { return other.kind == kind; });
    const bool isBroken = std::exchange(stream.isBroken, false);
    AVRTPOutput& output = last != output_.rend() && last->time == time && !isBroken
                              ? *last
                              : output_.emplace_back(kind, time, isBroken);
    output.bytes.insert(output.bytes.end(), bytes.begin(), bytes.end());
}

std::vector<AVRTPOutput> AVRTPDepacketizer::TakeOutput() {
    // Only the output is taken; a picture that goes on after this call comes as a second output of
    // the same time.
    return std::exchange(output_, {});
}

int32_t AVRTPDepacketizer::GetRate() const {
    const int64_t span = int64_t(videoTime_) - firstVideoTime_.value_or(videoTime_);
    // Under a tenth of a second the rate would mean little, and a span of 0 would divide by zero.
    // 96'000 bytes over 180'000 ticks give 384'000 bit/s.
    if (span < kTicksPerSecond / 10) return 0;
    return int32_t(std::min<int64_t>(videoBytes_ * 8 * kTicksPerSecond / span, INT32_MAX));
}

}  // namespace av
