// One export, with what the program tells the component about it.
#pragma once

#include "core/Errors.h"
#include "encoder/ExportComponent.h"
#include "encoder/presets/Presets.h"
#include "import/SourceOpening.h"

#include <algorithm>
#include <functional>
#include <string>

inline const KavelParams& GetPreset(const char (&code)[5]) {
    return std::ranges::find(GetBuiltInPresets(), int32_t(FourCC(code)), &KavelSettings::code)->params;
}

inline std::shared_ptr<Movie> OpenMovie(const std::string& path) {
    std::unique_ptr<Movie> movie;
    if (const OSStatus status = OpenMovieFromSource(TFSSpec(path), movie)) ThrowLException(status);
    return movie;
}

struct ExportJob {
    KavelParams params = GetPreset("H180");
    int32_t program = 0, audioID = 0, subtitleID = -1;
    std::vector<GorimMarker> cuts = {};
    std::vector<uint8_t> metadata = {};
    KavelPreviewProc previewProc = {};
    std::function<OSErr(int16_t message, double done)> progress = {};

    OSStatus ExportMovie(const std::string& from, const std::string& to) {
        return Open()->MovieExportToDataRef(TFSSpec(to), OpenMovie(from));
    }
    OSStatus ExportFile(const std::string& from, const std::string& to) {
        return Open()->ExportFromDataRef(TFSSpec(from), TFSSpec(to));
    }
    OSStatus ExportJoined(const std::vector<KavelEncoderSource>& sources, const std::string& to) {
        return Open()->ExportFromDataRef(KavelJoinedSourceList{sources, "Joined"}, TFSSpec(to));
    }

private:
    std::unique_ptr<KavelExportComponent> Open() {
        std::unique_ptr<KavelExportComponent> component = NewExportComponent();
        component->MovieExportSetSettingsFromAtomContainer(
            std::make_shared<const KavelSettings>(KavelSettings{.params = params}));
        component->QTSetComponentProperty(kKavelEncoderChoice, int32_t(FourCC("TcQT")));
        component->QTSetComponentProperty(kKavelProgram, program);
        component->QTSetComponentProperty(kKavelAudioID, audioID);
        component->QTSetComponentProperty(kKavelSubtitleID, subtitleID);
        component->QTSetComponentProperty(kKavelMarkers, KavelMarkerInfo{cuts, {}});
        component->QTSetComponentProperty(kKavelMetadata, KavelMetadataInfo{"Clip", metadata});
        component->QTSetComponentProperty(kKavelPreviewProc, previewProc);
        if (progress) component->MovieExportSetProgressProc(&ExportJob::Report, this);
        return component;
    }
    static OSErr Report(Movie*, int16_t message, int16_t, int32_t percentDone, void* refCon) {
        return static_cast<ExportJob*>(refCon)->progress(message, double(percentDone) / kMovieProgressDone);
    }
};
