// Frames of audio, and subtitles.
#include "core/BitStream.h"
#include "core/ByteReader.h"
#include "core/MediaTime.h"
#include "media/bitstream/AACHeaders.h"
#include "media/bitstream/DRAHeaders.h"
#include "media/bitstream/DTSHeaders.h"
#include "media/bitstream/LPCMHeaders.h"
#include "media/bitstream/MLPHeaders.h"
#include "media/bitstream/MPEGAudioHeaders.h"
#include "media/mpeg/AccessUnitSplitter.h"
#include "media/mpeg/StreamKinds.h"
#include "media/mpeg/timestamps/Timestamp.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

/// What stands at the start of some bytes.
struct Frame {
    enum Kind { kNone, kNeedsMore, kFound };
    Kind kind = kNone;
    size_t length = 0;
    double duration = 0;  // ticks; 0 can't be decoded

    static Frame Found(int32_t length, int32_t samples, int32_t sampleRate) {
        if (length <= 0 || sampleRate <= 0) return {};
        return {kFound, size_t(length), samples * double(kTicksPerSecond) / sampleRate};
    }
    static Frame FromStatus(OSStatus status, int32_t length, int32_t samples, int32_t sampleRate) {
        if (status == kErrNeedMoreBytes || status == kErrBadParameter) return {kNeedsMore};
        return status == noErr ? Found(length, samples, sampleRate) : Frame{};
    }
};

/// Frames that begin with a header and follow each other without gaps. What lies between is dropped.
class FrameSplitter : public AccessUnitSplitter {
public:
    void Restart() override {
        AccessUnitSplitter::Restart();
        isAligned_ = lacksData_ = endsTorn_ = false;
        unreadable_ = {};
    }

protected:
    /// At the end there is nothing behind the bytes.
    virtual Frame Measure(std::span<const uint8_t> bytes, bool atEnd) = 0;
    /// Whether a frame could stand here behind something else.
    virtual bool MayBegin(std::span<const uint8_t>) const { return true; }

private:
    void Cut(bool atEnd) override {
        size_t at = 0;  // where the next frame is looked for
        for (;;) {
            const std::span<const uint8_t> data = GetData().subspan(at);
            if (data.empty()) break;
            const Frame frame = isAligned_ || MayBegin(data) ? Measure(data, atEnd) : Frame{};
            const bool isWhole = frame.kind == Frame::kFound && frame.length <= data.size();
            endsTorn_ |= atEnd && isAligned_ && !isWhole && frame.kind != Frame::kNone;
            if (!atEnd && frame.kind != Frame::kNone && !isWhole) break;
            // Audio data may look like a header by chance, and a frame may lack packets; another header
            // behind the frame proves it.
            const bool goesOn = isAligned_ && frame.duration == duration_ && !HoldsGap(at + frame.length);
            const bool isProved = isWhole && (goesOn || FollowsFrame(data.subspan(frame.length), atEnd));
            if (isWhole && !isProved && !atEnd && data.size() - frame.length < kHeaderSize) break;
            if (isWhole && isProved) {
                Drop(std::exchange(at, 0));
                duration_ = frame.duration;
                isAligned_ = true;
                if (duration_ == 0) {
                    const AccessUnit unit = Discard(frame.length, 0);
                    if (unit.pts != 0 || unit.followsGap) unreadable_ = {unit.pts};
                    ++unreadable_.frames;
                    continue;
                }
                AccessUnit& unit = Emit(frame.length);
                const auto [pts, frames] = std::exchange(unreadable_, {});
                if (unit.pts == 0 && pts != 0 && !unit.followsGap)
                    unit.pts = (pts + std::llround(frames * duration_)) & kTimestampMask;
                unit.duration = duration_;
                unit.followsGap |= std::exchange(lacksData_, false);
            } else {
                lacksData_ |= std::exchange(isAligned_, false);
                ++at;
            }
        }
        Drop(at);
        endsTorn_ |= atEnd && lacksData_;
    }

    bool FollowsFrame(std::span<const uint8_t> bytes, bool atEnd) {
        if (bytes.size() < kHeaderSize) return atEnd;
        return Measure(bytes, atEnd).kind != Frame::kNone;
    }

    static constexpr size_t kHeaderSize = 32;
    bool isAligned_ = false;  // the data begins behind a frame
    double duration_ = 0;     // of the last frame
    bool lacksData_ = false;  // something else followed the last frame
    struct {
        int64_t pts = 0;  // of the first one
        int frames = 0;
    } unreadable_;  // since the last timestamp
};

