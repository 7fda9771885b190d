// A conversion item: one source that the person added, with everything that is needed to show, trim and
// convert it.
#pragma once

#include "Lib/YouTube/FTPClient.h"
#include "Lib/YouTube/YouTubeClient.h"
#include "conversion/EncoderComponent.h"
#include "conversion/items/GorimMarkers.h"
#include "conversion/items/OwnReaderIndexing.h"
#include "conversion/pictures/PreviewFrames.h"
#include "core/TCGImage.h"
#include "core/text/TCFString.h"
#include "import/readers/COwnReader.h"
#include "media/BasicMovieInfo.h"
#include "media/mpeg/MPEGAnalysis.h"
#include "media/mpeg/MPEGStreamInfo.h"
#include "media/mpeg/MPSFileInfo.h"
#include "media/sources/FileIdentity.h"
#include "movies/Movie.h"

#include <atomic>

/// The event that an item belongs to, and its place in it.
struct KavelAssetID {
    int32_t group = 0;
    int32_t member = 0;
    int32_t recording = 0;  // the member with which its recording begins: cameras split long ones
    bool operator==(const KavelAssetID&) const = default;
};

/// Made, asked and destroyed on the main thread. Its analysis runs on a thread of its own, during which
/// others read nothing but GetAnalysisStatus.
class KavelAsset : public YouTubeClient, public FTPClient {
public:
    enum SourceKind {
        kNotAnalysed = 0,
        kMovie = 1,
        kElementaryStream = 2,
        kProgramStream = 3,
        kTransportStream = 4
    };
    enum SourceSetKind { kSingleFile = 0, kVideoCDTrack = 1, kTitleSetPart = 2 };

    KavelAsset();  // with the person's preset; throws kErrMissingEntryPoint without the encoder component
    ~KavelAsset();
    KavelAsset(const KavelAsset&) = delete;

    KavelAssetID GetAssetID() const { return assetID_; }
    void SetAssetID(const KavelAssetID& id) { assetID_ = id; }

    // ---- The source ----

    /// Finds out what the source is and what is in it. The title of a disc or the program of a stream may be
    /// given, and the title's pieces. 0 ready; kErrBadParameter no place, kErrNoUsableStream no usable
    /// stream, kErrSourceProtected protected, kErrNoVideoDecoder no decoder for the pictures, or the error of
    /// opening it. Never throws; the answer is also the item's analysis status, set last.
    OSStatus AnalyzeSource(const TFSSpec& source, int32_t titleOrProgram = 0,
                           const CFileRangeList& ranges = {}, bool fromCameraVolume = false,
                           std::shared_ptr<CBigFile> openFile = nullptr);
    OSStatus GetAnalysisStatus() const { return analysisStatus_.load(std::memory_order_acquire); }
    /// What the analysis missed in the source, for the developers' log.
    const std::string& GetMissing() const { return missing_; }

    const TFSSpec& GetSourceSpec() const { return source_; }
    const std::shared_ptr<CBigFile>& GetOpenFile() const { return openFile_; }
    const CFileRangeList& GetFileRanges() const { return fileRanges_; }
    /// The desktop's picture for the source; empty when it has none. Throws kErrNotFound for one that is
    /// gone.
    const platform::Image& GetSourceIcon();
    /// Finds the source again after its volume was mounted anew.
    void RefreshSourceLocation();
    /// Since it was analyzed.
    bool HasSourceChanged() const;
    SourceKind GetSourceKind() const { return sourceKind_; }
    SourceSetKind GetSourceSetKind() const { return sourceSetKind_; }
    bool IsRecording() const { return isRecording_; }
    bool IsMPEGAnalysed() const { return mpegInfo_.container != 0; }
    bool IsAnalysedByOwnReader() const { return IsMPEGAnalysed() || hasOwnReader_; }
    int32_t GetProgramNumber() const { return titleOrProgram_; }
    const std::vector<MPSProgramInfo>& GetPrograms() const { return programs_; }
    const BasicMovieInfo& GetMovieInfo() const { return movieInfo_; }
    const MPSFileInfo& GetMPSFileInfo() const { return mpegInfo_; }
    OSType GetVideoCodec() const { return movieInfo_.video.codec; }
    /// When the film was taken, as it says itself: seconds since 1904, or 0.
    uint64_t GetCreationTime() const { return creationTime_; }
    /// Audio formats that nothing here decodes; the item converts without them.
    const std::vector<OSType>& GetUndecodableAudioFormats() const { return undecodableAudio_; }
    const TCFString& GetDescriptionText() const { return descriptionText_; }
    void SetDescriptionText(const TCFString& text) { descriptionText_ = text; }

