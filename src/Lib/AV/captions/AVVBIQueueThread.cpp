/*
 * Moves buffers from the filled queue through MakePayload to the push callback and back to the
 * free queue, on a thread of its own. The buffer's flags choose one of three ways: a ready packet
 * gets a header, sliced lines are copied, and raw samples are sliced first. The bytes are built
 * before the buffer goes back, so nothing of it is read afterwards.
 */
#include "Lib/AV/captions/AVVBIQueueThread.h"

#include "core/ByteWriter.h"

#include <algorithm>

namespace av {
namespace {

std::vector<uint8_t> Rewrap(const AVVBITransferBuffer& buffer) {
    constexpr size_t kMaxPacket = 1 << 16;
    ByteWriter out;
    out.U8(0x82)
        .Text("GorR")
        .BE32(0)
        .BE32(uint32_t(buffer.rewrapValue))
        .BE32(uint32_t(buffer.payload.size()));
    // A payload that would take the packet past 65536 bytes is left out, and the header goes
    // alone.
    if (out.GetSize() + buffer.payload.size() <= kMaxPacket) out.Bytes(buffer.payload);
    return out.Take();
}

std::vector<AVVBISlicedLine> CopySlicedLines(const AVVBITransferBuffer& buffer) {
    // Added in 64 bits, so two large counts can't overflow, then cut to what the payload holds: 30
    // announced with room for 24 gives 24, a negative sum none.
    const int64_t announced = int64_t(buffer.fields[0].lineCount) + buffer.fields[1].lineCount;
    std::vector<AVVBISlicedLine> lines(
        size_t(std::clamp(announced, int64_t(0), int64_t(buffer.payload.size() / sizeof(AVVBISlicedLine)))));
    if (!lines.empty())
        std::memcpy(lines.data(), buffer.payload.data(), lines.size() * sizeof(AVVBISlicedLine));
    return lines;
}

/// Empty when there is nothing to hand on.
std::vector<uint8_t> MakePayload(const AVVBITransferBuffer& buffer) {
    if (buffer.isReadyPacket) return Rewrap(buffer);
    if (buffer.isPreSliced) return WriteSlicedLines(CopySlicedLines(buffer));
    const AVVBISlicer slicer(buffer.duration == 3003 ? 525 : 625, buffer.fields[0], buffer.fields[1]);
    const std::vector<AVVBISlicedLine> lines = slicer.SliceBuffer(buffer.payload);
    return lines.empty() ? std::vector<uint8_t>() : WriteSlicedLines(lines);
}

}  // namespace

AVVBIQueueThread::AVVBIQueueThread(AVTransferTarget& target, PushVBIFrame push, AVThreadGroup* group)
    : filled_(target.GetFilledQueue(AVTransferTarget::kVBI)),
      free_(target.GetFreeQueue(AVTransferTarget::kVBI)),
      push_(std::move(push)),
      thread_("VBIQueueThread", group, [this] { Run(); }) {
    thread_.Start();
}

void AVVBIQueueThread::Run() {
    // The wait is bounded, so that isStopping_ is looked at again even when no buffer comes.
    constexpr LXTime kWait = 50'000'000;
    while (!isStopping_) {
        AVTransferBuffer* taken = filled_.WaitForBuffer(GetCurrentLXTime() + kWait);
        // A buffer of another type is not pushed, but still goes back to the free queue.
        if (auto* buffer = dynamic_cast<AVVBITransferBuffer*>(taken)) {
            if (const std::vector<uint8_t> payload = MakePayload(*buffer); !payload.empty())
                push_({.kind = kFeedVBI,
                       .payload = payload,
                       .remainingPESLength = int32_t(payload.size()),
                       .pts = buffer->time,
                       .indexTime = buffer->time,
                       .flags = AVFeedPacket::kPESStart});
            buffer->isReadyPacket = false;
        }
        if (taken) free_.PutBuffer(taken);
    }
}

}  // namespace av
