// An item's tracks: which are chosen, and how players and movies know them.
#include "conversion/items/KavelAsset.h"
#include "core/AppPreferences.h"
#include "core/text/Languages.h"
#include "import/SourceOpening.h"
#include "import/subtitles/SubtitleFiles.h"
#include "media/mpeg/StreamKinds.h"

#include <utility>

namespace {

// Its ID of -2 differs from the -1 that GetVideoPID and GetSelectedSubtitleID return.
constexpr av::AVStreamPIDEntry kNoStream = {-2, av::kStreamNone, 0};

// Returns the index, or -1 if no entry has the ID; of several with the same ID the first counts.
// Entries from count on aren't looked at.
template <class Entries>
int32_t FindByID(const Entries& entries, int32_t count, int32_t id) {
    for (int32_t i = 0; i < count; ++i) {
        if (entries[size_t(i)].streamID == id) return i;
    }
    return -1;
}

av::AVStreamPIDEntry MakeEntry(int32_t id, int32_t kind, uint32_t language) {
    return {id, kind, int32_t(NormalizeLanguageCode(language))};
}

/// Enables exactly the selected of these entries' tracks, -1 for none. A movie without it keeps its tracks as
/// they are.
template <class Entries>
void EnableOnly(Movie& movie, const Entries& entries, int32_t count, int32_t selected) {
    // Tracks are looked up by stream ID, so this works for movies whose track IDs are the stream
    // IDs of the entries.
    const auto track = [&](int32_t i) { return movie.FindTrack(uint32_t(entries[size_t(i)].streamID)); };
    // Checked before anything is switched, since otherwise the loop would disable the other tracks
    // and leave none on. A selected of -1 passes and disables them all; any other must be below
    // count.
    if (selected >= 0 && !track(selected)) return;
    for (int32_t i = 0; i < count; ++i) {
        if (Track* each = track(i)) each->SetEnabled(i == selected);
    }
}

av::AVStreamPIDEntry GetEntry(const std::vector<av::AVStreamPIDEntry>& entries, int32_t index) {
    return index >= 0 && size_t(index) < entries.size() ? entries[size_t(index)] : kNoStream;
}

}  // namespace

StreamPIDLists BuildStreamPIDLists(const BasicMovieInfo& info) {
    // The lists keep the order of the info's tracks, so selectedAudio and selectedSubtitle can
    // serve as indexes into them. Video without a positive ID stays kNoStream.
    StreamPIDLists lists{kNoStream, {}, {}};
    if (info.video.streamID > 0)
        lists.video = {info.video.streamID, AVStreamKindFromCodec(info.video.codec), 0};
    for (const BasicAudioInfo& audio : info.GetAudio())
        lists.audio.push_back(
            MakeEntry(audio.streamID, AVStreamKindFromCodec(audio.GetFormat()), audio.language));
    for (const BasicSubtitleInfo& subtitle : info.GetSubtitles())
        lists.subtitles.push_back(
            MakeEntry(subtitle.streamID, AVStreamKindFromCodec(subtitle.codec), subtitle.language));
    return lists;
}

av::AVStreamPIDEntry GetSelectedAudioPIDEntry(const BasicMovieInfo& info) {
    return GetEntry(BuildStreamPIDLists(info).audio, info.selectedAudio);
}

av::AVStreamPIDEntry GetSelectedSubtitlePIDEntry(const BasicMovieInfo& info) {
    return GetEntry(BuildStreamPIDLists(info).subtitles, info.selectedSubtitle);
}

int32_t KavelAsset::GetSelectedAudioID() const {
    const int32_t selected = movieInfo_.selectedAudio;
    // Without a valid selection the answer is 0, not -1.
    return selected >= 0 && selected < movieInfo_.audioCount ? movieInfo_.audio[size_t(selected)].streamID
                                                             : 0;
}

OSType KavelAsset::GetSelectedAudioCodec() const {
    const int32_t selected = movieInfo_.selectedAudio;
    return selected >= 0 && selected < movieInfo_.audioCount ? movieInfo_.audio[size_t(selected)].codec : 0;
}

int32_t KavelAsset::FindAudioTrackByID(int32_t id) const {
    return FindByID(movieInfo_.audio, movieInfo_.audioCount, id);
}

void KavelAsset::SelectAudioByID(int32_t id, bool remember) {
    // An unknown ID becomes -1, which SelectAudioTrack ignores.
    SelectAudioTrack(FindAudioTrackByID(id), remember);
}

