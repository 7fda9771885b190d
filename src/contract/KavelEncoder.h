// What the program and its encoder component share: records, entry points and the export component.
//
// The component is a bundle that is loaded at run time, so nothing here is linked: the program looks the
// entry points up by name and calls the component through its virtual operations.
#pragma once

#include "core/files/TFSSpec.h"
#include "core/text/TCFString.h"

#include <algorithm>
#include <array>
#include <functional>
#include <future>
#include <memory>
#include <optional>
#include <span>
#include <type_traits>
#include <variant>
#include <vector>

namespace platform {
class Window;
}
class CHIView;
class Movie;
struct BasicMovieInfo;

constexpr const char* kEncoderComponentName = "Ostrev Kavel.component";

// ---- Presets ----

/// A preset's settings. The program copies them as they are and reads only what is marked (program).
struct KavelParams {
    int32_t presetKind;     // (program) 'Cust', or the built-in preset's code
    int32_t baseCode;       // (program) the built-in preset that a custom one was made from
    int32_t width, height;  // the largest picture in square pixels, lying; an upright one has them swapped
    double aspectRatio;     // (program) height / width that the picture is cut to; 0 keeps its shape
    double sourceAspect;    // (program) height / width that the source is taken to have; 0 as it says
    double frameRate;       // the highest; 0 keeps the source's
    int32_t videoBitRate;   // kbit/s of the largest picture at 30 frames a second, never exceeded for long
    int32_t videoBuffer;    // kbit by which a busy scene may exceed it
    int32_t profile;        // of H.264, by the standard's number: 66, 77 or 100
    int32_t audioBitRate;   // kbit/s for two channels
    int32_t surroundTrack;  // (program) -1: no second track with the source's AC-3
    int32_t subtitleTrack;  // (program) 1 on, -1 off, 0 as the item says
    int32_t uploadDestinationID;  // (program) 0: no upload
    bool operator==(const KavelParams&) const = default;
};
static_assert(std::is_trivially_copyable_v<KavelParams>);

constexpr int32_t kCustomPreset = int32_t(FourCC("Cust"));
/// What the preset popup answers for its last item.
constexpr int32_t kOpenCustomPresetDialog = -1;

struct KavelSettings {
    TCFString name = {};  // for people
    int32_t code = 0;     // built-in: four characters; custom: a number below 0x01000000 or negative
    KavelParams params{};
};

/// Of the video service, or made from one of its presets.
inline bool IsVideoSharingPreset(const KavelSettings& settings) {
    const auto isSharing = [](int32_t code) {
        return code == int32_t(FourCC("YouT")) || code == int32_t(FourCC("YoHD"));
    };
    return isSharing(settings.params.presetKind) || isSharing(settings.params.baseCode);
}

struct KavelUploadDestination {
    TCFString name = {};
    TCFString host = {};  // kind 1: the domain part of the account
    TCFString user = {};
    int32_t port = 0;  // 0 and 21: the default
    int32_t kind = 0;  // 1: the fixed media-sharing service; else the person's own server
    TCFString folder = {};
};

// ---- Sources ----

/// A range to leave out: start up to, not including, end; 90 kHz ticks or bytes.
struct GorimMarker {
    int64_t start = 0;
    int64_t end = 0;
    auto operator<=>(const GorimMarker&) const = default;
};

/// One source of a job. The metadata bytes stay the item's.
struct KavelEncoderSource {
    TFSSpec source = {};
    std::shared_ptr<Movie> movie = {};  // null when the item has none
    TCFString displayName = {};
    int32_t programNumber = 0;
    int32_t audioID = 0;                          // 0: none chosen
    int32_t subtitleID = 0;                       // -1: off
    std::vector<GorimMarker> cutRanges = {};      // ticks from the item's start
    std::vector<GorimMarker> cutByteRanges = {};  // the same places in the file
    std::span<const uint8_t> metadata = {};       // an MP4 'meta' atom
};

/// Several sources that become one output.
struct KavelJoinedSourceList {
    std::span<const KavelEncoderSource> sources;
    TCFString name = {};
};

// ---- The export component ----

/// Tells how far an export is and asks whether to go on: 0 yes, kErrCancelled stop and throw the output away,
/// kErrEndOfFile stop and keep a complete file of what there is. Called on the exporting thread at least ten
/// times a second.
using MovieProgressProc = OSErr (*)(Movie* movie, int16_t message, int16_t operation, int32_t percentDone,
                                    void* refCon);
enum MovieProgressMessage : int16_t {
    movieProgressOpen = 0,
    movieProgressUpdatePercent = 1,
    movieProgressClose = 2
};
constexpr int32_t kMovieProgressDone = 0x10000;  // percentDone counts up to this

