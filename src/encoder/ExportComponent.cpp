/*
 * Gathers the properties of an export in an order and starts it. A property's value arrives as a
 * variant, and the type it holds picks the Set overload, which writes to order_ or to source_, the
 * description of a single source. The public calls that start an export all end in ExportSources,
 * which completes a copy of the order and passes it to RunExport. Properties therefore have to be
 * set before the start, and apart from the frame procedure they stay for the next export.
 */
#include "encoder/ExportComponent.h"

#include "encoder/SourceReaders.h"
#include "media/mp4/MP4MetadataAtom.h"

extern "C" {
#include <libavutil/log.h>
}

namespace {

// Octal 251 is the byte 0xA9. An octal escape ends after three digits, so the letters behind it
// stay letters and each tag has four bytes.
constexpr const char* kTitle = "\251nam";
constexpr const char* kEncodingTool = "\251too";

class ExportComponent : public KavelExportComponent {
public:
    OSStatus MovieExportSetSettingsFromAtomContainer(const QTAtomContainer& settings) override {
        if (!settings) return kErrBadParameter;
        order_.params = settings->params;
        return noErr;
    }

    OSStatus QTSetComponentProperty(OSType property, const KavelPropertyValue& value) override;
    std::optional<int32_t> QTGetComponentProperty(OSType property) override;

    void MovieExportSetProgressProc(MovieProgressProc proc, void* refCon) override {
        order_.progressProc = proc;
        order_.progressRefCon = refCon;
    }

    OSStatus MovieExportToDataRef(const TFSSpec& output, std::shared_ptr<Movie> movie) override;
    OSStatus ExportFromDataRef(const TFSSpec& source, const TFSSpec& output) override;
    OSStatus ExportFromDataRef(const KavelJoinedSourceList& sources, const TFSSpec& output) override;
    KavelExportReport GetReport() const override { return report_; }

private:
    OSStatus Set(OSType property, int32_t value);
    OSStatus Set(OSType property, const KavelPreviewProc& value);
    OSStatus Set(OSType property, const KavelMarkerInfo& value);
    OSStatus Set(OSType property, const KavelMetadataInfo& value);
    OSStatus ExportSources(std::span<const KavelEncoderSource> sources, const TFSSpec& output);

