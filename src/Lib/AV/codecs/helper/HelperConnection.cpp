/*
 * Carries one session's requests to a helper process and waits for each reply. Check-in, decoding,
 * fetching and check-out all go through Exchange, which completes the header, sends, receives
 * within a time limit and passes the reply to MapReplyRegion. Regions are mapped when their
 * descriptor comes and are named by address after that, so both sides must keep them for the
 * session.
 */
#include "Lib/AV/codecs/helper/HelperConnection.h"

#include "platform/process/ChildProcess.h"
#include "platform/process/ProcessorPin.h"

#include <random>

namespace av {
namespace {

constexpr std::chrono::seconds kPatience(4);
constexpr std::chrono::milliseconds kMaxDelay(1);

}  // namespace

const uint8_t* HelperPicture::GetPlane(int plane, int64_t bytesPerRow, int64_t rows, int64_t rowBytes) const {
    if (!region || bytesPerRow <= 0 || rows <= 0 || rowBytes < bytesPerRow) return nullptr;
    const int64_t offset = reply.planeOffsets[plane];
    const std::span<const uint8_t> bytes = region->GetBytes();
    // The last row needs only its visible bytes, not a full step: 1080 rows of 1920 bytes, 2048
    // apart, end 2,211,712 bytes after the offset.
    return offset + (rows - 1) * rowBytes + bytesPerRow <= std::ssize(bytes) ? &bytes[size_t(offset)]
                                                                             : nullptr;
}

HelperConnection::HelperConnection(HelperService& service)
    : service_(service), link_(service.Connect()), token_(int32_t(std::random_device()())) {}

HelperConnection::~HelperConnection() {
    HelperPicture none;
    // After a death link_ is empty, so Exchange returns at once instead of waiting for a helper
    // that has gone.
    if (isCheckedIn_) Exchange(kHelperCheckOut, {}, nullptr, none);
}

OSStatus HelperConnection::CheckIn(const HelperRequest& request) {
    HelperPicture none;
    const OSStatus status = Exchange(kHelperCheckIn, request, nullptr, none);
    isCheckedIn_ = status == noErr;
    return status;
}

OSStatus HelperConnection::Decode(HelperRequest request, const std::shared_ptr<platform::SharedMemory>& input,
                                  size_t length, HelperPicture& picture) {
    const platform::Descriptor* attachment = nullptr;
    if (length > 0) {
        request.regionAddress = reinterpret_cast<uintptr_t>(input->GetBytes().data());
        request.regionSize = uint32_t(input->GetBytes().size());
        request.inputLength = uint32_t(length);
        // The descriptor travels only when the region changes. Holding the old region until the
        // exchange also keeps a new one from getting the same pointer and passing for it.
        if (std::exchange(sharedInput_, input) != input) attachment = &input->GetDescriptor();
    }
    return Exchange(kHelperDecode, request, attachment, picture);
}

OSStatus HelperConnection::FetchPicture(HelperPicture& picture) {
    return Exchange(kHelperKeep, {}, nullptr, picture);
}

OSStatus HelperConnection::Exchange(OSType operation, HelperRequest request,
                                    const platform::Descriptor* attachment, HelperPicture& picture) {
    picture = {};
    if (!link_) return kErrHelperNotConnected;
    const HelperFamily& family = service_.GetFamily();
    request.header = family.MakeHeader(family.requestSize, operation, attachment != nullptr);
    request.clientProcess = platform::GetProcessID();
    request.token = token_;
    platform::Descriptor region;
    const auto start = std::chrono::steady_clock::now();
    request.header.replyProcessor = wasDelayed_ ? platform::kAnyProcessor : platform::GetCurrentProcessor();
    const auto call = [&] {
        // The pin lasts until the reply is in, so the thread also sleeps on the processor that the
        // request names.
        const platform::ProcessorPin pin(request.header.replyProcessor);
        return link_->port.Send(family.GetBytes(request), attachment) &&
               link_->port.Receive(family.GetBytes(picture.reply), region, kPatience);
    };
    if (!call()) {
        service_.Bury(*link_->helper);
        link_.reset();
        return kErrHelperDied;
    }
    const std::chrono::microseconds work(picture.reply.header.workMicroseconds);
    // With 3 ms of work reported, a round trip of 5 ms counts as delayed and one of 3.5 ms
    // doesn't. A delayed turn makes the next request leave the processor open.
    wasDelayed_ = std::chrono::steady_clock::now() - start > work + kMaxDelay;
    if (picture.reply.header.id != family.messageID || picture.reply.header.operation != operation)
        return kErrHelperWrongReply;
    if (const OSStatus status = MapReplyRegion(region, picture)) return status;
    return family.GetStatus(picture.reply);
}

OSStatus HelperConnection::MapReplyRegion(const platform::Descriptor& attachment, HelperPicture& picture) {
    const uint64_t address = picture.reply.regionAddress;
    if (address == 0 || picture.reply.regionSize == 0) return noErr;
    // Later replies bring the address alone and find the mapping here. Once 128 are mapped, a new
    // region isn't taken, and its unknown address ends in kErrHelperRegion.
    if (attachment && regions_.size() < kMaxHelperRegions)
        regions_[address] = platform::SharedMemory::Map(attachment, picture.reply.regionSize);
    if (const auto known = regions_.find(address); known != regions_.end()) picture.region = known->second;
    return picture.region ? OSStatus(noErr) : kErrHelperRegion;
}

}  // namespace av
