#include "conversion/run/KavelEncoderThread.h"

#include "core/Errors.h"
#include "import/DVSource.h"
#include "media/mp4/Atoms.h"
#include "media/sources/Probes.h"
#include "platform/base/Log.h"

namespace {

/// The component reads these itself; of everything else it gets the item's movie, if that has one.
bool GoesToComponent(const TFSSpec& source) {
    return ProbeMPEGSource(source) || IsDVFile(source);
}

/// When a film was made, in seconds since 1904: most containers leave that to their file.
uint64_t GetCreationTime(const TFSSpec& source) {
    const uint64_t stated = ReadTagsOfFile(source).creationTime;
    const double modified = source.GetModificationDate();
    return stated == 0 && modified > 0 ? uint64_t(modified + kFrom1904To2001) : stated;
}

}  // namespace

KavelEncoderThread::~KavelEncoderThread() {
    if (job_.running) job_.running->store(false, std::memory_order_release);
}

void KavelEncoderThread::Run() {
    const platform::LogSubject subject(job_.output.GetName().GetUTF8CString());
    OSStatus status = noErr;
    if (const OSStatus thrown = CatchStatus("job", [&] { status = Encode(); })) status = thrown;
    platform::Log("ended with status ", status);
    if (job_.result) job_.result->store(status, std::memory_order_release);
}

OSStatus KavelEncoderThread::Encode() {
    if (job_.sources.empty()) return kErrNotFound;
    if (const OSStatus status = job_.sources.front().source.GetStatus()) return status;
    const KavelEncoderSource& first = job_.sources.front();
    const std::unique_ptr<KavelExportComponent> component = OpenExportComponent();
    if (!component) return kErrNotFound;
    const QTAtomContainer settings = GetExportSettingsAtomContainer(job_.settings);
    if (const OSStatus status = component->MovieExportSetSettingsFromAtomContainer(settings)) return status;

    component->QTSetComponentProperty(kKavelEncoderChoice, int32_t(GetEncoderChoice()));
    component->QTSetComponentProperty(kKavelKeepsExisting, int32_t(!job_.replacesOutput));
    if (job_.previewProc.callback) component->QTSetComponentProperty(kKavelPreviewProc, job_.previewProc);
    if (job_.sources.size() == 1) {
        const auto setUnlessZero = [&](OSType property, int32_t value) {
            if (value != 0) component->QTSetComponentProperty(property, value);
        };
        setUnlessZero(kKavelProgram, first.programNumber);
        setUnlessZero(kKavelAudioID, first.audioID);
        setUnlessZero(kKavelSubtitleID, first.subtitleID);
        component->QTSetComponentProperty(kKavelMarkers,
                                          KavelMarkerInfo{first.cutRanges, first.cutByteRanges});
    }
    const KavelMetadataInfo metadata{first.displayName, first.metadata, GetCreationTime(first.source),
                                     job_.coverArt, job_.frameProc};
    if (const OSStatus status = component->QTSetComponentProperty(kKavelMetadata, metadata)) return status;
    if (job_.progressProc) component->MovieExportSetProgressProc(job_.progressProc, job_.progressRefCon);

    const OSStatus status = ExportSources(*component);
    if (job_.report) *job_.report = component->GetReport();
    return status;
}

OSStatus KavelEncoderThread::ExportSources(KavelExportComponent& component) {
    const KavelEncoderSource& first = job_.sources.front();
    if (job_.sources.size() > 1)
        return component.ExportFromDataRef(KavelJoinedSourceList{job_.sources, job_.name}, job_.output);
    // The component can cancel its own opening, which may mean indexing the whole file.
    if (!first.movie || GoesToComponent(first.source))
        return component.ExportFromDataRef(first.source, job_.output);
    return component.MovieExportToDataRef(job_.output, first.movie);
}