class MPEGAudioSplitter : public FrameSplitter {
    Frame Measure(std::span<const uint8_t> bytes, bool) override {
        if (bytes.size() < 4) return {Frame::kNeedsMore};
        const MPEGAudioHeaderInfo info = ParseMPEGAudioHeader(CBitStream(bytes), false);
        return Frame::Found(info ? info.frameLength : 0, info.samplesPerFrame, info.sampleRate);
    }
};

/// AC-3 and E-AC-3; frames that extend the one before them belong to it.
class AC3Splitter : public FrameSplitter {
    Frame Measure(std::span<const uint8_t> bytes, bool atEnd) override {
        constexpr size_t kHeader = 8;
        if (bytes.size() < kHeader) return {Frame::kNeedsMore};
        const AC3HeaderInfo info = ParseAC3Header(CBitStream(bytes), false);
        Frame frame = Frame::Found(info ? info.frameLength : 0, info.samplesPerFrame, info.sampleRate);
        while (frame.kind == Frame::kFound && frame.length <= bytes.size()) {
            const std::span<const uint8_t> next = bytes.subspan(frame.length);
            if (next.size() < kHeader) {
                if (!atEnd) return {Frame::kNeedsMore};
                break;
            }
            if (!IsExtension(next)) break;
            const AC3HeaderInfo extension = ParseAC3Header(CBitStream(next), false);
            if (!extension || extension.frameLength <= 0) break;
            frame.length += size_t(extension.frameLength);
        }
        return frame;
    }

    static bool IsExtension(std::span<const uint8_t> bytes) {
        const int bsid = bytes[5] >> 3, strmtyp = bytes[2] >> 6, substreamid = bytes[2] >> 3 & 7;
        return ByteReader(bytes).BE16() == 0x0B77 && bsid > 10 && bsid <= 16 &&
               (strmtyp == 1 || substreamid != 0);
    }
};

class ADTSSplitter : public FrameSplitter {
    Frame Measure(std::span<const uint8_t> bytes, bool) override {
        AACFrameInfo info;
        const OSStatus status = ParseADTSFrameInfo(bytes, info);
        return Frame::FromStatus(status, info.frameLength, info.samplesPerFrame, info.sampleRate);
    }
};

class LOASSplitter : public FrameSplitter {
    Frame Measure(std::span<const uint8_t> bytes, bool) override {
        constexpr size_t kHeader = 3;
        if (bytes.size() < kHeader) return {Frame::kNeedsMore};
        const uint32_t header = ByteReader(bytes).BE24();
        if (header >> 13 != 0x2B7) return {};
        const int32_t length = int32_t(kHeader + (header & 0x1FFF));
        if (size_t(length) > bytes.size()) return {Frame::kNeedsMore};
        // A frame may rely on the configuration of one before it, and a recording begin behind that.
        AACFrameInfo info;
        if (ParseLOASFrameInfo(bytes.first(size_t(length)), info, state_) == noErr) last_ = info;
        if (last_.sampleRate <= 0) return {Frame::kFound, size_t(length)};
        return Frame::Found(length, last_.samplesPerFrame, last_.sampleRate);
    }
    LATMState state_;
    AACFrameInfo last_;
};

class DTSSplitter : public FrameSplitter {
    Frame Measure(std::span<const uint8_t> bytes, bool) override {
        if (bytes.size() < 16) return {Frame::kNeedsMore};
        DTSFrameInfo info;
        const OSStatus status = ParseDTSFrameHeader(bytes, info, true, lbr_);
        return Frame::FromStatus(status, info.frameSize, info.samplesPerFrame, info.sampleRate);
    }
    DTSSubstreamLBRInfo lbr_;
};

class MLPSplitter : public FrameSplitter {
    /// On Blu-ray discs AC-3 for older players goes beside it.
    bool Accepts(const MPSPacket& packet) const override {
        constexpr int32_t kMLPExtension = 0x72;
        return packet.extensionID < 0 || packet.extensionID == kMLPExtension;
    }

    Frame Measure(std::span<const uint8_t> bytes, bool) override {
        MLPFrameInfo info;
        const OSStatus status = ParseMLPFrameInfo(bytes, info, state_);
        return Frame::FromStatus(status, info.frameLength, info.samplesPerFrame, info.sampleRate);
    }

    /// The short headers between the major syncs are found in any data.
    bool MayBegin(std::span<const uint8_t> bytes) const override {
        constexpr uint32_t kMajorSync = 0xF8726F;
        return bytes.size() < 8 || ByteReader(bytes).At(4).BE24() == kMajorSync;
    }
    MLPSyncState state_;
};

