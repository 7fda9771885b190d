/*
 * Answers a vendor library's requests by name: the C heap for memory, a function that prints
 * nothing for messages, and null for other names.
 */
#include "Lib/AV/codecs/plugins/VendorStream.h"

#include <cstdlib>
#include <string_view>

namespace av {
namespace {

void PrintNothing(const char*, ...) {}

}  // namespace

void* LookUpVendorService(const char* name) {
    // The name must not be null, because the view measures its length.
    const std::string_view wanted = name;
    if (wanted == "malloc") return reinterpret_cast<void*>(std::malloc);
    if (wanted == "free") return reinterpret_cast<void*>(std::free);
    if (wanted == "err_printf" || wanted == "prg_printf" || wanted == "wrn_printf" || wanted == "inf_printf")
        return reinterpret_cast<void*>(PrintNothing);
    return nullptr;
}

}  // namespace av