    /// What the row shows and the output is called: the name given, the show's, or the file's.
    TCFString GetDisplayName(bool* typedByUser = nullptr) const;
    /// A film is also titled as the person calls it. A series and its episode keep their names.
    void SetDisplayName(const TCFString& name, bool typedByUser);

    const std::vector<uint8_t>& GetMetadataAtom() const { return metadata_; }
    void SetMetadataAtom(std::span<const uint8_t> atom);
    bool IsTVShow() const;
    /// The person gave it a name, a description or a cover that no conversion has used yet.
    bool IsDescriptionEdited() const { return descriptionEdited_; }
    void SetDescriptionEdited(bool edited) { descriptionEdited_ = edited; }

    // ---- The output ----

    const TFSSpec& GetOutputSpec() const { return output_; }
    /// A folder, or a file whose name the result takes.
    void SetOutputSpec(const TFSSpec& output) {
        output_ = output;
        hasOutputFolder_ = output.MayBeFolder();  // its disk may be silent now
    }
    bool HasOutputFolder() const { return hasOutputFolder_; }
    /// Perhaps with its disk.
    bool IsOutputFolderGone() const { return hasOutputFolder_ && !output_.MayBeFolder(); }
    /// The folder that was named takes no new files.
    bool IsOutputFolderLocked() const;
    bool ShouldReplaceOutput() const { return replaceOutput_; }
    void SetReplaceOutput(bool replace) { replaceOutput_ = replace; }
    TCFString GetOutputExtension() const;                                           // ".mp4" or ".m4v"
    double GetEstimatedSize() const { return GetEstimatedSize(settings_.params); }  // bytes
    double GetEstimatedSize(const KavelParams& params) const;

    const KavelSettings& GetSettings() const { return settings_; }
    void SetSettings(const KavelSettings& settings, bool revalidate = false);
    int32_t GetPresetCode() const { return settings_.code; }
    const TCFString& GetPresetName() const { return settings_.name; }
    /// Nothing for a code that no preset has, or the one it has unless forced.
    void SelectPreset(int32_t code, bool force = false, bool revalidate = false);
    /// For a new item whose preset a script names: as if that had been the person's when it was made.
    void BeginWithPreset(int32_t code);
    /// The chosen subtitles count, whatever the preset says.
    void LetSubtitlesPass();
    bool IsPSPPreset() const;  // or a custom one made from it
    /// A preset for the video-sharing service needs an account; without one the item gets another preset.
    void RevalidatePreset(bool mayAskPerson = true);

    bool WantsYouTubeUpload() const { return IsVideoSharingPreset(settings_) && !IsYouTubeUploading(); }
    bool HasYouTubeParameters() const;
    bool IsWithinYouTubeLimits() const;  // below 15 minutes and not above 2 GB
    bool WantsFTPUpload() const { return settings_.params.uploadDestinationID != 0 && !IsFTPUploading(); }

    /// The shape (height / width) that the row's switch forces on the output; it counts when the switch is
    /// on.
    double GetCustomAspect() const { return customAspect_; }
    void SetCustomAspect(double aspect) { customAspect_ = aspect; }
    bool HasCustomAspect() const { return wide_; }

    bool IsConverting() const { return converting_; }
    void SetConverting(bool converting) { converting_ = converting; }
    bool IsLocked() const { return locked_; }
    void SetLocked(bool locked) { locked_ = locked; }

