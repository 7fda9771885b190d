// How an item finds out what its source is and what is in it.
#include "conversion/items/ItemNames.h"
#include "conversion/items/KavelAsset.h"
#include "conversion/items/ParentalControls.h"
#include "conversion/items/SourceDescriptions.h"
#include "conversion/pictures/PreviewGenerator.h"
#include "core/Errors.h"
#include "core/MediaTime.h"
#include "core/Refusals.h"
#include "core/Texts.h"
#include "import/Microphones.h"
#include "import/MovieInspection.h"
#include "import/SourceOpening.h"
#include "import/subtitles/SubtitleFiles.h"
#include "media/TrackChoice.h"
#include "media/bitstream/CodecCodes.h"
#include "media/discs/DiscTitles.h"
#include "media/mp4/Atoms.h"
#include "media/mp4/MP4MetadataAtom.h"
#include "media/mpeg/StreamKinds.h"
#include "media/sources/Probes.h"
#include "media/sources/Recordings.h"
#include "movies/Pauses.h"
#include "movies/decode/Components.h"
#include "movies/subtitles/Subtitles.h"
#include "platform/base/FileWatch.h"
#include "platform/base/Log.h"

#include <algorithm>
#include <chrono>
#include <cmath>

namespace {

bool HasAudioDecoder(const BasicAudioInfo& audio, OSType container) {
    if (audio.streamID == kNoTrack) return false;
    if (container == FourCC("mpeg")) return platform::HasDecoder(GetDecoderName(audio.GetFormat()));
    return FindNextComponent(nullptr, {FourCC("adec"), audio.codec, 0}) != nullptr;
}

/// Takes out the tracks for which the test says so, and leaves the others in their order.
template <class Tracks, class Test>
void EraseTracks(Tracks& tracks, int32_t& count, Test test) {
    const auto end = std::remove_if(tracks.begin(), tracks.begin() + count, test);
    std::fill(end, tracks.begin() + count, typename Tracks::value_type());
    count = int32_t(end - tracks.begin());
}

/// Phones record spatial sound beside the same as stereo.
bool IsSpatialCopy(const BasicAudioInfo& audio, const BasicMovieInfo& others) {
    return audio.codec == FourCC("apac") &&
           std::any_of(others.audio.begin(), others.audio.begin() + others.audioCount,
                       [&](const BasicAudioInfo& other) { return other.language == audio.language; });
}

bool HasVideoDecoder(const BasicMovieInfo& info) {
    const OSType codec = info.video.codec;
    return info.container == FourCC("mpeg") || codec == FourCC("WRAW") || IsMPEG4ASPFourCC(codec) ||
           IsH264FourCC(codec) || FindNextComponent(nullptr, {FourCC("imdc"), codec, 0});
}

bool IsSixteenToNine(const BasicVideoInfo& video) {
    return video.width > 0 && std::abs(double(video.height) / video.width * video.pixelRatio - 0.5625) < 0.02;
}

void AddSubtitleFiles(const TFSSpec& source, BasicMovieInfo& info) {
    int32_t id = kFirstSubtitleFileID;
    for (SubtitleTrackSource& file : SubtitleFileImporter::Import(source)) {
        if (info.subtitleCount == int32_t(info.subtitles.size())) break;
        file.CheckEnd(info.duration, info.video.frameRate);
        info.subtitles[size_t(info.subtitleCount++)] = {.codec = file.codec,
                                                        .streamID = id++,
                                                        .width = file.width,
                                                        .height = file.height,
                                                        .language = file.language,
                                                        .kind = file.kind,
                                                        .name = file.name,
                                                        .damagedFile = file.GetDamagedFile()};
    }
}

double StartOfYear(int32_t year) {
    using namespace std::chrono;
    const sys_days first(std::chrono::year(year) / January / 1);
    return double(first.time_since_epoch().count()) * 86400 - kAbsoluteTimeFrom1970;
}

TCFString Text(const TCFDictionary& dictionary, const char* key) {
    TCFString text;
    dictionary.GetString(key, text);
    return text;
}

int64_t Number(const TCFDictionary& dictionary, const char* key) {
    int64_t number = 0;
    dictionary.GetSInt64(key, number);
    return number;
}

/// Those are left out, and only the whole index tells them. That of a small file is soon read.
bool MayHaveLongPauses(double duration, const TFSSpec& source) {
    constexpr int64_t kSmall = 100 << 20;
    return duration > kMostPauses && source.GetForkSize() < kSmall;
}

/// The sample tables of a long film take megabytes, and a thousand films may wait. A film whose samples lie
/// in other files has to name them.
bool CanBeOpenedAnew(const Movie& movie) {
    constexpr size_t kMaxKeptEntries = 50'000;
    size_t entries = 0;
    for (size_t i = 0; i < movie.GetTrackCount(); ++i) {
        const Track& track = movie.GetTrack(i);
        if (!track.HasMedia()) continue;
        entries += track.GetMedia().GetSamples().GetEntryCount();
        for (int32_t k = 1; k <= track.GetMedia().GetDataReferenceCount(); ++k) {
            const DataReference& data = track.GetMedia().GetDataReference(k);
            if (data.type != FourCC("hndl") && !(data.attributes & DataReference::kSelfReference))
                return false;
        }
    }
    return entries > kMaxKeptEntries;
}

}  // namespace

