// A 1-based array of items of one fixed size, and its typed forms. No locks: one thread at a time.
#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>
#include <vector>

class LArray {
public:
    /// Below 0, 0 or above 0, as memcmp.
    using Comparator = int (*)(const void* a, const void* b, size_t itemSize);
    static constexpr int32_t kLastIndex = 0x7fffffff;  // the last item; for inserting, behind it

    explicit LArray(size_t itemSize, Comparator comparator = nullptr, bool keepSorted = false);
    virtual ~LArray();
    LArray(const LArray&) = delete;

    int32_t GetCount() const { return int32_t(bytes_.size() / itemSize_); }
    bool GetItem(int32_t index, void* out) const;
    /// The index of the first new item; 0 when locked. A sorted array ignores the index.
    int32_t InsertItems(int32_t count, int32_t index, const void* items);
    int32_t IndexOf(const void* item, size_t itemSize) const;  // 0 when absent
    void RemoveItems(int32_t count, int32_t index);
    void MoveItem(int32_t from, int32_t to);
    void Lock() { ++locks_; }  // counted; while locked the array refuses changes
    void Unlock();

    /// A place in the array that stays valid across changes.
    class Cursor {
    public:
        explicit Cursor(LArray& array);
        ~Cursor();
        Cursor(const Cursor&) = delete;
        bool Next(void* out);
        bool Previous(void* out);
        void Reset() {
            position_ = 0;
            isRemoved_ = false;
        }

    private:
        friend class LArray;
        LArray* array_;
        int32_t position_ = 0;    // of the current item; 0 before the first
        bool isRemoved_ = false;  // the current item is gone: Next gives the one now in its place
    };

private:
    int32_t ToPosition(int32_t index) const;  // 0 for an index outside
    ptrdiff_t Offset(int32_t position) const { return ptrdiff_t(position - 1) * ptrdiff_t(itemSize_); }
    const uint8_t* At(int32_t position) const { return bytes_.data() + Offset(position); }
    int32_t FindPlace(const void* item, bool behindEqual) const;
    int32_t InsertAt(int32_t position, const uint8_t* items, int32_t count);

    size_t itemSize_;
    Comparator comparator_;
    bool keepSorted_;
    int locks_ = 0;
    std::vector<uint8_t> bytes_;
    std::vector<Cursor*> cursors_;
};

template <class T>
class TArray : public LArray {
    static_assert(std::is_trivially_copyable_v<T>);

public:
    explicit TArray(Comparator comparator = nullptr, bool keepSorted = false)
        : LArray(sizeof(T), comparator, keepSorted) {}
    bool Get(int32_t index, T& out) const { return GetItem(index, &out); }
    int32_t Add(const T& item) { return InsertItems(1, kLastIndex, &item); }
    int32_t IndexOf(const T& item) const { return LArray::IndexOf(&item, sizeof(T)); }
};

/// The numbers for growing are hints.
class CSmartArray : public LArray {
public:
    CSmartArray(size_t itemSize, int growBy, int reserve, Comparator comparator = nullptr);
};

class CBBArray : public LArray {
public:
    explicit CBBArray(size_t itemSize, int growBy = 0);
    void AddItem(const void* item) { InsertItems(1, kLastIndex, item); }
};