    // ---- Tracks ----

    int32_t GetAudioTrackCount() const { return movieInfo_.audioCount; }
    int32_t GetSelectedAudioTrack() const { return movieInfo_.selectedAudio; }
    int32_t GetSelectedAudioID() const;            // 0 when there is none
    OSType GetSelectedAudioCodec() const;          // 0 when there is none
    int32_t FindAudioTrackByID(int32_t id) const;  // -1 when there is none
    /// With `remember` the next items choose by this one's format and language.
    void SelectAudioTrack(int32_t index, bool remember = true);
    void SelectAudioByID(int32_t id, bool remember = true);

    int32_t GetSubtitleCount() const { return movieInfo_.subtitleCount; }
    int32_t GetSelectedSubtitle() const { return subtitlesOn_ ? movieInfo_.selectedSubtitle : -1; }
    int32_t GetSelectedSubtitleID() const;  // -1 while they are off
    OSType GetSelectedSubtitleCodec() const;
    int32_t FindSubtitleByID(int32_t id) const;
    void SelectSubtitle(int32_t index, bool remember = true);  // below 0: off
    void SelectSubtitleByID(int32_t id, bool remember = true);

    // For playback of MPEG sources; other sources have no such entries.
    int32_t GetVideoPID() const;
    av::AVStreamPIDEntry GetVideoPIDEntry() const;
    av::AVStreamPIDEntry GetSelectedAudioPIDEntry() const;
    av::AVStreamPIDEntry GetSelectedSubtitlePIDEntry() const;
    std::vector<av::AVStreamPIDEntry> GetProgramPIDs() const;  // of the selected program
    /// The languages of all audio and subtitle streams by the low 13 bits of their ids; empty when none has
    /// one.
    std::vector<int32_t> FillPIDLanguageTable() const;

    /// Null until it was built. Waiting items of long films have none.
    const std::shared_ptr<Movie>& GetMovie() const { return movie_; }
    /// A movie of its own with exactly the chosen tracks enabled; null for MPEG sources and when there is
    /// none.
    std::unique_ptr<Movie> CopyMovie();
    /// Has a source's movie built off the main thread, and takes it once that is done: to be called until
    /// IsSourceIndexed. Throws why the source can't be read.
    void OpenOwnReaderMovie();
    void CancelOwnReaderMovie() { indexing_ = nullptr; }
    double GetOwnReaderIndexProgress() const;
    bool IsSourceIndexed();

    // ---- Cuts and durations ----

    const GorimMarkers& GetCutRanges() const { return cutRanges_; }
    void SetCutRanges(const GorimMarkers& ranges);
    const GorimMarkers& GetMarkers() const { return cutByteRanges_; }  // the same as places in the file
    void SetMarkers(const GorimMarkers& ranges) { cutByteRanges_ = ranges; }
    bool AreMarkersEdited() const { return markersEdited_; }
    void SetMarkersEdited(bool edited) { markersEdited_ = edited; }
    double GetDuration() const { return movieInfo_.duration; }  // seconds
    double GetEffectiveDuration() const;                        // after the cuts
    int64_t GetDuration90k() const;
    int64_t GetStartTime() const;  // 90 kHz
    /// The source's index, loaded on first use.
    MPEGStreamInfo& GetStreamInfo();
    void SetStreamInfo(std::unique_ptr<MPEGStreamInfo> index);

    // ---- Preview ----

    // Pictures are made on a thread of their own. Nobody waits for them: the generator tells when one is
    // there.

    /// Cut to the output's shape. Without a picture yet it is asked for, or begun at once.
    TCGImage GetPreviewImage(bool makeNow);
    /// The same for another thread, which waits as long as it takes. It outlives the item. Given a job's
    /// frame procedure, it may set that and wait for its frames.
    BackgroundTask<TCGImage>::Work PreparePreviewImage(KavelFrameProc* frameProc) const;
    double GetPreviewTime();
    void SetPreviewTime(double seconds);
    bool HasPreview() const { return previewPending_; }  // asked for and not yet made
    const TCGImage& GetCustomThumbnail() const { return customThumbnail_; }
    void SetCustomThumbnail(const TCGImage& picture) { customThumbnail_ = picture; }
    void RequestPreview();
    void MakePreview();

private:
    friend class KavelAssetPreviewGenerator;

