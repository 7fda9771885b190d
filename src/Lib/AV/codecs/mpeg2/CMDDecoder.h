// The MPEG-1/2 engine as a call-and-return decoder: one access unit in, at most one picture out.
#pragma once

#include "Lib/AV/mpegvideo/engine/MDProcessor.h"

#include <deque>
#include <functional>
#include <span>
#include <vector>

namespace av {

/// The number of the input that a picture began in.
class MDUserData : public MDExternalRef {
public:
    explicit MDUserData(int64_t number) : value(number) {}
    const int64_t value;
};

/// For one thread at a time.
class CMDDecoder : private MDEmitter, private CBitBufferSource {
public:
    /// At least that many bytes; null when there are none.
    using Allocator = std::function<std::shared_ptr<uint8_t[]>(size_t bytes)>;

    struct Picture {
        MDPlaneLayout layout;
        MDPictureInfo info;
        bool isProgressiveSequence = false;
        TCounted<MDExternalRef> userData;
        std::shared_ptr<uint8_t[]> memory;  // keeps the planes from being used again

        /// Of user data that is an MDUserData; else -1.
        int64_t GetInputNumber() const;
    };

    /// kMDFormatNone gives planar pictures in the stream's own chroma format.
    CMDDecoder(const MDOutputMode& mode, bool codedOrder, MDPixelFormat format, Allocator allocator = {});
    ~CMDDecoder() override;

    /// The next picture, untouched until the next call; null when none is ready. Without data the picture
    /// that waits for its turn comes out, and still serves as a reference for what follows.
    const Picture* Decode(std::span<const uint8_t> data, TCounted<MDExternalRef> userData);
    /// The picture that Decode answered last.
    const Picture* PeekPicture() const { return output_.empty() ? nullptr : &output_.front(); }
    const Picture* PeekOutput() const { return PeekPicture(); }
    /// From the next picture on.
    void SetThreadCount(int32_t count) { engine_->SetThreadCount(count); }
    /// Forgets the stream.
    void Reset();

private:
    struct PoolSlot {
        std::shared_ptr<uint8_t[]> memory;  // free while nobody else holds it
        size_t capacity = 0;
    };
    class TempBuffer;

    std::shared_ptr<uint8_t[]> TakeMemory(size_t bytes);

    Buffer GetBuffer() override;
    void* AllocatePlanes(MDFrameSlot& slot, MDPlaneOptions& options) override;
    void* AllocatePlaneMemory(int32_t width, int32_t height, size_t bytes) override;
    void FreePlaneMemory(void* block, int32_t width, int32_t height, size_t bytes) override;
    TCounted<MDOTFBuffer> CreateOutputBuffer(const MDPlaneLayout& output,
                                             const TCounted<MDExternalRef>&) override;
    void OutputPicture(const MDOutputPicture& picture) override;

    MDProcessorSettings settings_;
    Allocator allocator_;
    Buffer input_;
    std::vector<PoolSlot> pool_;
    bool tookNewMemory_ = false;
    std::vector<PoolSlot> planesInUse_;  // by the engine
    std::deque<Picture> output_;
    std::optional<MDProcessor> engine_;  // last: it gives its memory back first
};

}  // namespace av
