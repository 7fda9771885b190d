/*
 * Lets several readers go through the same coded data, each at its own pace. A manager keeps one
 * atomic position per reader, a buffer index or a byte offset depending on the subclass, and lets
 * go of data when the slowest reader has passed it. A CBitSource caches pointer and length of its
 * current buffer and asks the manager again only when the bits run short. NextBuffer moves on to
 * the next buffer, and the start code search is built on these two steps.
 */
#include "Lib/AV/runtime/CBitSource.h"

#include "core/BitStream.h"
#include "core/Errors.h"

#include <algorithm>

namespace av {

CBitSourceManager::CBitSourceManager() {
    for (auto& position : positions_) position.store(-1, std::memory_order_relaxed);
    positions_[0].store(0, std::memory_order_relaxed);
}

// A slot is claimed by swapping its -1 for the position of the reader being copied. When no slot
// is free, the number in use grows by one and the search starts again; if another thread raised it
// first, the failed exchange does no harm.
int CBitSourceManager::CloneReader(int reader) {
    if (reader < 0) return -1;
    for (;;) {
        const int32_t place = Position(reader).load(std::memory_order_acquire);
        if (place < 0) return -1;
        int32_t slots = slotsInUse_.load(std::memory_order_acquire);
        for (int i = 0; i < slots; ++i) {
            int32_t free = -1;
            if (Position(i).compare_exchange_strong(free, place, std::memory_order_acq_rel)) return i;
        }
        if (slots >= kMaxReaders) return -1;
        slotsInUse_.compare_exchange_strong(slots, slots + 1, std::memory_order_acq_rel);
    }
}

void CBitSourceManager::ReleaseReader(int reader) {
    if (reader > 0) Position(reader).store(-1, std::memory_order_release);
}

int32_t CBitSourceManager::GetSlowestPosition() const {
    int32_t slowest = INT32_MAX;
    for (int i = 0; i < slotsInUse_.load(std::memory_order_acquire); ++i) {
        const int32_t place = positions_[size_t(i)].load(std::memory_order_acquire);
        if (place >= 0) slowest = std::min(slowest, place);
    }
    return slowest;
}

void CBitSourceManager::Rebase(int32_t delta) {
    for (int i = 0; i < slotsInUse_.load(std::memory_order_acquire); ++i) {
        // The exchange is retried with the fresh value, so a slot released meanwhile stays at -1
        // and isn't shifted to a false position.
        int32_t place = Position(i).load(std::memory_order_acquire);
        while (place >= 0 &&
               !Position(i).compare_exchange_weak(place, place + delta, std::memory_order_acq_rel)) {
        }
    }
}

CBitSourceBufferManager::~CBitSourceBufferManager() {
    for (int i = 0; i < bufferCount_; ++i)
        source_.ReleaseBuffer(buffers_[size_t(i)].data, buffers_[size_t(i)].length);
}

int32_t CBitSourceBufferManager::Prepare(int reader) {
    // With three buffers and readers at 2 and 3, two buffers are released, the third moves to the
    // front and the readers end at 0 and 1. The minimum also covers the answer INT32_MAX.
    const int32_t passed = std::min(bufferCount_, GetSlowestPosition());
    if (passed > 0) {
        for (int i = 0; i < passed; ++i)
            source_.ReleaseBuffer(buffers_[size_t(i)].data, buffers_[size_t(i)].length);
        std::move(buffers_.begin() + passed, buffers_.begin() + bufferCount_, buffers_.begin());
        // Empties the places left over at the end. When all buffers were passed nothing is moved,
        // and this alone drops their holders.
        std::fill(buffers_.begin() + bufferCount_ - passed, buffers_.begin() + bufferCount_,
                  CBitBufferSource::Buffer());
        bufferCount_ -= passed;
        Rebase(-passed);
    }
    // Read only now, because the rebase may have changed it.
    const int32_t index = Position(reader).load(std::memory_order_acquire);
    if (index < 0 || index >= kMaxBuffers) return 0;  // too far ahead of the slowest reader
    while (bufferCount_ <= index) {
        CBitBufferSource::Buffer buffer = source_.GetBuffer();
        // Nothing is stored at the end of the data, so a later call asks the supplier again.
        if (!buffer.data) return 0;
        buffers_[size_t(bufferCount_++)] = std::move(buffer);
    }
    return buffers_[size_t(index)].length;
}

int32_t CBitSourceBufferManager::Refresh(int reader, int32_t& consumed, int32_t /*wanted*/) {
    // Buffers stay whole here, so no bytes are taken back and the reader keeps its bit position.
    // Nothing is fetched either: a reader that needs more has to call NextBuffer.
    consumed = 0;
    const int32_t index = Position(reader).load(std::memory_order_acquire);
    return index < 0 || index >= bufferCount_ ? 0 : buffers_[size_t(index)].length;
}

int32_t CBitSourceBufferManager::NextBuffer(int reader) {
    // At the end of the data the reader waits where the next buffer will be.
    if (Position(reader).load(std::memory_order_acquire) < bufferCount_)
        Position(reader).fetch_add(1, std::memory_order_acq_rel);
    // May release the buffer that the reader has just left, so pointers into it are good only as
    // long as something else keeps the bytes.
    return Prepare(reader);
}

const uint8_t* CBitSourceBufferManager::GetData(int reader) {
    const int32_t index = Position(reader).load(std::memory_order_acquire);
    return index < 0 || index >= bufferCount_ ? nullptr : buffers_[size_t(index)].data;
}

TCounted<CCountedObject> CBitSourceBufferManager::GetHolder(int reader, int32_t byteOffset) {
    // The offset may reach into later buffers: with lengths 1000 and 500, offset 1200 is byte 200
    // of the second. Past the last buffer kept there is no holder.
    for (int32_t i = Position(reader).load(std::memory_order_acquire); i >= 0 && i < bufferCount_; ++i) {
        const CBitBufferSource::Buffer& buffer = buffers_[size_t(i)];
        if (byteOffset < buffer.length) return buffer.holder;
        byteOffset -= buffer.length;
    }
    return nullptr;
}

void CBitSourceInlineManager::SetData(uint8_t* data, int32_t length) {
    const int32_t slowest = GetSlowestPosition();
    // Readers keep their distances: offsets 100 and 140 become 0 and 40, so the new range must
    // begin at the slowest reader's byte. owner_ doesn't change and has to keep the new range
    // alive too.
    if (slowest != INT32_MAX) Rebase(-slowest);
    data_ = data;
    length_ = length;
}

int32_t CBitSourceInlineManager::Refresh(int reader, int32_t& consumed, int32_t /*wanted*/) {
    // fetch_add answers the old offset, hence the second addition. A reader beyond the end gets 0.
    return std::max(0,
                    length_ - (Position(reader).fetch_add(consumed, std::memory_order_acq_rel) + consumed));
}

const uint8_t* CBitSourceInlineManager::GetData(int reader) {
    return data_ ? data_ + std::min(Position(reader).load(std::memory_order_acquire), length_) : nullptr;
}

CBitSource::CBitSource(const CBitSource& other)
    : baseOffset(other.baseOffset),
      manager(other.manager),
      data(other.data),
      reader(manager->CloneReader(other.reader)),
      bitPosition(other.bitPosition),
      bitsAvailable(other.bitsAvailable),
      fetched(other.fetched) {
    // The destructor doesn't run after this throw, which is right as no slot was taken.
    if (reader < 0) ThrowLException(kErrBitSourceExhausted);
}

CBitSource::~CBitSource() {
    manager->ReleaseReader(reader);
}

void CBitSource::EnsureFetched() {
    if (fetched) return;
    // The length comes first because with buffers that call is the one that fetches; GetData only
    // looks up what is there.
    bitsAvailable = manager->GetLength(reader) * 8;
    data = manager->GetData(reader);
    fetched = true;
}

void CBitSource::Refill(int32_t bits) {
    int32_t consumed = bitPosition / 8;
    // From bit 13 a request for 40 bits offers 1 read byte and asks for 6: 5 bits of the started
    // byte plus 40 need 45. The manager may lower consumed, so the lines below use what it left
    // there.
    const int32_t available = manager->Refresh(reader, consumed, (bits + bitPosition % 8 + 7) / 8);
    // What is added here is taken from bitPosition, which leaves the stream position unchanged.
    baseOffset += int64_t(consumed) * 8;
    bitPosition -= consumed * 8;
    bitsAvailable = std::max(bitsAvailable - consumed * 8, available * 8);
    data = manager->GetData(reader);
}

int32_t CBitSource::Prefetch(int32_t bits) {
    EnsureFetched();
    if (bitsAvailable - bitPosition < bits) Refill(bits);
    // Never more than was asked for, and 0 when the position has run past the end.
    return std::clamp(bitsAvailable - bitPosition, 0, bits);
}

void CBitSource::Commit() {
    // At bit 13 one byte is handed back and the position becomes 5, if the manager takes it.
    const int32_t whole = bitPosition & ~7;
    if (whole > 0 && bitsAvailable >= whole) Refill(bitsAvailable - whole);
}

bool CBitSource::NextBuffer() {
    // Counts the whole buffer, unread bits included, so that the stream position stays true. At
    // the end of the data bitsAvailable is 0, and calling again adds nothing.
    baseOffset += bitsAvailable;
    bitPosition = 0;
    bitsAvailable = manager->NextBuffer(reader) * 8;
    data = bitsAvailable > 0 ? manager->GetData(reader) : nullptr;
    return data != nullptr;
}

uint32_t CBitSource::SearchCode(uint32_t mask, uint32_t value) {
    bitPosition = (bitPosition + 7) & ~7;
    for (;;) {
        if (!HasBits(40)) {
            if (!NextBuffer()) return 0;
            continue;
        }
        const size_t end = size_t(bitsAvailable / 8);
        size_t place = size_t(bitPosition / 8);
        // The fast search for 00 00 01 is possible only when the mask covers the upper three bytes
        // and the value has that prefix there, as with mask 0xFFFFFF00 and value 0x100. The last
        // byte is still compared below.
        const bool isStartCode = (mask & value) >> 8 == 1 && (mask >> 8) == 0xFFFFFF;
        for (; place + 4 <= end; ++place) {
            if (isStartCode) place = FastFindStartCodePrefix({data, end}, place);
            // The fast search may have gone beyond the last place where four bytes fit.
            if (place + 4 > end) break;
            const uint32_t word = GetBE32(data + place);
            if ((word & mask) != value) continue;
            // The position is left on the word itself; the caller consumes it.
            bitPosition = int32_t(place) * 8;
            return word;
        }
        // Only 24 bits remain from here, so the next round has to refill or go to the next buffer
        // and can't search the same bytes forever.
        bitPosition =
            int32_t(end - 3) * 8;  // a code split over the last three bytes is found after the next fetch
    }
}

int32_t CBitSource::FindNextStartCode(bool stopAtSequenceEnd) {
    constexpr uint32_t kExtension = 0x1B5, kSequenceEnd = 0x1B7;
    for (;;) {
        const uint32_t code = SearchCode(0xFFFFFF00, 0x100);
        if (code == 0) return 0;
        bitPosition += 32;
        if (code == kExtension) {
            // Comes before the read because a refill may change both data and bitPosition. An
            // extension code with fewer than 32 bits after it counts as the end.
            if (!HasBits(32)) return 0;
            const int32_t identifier = data[bitPosition / 8] >> 4;
            // Only the identifier's four bits are consumed, and the caller goes on in the middle
            // of the byte. A following byte 0x8F gives 0x208.
            bitPosition += 4;
            return 0x200 | identifier;
        }
        if (code != kSequenceEnd) return int32_t(code);
        // Without the stop, a sequence end code is passed over and the search continues behind it.
        if (stopAtSequenceEnd) return 0;
    }
}

}  // namespace av
