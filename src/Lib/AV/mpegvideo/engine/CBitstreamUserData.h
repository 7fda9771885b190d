// The user data of a stream or a picture (captions travel in it), one item for each user data start code.
#pragma once

#include "Lib/AV/runtime/CCountedObject.h"

#include <iterator>
#include <vector>

namespace av {

/// Filled by the decoder alone; whoever is handed one may keep it, on any thread.
class CBitstreamUserData : public virtual CCountedObject {
public:
    using Item = std::vector<uint8_t>;  // with the start code behind it

    void Add(Item item) { items_.push_back(std::move(item)); }
    /// Takes all items over.
    void Append(CBitstreamUserData& other) {
        items_.insert(items_.end(), std::move_iterator(other.items_.begin()),
                      std::move_iterator(other.items_.end()));
        other.items_.clear();
    }
    const std::vector<Item>& GetItems() const { return items_; }

private:
    std::vector<Item> items_;
};

}  // namespace av