void KavelAsset::SelectAudioTrack(int32_t index, bool remember) {
    if (index < 0 || index >= movieInfo_.audioCount) return;
    // Comes before the comparison below, so picking the track that is already selected counts as a
    // choice too.
    movieInfo_.microphones = 0;  // from now on it's the person's choice
    if (index == movieInfo_.selectedAudio) return;
    movieInfo_.selectedAudio = index;
    const BasicAudioInfo& audio = movieInfo_.audio[size_t(index)];
    // The index must be stored by now, because ApplyTrackChoice reads it from movieInfo_.
    if (movie_) ApplyTrackChoice(*movie_);
    if (!remember) return;
    const int32_t kind = AVStreamKindFromCodec(audio.codec);
    // Format and language are saved independently, so a track of unknown language still sets the
    // preferred format, and the other way round.
    if (kind > 0 && kind != av::kStreamUnspecified) SetPreferredAudioFormat(kind);
    const auto language = int32_t(NormalizeLanguageCode(audio.language));
    if (language > 0) SetPreferredAudioLanguage(language);
}

int32_t KavelAsset::GetSelectedSubtitleID() const {
    // Three kinds of answer: -1 for subtitles turned off, 0 for turned on without a valid
    // selection, otherwise the stream ID.
    if (!subtitlesOn_) return -1;
    const int32_t selected = movieInfo_.selectedSubtitle;
    return selected >= 0 && selected < movieInfo_.subtitleCount
               ? movieInfo_.subtitles[size_t(selected)].streamID
               : 0;
}

OSType KavelAsset::GetSelectedSubtitleCodec() const {
    const int32_t selected = GetSelectedSubtitle();
    return selected >= 0 && selected < movieInfo_.subtitleCount ? movieInfo_.subtitles[size_t(selected)].codec
                                                                : 0;
}

int32_t KavelAsset::FindSubtitleByID(int32_t id) const {
    return FindByID(movieInfo_.subtitles, movieInfo_.subtitleCount, id);
}

void KavelAsset::SelectSubtitleByID(int32_t id, bool remember) {
    // A negative ID turns subtitles off, but an unknown one must change nothing. FindSubtitleByID
    // gives -1 for it, which SelectSubtitle would take as off, hence the second check.
    const int32_t index = id < 0 ? -1 : FindSubtitleByID(id);
    if (id < 0 || index >= 0) SelectSubtitle(index, remember);
}

void KavelAsset::SelectSubtitle(int32_t index, bool remember) {
    // Only too high an index is refused; a negative one means off.
    if (index >= movieInfo_.subtitleCount) return;
    // Set ahead of the early return, so confirming the present subtitles counts as choosing them.
    areSubtitlesChosen_ = true;
    if (index >= 0 && index == GetSelectedSubtitle()) return;
    subtitlesOn_ = index >= 0;
    // Turning subtitles off leaves the last index in place; subtitlesOn_ alone tells that it isn't
    // in use.
    if (subtitlesOn_) movieInfo_.selectedSubtitle = index;
    if (movie_) ApplyTrackChoice(*movie_);
    // Turning them off doesn't touch the preferred language.
    if (!subtitlesOn_ || !remember) return;
    const auto language = int32_t(NormalizeLanguageCode(movieInfo_.subtitles[size_t(index)].language));
    if (language > 0) SetPreferredSubtitlesLanguage(language);
}

// ---- Entries for the player ----

int32_t KavelAsset::GetVideoPID() const {
    return mpegInfo_.video.codec ? mpegInfo_.video.streamID : -1;
}

av::AVStreamPIDEntry KavelAsset::GetVideoPIDEntry() const {
    // Covers both the -1 for no video codec and a stream ID of 0.
    if (GetVideoPID() < 1) return kNoStream;
    return {GetVideoPID(), AVStreamKindFromCodec(mpegInfo_.video.codec), 0};
}

av::AVStreamPIDEntry KavelAsset::GetSelectedAudioPIDEntry() const {
    // The leading :: reaches the free function, which the method of the same name hides here.
    return IsMPEGAnalysed() ? ::GetSelectedAudioPIDEntry(movieInfo_) : kNoStream;
}