OSStatus KavelAsset::AnalyzeSource(const TFSSpec& source, int32_t titleOrProgram,
                                   const CFileRangeList& ranges, bool fromCameraVolume,
                                   std::shared_ptr<CBigFile> openFile) {
    source_ = source;
    titleOrProgram_ = titleOrProgram;
    fileRanges_ = ranges;
    fromCameraVolume_ = fromCameraVolume;
    openFile_ = std::move(openFile);
    const platform::LogSubject subject(source.GetNameBytes());
    TakeMissing();  // in another source
    OSStatus status = noErr;
    const platform::FileWatch watch;  // passes over bad places; the conversion tells of them
    if (const OSStatus thrown = CatchStatus("analysis", [&] { status = Analyze(); })) status = thrown;
    if (status == kErrNoUsableStream && !watch.GetUnreadableFiles().empty()) status = kErrRead;
    missing_ = TakeMissing();
    previewTime_ = movieInfo_.duration * 0.5 < 2 ? 0 : 2;
    KavelAssetPreviewGenerator::GetInstance().AddBackground(this);
    analysisStatus_.store(status, std::memory_order_release);
    return status;
}

/// Of a Blu-ray disc or HD DVD: all its clips would pass for one stream.
static bool IsImageOfUDFDisc(CBigFile& file) {
    constexpr uint8_t kStart[] = {0, 'B', 'E', 'A', '0', '1'};
    uint8_t start[sizeof kStart];
    return file.ReadAtMost(start, sizeof start, 16 * 2048) == sizeof start &&
           std::ranges::equal(start, kStart);
}

