#include "encoder/presets/PresetStore.h"

#include "core/AppPreferences.h"
#include "encoder/presets/Presets.h"

#include <algorithm>

namespace {

using platform::PropertyArray;
using platform::PropertyDictionary;
using platform::PropertyValue;

constexpr const char* kDomain = "com.ostrev.Kavel.encoder";
constexpr int32_t kFirstFourCharacterCode = 0x01000000;

struct IntegerField {
    const char* key;
    int32_t KavelParams::*field;
};
constexpr IntegerField kIntegerFields[] = {
    {"BaseCode", &KavelParams::baseCode},
    {"Width", &KavelParams::width},
    {"Height", &KavelParams::height},
    {"VideoBitRate", &KavelParams::videoBitRate},
    {"VideoBuffer", &KavelParams::videoBuffer},
    {"Profile", &KavelParams::profile},
    {"AudioBitRate", &KavelParams::audioBitRate},
    {"SurroundTrack", &KavelParams::surroundTrack},
    {"SubtitleTrack", &KavelParams::subtitleTrack},
    {"UploadDestination", &KavelParams::uploadDestinationID},
};
struct RealField {
    const char* key;
    double KavelParams::*field;
};
constexpr RealField kRealFields[] = {
    {"AspectRatio", &KavelParams::aspectRatio},
    {"SourceAspect", &KavelParams::sourceAspect},
    {"FrameRate", &KavelParams::frameRate},
};

int32_t ReadInteger(const PropertyValue& record, const char* key) {
    const PropertyValue* value = record.Find(key);
    const int64_t* number = value ? value->As<int64_t>() : nullptr;
    return number ? int32_t(*number) : 0;
}

TCFString ReadText(const PropertyValue& record, const char* key) {
    const PropertyValue* value = record.Find(key);
    const std::string* text = value ? value->As<std::string>() : nullptr;
    return text ? TCFString(*text) : TCFString();
}

PropertyValue WriteText(const TCFString& text) {
    return text.GetUTF8CString();
}

PropertyArray ReadList(const char* key) {
    const PropertyValue stored = GetAppPreference(key, kDomain);
    const PropertyArray* list = stored.As<PropertyArray>();
    return list ? *list : PropertyArray();
}

KavelSettings ReadPreset(const PropertyValue& record) {
    KavelSettings settings{.name = ReadText(record, "Name"), .code = ReadInteger(record, "Number")};
    settings.params.presetKind = kCustomPreset;
    for (const IntegerField& row : kIntegerFields) settings.params.*row.field = ReadInteger(record, row.key);
    for (const RealField& row : kRealFields) {
        const PropertyValue* value = record.Find(row.key);
        if (const double* number = value ? value->As<double>() : nullptr)
            settings.params.*row.field = *number;
    }
    return settings;
}

PropertyValue WritePreset(const KavelSettings& settings) {
    PropertyDictionary record{{"Name", WriteText(settings.name)}, {"Number", settings.code}};
    for (const IntegerField& row : kIntegerFields) record[row.key] = settings.params.*row.field;
    for (const RealField& row : kRealFields) record[row.key] = settings.params.*row.field;
    return record;
}

void WriteCustomPresets(const std::vector<KavelSettings>& presets) {
    PropertyArray list;
    for (const KavelSettings& preset : presets) list.push_back(WritePreset(preset));
    SetAppPreference("CustomPresets", list, kDomain);
}

int32_t ReadNumber(const char* key) {
    const PropertyValue stored = GetAppPreference(key, kDomain);
    const int64_t* number = stored.As<int64_t>();
    return number ? int32_t(*number) : 0;
}

}  // namespace

std::vector<KavelSettings> GetCustomPresets() {
    std::vector<KavelSettings> presets;
    for (const PropertyValue& record : ReadList("CustomPresets")) {
        KavelSettings preset = ReadPreset(record);
        if (preset.code > 0 && preset.code < kFirstFourCharacterCode) presets.push_back(std::move(preset));
    }
    return presets;
}

std::vector<KavelSettings> GetAllPresets() {
    std::vector<KavelSettings> presets = GetBuiltInPresets();
    std::ranges::move(GetCustomPresets(), std::back_inserter(presets));
    return presets;
}

KavelSettings StoreCustomPreset(const TCFString& name, const KavelParams& params) {
    std::vector<KavelSettings> presets = GetCustomPresets();
    const int32_t known = FindCustomPreset(name);
    int32_t highest = 0;
    for (const KavelSettings& preset : presets) highest = std::max(highest, preset.code);

    KavelSettings settings{.name = name, .code = known ? known : highest + 1, .params = params};
    settings.params.presetKind = kCustomPreset;
    const auto place = std::ranges::find(presets, settings.code, &KavelSettings::code);
    if (place == presets.end()) {
        presets.push_back(settings);
    } else {
        *place = settings;
    }
    WriteCustomPresets(presets);
    return settings;
}

void RemoveCustomPreset(int32_t number) {
    std::vector<KavelSettings> presets = GetCustomPresets();
    std::erase_if(presets, [number](const KavelSettings& preset) { return preset.code == number; });
    WriteCustomPresets(presets);
}

int32_t FindCustomPreset(const TCFString& name) {
    for (const KavelSettings& preset : GetCustomPresets()) {
        if (preset.name.Compare(name, TCFString::kIgnoreCase) == 0) return preset.code;
    }
    return 0;
}

int32_t GetPreferredKind() {
    const int32_t kind = ReadNumber("PreferredPreset");
    return kind ? kind : GetStandardPreset().code;
}

void SetPreferredKind(int32_t presetKind) {
    SetAppPreference("PreferredPreset", presetKind, kDomain);
}

int32_t GetPreferredNumber() {
    return ReadNumber("PreferredCustomPreset");
}

void SetPreferredNumber(int32_t code) {
    SetAppPreference("PreferredCustomPreset", code > 0 && code < kFirstFourCharacterCode ? code : 0, kDomain);
}

KavelUploadDestination GetDestination(int32_t id) {
    const PropertyArray list = ReadList("UploadDestinations");
    if (id < 1 || size_t(id) > list.size()) return {};
    const PropertyValue& record = list[size_t(id) - 1];
    return {.name = ReadText(record, "Name"),
            .host = ReadText(record, "Host"),
            .user = ReadText(record, "User"),
            .port = ReadInteger(record, "Port"),
            .kind = ReadInteger(record, "Kind"),
            .folder = ReadText(record, "Folder")};
}

int32_t StoreDestination(const KavelUploadDestination& destination, int32_t id) {
    PropertyArray list = ReadList("UploadDestinations");
    if (id < 1 || size_t(id) > list.size()) {
        list.emplace_back();
        id = int32_t(list.size());
    }
    list[size_t(id) - 1] = PropertyDictionary{{"Name", WriteText(destination.name)},
                                              {"Host", WriteText(destination.host)},
                                              {"User", WriteText(destination.user)},
                                              {"Port", destination.port},
                                              {"Kind", destination.kind},
                                              {"Folder", WriteText(destination.folder)}};
    SetAppPreference("UploadDestinations", list, kDomain);
    return id;
}

void RemoveDestination(int32_t id) {
    if (!GetDestination(id).host.IsEmpty()) StoreDestination({}, id);
}
