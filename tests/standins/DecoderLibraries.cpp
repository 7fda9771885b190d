// Stand-ins for the vendors' decoder libraries. They really decode, and use the freedom that their contracts
// give: taking input in bits, other plane orders, threads and memory of the caller.
#include "Lib/AV/codecs/plugins/CoreAVCInterface.h"
#include "Lib/AV/codecs/plugins/VSSHInterface.h"
#include "Lib/AV/codecs/plugins/VendorStream.h"
#include "core/BitStream.h"
#include "media/PictureConversion.h"
#include "platform/codecs/Decoders.h"
#include "platform/codecs/Scaler.h"

#include <algorithm>
#include <csignal>
#include <deque>
#include <fstream>
#include <new>
#include <thread>

using namespace av;
using platform::VideoFrame;

namespace {

class Decoder {
public:
    explicit Decoder(const char* codec) {
        platform::CodecParameters parameters;
        parameters.codec = codec;
        decoder_ = platform::OpenVideoDecoder(parameters, {.threads = 1});
    }
    void Send(std::span<const uint8_t> bytes, int64_t number) {
        platform::Packet packet(bytes);
        packet.pts = number;
        while (decoder_->Send(packet) == platform::DecodeResult::NeedsOutput) Collect();
        Collect();
    }
    void Drain() {
        decoder_->Finish();
        Collect();
        decoder_->Flush();
    }
    VideoFrame& Take() {
        shown = frames.front();
        frames.pop_front();
        return shown;
    }

    std::deque<VideoFrame> frames;
    VideoFrame shown;

private:
    void Collect() {
        for (VideoFrame frame; decoder_->Receive(frame) == platform::DecodeResult::Done;)
            frames.push_back(frame);
    }
    std::unique_ptr<platform::VideoDecoder> decoder_;
};

int32_t GetPicStruct(const VideoFrame& frame) {
    if (frame.repeatFields == 1) return frame.topFieldFirst ? 5 : 6;
    return !frame.interlaced ? 0 : frame.topFieldFirst ? 3 : 4;
}

/// Learns where an access unit ends only when the next one is numbered.
class StreamDecoder : public VendorStream {
public:
    StreamDecoder(VendorLookup lookup, bool isMPEG2)
        : VendorStream(), decoder_(isMPEG2 ? "mpeg2video" : "h264"), isMPEG2_(isMPEG2), lookup_(lookup) {
        feed = [](VendorStream* self, const uint8_t* bytes, uint32_t length) {
            return Of(self).Feed({bytes, length});
        };
        information = [](VendorStream* self, uint32_t value, uint32_t id, void* record, uint32_t) {
            return Of(self).Inform(value, id, record);
        };
        close = [](VendorStream*, int32_t) {};
        free = [](VendorStream* self) {
            const auto release = reinterpret_cast<void (*)(void*)>(Of(self).lookup_("free"));
            std::destroy_at(&Of(self));
            release(self);
        };
    }
    static VendorStream* Open(VendorLookup lookup, bool isMPEG2) {
        reinterpret_cast<void (*)(const char*, ...)>(lookup("inf_printf"))("opening %d", isMPEG2);
        void* const memory = reinterpret_cast<void* (*)(size_t)>(lookup("malloc"))(sizeof(StreamDecoder));
        return std::construct_at(static_cast<StreamDecoder*>(memory), lookup, isMPEG2);
    }

private:
    static StreamDecoder& Of(VendorStream* stream) { return *static_cast<StreamDecoder*>(stream); }

    uint32_t Feed(std::span<const uint8_t> bytes) {
        if (bytes.empty()) {
            EndUnit();
            decoder_.Drain();
            return 0;
        }
        const size_t taken = std::min({bytes.size(), FastFindStartCodePrefix(bytes) + 4, size_t(700)});
        unit_.insert(unit_.end(), bytes.begin(), bytes.begin() + ptrdiff_t(taken));
        return uint32_t(taken);
    }

    void EndUnit() {
        if (isMPEG2_ && unit_.size() > 8 && GetBE32(unit_.data()) == 0x1B3) {
            if (size_ && size_ != GetBE32(&unit_[4])) decoder_.Drain();  // FFmpeg would lose the last picture
            size_ = GetBE32(&unit_[4]);
        }
        decoder_.Send(unit_, number_);
        unit_.clear();
    }