OSStatus KavelAsset::Analyze() {
    if (!source_.IsValid()) return kErrBadParameter;
    // The probes take a file that they can't open for one of another kind.
    if (!openFile_) {
        CBigFile file(source_);
        file.OpenDataFork();
        if (IsImageOfUDFDisc(file)) return Missing("reader for images of UDF discs");
    }
    sourceIdentity_ = MakeFileIdentity(source_);
    const int32_t askedTitleOrProgram = titleOrProgram_;

    CBigFile* const file = openFile_.get();
    auto [videoCD, program, transport, elementary] = ProbeMPEGSource(source_, file);
    const bool isVideoCD = videoCD.has_value(), isElementary = elementary.has_value();
    bool isProgramStream = isVideoCD || program;
    if (program && !file) {
        if (const auto recording = FindRecordingFiles(source_)) {
            isRecording_ = true;
            if (recording->isTransportStream) isProgramStream = false, transport = TransportStreamProbe{true};
        }
    }
    if (transport && transport->isRecording) isRecording_ = true;

    if (titleOrProgram_ != 0 && program && fileRanges_.empty()) {
        const TCFString name = source_.GetName();
        std::vector<DiscTitle> titles;
        if (DVDTitleSetFromVOBName(name) > 0)
            titles = ScanDVDVideoTitleSet(source_, titleOrProgram_);
        else if (HDDVDTitleSetFromEVOName(name) > 0)
            titles = ScanHDDVDTitleSet(source_, titleOrProgram_);
        if (!titles.empty()) fileRanges_ = titles.front().ranges;
    }
    if (isRecording_) GetStreamInfo();

    sourceKind_ = transport         ? kTransportStream
                  : isProgramStream ? kProgramStream
                  : isElementary    ? kElementaryStream
                                    : kMovie;
    if (isVideoCD)
        sourceSetKind_ = kVideoCDTrack;
    else if (program && CVOBFile::IsSetPartFile(source_))
        sourceSetKind_ = kTitleSetPart;
    if (program && program->isScrambled) return kErrSourceProtected;

    const bool asMPEG = isVideoCD || transport || isElementary || (program && GetExportComponentMpgOption());
    if (const OSStatus status = asMPEG ? AnalyzeMPEGSource() : AnalyzeAsMovie()) return status;

    if (movieInfo_.container != FourCC("qtmg") && !HasVideoDecoder(movieInfo_)) return kErrNoVideoDecoder;
    descriptionText_ = DescribeMovieInfo(movieInfo_, false, false);
    NameItem(askedTitleOrProgram);
    TakeRecordingMetadata();
    TakeNameFromMetadata();
    FinishUploadParameters();
    return noErr;
}

OSStatus KavelAsset::AnalyzeMPEGSource() {
    MPSAnalysis analysis = AnalyzeMPEGStreams(source_, titleOrProgram_, fileRanges_, openFile_);
    movieInfo_.video.codec = analysis.refusedVideoCodec;  // for the message
    if (!analysis) return analysis.status;
    const OSType codec = analysis.info.video.codec;
    if (codec != FourCC("WVC1") && codec != FourCC("h264") && codec != FourCC("mp4v") &&
        codec != FourCC("mpv ")) {
        return Missing("stream with pictures that can be read");
    }
    mpegInfo_ = std::move(analysis.info);
    programs_ = std::move(analysis.programs);
    undecodableAudio_ = std::move(analysis.refusedAudioCodecs);
    displayName_ = NameRecording(analysis.name, source_, programs_.size());
    titleOrProgram_ = mpegInfo_.titleOrProgram;
    movieInfo_ = MakeMovieInfo(mpegInfo_);
    const bool isPlainFile = fileRanges_.empty() && !openFile_;
    if (isPlainFile) AddSubtitleFiles(source_, movieInfo_);
    SettleTracks();

    TFSSpec folder;
    const bool inCardFolder = codec == FourCC("h264") && !openFile_ && source_.TryGetParentFSRef(folder) &&
                              folder.GetName() == "STREAM";
    if (IsSixteenToNine(movieInfo_.video)) wide_ = !fromCameraVolume_ && !inCardFolder;
    return noErr;
}

