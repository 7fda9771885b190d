// Subtitle files that lie beside a movie and begin with its name.
#pragma once

#include "core/text/TCFString.h"
#include "import/subtitles/SCCFile.h"
#include "import/subtitles/SubtitleCueList.h"
#include "import/subtitles/VobSubIndex.h"
#include "media/mpeg/MPSFileInfo.h"
#include "movies/Movie.h"

/// One future track; its texts, captions or pictures.
struct SubtitleTrackSource {
    TFSSpec file;
    OSType codec = 0;          // 'SSA ', 'ASS ', 'SRT ', 'c608', 'c708' or 'SPU '
    int32_t timeScale = 1000;  // 1: times are frame numbers
    uint32_t language = 0;     // three letters in the low 24 bits; 0 unknown
    uint8_t kind = 0;          // SubtitleKind
    TCFString name;            // what else tells the file from others
    SubtitleCueList cues;
    bool breaksOff = false;  // as TextFile has it
    std::vector<SCCCaption> captions;
    // Pictures stay in their file.
    int32_t width = 0, height = 0;
    std::string header;
    std::vector<VobSubEntry> pictures;
    TFSSpec pictureFile;  // invalid when it can't be opened

    /// Notices texts that break off long before the movie ends.
    void CheckEnd(double movieSeconds, double frameRate);
    /// The file's name if some of it can't be read; else empty.
    TCFString GetDamagedFile() const;
};

struct SubtitleFileImporter {
    /// The tracks of the files beside the movie, in the order of the files' names, whatever the file system,
    /// but those with a name of their own ("Signs") behind the others. A file that can't be read has one,
    /// too, so that the others keep their numbers.
    static std::vector<SubtitleTrackSource> Import(const TFSSpec& movie,
                                                   SubtitleMode mode = SubtitleMode::kSubtitles);
};

/// Adds the track in front of the picture, of the kind that its texts were read for; 0 takes the next free
/// id. Null, and no track, when there is nothing to show.
Track* BuildSubtitleTrack(Movie& movie, SubtitleTrackSource source, uint32_t id = 0);

/// The files beside an MPEG source have ids from here on, behind those of its streams.
constexpr int32_t kFirstSubtitleFileID = 0x10000;
/// A movie with the subtitles of the file with this id, and none of the film's pictures and audio. Null when
/// there is nothing to show.
std::unique_ptr<Movie> OpenSubtitleFile(const TFSSpec& film, const MPSFileInfo& info, int32_t id);

/// Of the movie's pictures; 30 when it has none.
double GetMovieFrameRate(const Movie& movie);

/// A track of styled text out of all texts of the list. Only a 'text' track may have a size of its own.
Track& NewTimedTextTrack(Movie& movie, SubtitleCueList& cues, int32_t timeScale, uint32_t language,
                         uint32_t id = 0, int ownWidth = 0, int ownHeight = 0);
