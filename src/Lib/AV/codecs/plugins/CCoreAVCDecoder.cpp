/*
 * Runs H.264 access units through a library bound at run time and describes the pictures that it
 * gives back. CCoreAVCDecoder passes input to its session, whose queue asks for a finished picture
 * before it feeds more. Each picture goes through Complete, which adds the format and the picture
 * structure. The library takes its memory through the session's callbacks, and the block map that
 * they fill is also where Complete finds the library's picture records. Open must succeed before
 * anything is decoded.
 */
#include "Lib/AV/codecs/plugins/CCoreAVCDecoder.h"

#include "Lib/AV/codecs/CodecBundle.h"

#include <algorithm>
#include <cstring>
#include <thread>

namespace av {
namespace {

struct EntryPoints {
    decltype(CPUCaps)* capabilities = nullptr;
    decltype(avc_init)* init = nullptr;
    decltype(avc_frame)* frame = nullptr;
    decltype(avc_format)* format = nullptr;
    decltype(avc_done)* done = nullptr;
    bool isLoaded = false;

    EntryPoints() {
        const CodecLibrary library = CodecLibrary::Private("CoreAVC.framework");
        // Stops at the first missing name, so the pointers may be used only when this is true. The
        // names given to Has must exist but aren't bound.
        isLoaded =
            library.Bind("CPUCaps", capabilities) && library.Bind("avc_init", init) &&
            library.Bind("avc_frame", frame) && library.Bind("avc_format", format) &&
            library.Bind("avc_done", done) &&
            library.Has({"CPUDetect", "avc_discontinuity", "avc_extra", "avc_frameallocator", "avc_reset"});
    }
};

const EntryPoints& GetLibrary() {
    static const EntryPoints library;
    return library;
}

std::shared_ptr<uint8_t[]> AllocatePlainly(size_t size) {
    constexpr size_t kPage = 4096;
    // aligned_alloc wants a multiple of the alignment, so 5000 bytes become 8192. A failed
    // allocation gives a pointer that tests false.
    void* const block =
        size < kPage ? std::malloc(size) : std::aligned_alloc(kPage, (size + kPage - 1) & -kPage);
    return {static_cast<uint8_t*>(block), std::free};
}

}  // namespace

OSStatus LoadCoreAVCLibrary() {
    return GetLibrary().isLoaded ? noErr : kErrNotFound;
}

DecodedPicture DescribeCoreAVCPicture(const CoreAVCOutput& output) {
    const ptrdiff_t rowBytes = output.format.rowBytes;
    const CodecFieldOrder byFlags = {(output.flags & kCoreAVCInterlaced) != 0,
                                     !(output.flags & kCoreAVCBottomFieldFirst), 0};
    // The flags count only when the picture structure gives no field order.
    return {.planes = {output.planes[0], output.planes[1], output.planes[2], rowBytes, rowBytes, rowBytes},
            .width = output.format.width,
            .height = output.format.height,
            .fields = GetH264FieldOrder(output.picStruct).value_or(byFlags),
            .input = output.number};
}

CoreAVCSession::~CoreAVCSession() {
    // The map and the mutex still exist here, for blocks that the library frees while it closes.
    if (isOpen_) GetLibrary().done(&context_);
}

OSStatus CoreAVCSession::Open() {
    static constexpr CoreAVCAllocator kAllocator = {Allocate, Free, Reallocate};
    constexpr int32_t kMaxThreads = 8;
    if (LoadCoreAVCLibrary() != noErr) return kErrBadParameter;
    // Set before init, because a thread started in there reads it in NoteThread.
    scheduling_ = platform::GetScheduling(platform::GetThreadNumber());
    const OSStatus status =
        GetLibrary().init(&context_, GetLibrary().capabilities(), &kAllocator, kMaxThreads, NoteThread, this);
    isOpen_ = status == noErr;
    return status;
}

void* CoreAVCSession::Allocate(void* owner, size_t size) {
    // One 4:2:0 macroblock: 256 luma and 128 chroma bytes, 384 in all. A CoreAVCPicture is
    // smaller, so records never come from the client's allocator.
    constexpr size_t kSmallestPicture = 16 * 16 * 3 / 2;
    auto& self = *static_cast<CoreAVCSession*>(owner);
    const std::shared_ptr<uint8_t[]> memory =
        self.allocator_ && size >= kSmallestPicture ? self.allocator_(size) : AllocatePlainly(size);
    if (!memory) return nullptr;
    if (size == sizeof(CoreAVCPicture)) std::memset(memory.get(), 0, size);  // looked at before it is filled
    std::lock_guard lock(self.mutex_);
    self.blocks_[memory.get()] = {memory, size};
    return memory.get();
}

void CoreAVCSession::Free(void* owner, void* block) {
    auto& self = *static_cast<CoreAVCSession*>(owner);
    std::lock_guard lock(self.mutex_);
    // Gives up the session's share only; memory that someone else holds too lives on.
    self.blocks_.erase(block);
}

void* CoreAVCSession::Reallocate(void* owner, void* block, size_t size) {
    auto& self = *static_cast<CoreAVCSession*>(owner);
    // Before the lock, because Allocate takes the same mutex, which isn't recursive.
    void* const moved = Allocate(owner, size);
    std::lock_guard lock(self.mutex_);
    // If the allocation failed, the old block stays as it was. An unknown or null block just
    // yields new memory. Shrinking from 1000 to 600 bytes copies 600.
    if (const auto old = self.blocks_.find(block); moved && old != self.blocks_.end()) {
        std::memcpy(moved, block, std::min(size, old->second.size));
        self.blocks_.erase(old);
    }
    return moved;
}

void CoreAVCSession::NoteThread(void* owner) {
    auto& self = *static_cast<CoreAVCSession*>(owner);
    // Runs on the library's new thread. A count above 0 tells FetchReference that someone else may
    // still finish a picture.
    ++self.threadCount_;
    platform::SetScheduling(platform::GetThreadNumber(), self.scheduling_);
}

std::optional<CoreAVCOutput> CoreAVCSession::Call(std::span<const uint8_t> bytes, int64_t number,
                                                  int32_t mode) {
    constexpr uint8_t kOptions[32] = {};
    const bool onlyAsks = bytes.empty() && mode != kCoreAVCDrain;
    CoreAVCOutput output;
    CoreAVCTag tag = {.number = number};
    const int32_t status =
        GetLibrary().frame(&context_, bytes.data(), int32_t(bytes.size()), onlyAsks ? nullptr : kOptions,
                           &output.planes, &tag, &output.flags, mode);
    if (status != 0 || !output.planes[0]) return {};
    // The tag comes back with the picture's own input number, which can differ from the one passed
    // in.
    output.number = tag.number;
    return Complete(output);
}

/// The library tells a picture's structure only in its own record of it.
CoreAVCOutput CoreAVCSession::Complete(CoreAVCOutput output) {
    GetLibrary().format(&context_, &output.format);
    output.picStruct = context_.picStruct;
    std::lock_guard lock(mutex_);
    // The size is compared first, so that smaller blocks aren't read as records. Without a match
    // the context's structure stands.
    for (const auto& [address, block] : blocks_) {
        const auto* record = static_cast<const CoreAVCPicture*>(address);
        if (block.size == sizeof *record && record->planes[0] == output.planes[0])
            output.picStruct = record->picStruct;
    }
    return output;
}

std::optional<CoreAVCOutput> CoreAVCSession::Decode(std::span<const uint8_t> input, int64_t number) {
    std::optional<CoreAVCOutput> output;
    // A picture that a feed has already given counts as ready and isn't overwritten by another
    // question. If one is ready beforehand, the new input waits in the queue for a later call.
    queue_.Pump(
        input, number, [&] { return output || (output = Call({}, kUnknownInput, kCoreAVCDecode)); },
        [&](std::span<const uint8_t> accessUnit, size_t, int64_t unitNumber) {
            output = Call(accessUnit, unitNumber, kCoreAVCDecode);
            return accessUnit.size();
        });
    // Drains only when the input is empty and the queued units gave no picture either.
    return output || !input.empty() ? output : Call({}, kUnknownInput, kCoreAVCDrain);
}

std::optional<CoreAVCOutput> CoreAVCSession::FetchReference() {
    constexpr int kMaxWaits = 2000;
    for (const CoreAVCPicture* reference : context_.references) {
        if (!reference) continue;
        // Waits up to 2000 times 1 ms, about two seconds, for the library's threads. Without
        // threads nobody would complete the picture meanwhile, so it is taken as it is.
        for (int waits = 0; threadCount_ > 0 && !reference->isComplete; ++waits) {
            if (waits == kMaxWaits) return {};
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return Complete({.planes = reference->planes});
    }
    return {};
}

OSStatus CCoreAVCDecoder::Start() {
    return Describes({kCodecH264}, {kPicturePlanar420}) ? session_.Open() : kErrBadParameter;
}

std::optional<DecodedPicture> CCoreAVCDecoder::Decode(std::span<const uint8_t> input, void*) {
    std::optional<CoreAVCOutput> output = session_.Decode(input, GetInputNumber());
    // For a stream that ends before any picture came out. hasDelivered_ is set afterwards, so this
    // happens at most once.
    if (!output && input.empty() && !hasDelivered_) output = session_.FetchReference();
    if (!output) return {};
    hasDelivered_ = true;
    return DescribeCoreAVCPicture(*output);
}

}  // namespace av