OSStatus KavelAsset::AnalyzeAsMovie() {
    const std::unique_ptr<COwnReader> reader = openFile_ ? nullptr : COwnReader::ForSource(source_);
    if (reader) {
        hasOwnReader_ = true;
        ImporterMovieInfo record;
        if (const OSStatus status = reader->Open(1)) {
            movieInfo_.video.codec = reader->GetRefusedVideoCodec();  // for the message
            if (const OSType audio = reader->GetRefusedAudioCodec()) undecodableAudio_ = {audio};
            return status;
        }
        OSStatus status = reader->GetStreamInfo(record);
        if (status == noErr && MayHaveLongPauses(record.duration, source_)) {
            std::unique_ptr<Movie> movie;
            status = reader->BuildMovie(movie);
            if (status == noErr) status = reader->GetStreamInfo(record);
        }
        if (status == kErrRead || status == kErrNoMemory) return status;
        if (status != noErr || record.video.codec == 0) {
            movieInfo_.video.codec = reader->GetRefusedVideoCodec();
            return Missing("track with pictures that can be read");
        }
        movieInfo_ = MakeMovieInfo(record, reader->GetContainer());
        SettleTracks();
        ChooseMicrophone(source_, movieInfo_);
        return noErr;
    }
    std::unique_ptr<Movie> movie;
    if (const OSStatus status = OpenMovieFromSource(source_, movie)) return status;
    movie_ = std::move(movie);
    movieBuildTried_ = true;
    if ((IsMovieProtected(*movie_) && !IsMovieAuthorized(*movie_)) || GetMovieNoSaveFlag(*movie_) != 0)
        return kErrSourceProtected;
    if (const OSStatus status = InspectMovie(*movie_, movieInfo_, true)) return status;
    SettleTracks();
    ChooseMicrophone(*movie_, movieInfo_);
    MovieFileTags tags = ReadTagsOfFile(source_);
    creationTime_ = tags.creationTime;
    metadata_ = std::move(tags.meta);
    if (!metadata_.empty()) displayName_ = MP4MetadataAtom(metadata_).GetTitle();
    if (CanBeOpenedAnew(*movie_)) {
        movie_ = nullptr;
        movieBuildTried_ = false;
    }
    return noErr;
}

/// What nothing here decodes isn't offered, and one of the others is selected.
void KavelAsset::SettleTracks() {
    std::vector<BasicAudioInfo> undecodable;
    EraseTracks(movieInfo_.audio, movieInfo_.audioCount, [&](const BasicAudioInfo& audio) {
        if (HasAudioDecoder(audio, movieInfo_.container)) return false;
        undecodable.push_back(audio);
        return true;
    });
    for (const BasicAudioInfo& audio : undecodable)
        if (!IsSpatialCopy(audio, movieInfo_)) undecodableAudio_.push_back(audio.codec);
    EraseTracks(movieInfo_.subtitles, movieInfo_.subtitleCount,
                [](const BasicSubtitleInfo& subtitle) { return !HasSubtitleDecoder(subtitle.codec); });
    ChooseTracks(movieInfo_);
}

void KavelAsset::NameItem(int32_t askedTitleOrProgram) {
    if (displayName_.IsEmpty()) {
        displayName_ =
            isRecording_ ? ReadRecordingTitles(source_).name : NameAfterDisc(source_, fromCameraVolume_);
    }
    if (askedTitleOrProgram != 0 || (programs_.size() > 1 && !isRecording_)) {
        if (displayName_.IsEmpty()) displayName_ = source_.GetName().WithoutExtension();
        displayName_ += " " + TCFString::Format(GetText(texts::kTitleNumber), titleOrProgram_);
    }
}

