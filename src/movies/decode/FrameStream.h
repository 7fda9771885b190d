// What streams of pictures and of audio share: their packets pass an adapter and a decoder, and frames come
// out.
#pragma once

#include "core/Errors.h"
#include "movies/decode/DecodedStream.h"

#include <functional>
#include <utility>

template <class Decoder, class Frame>
class FrameStream : public DecodedStream {
public:
    void Reset() override {
        DecodedStream::Reset();
        if (std::exchange(hasPackets_, false)) Flush();
    }

protected:
    using Opener = std::function<std::unique_ptr<Decoder>(const SampleAdapter&, OSType format, OSStatus*)>;

    FrameStream(const PacketSource::Stream& stream, Opener open)
        : DecodedStream(stream.kind), format_(stream.info.format), open_(std::move(open)) {
        if (stream.adapter) OpenDecoder(stream.adapter, format_);
    }

    /// A packet as the decoder wants it.
    virtual void SendToDecoder(const platform::Packet& packet) = 0;
    virtual void Take(Frame frame) = 0;
    /// What comes next has nothing to do with what came before.
    virtual void Flush() { decoder_->Flush(), adapter_->Flush(); }

    void BeginSegment(const SourceSegment& segment) override {
        if (segment.adapter != adapter_)
            OpenDecoder(segment.adapter, segment.format ? segment.format : format_);
    }

    void Send(const platform::Packet& packet) override {
        for (const platform::Packet& part : adapter_->Convert(packet)) SendToDecoder(part);
    }

    /// Takes all frames that come out. False when something was damaged.
    bool DecodePacket(const platform::Packet& packet) {
        hasPackets_ = true;
        bool isWhole = true;
        platform::DecodeResult result;
        while ((result = decoder_->Send(packet)) == platform::DecodeResult::NeedsOutput)
            isWhole &= ReceiveAll();
        return ReceiveAll() && isWhole && result == platform::DecodeResult::Done;
    }

    void Drain() override {
        if (!hasPackets_) return;
        for (const platform::Packet& part : adapter_->Finish()) SendToDecoder(part);
        decoder_->Finish();
        ReceiveAll();
        Flush();
        hasPackets_ = false;
    }

    const OSType format_;
    const Opener open_;
    std::shared_ptr<SampleAdapter> adapter_;
    std::unique_ptr<Decoder> decoder_;

private:
    void OpenDecoder(const std::shared_ptr<SampleAdapter>& adapter, OSType format) {
        OSStatus status = noErr;
        decoder_ = open_(*adapter, format, &status);
        if (!decoder_) ThrowLException(status ? status : kErrNoVideoDecoder);
        adapter_ = adapter;
    }

    bool ReceiveAll() {
        for (bool isWhole = true;;) {
            Frame frame;
            const platform::DecodeResult result = decoder_->Receive(frame);
            if (result == platform::DecodeResult::Done)
                Take(std::move(frame));
            else if (result == platform::DecodeResult::Damaged)
                isWhole = false;
            else
                return isWhole;
        }
    }

    bool hasPackets_ = false;  // the decoder may hold some
};
