#include "core/LArray.h"

#include <algorithm>
#include <cstring>

LArray::LArray(size_t itemSize, Comparator comparator, bool keepSorted)
    : itemSize_(std::max<size_t>(itemSize, 1)),
      comparator_(comparator
                      ? comparator
                      : [](const void* a, const void* b, size_t size) { return std::memcmp(a, b, size); }),
      keepSorted_(keepSorted) {}

LArray::~LArray() {
    for (Cursor* cursor : cursors_) cursor->array_ = nullptr;
}

int32_t LArray::ToPosition(int32_t index) const {
    if (index == kLastIndex) index = GetCount();
    return index >= 1 && index <= GetCount() ? index : 0;
}

bool LArray::GetItem(int32_t index, void* out) const {
    const int32_t position = ToPosition(index);
    if (position) std::memcpy(out, At(position), itemSize_);
    return position != 0;
}

int32_t LArray::InsertItems(int32_t count, int32_t index, const void* items) {
    if (locks_ || count <= 0) return 0;
    const uint8_t* bytes = static_cast<const uint8_t*>(items);
    if (!keepSorted_) return InsertAt(std::clamp(index, 1, GetCount() + 1), bytes, count);
    int32_t first = 0;
    for (int32_t i = 0; i < count; ++i, bytes += itemSize_) {
        const int32_t place = InsertAt(FindPlace(bytes, true), bytes, 1);
        first = first && first < place ? first : place;
    }
    return first;
}

int32_t LArray::InsertAt(int32_t position, const uint8_t* items, int32_t count) {
    // The items may be the array's own.
    const std::vector<uint8_t> added(items, items + size_t(count) * itemSize_);
    bytes_.insert(bytes_.begin() + Offset(position), added.begin(), added.end());
    for (Cursor* cursor : cursors_)
        if (cursor->position_ >= position) cursor->position_ += count;
    return position;
}

/// In a sorted array: the first item that isn't less than this one, or with `behindEqual` the first that is
/// greater.
int32_t LArray::FindPlace(const void* item, bool behindEqual) const {
    int32_t low = 1, high = GetCount() + 1;
    while (low < high) {
        const int32_t middle = low + (high - low) / 2;
        const int order = comparator_(At(middle), item, itemSize_);
        if (order < 0 || (order == 0 && behindEqual))
            low = middle + 1;
        else
            high = middle;
    }
    return low;
}

int32_t LArray::IndexOf(const void* item, size_t itemSize) const {
    if (itemSize < itemSize_) return 0;
    if (keepSorted_) {
        const int32_t place = FindPlace(item, false);
        return place <= GetCount() && comparator_(At(place), item, itemSize_) == 0 ? place : 0;
    }
    for (int32_t index = 1; index <= GetCount(); ++index)
        if (comparator_(At(index), item, itemSize_) == 0) return index;
    return 0;
}

void LArray::RemoveItems(int32_t count, int32_t index) {
    const int32_t first = ToPosition(index);
    if (locks_ || !first || count <= 0) return;
    count = std::min(count, GetCount() - first + 1);
    bytes_.erase(bytes_.begin() + Offset(first), bytes_.begin() + Offset(first + count));
    for (Cursor* cursor : cursors_) {
        if (cursor->position_ >= first + count) {
            cursor->position_ -= count;
        } else if (cursor->position_ >= first) {
            cursor->position_ = first;
            cursor->isRemoved_ = true;
        }
    }
}

void LArray::MoveItem(int32_t from, int32_t to) {
    from = ToPosition(from);
    to = ToPosition(to);
    if (locks_ || keepSorted_ || !from || !to || from == to) return;
    const auto at = [&](int32_t position) { return bytes_.begin() + Offset(position); };
    if (from < to)
        std::rotate(at(from), at(from + 1), at(to + 1));
    else
        std::rotate(at(to), at(from), at(from + 1));
}

void LArray::Unlock() {
    if (locks_ > 0) --locks_;
}

LArray::Cursor::Cursor(LArray& array) : array_(&array) {
    array.cursors_.push_back(this);
}

LArray::Cursor::~Cursor() {
    if (array_) std::erase(array_->cursors_, this);
}

bool LArray::Cursor::Next(void* out) {
    if (!array_) return false;
    const int32_t next = isRemoved_ ? position_ : position_ + 1;
    if (next > array_->GetCount()) return false;
    position_ = next;
    isRemoved_ = false;
    return array_->GetItem(position_, out);
}

bool LArray::Cursor::Previous(void* out) {
    if (!array_ || position_ <= 1) return false;
    --position_;
    isRemoved_ = false;
    return array_->GetItem(position_, out);
}

CSmartArray::CSmartArray(size_t itemSize, int, int, Comparator comparator) : LArray(itemSize, comparator) {}

CBBArray::CBBArray(size_t itemSize, int) : LArray(itemSize) {}