    uint32_t Inform(uint32_t value, uint32_t id, void* record) {
        if (id == kVendorStatus) return decoder_.frames.empty() ? 0 : kVendorPictureReady;
        if (id == kVendorFrameNumber && value != number_) {
            EndUnit();
            number_ = value;
        }
        if (decoder_.frames.empty()) return 0;
        const VideoFrame& next = decoder_.frames.front();
        if (id == (isMPEG2_ ? kVendorMPEG2Sequence : kVendorH264Sequence))
            *static_cast<VendorSequenceInfo**>(record) = &(sequence_ = {next.width, next.height});
        if (id == (isMPEG2_ ? kVendorMPEG2Picture : kVendorH264Picture))
            *static_cast<VendorPictureInfo**>(record) =
                &(picture_ = {3, next.topFieldFirst, next.repeatFields != 0,
                              !next.interlaced && (isMPEG2_ || next.repeatFields != 1), uint32_t(next.pts)});
        if (id == kVendorFrame) Deliver(decoder_.Take(), *static_cast<VendorFrame*>(record));
        return 0;
    }

    static void Deliver(const VideoFrame& from, VendorFrame& to) {
        const bool is422 = from.format == platform::PixelFormat::YUV422P;
        if (to.layout == FourCC("EXTP"))
            return to.showPlanes(to.context, from.planes, from.rowBytes, is422 ? 2 : 1);
        if (to.layout == 0) {
            to = {is422 ? FourCC("YV16") : FourCC("YV12"),
                  from.width,
                  from.height,
                  {from.planes[0], from.planes[2], from.planes[1]},
                  {from.rowBytes[0], from.rowBytes[2], from.rowBytes[1]}};
            return;
        }
        const auto format =
            to.layout == FourCC("UYVY") ? platform::PixelFormat::UYVY : platform::PixelFormat::YUYV;
        const VideoFrame packed =
            platform::Scaler(platform::ScaleQuality::Fast).Convert(from, format, from.width, from.height);
        CopyPlaneRows(packed.planes[0], to.planes[0], size_t(to.width) * 2, to.height, packed.rowBytes[0],
                      to.rowBytes[0]);
    }

    Decoder decoder_;
    const bool isMPEG2_;
    const VendorLookup lookup_;
    std::vector<uint8_t> unit_;
    uint32_t number_ = 0, size_ = 0;
    VendorSequenceInfo sequence_;
    VendorPictureInfo picture_;
};

/// Copies each picture into the caller's memory.
struct AVCState {
    Decoder decoder{"h264"};
    const CoreAVCAllocator* allocator;
    void* owner;
    CoreAVCPicture* picture = nullptr;
    CoreAVCFormat format = {};
    int64_t inputs = 0;

    void Publish(const VideoFrame& frame) {
        format = {{}, frame.width, frame.height, frame.width + 32};
        const size_t plane = size_t(format.rowBytes * frame.height);
        auto* const memory = static_cast<uint8_t*>(allocator->allocate(owner, plane * 2));
        CopyPlanar420({frame.planes[0], frame.planes[1], frame.planes[2], frame.rowBytes[0],
                       frame.rowBytes[1], frame.rowBytes[2]},
                      {memory, memory + plane, memory + plane * 3 / 2, format.rowBytes, format.rowBytes,
                       format.rowBytes},
                      frame.width, frame.height);
        allocator->free(owner, const_cast<uint8_t*>(picture->planes[0]));
        picture->planes = {memory, memory + plane, memory + plane * 3 / 2};
        picture->picStruct = uint8_t(GetPicStruct(frame));
        picture->isComplete = true;
    }
};

/// An access unit that ends with "CRASH:" and a file's name adds a line to that file and ends the process.
void CrashWhenAsked(std::string_view bytes) {
    const size_t at = bytes.find("CRASH:");
    if (at == bytes.npos) return;
    std::ofstream(std::string(bytes.substr(at + 6)), std::ios::app) << '\n';
    std::raise(SIGKILL);
}

}  // namespace

