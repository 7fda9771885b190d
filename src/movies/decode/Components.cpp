#include "movies/decode/Components.h"

#include "media/bitstream/CodecCodes.h"
#include "movies/decode/CodecTable.h"

#include <algorithm>
#include <mutex>
#include <vector>

namespace {

constexpr OSType kPlatformManufacturer = FourCC("FFmp");
constexpr OSType kVideoDecoder = FourCC("imdc"), kAudioDecoder = FourCC("sdec"), kAudioCodec = FourCC("adec");

bool Matches(const ComponentDescription& own, const ComponentDescription& wanted) {
    return (!wanted.type || wanted.type == own.type) && (!wanted.subtype || wanted.subtype == own.subtype) &&
           (!wanted.manufacturer || wanted.manufacturer == own.manufacturer);
}

/// "Indeo Video 3" of "Intel Indeo 3 (…)" or "A / B": what stands before the explanations.
std::string ShortName(const std::string& codec) {
    std::string name = platform::GetCodecLongName(codec);
    return name.substr(0, std::min(name.find(" / "), name.find(" (")));
}

class Registry {
public:
    static Registry& Get() {
        static Registry registry;
        return registry;
    }

    Component Register(ComponentRecord record) {
        std::lock_guard lock(mutex_);
        own_.push_back(std::make_unique<ComponentRecord>(std::move(record)));
        return own_.back().get();
    }

    Component FindNext(Component after, const ComponentDescription& wanted) {
        std::lock_guard lock(mutex_);
        bool passed = !after;
        for (const auto* list : {&own_, &platform_}) {
            for (const auto& record : *list) {
                if (passed && Matches(record->description, wanted)) return record.get();
                if (record.get() == after) passed = true;
            }
        }
        return after ? nullptr : AddOnDemand(wanted);
    }

private:
    Registry() {
        for (const CodecTableRow& row : GetVideoCodecTable()) {
            Add(kVideoDecoder, row.code, row.codec, row.name ? row.name : ShortName(row.codec));
        }
        for (const CodecTableRow& row : GetAudioCodecTable()) {
            for (OSType type : {kAudioDecoder, kAudioCodec}) {
                Add(type, row.code, row.codec, row.name ? row.name : ShortName(row.codec));
            }
        }
    }

    // Files know hundreds of codes more, each of interest only to the one file that has it.
    Component AddOnDemand(const ComponentDescription& wanted) {
        if (!wanted.subtype || (wanted.manufacturer && wanted.manufacturer != kPlatformManufacturer))
            return nullptr;
        std::string codec;
        if (wanted.type == kVideoDecoder) codec = FindVideoCodec(wanted.subtype);
        if (wanted.type == kAudioDecoder || wanted.type == kAudioCodec)
            codec = FindAudioCodec(wanted.subtype);
        if (codec.empty()) return nullptr;
        // WAVE formats have names of their own.
        return Add(wanted.type, wanted.subtype, codec, IsWaveCode(wanted.subtype) ? "" : ShortName(codec));
    }

    Component Add(OSType type, OSType subtype, const std::string& codec, const std::string& name) {
        if (!platform::HasDecoder(codec)) return nullptr;
        ComponentRecord record;
        record.description = {type, subtype, kPlatformManufacturer};
        record.name = name;
        record.codec = codec;
        platform_.push_back(std::make_unique<ComponentRecord>(std::move(record)));
        return platform_.back().get();
    }

    std::mutex mutex_;
    std::vector<std::unique_ptr<ComponentRecord>> own_, platform_;
};

}  // namespace

Component RegisterComponent(ComponentRecord record) {
    return Registry::Get().Register(std::move(record));
}

Component FindNextComponent(Component after, const ComponentDescription& wanted) {
    return Registry::Get().FindNext(after, wanted);
}

std::optional<ImageCodecVersion> GetImageCodecVersion(Component component) {
    const OSType type = component ? component->description.type : 0;
    if (type != FourCC("imdc") && type != FourCC("imco")) return std::nullopt;
    return ImageCodecVersion{component->description.manufacturer, component->version, component->version};
}

uint32_t GetComponentVersionFromResource(Component component) {
    return component ? component->version : 0;
}
