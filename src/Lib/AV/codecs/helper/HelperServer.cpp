/*
 * Runs the helper process, which decodes for its client on one thread per connection. RunHelper
 * registers the service and accepts connections; Connection::Serve then receives a request, lets
 * Answer pass it to the session, and lets Share name the picture's region in the reply. Sessions
 * allocate from their connection's RegionPool, so a picture reaches the client without a copy. The
 * pools exchange regions through spareRegions, which all connections share under its lock.
 */
#include "Lib/AV/codecs/helper/HelperServer.h"

#include "core/ByteReader.h"
#include "core/Errors.h"
#include "platform/base/Threads.h"
#include "platform/process/MessagePort.h"
#include "platform/process/ProcessorPin.h"
#include "platform/process/SharedMemory.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <mutex>
#include <set>
#include <thread>
#include <utility>
#include <vector>

namespace av {
namespace {

using platform::SharedMemory;

/// What sessions have just left. Every seek begins a new one, and the first touch of a picture's pages takes
/// several times as long as decoding it.
class SpareRegions {
public:
    std::shared_ptr<SharedMemory> Take(size_t size) {
        std::lock_guard lock(mutex_);
        // Only an exact size fits, and extract removes the entry, so no two sessions can take the
        // same region.
        const auto spare = std::ranges::find_if(
            regions_, [&](const auto& entry) { return entry.second->GetBytes().size() == size; });
        return spare != regions_.end() ? regions_.extract(spare).mapped() : SharedMemory::Create(size);
    }

    void Offer(const void* giver, std::shared_ptr<SharedMemory> region) {
        std::lock_guard lock(mutex_);
        regions_.emplace(giver, std::move(region));
    }

    void Withdraw(const void* giver) {
        std::lock_guard lock(mutex_);
        regions_.erase(giver);
    }

private:
    std::mutex mutex_;
    std::multimap<const void*, std::shared_ptr<SharedMemory>> regions_;
} spareRegions;

/// Regions stay for the whole session, as the client's mappings do. Their sizes are powers of two, so that
/// a stream that keeps changing its size needs few; pages that nobody touches cost nothing.
class RegionPool {
public:
    /// Gives the next session the time to take what was offered.
    ~RegionPool() {
        // This holds up only the connection's own detached thread. What another session has taken
        // by then is no longer listed, so Withdraw drops just the rest.
        std::this_thread::sleep_for(std::chrono::milliseconds(500));
        spareRegions.Withdraw(this);
    }

    std::shared_ptr<uint8_t[]> Allocate(size_t bytes) {
        constexpr size_t kMaxSize = size_t(1) << 31;
        if (bytes > kMaxSize) return nullptr;
        std::lock_guard lock(mutex_);
        // A picture of 3,110,400 bytes gets a region of 4,194,304. The limit above keeps the
        // rounded size at 2^31 or less, which fits the reply's 32-bit regionSize.
        const size_t size = std::bit_ceil(bytes);
        const auto unused = std::ranges::find_if(regions_, [&](const auto& region) {
            // A count of 1 means that only this list holds the region. It can't rise meanwhile,
            // since new references are handed out under the same lock.
            return region.use_count() == 1 && region->GetBytes().size() == size;
        });
        const std::shared_ptr<SharedMemory> region =
            unused != regions_.end() ? *unused : spareRegions.Take(size);
        if (!region) return nullptr;
        if (unused == regions_.end()) regions_.push_back(region);
        // The deleter frees nothing; its captured reference marks the region as in use, until the
        // last copy of the block goes and the count falls back to 1.
        return {region->GetBytes().data(), [region](uint8_t*) {}};
    }

    /// When the session has gone.
    void OfferRegions() {
        std::lock_guard lock(mutex_);
        for (auto& region : std::exchange(regions_, {})) spareRegions.Offer(this, std::move(region));
    }

    const SharedMemory* Find(const uint8_t* address) {
        std::lock_guard lock(mutex_);
        for (const auto& region : regions_) {
            const std::span<const uint8_t> bytes = region->GetBytes();
            if (address >= bytes.data() && address < bytes.data() + bytes.size()) return region.get();
        }
        return nullptr;
    }

private:
    std::mutex mutex_;
    std::vector<std::shared_ptr<SharedMemory>> regions_;
};

class Connection {
public:
    Connection(const HelperFamily& family, platform::MessagePort port, HelperSessionMaker makeSession)
        : family_(family), port_(std::move(port)), makeSession_(makeSession) {}

