/*
 * Runs the MPEG-2 engine over the caller's bytes and queues its pictures in output_. The class is
 * the engine's buffer source and its emitter at once, so input, picture memory and results all
 * pass through the overrides below. Memory comes from pool_ and is shared with the pictures
 * instead of copied; a block is free again when the pool holds the last reference. Decode removes
 * the front picture of the queue before it does anything else, so a picture has to be used before
 * the next call.
 */
#include "Lib/AV/codecs/mpeg2/CMDDecoder.h"

#include <algorithm>
#include <utility>

namespace av {
namespace {

/// An input may hold several pictures, but a stream must not buy memory that way.
constexpr size_t kMaxWaitingPictures = 8;
/// Above any level's pictures, and far below what a damaged header can ask for.
constexpr size_t kMaxPictureSize = 64 << 20;

}  // namespace

// Lets the engine write into a pool block while sharing its ownership, so that OutputPicture can
// pass the block on to a Picture.
class CMDDecoder::TempBuffer : public MDOTFBuffer {
public:
    explicit TempBuffer(std::shared_ptr<uint8_t[]> bytes) : memory(std::move(bytes)) {}
    uint8_t* GetBaseAddress() override { return memory.get(); }

    const std::shared_ptr<uint8_t[]> memory;
};

int64_t CMDDecoder::Picture::GetInputNumber() const {
    // Missing user data and data of another type both end in -1.
    const auto* number = dynamic_cast<const MDUserData*>(userData.get());
    return number ? number->value : -1;
}

CMDDecoder::CMDDecoder(const MDOutputMode& mode, bool codedOrder, MDPixelFormat format, Allocator allocator)
    : settings_{.outputFormat = format, .outputMode = mode, .codedOrder = codedOrder},
      allocator_(std::move(allocator)) {
    if (!allocator_) allocator_ = [](size_t bytes) { return std::make_shared<uint8_t[]>(bytes); };
    engine_.emplace(static_cast<CBitBufferSource&>(*this), static_cast<MDEmitter&>(*this), settings_);
}

CMDDecoder::~CMDDecoder() = default;

const CMDDecoder::Picture* CMDDecoder::Decode(std::span<const uint8_t> data,
                                              TCounted<MDExternalRef> userData) {
    // One picture leaves per call, so when an input yields three, the later two come out with the
    // next calls.
    if (!output_.empty()) output_.pop_front();
    if (data.empty()) {
        engine_->EmitHeldPicture();
    } else {
        input_ = {data.data(), int32_t(data.size()), std::move(userData)};
        // A pass ends early at an extension that is cut off, and the engine must let go of the caller's
        // bytes.
        for (int pass = 0; pass < 2; ++pass) engine_->DecodeStream(false, true);
    }
    return PeekPicture();
}

void CMDDecoder::Reset() {
    // Must be set before the engine is built from settings_. pool_ is left alone, so its blocks
    // can serve the new engine.
    settings_.threadCount = 32;  // the engine takes fewer
    engine_.emplace(static_cast<CBitBufferSource&>(*this), static_cast<MDEmitter&>(*this), settings_);
    output_.clear();
}

CBitBufferSource::Buffer CMDDecoder::GetBuffer() {
    // Hands the bytes out once. A second request during the same Decode gets an empty buffer, not
    // the same data again.
    return std::exchange(input_, {});
}

std::shared_ptr<uint8_t[]> CMDDecoder::TakeMemory(size_t bytes) {
    if (bytes > kMaxPictureSize) return nullptr;
    // One reference is the pool's own. A block in planesInUse_, in a TempBuffer or in a queued
    // Picture has more and is passed over.
    const auto isFree = [](const PoolSlot& slot) { return slot.memory.use_count() <= 1; };
    auto slot =
        std::ranges::find_if(pool_, [&](const PoolSlot& s) { return isFree(s) && s.capacity == bytes; });
    tookNewMemory_ = slot == pool_.end();
    if (!tookNewMemory_) return slot->memory;
    // Done before allocating, so that blocks of the old size don't add to the new ones when the
    // picture size changes.
    std::erase_if(pool_, isFree);  // of another picture size
    std::shared_ptr<uint8_t[]> memory = allocator_(bytes);
    if (memory) pool_.push_back({memory, bytes});
    return memory;
}

void* CMDDecoder::AllocatePlanes(MDFrameSlot& slot, MDPlaneOptions& options) {
    // Has to run first: it leads to AllocatePlaneMemory and so to TakeMemory, which sets the flag
    // read next. Only new memory needs the black fill.
    void* const block = MDEmitter::AllocatePlanes(slot, options);
    options.fillBlack = tookNewMemory_;
    // Planar pictures are handed out as they are, so the engine must not decode the next one over them.
    options.isReturnedBetweenPictures = settings_.outputFormat == kMDFormatNone;
    return block;
}

void* CMDDecoder::AllocatePlaneMemory(int32_t, int32_t, size_t bytes) {
    const std::shared_ptr<uint8_t[]> memory = TakeMemory(bytes);
    // This second reference keeps the block from being reused until FreePlaneMemory drops it. A
    // Picture that shares the block can hold it for longer.
    if (memory) planesInUse_.push_back({memory, bytes});
    return memory.get();
}

void CMDDecoder::FreePlaneMemory(void* block, int32_t, int32_t, size_t) {
    std::erase_if(planesInUse_, [block](const PoolSlot& slot) { return slot.memory.get() == block; });
}

TCounted<MDOTFBuffer> CMDDecoder::CreateOutputBuffer(const MDPlaneLayout& output,
                                                     const TCounted<MDExternalRef>&) {
    std::shared_ptr<uint8_t[]> memory = TakeMemory(size_t(output.GetPlaneSize(0)));
    return memory ? new TempBuffer(std::move(memory)) : nullptr;
}

void CMDDecoder::OutputPicture(const MDOutputPicture& picture) {
    // When eight pictures wait, the new one is dropped and the older ones stay.
    if (!(picture.info.validity & kMDDecodable) || output_.size() == kMaxWaitingPictures) return;
    Picture result = {picture.picture, picture.info, picture.isProgressiveSequence, picture.externalRef,
                      nullptr};
    if (settings_.outputFormat == kMDFormatNone) {
        // The luma plane may begin inside its block, so the owner is found by range: a block of
        // 1000 bytes at address 5000 owns 5000 to 5999.
        const uint8_t* const luma = result.layout.planes[0];
        for (const PoolSlot& slot : planesInUse_)
            if (luma >= slot.memory.get() && luma < slot.memory.get() + slot.capacity)
                result.memory = slot.memory;
    } else if (picture.buffer && result.layout.format == settings_.outputFormat) {
        // The cast relies on CreateOutputBuffer making nothing but TempBuffers.
        result.memory = static_cast<TempBuffer&>(*picture.buffer).memory;
    }
    // Without an owner for its memory, a picture would point to planes that could be reused or
    // freed, so it isn't queued.
    if (result.memory) output_.push_back(std::move(result));
}

}  // namespace av
