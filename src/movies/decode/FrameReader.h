// The one pipeline from packets to frames, audio and subtitles: for movies and for MPEG sources.
#pragma once

#include "core/MediaTime.h"
#include "core/files/CBigFile.h"
#include "media/discs/CFileRangeList.h"
#include "movies/Movie.h"
#include "platform/codecs/Decoders.h"

class PacketSource;
class SubtitleContent;  // movies/subtitles/Subtitles.h draws it

/// The reader's times count in this many parts of a second. The lengths of all usual frames (30,000/1,001 a
/// second, too), audio samples, milliseconds and ticks of 90 kHz are whole numbers of them.
inline constexpr int64_t kReaderTimeScale = 705'600'000;
inline constexpr int64_t kReaderTimePerTick = kReaderTimeScale / kTicksPerSecond;

/// Seventy years: clocks that nobody has set begin in 1970, and may be set meanwhile. Times from files are
/// held within it, so that their sums and differences can't overflow.
inline constexpr int64_t kMaxReaderTime = kReaderTimeScale * 86'400 * 365 * 70;

struct ReaderTimeRange {
    int64_t start = 0, end = 0;  // the end is not part of it
    bool operator==(const ReaderTimeRange&) const = default;
};

/// What a decoder of audio remembers when a source ends.
struct AudioEnd {
    platform::CodecParameters codec;
    platform::Packet lastPacket;
};

struct ReaderOptions {
    /// Ids of tracks, or stream ids of an MPEG source. 0: the main video, the first other that is enabled (of
    /// pictures and audio else the first, of subtitles else none); -1: none.
    int32_t video = 0, audio = 0, subtitle = 0;
    /// The chosen audio's coded frames come out too, besides the decoded audio.
    bool audioPackets = false;
    /// Left out, as if the source had never held them. Source times; in order, not overlapping.
    std::vector<ReaderTimeRange> cuts = {};
    /// Leaves out the little audio that many files have before their first picture, so that pictures come in
    /// even steps from time 0 on.
    bool fromFirstPicture = false;
    /// Of the source that is heard before this one. Where a camera went on in another file, the first audio
    /// frame is whole only behind that file's last one.
    AudioEnd audioBefore = {};
    /// For a look at single frames. After a seek those from the key frame on come out too, so that the caller
    /// can bound the work; frames that nothing refers to are decoded only around the time that was sought.
    bool skims = false;
    platform::VideoDecoderOptions decoder = {};
};

/// A stream that was chosen.
struct ReaderStream {
    int32_t id = 0;
    platform::CodecParameters codec;  // as its container tells; pictures and audio say what they really are
    OSType format = 0;                // the codec's code
    uint32_t language = 0;            // three lower-case letters in the low 24 bits; 0 none
    bool hasExactTimes = false;       // its timestamps are neither rounded nor made from byte counts
    double frameRate = 0;             // 0 unknown
    int64_t start = 0;                // of its first picture, in a movie
    /// How a player turns the coded picture: mirrored left to right first, then clockwise by 0, 90, 180 or
    /// 270.
    int rotation = 0;
    bool mirrored = false;
    /// Width over height of the shown picture, turned as above; 0 when only the frames tell.
    double displayAspect = 0;
};

struct ReaderItem {
    enum class Kind { kPicture, kAudio, kSubtitle, kAudioPacket };

    Kind kind = Kind::kPicture;
    int64_t time = 0, duration = 0;  // from the start of what is read, cuts taken out
    platform::VideoFrame picture;    // as the decoder made it: its own layout and memory
    platform::AudioFrame audioFrame;
    platform::Packet packet;
    std::shared_ptr<const SubtitleContent> subtitle;  // null: nothing is shown from this time on
};

/// Cuts are taken out.
struct StreamLoss {
    int64_t statedTime = 0;
    int64_t lostTime = 0;     // of that: it isn't in the file, or can't be decoded
    int64_t spoiledTime = 0;  // shown, but with wrong parts
};

/// What a source promised and didn't give.
struct ReaderLoss {
    StreamLoss video = {}, audio = {};
    /// Where the file breaks off, when nothing tells how long it should be; else 0. In source time.
    int64_t breakTime = 0;
    /// Where a piece is missing and nothing tells how long it was; else 0. In source time.
    int64_t gapTime = 0;
    int64_t pauseTime = 0;            // was left out, see movies/Pauses.h
    bool isAudioUndecodable = false;  // not one of its packets; this doesn't count as lost time
    bool lacksSubtitles = false;
};

/// An MPEG program, transport or elementary stream, one file or the title of a disc.
struct MPEGSource {
    TFSSpec location;
    int32_t titleOrProgram = 0;
    CFileRangeList ranges;               // empty: the whole file, or the title's own pieces
    std::shared_ptr<CBigFile> openFile;  // optional
    /// Has the chosen subtitles, when they lie in a file of their own.
    std::shared_ptr<const Movie> subtitles = {};
};

/// Delivers what the chosen streams hold, in the order of time, in one pass.
///
///     auto reader = FrameReader::Open(movie, {.audio = 2, .subtitle = -1});
///     while (std::optional<ReaderItem> item = reader->Read())
///         if (item->kind == ReaderItem::Kind::kPicture) Encode(item->picture, item->time);
///
/// - Pictures: each lasts until the next one; in a gap between edits the last one stays. One that stays long
///   comes again when the subtitle on it changes.
/// - Audio: without gaps or overlaps from time 0 on, so that counting samples is enough. Where the source has
/// none,
///   there is silence.
/// - Subtitles come before the first picture that they lie on, unless the source itself is late.
///
/// One thread at a time uses a reader, any thread may. It keeps a copy of the movie, so what happens to the
/// movie afterwards doesn't matter. Memory stays flat, however long the movie is.
class FrameReader {
public:
    /// Both throw when a chosen stream doesn't exist (kErrBadParameter) or can't be decoded
    /// (kErrNoVideoDecoder), or the file's error.
    static std::unique_ptr<FrameReader> Open(const Movie& movie, const ReaderOptions& options = {});
    static std::unique_ptr<FrameReader> Open(const MPEGSource& source, const ReaderOptions& options = {});
    ~FrameReader();

    /// Null when no such stream was chosen or found.
    const ReaderStream* GetVideo() const;
    const ReaderStream* GetAudio() const;
    const ReaderStream* GetSubtitle() const;
    int64_t GetDuration() const;  // cuts taken out
    /// How large the pictures get behind the first one, in two of these places at least: streams begin small.
    /// Nothing where they can't change, or that can't be told at once. Before anything is read.
    platform::CodedShape FindLaterShape(int places);
    /// Whether the audio has several channels here or there: broadcasts that begin in mono go on in stereo.
    /// Before anything is read.
    bool HasStereo();

    /// None at the end, after Cancel, and when the source can't be read any more: GetStatus tells.
    std::optional<ReaderItem> Read();
    /// The next picture is the one that is shown at this time, the next audio begins exactly there.
    void Seek(int64_t time);

    ReaderLoss GetLoss() const;  // when all was read, without a seek
    AudioEnd GetAudioEnd() const;
    OSStatus GetStatus() const;  // kErrCancelled after Cancel, kErrRead for a read error, else 0
    void Cancel();               // on any thread; the reader is of no use afterwards

private:
    struct Implementation;
    explicit FrameReader(std::unique_ptr<Implementation> implementation);
    std::unique_ptr<Implementation> implementation_;
};
