// Under Wayland, Qt lets the compositor tell when a window's next frame is due, and listens on a thread of
// its own. Qt 6.4 takes no lock there: a window that hides just then ends the program, one in some thousand
// on a busy machine ("wl_proxy_unref: Assertion `proxy->refcount > 0' failed"). Qt 6.8 has the lock.
//
// The answers follow the window's surface to the main thread's event queue, unless they are sent to another
// one. That call is left out here: the dynamic linker finds this function before the library's.
#include <dlfcn.h>

#include <string_view>

struct wl_proxy;
struct wl_event_queue;

extern "C" void wl_proxy_set_queue(wl_proxy* proxy, wl_event_queue* queue) {
    Dl_info caller;
    if (dladdr(__builtin_return_address(0), &caller) &&
        std::string_view(caller.dli_fname).find("libQt6WaylandClient.") != std::string_view::npos)
        return;
    static const auto setQueue = reinterpret_cast<decltype(&wl_proxy_set_queue)>(
        dlsym(dlopen("libwayland-client.so.0", RTLD_NOW | RTLD_NOLOAD), "wl_proxy_set_queue"));
    setQueue(proxy, queue);
}