av::AVStreamPIDEntry KavelAsset::GetSelectedSubtitlePIDEntry() const {
    // IDs from kFirstSubtitleFileID on count as outside the source, so the player gets kNoStream
    // for them even while they are selected.
    const bool isInFile = subtitlesOn_ && GetSelectedSubtitleID() < kFirstSubtitleFileID;
    return IsMPEGAnalysed() && isInFile ? ::GetSelectedSubtitlePIDEntry(movieInfo_) : kNoStream;
}

std::vector<av::AVStreamPIDEntry> KavelAsset::GetProgramPIDs() const {
    for (const MPSProgramInfo& program : programs_) {
        if (program.number == mpegInfo_.titleOrProgram) return program.streams;
    }
    return {};
}

std::vector<int32_t> KavelAsset::FillPIDLanguageTable() const {
    // One place for each 13-bit PID, 0 to 0x1FFF, with 0 where no language is known.
    std::vector<int32_t> table(0x2000);
    bool any = false;
    const auto note = [&](int32_t id, int32_t language) {
        if (language == 0) return;
        // The mask keeps the index inside the table: 0x2051 goes to 0x51. IDs alike in their low
        // 13 bits share a place and the later one wins, subtitles over audio.
        table[size_t(id & 0x1FFF)] = int32_t(NormalizeLanguageCode(uint32_t(language)));
        any = true;
    };
    for (const MPSAudioInfo& audio : mpegInfo_.audio) note(audio.streamID, audio.language);
    for (const MPSSubtitleInfo& subtitle : mpegInfo_.subtitles) note(subtitle.streamID, subtitle.language);
    // An empty list tells the caller that no stream names a language.
    return any ? table : std::vector<int32_t>();
}

// ---- Movies ----

void KavelAsset::ApplyTrackChoice(Movie& movie) const {
    // A single audio track leaves nothing to choose and stays as the movie has it. Subtitles are
    // set even if there is just one, because they can be off.
    if (movieInfo_.audioCount > 1)
        EnableOnly(movie, movieInfo_.audio, movieInfo_.audioCount, movieInfo_.selectedAudio);
    EnableOnly(movie, movieInfo_.subtitles, movieInfo_.subtitleCount, GetSelectedSubtitle());
}

void KavelAsset::BuildMovieOnce() {
    if (movie_ || movieBuildTried_) return;
    // Set before the attempt, so a source that fails to open isn't tried again at each call. Other
    // kinds of source are marked as tried too.
    movieBuildTried_ = true;
    if (sourceKind_ != kMovie) return;
    std::unique_ptr<Movie> movie;
    OpenMovieFromSource(source_, movie);
    movie_ = std::move(movie);
    if (movie_) ApplyTrackChoice(*movie_);
}

std::unique_ptr<Movie> KavelAsset::CopyMovie() {
    BuildMovieOnce();
    if (!movie_) return nullptr;
    auto copy = DuplicateMovie(*movie_);
    // Sets the tracks anew, so the copy doesn't depend on what DuplicateMovie carries over.
    ApplyTrackChoice(*copy);
    return copy;
}

// Meant to be called repeatedly: the first call starts the indexing, later ones return until it is
// done, and the one after that takes over the movie.
void KavelAsset::OpenOwnReaderMovie() {
    if (IsMPEGAnalysed() || IsSourceIndexed()) return;
    if (!indexing_) indexing_ = std::make_unique<OwnReaderIndexing>(source_);
    if (!indexing_->IsDone()) return;
    // indexing_ is emptied before TakeResult can throw. After a failure movieBuildTried_ is still
    // unset, so the next call starts over with a new indexing.
    OwnReaderIndexing::Result result = std::exchange(indexing_, nullptr)->TakeResult();
    if (hasOwnReader_) {  // the analysis has only read the beginning
        movieInfo_.duration = result.info.duration;
        movieInfo_.video.frameRate = result.info.video.frameRate;
    }
    movie_ = std::move(result.movie);
    // Makes IsSourceIndexed answer true and keeps BuildMovieOnce from opening the source again.
    movieBuildTried_ = true;
    ApplyTrackChoice(*movie_);
}

double KavelAsset::GetOwnReaderIndexProgress() const {
    // Also 1.0 before any indexing has begun, so it doesn't prove that the source is indexed;
    // IsSourceIndexed answers that.
    return indexing_ ? indexing_->GetProgress() : 1.0;
}

bool KavelAsset::IsSourceIndexed() {
    if (IsMPEGAnalysed()) return GetStreamInfo().GetEntryCount() > 0;
    // True after BuildMovieOnce has run as well, even if no movie came of it.
    return movieBuildTried_;
}
