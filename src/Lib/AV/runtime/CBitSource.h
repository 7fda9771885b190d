// How the AV library's decoders read their coded input: a supplier hands out buffers, a manager keeps them
// and up to 40 reader positions over them, and a CBitSource reads at one of these.
#pragma once

#include "Lib/AV/runtime/CCountedObject.h"
#include "core/Status.h"

#include <array>
#include <cstddef>

namespace av {

/// Hands out the coded data, one buffer after another: one access unit each for the video decoder.
class CBitBufferSource {
public:
    struct Buffer {
        const uint8_t* data = nullptr;  // null at the end of the data
        int32_t length = 0;
        TCounted<CCountedObject> holder;  // keeps the bytes alive; may be none
    };
    virtual ~CBitBufferSource() = default;
    virtual Buffer GetBuffer() = 0;
    /// Told when the manager drops a buffer.
    virtual void ReleaseBuffer(const uint8_t* /*data*/, int32_t /*length*/) {}
};

/// Keeps buffers until every reader has passed them. Readers are cloned and given up on any thread; buffers
/// are fetched and dropped only by the one thread that calls GetLength and NextBuffer.
class CBitSourceManager : public virtual CCountedObject {
public:
    static constexpr int kMaxReaders = 40;

    int CloneReader(int reader);     // -1 when all are taken
    void ReleaseReader(int reader);  // reader 0 belongs to the creator and stays

    virtual int32_t GetLength(int reader) = 0;
    /// Takes back the whole bytes already read, as far as it wants to (`consumed` says how many); answers the
    /// bytes available from the reader's data pointer.
    virtual int32_t Refresh(int reader, int32_t& consumed, int32_t wanted) = 0;
    virtual int32_t NextBuffer(int reader) = 0;  // the next buffer's length, 0 at the end
    virtual const uint8_t* GetData(int reader) = 0;
    /// What keeps the byte alive, counted from the start of the reader's current buffer.
    virtual TCounted<CCountedObject> GetHolder(int reader, int32_t byteOffset) = 0;
    /// Buffers are whole access units, which must not be written into.
    virtual bool HasSeparateUnits() const { return false; }

protected:
    CBitSourceManager();
    int32_t GetSlowestPosition() const;  // INT32_MAX when no reader is left
    void Rebase(int32_t delta);
    std::atomic<int32_t>& Position(int reader) { return positions_[size_t(reader)]; }

private:
    std::array<std::atomic<int32_t>, kMaxReaders> positions_;  // buffer index or byte offset; -1 free
    std::atomic<int32_t> slotsInUse_ = 1;
};

class CBitSourceBufferManager : public CBitSourceManager {
public:
    static constexpr int kMaxBuffers = 32;

    explicit CBitSourceBufferManager(CBitBufferSource& source) : source_(source) {}
    ~CBitSourceBufferManager() override;

    int32_t GetLength(int reader) override { return Prepare(reader); }
    int32_t Refresh(int reader, int32_t& consumed, int32_t wanted) override;
    int32_t NextBuffer(int reader) override;
    const uint8_t* GetData(int reader) override;
    TCounted<CCountedObject> GetHolder(int reader, int32_t byteOffset) override;
    bool HasSeparateUnits() const override { return true; }

private:
    int32_t Prepare(int reader);

    CBitBufferSource& source_;
    int32_t bufferCount_ = 0;
    std::array<CBitBufferSource::Buffer, kMaxBuffers> buffers_;
};

/// One range of bytes, kept alive by its owner.
class CBitSourceInlineManager : public CBitSourceManager {
public:
    CBitSourceInlineManager(uint8_t* data, int32_t length, TCounted<CCountedObject> owner = nullptr)
        : data_(data), length_(length), owner_(std::move(owner)) {}
    /// The range that follows what the slowest reader consumed.
    void SetData(uint8_t* data, int32_t length);

    int32_t GetLength(int /*reader*/) override { return length_; }
    int32_t Refresh(int reader, int32_t& consumed, int32_t wanted) override;
    int32_t NextBuffer(int /*reader*/) override { return 0; }
    const uint8_t* GetData(int reader) override;
    TCounted<CCountedObject> GetHolder(int /*reader*/, int32_t /*byteOffset*/) override { return owner_; }

private:
    uint8_t* data_;
    int32_t length_;
    TCounted<CCountedObject> owner_;
};

/// A reader at a place of its own; copies read on independently. The slice decoders read the fields directly.
class CBitSource {
public:
    explicit CBitSource(TCounted<CBitSourceManager> source) : manager(std::move(source)) {}
    CBitSource(const CBitSource& other);
    CBitSource& operator=(const CBitSource&) = delete;
    ~CBitSource();

    int64_t baseOffset = 0;  // in bits, of the current buffer's first byte in the whole stream
    TCounted<CBitSourceManager> manager;
    const uint8_t* data = nullptr;
    int32_t reader = 0;
    int32_t bitPosition = 0;  // read in the current buffer
    int32_t bitsAvailable = 0;
    bool fetched = false;

    /// Makes up to n bits available from the bit position; answers how many are.
    int32_t Prefetch(int32_t bits);
    bool HasBits(int32_t bits) { return bitsAvailable - bitPosition >= bits || Prefetch(bits) >= bits; }
    /// Hands the whole bytes already read back to the manager.
    void Commit();
    bool NextBuffer();
    /// The next big-endian word w, at any byte, with (w & mask) = value; 0 when the data ended.
    uint32_t SearchCode(uint32_t mask, uint32_t value);
    /// The next start code (0x100 to 0x1FF), consumed; 0x200 plus the identifier for an extension; 0 at the
    /// end.
    int32_t FindNextStartCode(bool stopAtSequenceEnd);
    int64_t GetStreamPosition() const { return baseOffset + bitPosition; }

private:
    void EnsureFetched();
    void Refill(int32_t bits);
};

}  // namespace av
