#include "media/sources/Recordings.h"

#include "core/Errors.h"
#include "media/mpeg/analysis/ContainerDetection.h"
#include "platform/base/Files.h"

#include <algorithm>

namespace {

constexpr const char* kRecordingFile = ".gorimr";
constexpr const char* kGuideFile = ".gorimp";
constexpr int64_t kLeastSize = 17;
constexpr size_t kMaxNameLength = 4095;  // UTF-8 bytes, as of the titles in MP4 files

TFSSpec WithExtension(const TFSSpec& location, const char* extension) {
    return location.SetName(location.GetName().WithoutExtension() + extension);
}

/// The recording file beside a source of the same name, or inside a folder; invalid when there is none.
TFSSpec FindRecordingFile(const TFSSpec& location) {
    if (!location.IsFolder()) {
        const TFSSpec file = WithExtension(location, kRecordingFile);
        return file.Exists() ? file : TFSSpec();
    }
    std::vector<std::string> names;
    platform::ListFolder(location.GetPOSIXPath(), names);
    const auto name = std::find_if(names.begin(), names.end(), [](const std::string& name) {
        return name.ends_with(kRecordingFile) && name[0] != '.';
    });
    return name == names.end() ? TFSSpec() : location.Child(std::string_view(*name));
}

bool HoldsTransportStream(const TFSSpec& location) {
    try {
        CTransportStreamFile file(location);
        file.OpenDataFork();
        return DetectContainer(file) == ContainerKind::kTransportStream;
    } catch (const LException&) {
        return false;
    }
}

}  // namespace

std::optional<RecordingFiles> FindRecordingFiles(const TFSSpec& location) {
    const TFSSpec recording = FindRecordingFile(location);
    if (!recording.IsValid()) return {};
    for (const char* extension : {".ts", ".mpg"}) {
        const TFSSpec stream = WithExtension(recording, extension);
        if (stream.Exists()) return RecordingFiles{HoldsTransportStream(stream), recording, stream};
    }
    return {};
}

TCFDictionary CopyRecordingInfo(const TFSSpec& location) {
    const TFSSpec recording = FindRecordingFile(location);
    return recording.IsValid() ? TCFDictionary::FromFile(recording, kLeastSize) : TCFDictionary();
}

TCFDictionary CopyRecordingEPGInfo(const TFSSpec& location) {
    const TFSSpec recording = FindRecordingFile(location);
    const TFSSpec guide = WithExtension(recording.IsValid() ? recording : location, kGuideFile);
    return guide.Exists() ? TCFDictionary::FromFile(guide, kLeastSize) : TCFDictionary();
}

RecordingTitles ReadRecordingTitles(const TFSSpec& location) {
    RecordingTitles titles;
    titles.name = location.GetName().WithoutExtension();
    TCFDictionary info;
    if (!CopyRecordingInfo(location).GetDictionary("info", info)) return titles;
    if (info.GetString("recording title", titles.recordingTitle) && !titles.recordingTitle.IsEmpty())
        titles.name = titles.recordingTitle;
    if (info.GetString("episode title", titles.episodeTitle) && !titles.episodeTitle.IsEmpty())
        titles.name += " - " + titles.episodeTitle;
    titles.name = titles.name.GetUTF8CString(kMaxNameLength);
    return titles;
}
