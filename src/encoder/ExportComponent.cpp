#include "encoder/ExportComponent.h"

namespace {

class ExportComponent : public KavelExportComponent {
public:
    OSStatus MovieExportSetSettingsFromAtomContainer(const QTAtomContainer& settings) override {
        if (!settings) return kErrBadParameter;
        settings_ = *settings;
        return noErr;
    }

    OSStatus QTSetComponentProperty(OSType, const KavelPropertyValue&) override { return kErrBadParameter; }

    std::optional<int32_t> QTGetComponentProperty(OSType property) override {
        if (property == kKavelTakesMPEG) return 1;
        return std::nullopt;
    }

    void MovieExportSetProgressProc(MovieProgressProc proc, void* refCon) override {
        progressProc_ = proc;
        progressRefCon_ = refCon;
    }

    OSStatus MovieExportToDataRef(const TFSSpec&, std::shared_ptr<Movie>) override {
        return kErrNoVideoDecoder;
    }
    OSStatus ExportFromDataRef(const TFSSpec&, const TFSSpec&) override { return kErrNoVideoDecoder; }
    OSStatus ExportFromDataRef(const KavelJoinedSourceList&, const TFSSpec&) override {
        return kErrNoVideoDecoder;
    }

private:
    KavelSettings settings_;
    MovieProgressProc progressProc_ = nullptr;
    void* progressRefCon_ = nullptr;
};

}  // namespace

std::unique_ptr<KavelExportComponent> NewExportComponent() {
    return std::make_unique<ExportComponent>();
}