/// Called on the exporting thread for every encoded frame, mostly without a picture (null): a new one comes a
/// few times a second. Format 32: the bytes of a pixel are ignored, red, green, blue. The picture is gone
/// after the call.
using KavelPreviewCallback = void (*)(const void* picture, OSType format, int32_t width, int32_t height,
                                      int32_t rowBytes, double pixelRatio, void* refCon,
                                      int32_t framesDecoded, int32_t framesEncoded);
struct KavelPreviewProc {
    KavelPreviewCallback callback = nullptr;
    void* refCon = nullptr;
};

struct KavelMarkerInfo {
    std::span<const GorimMarker> cutRanges = {};  // ticks from the item's start
    std::span<const GorimMarker> cutByteRanges = {};
};

struct ReaderItem;
struct ReaderStream;
/// Sees what is read of the first source, on the reading thread, until it answers false. The stream is the
/// video's, if there is one. No item follows a null one.
using KavelFrameProc = std::function<bool(const ReaderStream*, const ReaderItem*)>;

struct KavelMetadataInfo {
    TCFString displayName = {};
    std::span<const uint8_t> metadata = {};  // an MP4 'meta' atom, or nothing
    uint64_t creationTime = 0;               // seconds since 1904; 0: now
    /// A JPEG for that atom, or no bytes. It is made while the export is under way already.
    std::shared_future<std::vector<uint8_t>> coverArt = {};
    KavelFrameProc frameProc = {};  // the cover may wait for it
};

using KavelPropertyValue = std::variant<int32_t, KavelPreviewProc, KavelMarkerInfo, KavelMetadataInfo>;

/// The properties, all of class 'KaVb'. Those without a remark are an int32_t that is set.
enum KavelProperty : OSType {
    kKavelEncoderChoice = FourCC("TFal"),  // 'TcHW', 'TcQT', 'TcMC'
    kKavelPreviewProc = FourCC("TDrg"),    // KavelPreviewProc
    kKavelProgram = FourCC("TPrg"),        // of a transport stream; or the title of a disc
    kKavelAudioID = FourCC("TAid"),
    kKavelSubtitleID = FourCC("TSud"),     // -1: none
    kKavelMarkers = FourCC("TMrk"),        // KavelMarkerInfo
    kKavelMetadata = FourCC("TMet"),       // KavelMetadataInfo
    kKavelKeepsExisting = FourCC("TKep"),  // 1: the output replaces nothing
    kKavelOverlay = FourCC("TOvl"),        // these three act on all instances
    kKavelVerbose = FourCC("TVrb"),
    kKavelPower = FourCC("TPwr"),
    kKavelTakesMPEG = FourCC("TMpg"),  // from here on: read
    kKavelMPEG2Decoder = FourCC("TdM2"),
    kKavelMPEG4Decoder = FourCC("TdM4"),
    kKavelH264Decoder = FourCC("TdH2"),
    kKavelVC1Decoder = FourCC("TdV1"),
    kKavelDecoderHelpers = FourCC("TExD"),
    kKavelImplicitSBR = FourCC("TSrX"),
};

/// What an export got out of one source, cuts taken out.
struct KavelSourceReport {
    struct Stream {
        double statedSeconds = 0;
        double lostSeconds = 0;     // of those: the file doesn't hold them, or they can't be decoded
        double spoiledSeconds = 0;  // shown, but with wrong parts
    };
    size_t pieces = 1;  // so many of the job's sources were one recording, and were read as that
    Stream video = {}, audio = {};
    double breakSeconds = 0;  // where a file breaks off that doesn't say how long it is; else 0
    double gapSeconds = 0;    // where a piece is missing and nothing tells how long it was; else 0
    double pauseSeconds = 0;  // in which nothing happens; they were left out, which is no loss
    bool hasAudio = false;
    bool hidesAudio = false;      // nothing of it is heard
    bool lacksSubtitles = false;  // some of the chosen ones couldn't be read
    bool hidesSubtitles = false;  // none of the chosen ones was shown

    bool IsWhole() const {
        return std::max({video.lostSeconds, video.spoiledSeconds, audio.lostSeconds, breakSeconds,
                         gapSeconds}) <= 0 &&
               !lacksSubtitles;
    }
};

struct KavelExportReport {
    TFSSpec output = {};                          // where the result is; invalid when there is none
    bool couldNotReplace = false;                 // an earlier file, beside which the result now is
    std::vector<KavelSourceReport> sources = {};  // those that were read to their end, in order
    std::vector<TFSSpec> changedFiles = {};       // while they were read
    std::vector<TFSSpec> unreadableFiles = {};    // in places: their disks have faults