/// What the TV recorder noted about the programme.
void KavelAsset::TakeRecordingMetadata() {
    const TCFDictionary recording = isRecording_ ? CopyRecordingInfo(source_) : TCFDictionary();
    if (recording.IsEmpty()) return;
    constexpr int32_t kTVShow = 10, kFilm = 0;
    TCFDictionary info, guide;
    recording.GetDictionary("info", info);
    double startTime = 0;
    recording.GetAbsoluteTime("actual start time", startTime);
    int32_t mediaKind = kTVShow;
    int32_t season = 0, episode = 0;
    TCFString rating;
    MP4MovieInfo movieInfo;
    if (CopyRecordingEPGInfo(source_).GetDictionary("epg info", guide)) {
        rating = ParentalControls::MakeRatingText(int32_t(std::clamp<int64_t>(Number(guide, "FSK"), 0, 99)),
                                                  Text(guide, "TV_RATING"), Text(guide, "MPAA_RATING"),
                                                  Number(guide, "SOURCEID"));
        movieInfo.directors = Text(guide, "DIRECTOR");
        movieInfo.cast = Text(guide, "ACTORS").FindAndReplace(" , ", "\n");
        movieInfo.studio = Text(guide, "COUNTRY");
        if (Number(guide, "COLOR") == 2) {
            const TCFString year = Text(guide, "YEAR");
            if (!year.IsEmpty()) startTime = StartOfYear(year.ToLong());
            mediaKind = kFilm;
        }
        guide.GetSInt32("SEASONID", season);
        episode = Text(guide, "EPISODENUM").ToLong();
    }
    const TCFString episodeTitle = Text(info, "episode title"), description = Text(info, "description");
    MP4MetadataAtom atom;
    atom.SetMediaKind(mediaKind);
    atom.SetShowName(Text(info, "recording title"));
    atom.SetEpisodeID(episodeTitle.IsEmpty() ? Text(info, "title") : episodeTitle);
    atom.SetSeason(season);
    atom.SetEpisodeNumber(episode);
    atom.SetDescription(description);
    atom.SetLongDescription(description);
    atom.SetComment(description);
    atom.SetRating(rating);
    atom.SetNetwork(Text(recording, "channel name"));
    if (startTime != 0) atom.SetReleaseDate(startTime);
    atom.SetMovieInfo(movieInfo);
    SetMetadataAtom(atom.GetAtom());
    YouTubeParameters upload = GetUploadParameters();
    upload.description = description;
    upload.title = Text(recording, "display title");
    SetUploadParameters(upload);

    TakeRecordersCuts(recording.GetArray("markers"));
    int32_t id;
    if (recording.GetSInt32("selected audio pid", id)) SelectAudioByID(id, false);
    if (recording.GetSInt32("selected subtitle pid", id)) SelectSubtitleByID(id, false);
}

/// The recorder's index ends with the last access point, and a cut up to there takes all that follows.
void KavelAsset::TakeRecordersCuts(const platform::PropertyArray& markers) {
    MPEGStreamInfo& index = GetStreamInfo();
    const int64_t recordersEnd = index.GetDuration();
    const int64_t size = mpegInfo_.byteSize;
    index.SetEnd(mpegInfo_.container == FourCC("m2ts") ? size / 192 * 188 : size, mpegInfo_.duration);

    cutRanges_.LoadFromCFArray(markers);
    if (recordersEnd > 0 && cutRanges_.GetCount() > 0) {
        int64_t& end = cutRanges_.GetAt(cutRanges_.GetCount() - 1)->end;
        if (end >= recordersEnd) end = std::max(end, index.GetDuration());
    }
    RebuildCutByteRanges();
}

/// "Show - Episode" when the metadata has them; and what is without a show gets the item's name for one.
void KavelAsset::TakeNameFromMetadata() {
    MP4MetadataAtom atom(metadata_);
    if (!isRecording_ && !metadata_.empty()) {
        const auto either = [](const TCFString& first, const TCFString& second) {
            return first.IsEmpty() ? second : first;
        };
        const TCFString episode = either(atom.GetEpisodeID(), atom.GetTitle()),
                        show = either(atom.GetTVShow(), atom.GetArtist());
        // Our own results carry one name as both.
        const TCFString name = show.IsEmpty() || episode.IsEmpty() || show == episode
                                   ? either(show, episode)
                                   : show + " - " + episode;
        if (!name.IsEmpty()) displayName_ = name;

        const TCFString tvShow = atom.GetTVShow(), tvEpisode = atom.GetEpisodeID();
        YouTubeParameters upload = GetUploadParameters();
        upload.title =
            tvShow.IsEmpty() || tvEpisode.IsEmpty() ? either(tvShow, tvEpisode) : tvShow + " - " + tvEpisode;
        upload.description = atom.GetComment();
        SetUploadParameters(upload);
    }
    if (atom.GetTVShow().IsEmpty()) {
        atom.SetTVShow(GetDisplayName());
        SetMetadataAtom(atom.GetAtom());
    }
}

void KavelAsset::FinishUploadParameters() {
    YouTubeParameters upload = GetUploadParameters();
    if (upload.title.IsEmpty()) upload.title = GetDisplayName();
    upload.title = SanitizeUploadText(upload.title, kMaxUploadTitleLength);
    upload.description = SanitizeUploadText(upload.description, kMaxUploadDescriptionLength);
    upload.category = "Film";
    SetUploadParameters(upload);
}