class DRASplitter : public FrameSplitter {
    Frame Measure(std::span<const uint8_t> bytes, bool) override {
        DRAFrameInfo info;
        const OSStatus status = ParseDRAFrameHeader(bytes, info);
        return Frame::FromStatus(status, info.frameLength, info.samplesPerFrame, info.sampleRate);
    }
};

/// The payload of a PES packet is a unit: LPCM with its header, and most subtitles.
class PacketSplitter : public AccessUnitSplitter {
public:
    explicit PacketSplitter(OSType codec) : codec_(codec) {}

private:
    void Cut(bool atEnd) override {
        while (!GetData().empty()) {
            const size_t next = FindNextPacket(), size = GetData().size(), expected = GetPacketLength();
            const bool isWhole = next < size || (expected > 0 && size >= expected);
            if (!isWhole && !atEnd) return;
            AccessUnit& unit = Emit(next);
            unit.duration = GetDuration(unit.bytes);
            Trim(unit.bytes);
        }
    }

    virtual void Trim(std::vector<uint8_t>&) const {}

    double GetDuration(std::span<const uint8_t> bytes) const {
        const CBitStream in(bytes);
        MPEGAudioHeaderInfo info;
        if (codec_ == FourCC("pcms")) info = ParseLPCMHeaderPCMS(in);
        if (codec_ == FourCC("pcmv")) info = ParseLPCMHeaderPCMV(in);
        if (codec_ == FourCC("pcmd")) info = ParseLPCMHeaderPCMD(in);
        if (codec_ == FourCC("pcmh")) info = ParseLPCMHeaderPCMH(in);
        return info ? info.samplesPerFrame * double(kTicksPerSecond) / info.sampleRate : 0;
    }

    const OSType codec_;
};

/// The segments of DVB subtitles without what a PES packet has around them.
class DVBSubtitleSplitter : public PacketSplitter {
public:
    DVBSubtitleSplitter() : PacketSplitter(FourCC("dvbs")) {}

private:
    void Trim(std::vector<uint8_t>& bytes) const override {
        constexpr uint8_t kSync = 0x0F;
        const size_t start = bytes.size() > 2 && bytes[2] == kSync ? 2 : 0;
        size_t end = start;
        while (end + 6 <= bytes.size() && bytes[end] == kSync)
            end += 6u + ByteReader(bytes).At(end + 4).BE16();
        bytes.resize(std::min(end, bytes.size()));
        bytes.erase(bytes.begin(), bytes.begin() + ptrdiff_t(std::min(start, bytes.size())));
    }
};

/// Subpictures of discs go over several packets and begin with their size: two bytes, or 0 and four of an HD
/// DVD.
class SubpictureSplitter : public AccessUnitSplitter {
    void Cut(bool) override {
        constexpr size_t kMaxValue = 4 << 20;
        while (GetData().size() >= 6) {
            ByteReader in(GetData());
            size_t length = in.BE16();
            if (length == 0) length = in.BE32();
            if (length < 4 || length > kMaxValue) {
                Drop(FindNextPacket());  // broken: the next packet may begin a new one
            } else if (length > GetData().size()) {
                return;
            } else {
                Emit(length);
            }
        }
    }
};

}  // namespace

std::unique_ptr<AccessUnitSplitter> MakeAudioSplitter(OSType codec) {
    switch (codec) {
        case FourCC("mpa "):
            return std::make_unique<MPEGAudioSplitter>();
        case FourCC("ac-3"):
        case FourCC("ec-3"):
            return std::make_unique<AC3Splitter>();
        case FourCC("aac "):
            return std::make_unique<ADTSSplitter>();
        case FourCC("loas"):
            return std::make_unique<LOASSplitter>();
        case FourCC("dts "):
            return std::make_unique<DTSSplitter>();
        case FourCC("mlp "):
            return std::make_unique<MLPSplitter>();
        case FourCC("dra1"):
            return std::make_unique<DRASplitter>();
    }
    if (IsLPCMKind(codec)) return std::make_unique<PacketSplitter>(codec);
    return nullptr;
}

std::unique_ptr<AccessUnitSplitter> MakeSubtitleSplitter(OSType codec) {
    switch (codec) {
        case FourCC("SPU "):
            return std::make_unique<SubpictureSplitter>();
        case FourCC("dvbs"):
            return std::make_unique<DVBSubtitleSplitter>();
        case FourCC("bdpg"):
        case FourCC("bdtx"):
        case FourCC("arib"):
            return std::make_unique<PacketSplitter>(codec);
    }
    return nullptr;
}
