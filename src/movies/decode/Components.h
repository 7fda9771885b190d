// The registry of components: what can be decoded and imported, by type, subtype and maker, with names for
// people.
#pragma once

#include "core/Status.h"
#include "core/text/TCFString.h"
#include "platform/codecs/Decoders.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>

/// Zeros match any component in a search.
struct ComponentDescription {
    OSType type = 0;          // 'imdc', 'imco' pictures; 'sdec', 'scom', 'adec' audio; 'eat ' importers; …
    OSType subtype = 0;       // the codec's code
    OSType manufacturer = 0;  // 'FFmp' the platform's codecs, 'OsVt' the program's own
};

struct ComponentRecord {
    ComponentDescription description;
    TCFString name;
    uint32_t version = 0x00010000;  // major version in the high 16 bits
    std::string codec;              // the platform's name of the coding; empty for others

    // What it can make; a component leaves out what it doesn't do.
    std::function<std::unique_ptr<platform::VideoDecoder>(const platform::CodecParameters&,
                                                          const platform::VideoDecoderOptions&)>
        openVideoDecoder;
    std::function<std::unique_ptr<platform::AudioDecoder>(const platform::CodecParameters&)> openAudioDecoder;
};

/// A component stays registered, and its address the same, for the life of the process.
using Component = const ComponentRecord*;

/// The program's own components are found before the platform's, the first registered first.
Component RegisterComponent(ComponentRecord record);
/// The next match after a component; the first one after null. Null when there is no more.
Component FindNextComponent(Component after, const ComponentDescription& wanted);

struct ImageCodecVersion {
    OSType vendor;
    uint32_t codecVersion, componentVersion;  // a component here is its codec, and has one version for both
};
/// None for what is no video codec.
std::optional<ImageCodecVersion> GetImageCodecVersion(Component component);
/// Components have no resources here; the version is the one that they were registered with. 0 for null.
uint32_t GetComponentVersionFromResource(Component component);