struct av::VSSHDecoder : Decoder {
    VSSHDecoder() : Decoder("h264") {}
    int64_t inputs = 0;
    bool hasParsed = false;
};

extern "C" {

VendorStream* open_h264in_Video_stream_ex(VendorLookup lookup, int32_t, int32_t) {
    return StreamDecoder::Open(lookup, false);
}
VendorStream* open_MPEGin_Video_stream_ex(VendorLookup lookup, int32_t, int32_t) {
    return StreamDecoder::Open(lookup, true);
}

int32_t CPUCaps() {
    return 0;
}
int32_t avc_init(CoreAVCContext* context, int32_t, const CoreAVCAllocator* allocator, int32_t,
                 void (*threadStarted)(void*), void* owner) {
    std::thread(threadStarted, owner).join();
    auto state = std::make_unique<AVCState>();
    state->allocator = allocator;
    state->owner = owner;
    state->picture =
        std::construct_at(static_cast<CoreAVCPicture*>(allocator->allocate(owner, sizeof(CoreAVCPicture))));
    context->state = state.release();
    return 0;
}
int32_t avc_frame(CoreAVCContext* context, const uint8_t* bytes, int32_t length, const uint8_t*,
                  CoreAVCPlanes* planes, CoreAVCTag* tag, uint32_t*, int32_t mode) {
    AVCState& state = *static_cast<AVCState*>(context->state);
    if (length > 0) {
        CrashWhenAsked({reinterpret_cast<const char*>(bytes), size_t(length)});
        state.decoder.Send({bytes, size_t(length)}, tag->number);
        ++state.inputs;
    }
    if (mode == kCoreAVCDrain) state.decoder.Drain();
    if (state.decoder.frames.empty()) return -6;
    state.Publish(state.decoder.Take());
    context->references[1] = state.picture;
    if (mode == kCoreAVCDrain && state.inputs == 1) return -6;  // keeps a lone picture to itself
    *planes = state.picture->planes;
    tag->number = state.decoder.shown.pts;
    return 0;
}
int32_t avc_format(CoreAVCContext* context, CoreAVCFormat* format) {
    *format = static_cast<AVCState*>(context->state)->format;
    return 0;
}
void avc_done(CoreAVCContext* context) {
    const std::unique_ptr<AVCState> state(static_cast<AVCState*>(context->state));
}

int32_t vssh_dec_open_ex(VSSHDecoder** decoder, const VSSHParameters*) {
    *decoder = std::make_unique<VSSHDecoder>().release();
    return 0;
}
int32_t vssh_dec_feed_data(VSSHDecoder* decoder, const uint8_t* bytes, int32_t length, int32_t) {
    decoder->Send({bytes, size_t(length)}, decoder->inputs++);
    return 0;
}
int32_t vssh_dec_decode_frame(VSSHDecoder* decoder, VSSHPicture* picture) {
    if (decoder->frames.empty()) return 0;
    if ((decoder->hasParsed = !decoder->hasParsed)) return 1;  // a picture takes two calls
    const VideoFrame& frame = decoder->Take();
    *picture = {frame.width,         frame.height,      {frame.planes[0], frame.planes[1], frame.planes[2]},
                GetPicStruct(frame), frame.rowBytes[0], frame.rowBytes[1]};
    return 1;
}
int32_t vssh_dec_get_sps_info(VSSHDecoder* decoder, VSSHSequenceInfo* info) {
    *info = {0, 0, decoder->shown.width, decoder->shown.height};
    return 0;
}
int32_t vssh_dec_flush(VSSHDecoder* decoder, int32_t) {
    decoder->Drain();
    return 0;
}
void vssh_dec_close(VSSHDecoder* decoder) {
    const std::unique_ptr<VSSHDecoder> closed(decoder);
}

// Only looked up.
void CPUDetect() {}
void avc_discontinuity() {}
void avc_extra() {}
void avc_frameallocator() {}
void avc_reset() {}
void vssh_dec_open() {}
void vssh_dec_feed_data_ex() {}
void vssh_dec_put_nalu() {}
void vssh_decode_sps() {}
void vssh_decode_pps() {}
void vssh_decode_slice_hdr() {}
}
