// Where the codecs' own files lie: the support library, the helper tools and the settings among the encoder
// component's resources, the vendors' libraries in its private frameworks. Paths are empty when nothing is
// there.
#pragma once

#include "platform/base/PropertyList.h"

#include <optional>
#include <string>

namespace av {

/// The encoder component among the resources of the bundle that holds this code, else that bundle itself.
std::string CopyEncoderComponentBundle();
std::string FindCodecResource(const std::string& name);
std::string GetMPEGSupportBundlePath();
std::string GetCodecSettingsPath();

/// Read once; null without a usable file.
const platform::PropertyDictionary* CopyCodecSettings();
/// Nothing for a file that is too small or too large, or holds no dictionary.
std::optional<platform::PropertyDictionary> ReadPropertyListFile(const std::string& path);

/// A bundle of code ("name.framework") or a plain library. It stays loaded.
class CodecLibrary {
public:
    explicit CodecLibrary(std::string path) : path_(std::move(path)) {}
    /// Among the private frameworks of that bundle.
    static CodecLibrary Private(const std::string& name,
                                const std::string& bundle = CopyEncoderComponentBundle());

    /// False, and a null function, when the library or the entry point is missing.
    template <class Function>
    bool Bind(const char* name, Function*& function) const {
        function = reinterpret_cast<Function*>(Find(name));
        return function != nullptr;
    }
    bool Has(std::initializer_list<const char*> names) const;

private:
    void* Find(const char* name) const;

    std::string path_;
};

}  // namespace av
