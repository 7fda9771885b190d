// One face for every decoder that takes a frame at a time and gives pictures in display order.
#pragma once

#include "Lib/AV/codecs/CodecDescription.h"
#include "Lib/AV/codecs/CodecRegistry.h"
#include "Lib/AV/core/frames/AVFrameVideo.h"

#include <map>

namespace av {

/// For the decoder's thread, but for the back-end's id.
class AV3rdPartyDecoderAdapter {
public:
    /// Valid during the call that gets it.
    struct Picture {
        ConstPicturePlanes planes;  // a packed picture is the first plane
        int32_t width = 0, height = 0;
        int64_t input = kUnknownInput;      // the number of the frame that it came from
        OSType format = kPicturePlanar420;  // or '2vuy' or 'yuvs'
    };
    class DecoderAdapterBuffer {
    public:
        virtual ~DecoderAdapterBuffer() = default;
        virtual void CommitPicture(const Picture& picture, const TCounted<AVFrameVideo>& frame) = 0;
    };

    explicit AV3rdPartyDecoderAdapter(CodecBackEndID id) : id_(id) {}
    virtual ~AV3rdPartyDecoderAdapter() = default;

    /// A hint that holds for the frames that follow.
    virtual void SetDecodeMode(int32_t /*mode*/) {}
    /// Opens the decoder for the first frame, and again when size or shape change. Throws when that fails.
    void Decode(const TCounted<AVFrameVideo>& frame, DecoderAdapterBuffer& buffer);
    /// Delivers the pictures that the decoder holds back, and closes it.
    void Drain(DecoderAdapterBuffer& buffer);
    /// Those pictures are lost.
    void Close();

    /// False for a stream that it can't decode.
    virtual bool IsAvailable() const = 0;
    CodecBackEndID GetBackEndID() const { return id_; }

    // Into the buffer as '2vuy', without the macroblocks that its crop removes.
    /// By fields, each has chroma rows of its own.
    static void CopyPlanarPicture(const Picture& picture, bool byFields, AVImageBuffer& buffer);
    static void CopyPackedPicture(const Picture& picture, AVImageBuffer& buffer);

protected:
    /// False when the frame can't be the first.
    virtual bool Open(const AVFrameVideo& frame) = 0;
    virtual void DisposeSession() = 0;
    /// Both call Deliver for each picture. Inputs count from 0 since Open.
    virtual void DecodeInput(const AVFrameVideo& frame, int64_t input, DecoderAdapterBuffer& buffer) = 0;
    virtual void DecodeHeldPictures(DecoderAdapterBuffer& buffer) = 0;
    void Deliver(const Picture& picture, DecoderAdapterBuffer& buffer);
    /// The picture of this input hasn't come yet.
    bool IsPending(int64_t input) const { return pending_.contains(input); }
    /// The last VC-1 sequence header, which its decoders want beforehand; other codings have theirs in the
    /// stream.
    const std::vector<uint8_t>& GetCodecData() const { return codecData_; }

private:
    void NoteCodecData(const AVFrameVideo& frame);
    TCounted<AVFrameVideo> TakePending(int64_t input);

    const CodecBackEndID id_;
    std::vector<uint8_t> codecData_;
    std::optional<AVVideoGeometry> openGeometry_;
    int64_t nextInput_ = 0;
    std::map<int64_t, TCounted<AVFrameVideo>> pending_;  // by input; their pictures haven't come yet
    int64_t lastPTS_ = 0;
    bool hasReorderedTimes_ = false;  // since Open, a PTS has stepped back
    bool hasTimesInCodedOrder_ = false;
};

}  // namespace av
