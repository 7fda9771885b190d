// 'H2CA': H.264 by a vendor's library, in this process or inside the H.264 helper.
#pragma once

#include "Lib/AV/codecs/VideoBackEnd.h"
#include "Lib/AV/codecs/plugins/BackEndInputQueue.h"
#include "Lib/AV/codecs/plugins/CoreAVCInterface.h"
#include "platform/base/Threads.h"

#include <map>
#include <memory>
#include <mutex>

namespace av {

/// Once per process; kErrNotFound when the library or one of its entry points is missing.
OSStatus LoadCoreAVCLibrary();

struct CoreAVCOutput {
    CoreAVCPlanes planes = {};
    CoreAVCFormat format = {};
    uint32_t flags = 0;
    int32_t picStruct = 0;
    int64_t number = kUnknownInput;
};
DecodedPicture DescribeCoreAVCPicture(const CoreAVCOutput& output);

/// One decoder of the library, with the memory that it asks for.
class CoreAVCSession {
public:
    using Allocator = std::function<std::shared_ptr<uint8_t[]>(size_t bytes)>;

    /// The allocator serves the blocks that are large enough for a picture.
    explicit CoreAVCSession(Allocator allocator = {}) : allocator_(std::move(allocator)) {}
    ~CoreAVCSession();

    /// The library's threads get the scheduling of the calling one.
    OSStatus Open();
    /// An empty input drains.
    std::optional<CoreAVCOutput> Decode(std::span<const uint8_t> input, int64_t number);
    /// The newest reference picture, whether or not its turn has come.
    std::optional<CoreAVCOutput> FetchReference();

private:
    struct Block {
        std::shared_ptr<uint8_t[]> memory;
        size_t size;
    };

    std::optional<CoreAVCOutput> Call(std::span<const uint8_t> bytes, int64_t number, int32_t mode);
    CoreAVCOutput Complete(CoreAVCOutput output);
    static void* Allocate(void* owner, size_t size);
    static void Free(void* owner, void* block);
    static void* Reallocate(void* owner, void* block, size_t size);
    static void NoteThread(void* owner);

    const Allocator allocator_;
    std::mutex mutex_;  // over the blocks; the library's threads allocate too
    std::map<void*, Block> blocks_;
    platform::Scheduling scheduling_ = platform::Scheduling::kNormal;
    std::atomic<int32_t> threadCount_ = 0;
    CoreAVCContext context_;
    bool isOpen_ = false;
    BackEndInputQueue queue_;
};

class CCoreAVCDecoder : public VideoBackEnd {
    OSStatus Start() override;
    std::optional<DecodedPicture> Decode(std::span<const uint8_t> input, void* output) override;

    CoreAVCSession session_;
    bool hasDelivered_ = false;
};

}  // namespace av