    void Serve() {
        HelperRequest request = {};
        std::optional<platform::ProcessorPin> pin;
        int64_t worked = 0;
        for (platform::Descriptor input; port_.Receive(family_.GetBytes(request), input, std::nullopt);) {
            // Begins where the caller waits, but is free to go from there, as are the threads that it makes.
            const int32_t processor = request.header.replyProcessor;
            // Taking a pin and dropping it again moves the thread without tying it down. The reset
            // also releases the pin left from the previous reply.
            if (processor != platform::GetCurrentProcessor()) pin.emplace(processor);
            pin.reset();

            // Kept for later requests, which name the same input region without a descriptor.
            if (input) input_ = SharedMemory::Map(input, request.regionSize);
            HelperReply reply = {};
            const platform::Descriptor* attachment = nullptr;
            // An exception becomes the reply's status, so a failed request is still answered and
            // the connection goes on. The attachment then stays null.
            const OSStatus status =
                CatchStatus(family_.tool, [&] { attachment = Share(Answer(request, reply), reply); });
            family_.GetStatus(reply) = status;
            reply.header =
                family_.MakeHeader(family_.replySize, request.header.operation, attachment != nullptr);
            // The thread's counter runs on, so the last total is subtracted: 9000 after 6500
            // reports 2500 microseconds.
            const int64_t workedBefore = std::exchange(worked, platform::GetThreadProcessorMicroseconds());
            reply.header.workMicroseconds = uint32_t(worked - workedBefore);
            // Back to the caller's processor before the reply wakes it. The pin stays through the
            // next Receive, so this thread sleeps there too.
            pin.emplace(processor);
            if (!port_.Send(family_.GetBytes(reply), attachment)) return;
        }
    }

private:
    HelperSession::Planes Answer(const HelperRequest& request, HelperReply& reply) {
        const OSType operation = request.header.operation;
        if (request.header.id != family_.messageID) ThrowLException(kErrBadParameter);
        if (operation == kHelperCheckIn) {
            // If the maker throws, session_ and token_ keep their old values. The allocator refers
            // to this connection's pool, so the session mustn't outlive it.
            session_ = makeSession_(request, [this](size_t bytes) { return pool_.Allocate(bytes); });
            token_ = request.token;
            reply.session = 1;
            return {};
        }
        if (!session_ || request.token != token_) ThrowLException(kErrHelperNotConnected);
        if (operation == kHelperDecode) return session_->Decode(request, GetInput(request), reply);
        if (operation == kHelperKeep) return session_->Keep(reply);
        if (operation != kHelperCheckOut) ThrowLException(kErrBadParameter);
        // The order matters: the session lets go of its blocks before their regions are offered to
        // others. shared_ holds bare pointers and has to be emptied too, or a later region at the
        // same address would pass for one already shown and go out without its descriptor.
        session_.reset();
        shared_.clear();
        pool_.OfferRegions();
        return {};
    }

    std::span<const uint8_t> GetInput(const HelperRequest& request) const {
        if (request.inputLength == 0) return {};
        ByteReader region(input_ ? input_->GetBytes() : std::span<const uint8_t>());
        const std::span<const uint8_t> input = region.At(request.inputOffset).Bytes(request.inputLength);
        // A drain has left above with length 0, so an empty span here means that the input can't
        // be read from the mapped region.
        if (input.empty()) ThrowLException(kErrHelperRegion);
        return input;
    }

    /// Names the picture's region in the reply; answers its descriptor when the client hasn't had it.
    const platform::Descriptor* Share(const HelperSession::Planes& planes, HelperReply& reply) {
        // The first plane stands for the whole picture: when it is null, regionAddress stays 0,
        // which the client reads as no picture.
        if (!planes[0]) return nullptr;
        const SharedMemory* region = pool_.Find(planes[0]);
        if (!region) ThrowLException(kErrHelperRegion);
        const uint8_t* base = region->GetBytes().data();
        reply.regionAddress = reinterpret_cast<uintptr_t>(base);
        reply.regionSize = uint32_t(region->GetBytes().size());
        for (size_t i = 0; i < planes.size(); ++i)
            reply.planeOffsets[i] = planes[i] ? uint32_t(planes[i] - base) : 0;
        return shared_.insert(region).second ? &region->GetDescriptor() : nullptr;
    }

    const HelperFamily& family_;
    platform::MessagePort port_;
    const HelperSessionMaker makeSession_;
    RegionPool pool_;
    std::set<const SharedMemory*> shared_;
    std::shared_ptr<const SharedMemory> input_;
    // Declared after pool_ and so destroyed before it, which matters when a client goes without
    // checking out.
    std::unique_ptr<HelperSession> session_;
    int32_t token_ = 0;
};

}  // namespace

void AdoptHelperScheduling(int64_t policy) {
    // A policy outside the known range is ignored, and the thread keeps the scheduling it has.
    if (policy >= 0 && policy <= int64_t(platform::Scheduling::kRealTime))
        platform::SetScheduling(platform::GetThreadNumber(), platform::Scheduling(policy));
}

int RunHelper(const HelperFamily& family, std::span<char*> arguments, HelperSessionMaker makeSession) {
    const int32_t client =
        arguments.size() == 3 && arguments[1] == std::string_view("-pid") ? std::atoi(arguments[2]) : 0;
    std::optional<platform::MessageService> service =
        platform::MessageService::Register(family.GetServiceName(client), client);
    if (!service) {
        std::fprintf(stderr, "%s serves only the program that starts it.\n", family.tool);
        return EXIT_FAILURE;
    }
    // The thread owns its Connection through the unique_ptr, which frees it once Serve returns.
    while (std::optional<platform::MessagePort> port = service->Accept())
        std::thread(&Connection::Serve, std::make_unique<Connection>(family, std::move(*port), makeSession))
            .detach();
    // _Exit also skips the destructors of globals such as spareRegions, which detached threads may
    // still be using.
    std::_Exit(EXIT_SUCCESS);  // sessions may be in the middle of a picture
}

}  // namespace av