    OSStatus Analyze();
    OSStatus AnalyzeMPEGSource();
    OSStatus AnalyzeAsMovie();
    void SettleTracks();
    void SwitchSubtitlesAsPreset();
    void NameItem(int32_t askedTitleOrProgram);
    void TakeRecordingMetadata();
    void TakeRecordersCuts(const platform::PropertyArray& markers);
    void TakeNameFromMetadata();
    void FinishUploadParameters();
    void BuildMovieOnce();
    void ApplyTrackChoice(Movie& movie) const;
    void RebuildCutByteRanges();
    void MakePreviewIfNeeded();
    bool HasReaderPictures() const { return hasOwnReader_ && !movie_; }
    BackgroundTask<PreviewFrame>::Work PreparePreviewFrame() const;
    bool TakePreview();  // false while it is still being made

    KavelAssetID assetID_;
    KavelSettings settings_;

    TFSSpec source_;
    TFileCache sourceIdentity_;
    platform::Image icon_;
    std::shared_ptr<CBigFile> openFile_;
    CFileRangeList fileRanges_;
    std::atomic<OSStatus> analysisStatus_ = kErrNotHandled;
    std::string missing_;
    SourceKind sourceKind_ = kNotAnalysed;
    SourceSetKind sourceSetKind_ = kSingleFile;
    bool isRecording_ = false;
    bool fromCameraVolume_ = false;
    int32_t titleOrProgram_ = 0;
    BasicMovieInfo movieInfo_;
    uint64_t creationTime_ = 0;
    MPSFileInfo mpegInfo_;
    std::vector<MPSProgramInfo> programs_;
    std::vector<OSType> undecodableAudio_;
    bool hasOwnReader_ = false;
    std::unique_ptr<OwnReaderIndexing> indexing_;
    std::shared_ptr<Movie> movie_;
    bool movieBuildTried_ = false;
    std::unique_ptr<MPEGStreamInfo> streamIndex_;

    TCFString descriptionText_;
    TCFString displayName_;
    bool displayNameTyped_ = false, descriptionEdited_ = false;
    std::vector<uint8_t> metadata_;

    TFSSpec output_;
    bool hasOutputFolder_ = false, replaceOutput_ = false;
    double customAspect_ = 0;
    bool wide_ = false;
    bool subtitlesOn_ = false, areSubtitlesChosen_ = false;
    bool converting_ = false;
    bool locked_ = false;

    GorimMarkers cutRanges_, cutByteRanges_;
    bool markersEdited_ = false;

    TCGImage previewImage_;
    std::unique_ptr<BackgroundTask<PreviewFrame>> previewTask_;
    double previewTime_ = 0;     // seconds; below 0: to be taken from previewOffset_
    int64_t previewOffset_ = 0;  // of the picture in an MPEG source
    bool previewMade_ = false;
    bool previewPending_ = false;
    bool previewFailed_ = false;  // drawing alone doesn't try again
    TCGImage customThumbnail_;
};

/// The streams of an MPEG source's layout as a player names them.
struct StreamPIDLists {
    av::AVStreamPIDEntry video;
    std::vector<av::AVStreamPIDEntry> audio, subtitles;
};
StreamPIDLists BuildStreamPIDLists(const BasicMovieInfo& info);
av::AVStreamPIDEntry GetSelectedAudioPIDEntry(const BasicMovieInfo& info);
av::AVStreamPIDEntry GetSelectedSubtitlePIDEntry(const BasicMovieInfo& info);

/// The preset for new items: the one that the person chose last. Presets for the video-sharing service only
/// when allowed.
KavelSettings SelectDefaultPreset(bool allowVideoSharing);

/// "01:02:05", without seconds "01:02".
TCFString FormatDuration(double seconds, bool withSeconds);
