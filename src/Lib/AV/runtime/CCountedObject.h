// The reference count that nearly every object of the AV library carries.
#pragma once

#include <atomic>
#include <boost/smart_ptr/intrusive_ptr.hpp>
#include <cstdint>
#include <utility>

namespace av {

/// A virtual base, so that a class that reaches it along several paths still has one count. An object on the
/// stack of the thread that makes it starts with a reference of its own: it can be held and released, but
/// never deleted.
class CCountedObject {
public:
    CCountedObject() : count_(IsOnCurrentThreadStack(this) == 1 ? 1 : 0) {}
    virtual ~CCountedObject() = default;
    CCountedObject(const CCountedObject&) = delete;
    CCountedObject& operator=(const CCountedObject&) = delete;

    void AddRef() const { count_.fetch_add(1, std::memory_order_relaxed); }
    void Release() const {
        if (count_.fetch_sub(1, std::memory_order_acq_rel) == 1) Delete();
    }

    /// 1 inside the calling thread's stack, 0 outside, -1 when its bounds can't be had.
    static int IsOnCurrentThreadStack(const void* address);

private:
    void Delete() const;

    mutable std::atomic<int32_t> count_;
};

inline void intrusive_ptr_add_ref(const CCountedObject* object) {
    object->AddRef();
}
inline void intrusive_ptr_release(const CCountedObject* object) {
    object->Release();
}

/// Holds a counted object.
template <class T>
using TCounted = boost::intrusive_ptr<T>;

template <class T, class... Arguments>
TCounted<T> MakeCounted(Arguments&&... arguments) {
    return TCounted<T>(new T(std::forward<Arguments>(arguments)...));
}

}  // namespace av