    ExportOrder order_;
    // Emptied when an export starts and filled through a reference by RunExport, so it tells of
    // the latest attempt.
    KavelExportReport report_;
    // A joined list brings its own sources and bypasses this one, so a program, audio or subtitle
    // ID or cut ranges set here have no effect on it.
    KavelEncoderSource source_;  // as the properties describe a single one
};

OSStatus ExportComponent::QTSetComponentProperty(OSType property, const KavelPropertyValue& value) {
    // Each overload checks that the property belongs to its type. kKavelMarkers with a plain
    // number, for instance, reaches the switch's default and gives kErrBadParameter.
    return std::visit([this, property](const auto& content) { return Set(property, content); }, value);
}

OSStatus ExportComponent::Set(OSType property, int32_t value) {
    switch (property) {
        case kKavelEncoderChoice:
            order_.encoderChoice = OSType(value);
            return noErr;
        case kKavelKeepsExisting:
            // The property says keep while the order says replace, so the sense is turned round: 0
            // makes replaces true.
            order_.replaces = value == 0;
            return noErr;
        case kKavelProgram:
            source_.programNumber = value;
            return noErr;
        case kKavelAudioID:
            source_.audioID = value;
            return noErr;
        case kKavelSubtitleID:
            source_.subtitleID = value;
            return noErr;
        case kKavelVerbose:
            // FFmpeg's log level belongs to the whole process, so this reaches beyond this
            // component.
            av_log_set_level(value ? AV_LOG_INFO : AV_LOG_QUIET);
            return noErr;
        case kKavelOverlay:  // no device here draws anything or takes power
        case kKavelPower:
            return noErr;
        default:
            return kErrBadParameter;
    }
}

OSStatus ExportComponent::Set(OSType property, const KavelPreviewProc& value) {
    if (property != kKavelPreviewProc) return kErrBadParameter;
    order_.previewProc = value;
    return noErr;
}

OSStatus ExportComponent::Set(OSType property, const KavelMarkerInfo& value) {
    if (property != kKavelMarkers) return kErrBadParameter;
    // Replaces the ranges of an earlier call; an empty list removes them all.
    source_.cutRanges.assign(value.cutRanges.begin(), value.cutRanges.end());
    return noErr;
}

OSStatus ExportComponent::Set(OSType property, const KavelMetadataInfo& value) {
    if (property != kKavelMetadata) return kErrBadParameter;
    MP4MetadataAtom atom(value.metadata);
    // A title in the metadata wins over the display name. If both are empty, no title is added.
    if (atom.GetTitle().IsEmpty() && !value.displayName.IsEmpty())
        atom.SetStringTag(kTitle, value.displayName);
    atom.SetStringTag(kEncodingTool, "Kavel");
    // The span doesn't own its bytes and atom ends with this method, so the order takes a copy.
    const std::span<const uint8_t> bytes = atom.GetAtom();
    order_.metadata.assign(bytes.begin(), bytes.end());
    order_.creationTime = value.creationTime;
    order_.coverArt = value.coverArt;
    order_.frameProc = value.frameProc;
    return noErr;
}

std::optional<int32_t> ExportComponent::QTGetComponentProperty(OSType property) {
    switch (property) {
        case kKavelTakesMPEG:
        case kKavelDecoderHelpers:
        case kKavelImplicitSBR:
            return 1;
        case kKavelMPEG2Decoder:  // the program's own choices are as good as ours
        case kKavelMPEG4Decoder:
        case kKavelH264Decoder:
        case kKavelVC1Decoder:
            return 0;
        default:
            // Tells an unknown property apart from a known one whose answer is 0.
            return std::nullopt;
    }
}

OSStatus ExportComponent::MovieExportToDataRef(const TFSSpec& output, std::shared_ptr<Movie> movie) {
    if (!movie) return kErrBadParameter;
    source_.movie = std::move(movie);
    return ExportSources({&source_, 1}, output);
}

OSStatus ExportComponent::ExportFromDataRef(const TFSSpec& source, const TFSSpec& output) {
    source_.source = source;
    // Drops the movie of an earlier MovieExportToDataRef, which would otherwise still go along
    // with this source and become order.movie.
    source_.movie = nullptr;
    return ExportSources({&source_, 1}, output);
}

OSStatus ExportComponent::ExportFromDataRef(const KavelJoinedSourceList& sources, const TFSSpec& output) {
    return ExportSources(sources.sources, output);
}

OSStatus ExportComponent::ExportSources(std::span<const KavelEncoderSource> sources, const TFSSpec& output) {
    // Comes before the checks, so that a refused call doesn't leave the previous export's report
    // standing.
    report_ = {};
    if (sources.empty()) return kErrBadParameter;
    if (!output.IsValid()) return kErrNotFound;  // its folder doesn't exist
    // Output, movie and source finder go into the copy only. It has to be made before the next
    // line, as it carries the frame procedure into this export.
    ExportOrder order = order_;
    order_.frameProc = nullptr;  // serves one export
    order.output = output;
    order.movie = sources.front().movie;
    // The span and the reference to params own nothing. Both the sources and this local order must
    // outlive every call of the function, so it must not be called after RunExport has returned.
    order.findSources = [sources, &params = order.params] {
        std::vector<ExportSource> found = MakeExportSources(sources);
        for (ExportSource& source : found) {
            // Track 0 counts as a surround track; only a negative number means none.
            source.options.audioPackets = params.surroundTrack >= 0;
            // Overrides whatever subtitle the source came with, kKavelSubtitleID included.
            if (params.subtitleTrack < 0) source.options.subtitle = -1;
        }
        return found;
    };
    return RunExport(order, report_);
}

}  // namespace

std::unique_ptr<KavelExportComponent> NewExportComponent() {
    return std::make_unique<ExportComponent>();
}