    bool IsWhole() const {
        return changedFiles.empty() && unreadableFiles.empty() &&
               std::ranges::all_of(sources, &KavelSourceReport::IsWhole);
    }
};

/// What the export settings of a job are handed over as.
using QTAtomContainer = std::shared_ptr<const KavelSettings>;

/// One instance of the component. Several may be open and export at once; each belongs to one thread at a
/// time. Destroying it closes it. No operation throws.
class KavelExportComponent {
public:
    virtual ~KavelExportComponent() = default;

    virtual OSStatus MovieExportSetSettingsFromAtomContainer(const QTAtomContainer& settings) = 0;
    /// kErrBadParameter for a property that can't be set or a value of the wrong kind.
    virtual OSStatus QTSetComponentProperty(OSType property, const KavelPropertyValue& value) = 0;
    virtual std::optional<int32_t> QTGetComponentProperty(OSType property) = 0;
    virtual void MovieExportSetProgressProc(MovieProgressProc proc, void* refCon) = 0;

    /// Each exports on the calling thread and returns when it's done. The output appears in its place when it
    /// is complete. It replaces a regular file; beside anything else it gets a number in its name. After any
    /// result but 0 and kErrEndOfFile what was there is untouched.
    virtual OSStatus MovieExportToDataRef(const TFSSpec& output, std::shared_ptr<Movie> movie) = 0;
    /// The component reads the source itself: MPEG streams, discs, DV.
    virtual OSStatus ExportFromDataRef(const TFSSpec& source, const TFSSpec& output) = 0;
    virtual OSStatus ExportFromDataRef(const KavelJoinedSourceList& sources, const TFSSpec& output) = 0;
    virtual KavelExportReport GetReport() const = 0;  // of the last export
};

/// How the component is registered.
constexpr OSType kKavelComponentType = FourCC("spit");
constexpr OSType kKavelComponentSubType = FourCC("KaVb");
constexpr OSType kKavelComponentManufacturer = FourCC("OsVt");
constexpr uint32_t kKavelComponentFlags = 0x00080000;

// ---- Entry points ----

/// The name under which a function of the component is found, and its type.
template <class Function>
struct KavelEntryPoint {
    using Type = Function;
    const char* name;
};

inline constexpr KavelEntryPoint<void()> kInitEncoderComponentLibrary{"__kv001"};
inline constexpr KavelEntryPoint<std::vector<KavelSettings>()> kGetEncoderPresets{"__kv003"};
inline constexpr KavelEntryPoint<int32_t()> kGetEncoderPresetCount{"__kv005"};
inline constexpr KavelEntryPoint<KavelSettings(int32_t index)> kGetEncoderPreset{"__kv006"};
inline constexpr KavelEntryPoint<bool(int32_t code)> kIsEncoderPresetCode{"__kv018"};
inline constexpr KavelEntryPoint<int32_t(const TCFString& name)> kFindCustomPresetByName{"__kv020"};
inline constexpr KavelEntryPoint<int32_t()> kGetPreferredPresetCode{"__kv024"};
inline constexpr KavelEntryPoint<void(int32_t presetKind)> kSetPreferredPresetCode{"__kv025"};
inline constexpr KavelEntryPoint<int32_t()> kGetPreferredCustomPresetCode{"__kv026"};
inline constexpr KavelEntryPoint<void(int32_t code)> kSetPreferredCustomPresetCode{"__kv027"};
inline constexpr KavelEntryPoint<void(const CHIView& popup, bool withCustomItem)> kSetUpPresetPopup{
    "__kv030"};
inline constexpr KavelEntryPoint<void(const CHIView& popup, int32_t code)> kSelectPresetInPopup{"__kv031"};
inline constexpr KavelEntryPoint<int32_t(const CHIView& popup)> kGetPresetFromPopup{"__kv032"};
inline constexpr KavelEntryPoint<QTAtomContainer(const KavelSettings&)> kGetExportSettingsAtomContainer{
    "__kv048"};
inline constexpr KavelEntryPoint<int32_t(const KavelParams&, int32_t deviceKind, const BasicMovieInfo&)>
    kGetPresetBitRate{"__kv060"};
inline constexpr KavelEntryPoint<KavelSettings()> kGetDefaultPreset{"__kv066"};
inline constexpr KavelEntryPoint<KavelUploadDestination(int32_t id)> kGetUploadDestination{"__kv079"};
inline constexpr KavelEntryPoint<bool(platform::Window* owner, KavelSettings&,
                                      const std::vector<int32_t>& rowCodes)>
    kRunCustomPresetDialog{"__kv100"};
/// Opens an instance of the export component; null when that isn't possible.
inline constexpr KavelEntryPoint<std::unique_ptr<KavelExportComponent>()> kOpenExportComponent{"__kv200"};
