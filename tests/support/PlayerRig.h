// A movie player without a window, over a clip whose pictures carry their number.
#pragma once

#include "Lib/AV/core/input/AVHeuristicMetaData.h"
#include "Lib/AV/player/AVMoviePlayer.h"
#include "Lib/AV/player/AVPublicInterfaceKavel.h"
#include "Lib/AV/runtime/AVTime.h"
#include "Lib/AV/video/AVImageBuffer.h"
#include "core/MediaTime.h"
#include "core/files/CBigFile.h"
#include "core/threads/BackgroundWork.h"
#include "media/mpeg/MPEGAnalysis.h"
#include "media/mpeg/StreamKinds.h"
#include "media/sources/SourceFiles.h"
#include "preview/index/GorimMPEGParserBase.h"
#include "support/NumberedClip.h"

/// Runs the main loop until the condition holds; false when it never does.
inline bool RunUntil(const std::function<bool()>& holds) {
    // A steady clock, so that setting the system's time neither shortens nor prolongs the wait.
    // The condition is tested before the first slice, so one that already holds returns without
    // running the loop.
    const auto deadline = std::chrono::steady_clock::now() + kPatience;
    for (; !holds(); platform::RunMainLoopSlice(0.002))
        if (std::chrono::steady_clock::now() > deadline) return false;
    return true;
}

// Reads a single row at half the visible height, at the middle of each of the ten columns. Pixels
// take two bytes with the brightness in the second, as in UYVY. In a picture 320 wide, bit 0 is
// read at pixel 16, byte 33, and bit 9 at pixel 304, byte 609. White at bits 0 and 2 alone gives
// 5. Ten bits reach up to 1023, after which the numbers begin again.
inline int ReadPictureNumber(const av::AVFrameVideo& frame) {
    av::AVImageBuffer& image = *frame.GetImageBuffer();
    const platform::Rect visible = image.GetVisibleRect();
    const uint8_t* row = image.GetBaseAddress() + int(visible.y + visible.height / 2) * image.GetRowBytes();
    int number = 0;
    for (int bit = 0; bit < kNumberBits; ++bit) {
        number |= (row[int(visible.x + visible.width * (bit + 0.5) / kNumberBits) * 2 + 1] > 127) << bit;
    }
    return number;
}

// Stands where the player's output would go and keeps what tests compare: numbers, times and
// beeps, not the frames themselves. The player delivers through the private overrides, while tests
// read copies taken under the lock.
class RecordingScreen : public av::AVChunkClient {
public:
    struct Picture {
        int number;
        // `cts` is the time the frame itself carries; `shownAt` is the clock in microseconds when
        // it arrived here.
        int64_t cts, shownAt;
        double shape;  // width over height
    };

    std::vector<Picture> GetPictures() {
        const std::lock_guard lock(mutex_);
        return pictures_;
    }
    /// The two fields of a frame count once.
    std::vector<int> GetNumbers() {
        // Takes no lock of its own: `GetPictures` does, and locking this mutex twice in one thread
        // is not allowed.
        std::vector<int> numbers;
        for (const Picture& picture : GetPictures()) numbers.push_back(picture.number);
        // Removes only equal neighbors, so 3, 3, 4, 4, 3 becomes 3, 4, 3 and a jump back stays
        // visible.
        numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
        return numbers;
    }
    int GetLast() {
        const std::lock_guard lock(mutex_);
        // -1 stands for no picture yet, since 0 is the number of a real one.
        return pictures_.empty() ? -1 : pictures_.back().number;
    }
    // Forgets the pictures only; beeps and the audio counters go on.
    void Clear() {
        const std::lock_guard lock(mutex_);
        pictures_.clear();
    }
    /// In seconds of the same time as the pictures.
    std::vector<double> GetBeeps() {
        const std::lock_guard lock(mutex_);
        return beeps_.beeps;
    }
    // Atomic, as they are written outside the lock and read directly by tests.
    std::atomic<int> audioCodec = 0, audioFrames = 0;
    std::atomic<int64_t> audioTime = 0;  // of all frames together

private:
    void ReceiveChunk(const av::AVDecodedVideoChunk& chunk) override {
        if (!chunk.frame) return;
        const std::lock_guard lock(mutex_);
        pictures_.push_back({ReadPictureNumber(*chunk.frame), chunk.frame->GetCTS(), av::AVMicroseconds(),
                             1 / chunk.frame->GetDisplayAspect()});
    }
    void ReceiveChunk(const av::AVDecodedAudioChunk& chunk) override {
        if (!chunk.frame) return;
        audioCodec = chunk.frame->GetCodecId();
        ++audioFrames;
        audioTime += chunk.frame->GetDuration();
        const std::lock_guard lock(mutex_);
        // `BeepFinder` counts single samples, and here those of two channels lie side by side. At
        // 48,000 Hz, sample 96,000 is therefore one second after the start of the frame.
        beeps_.Add(double(chunk.frame->GetCTS()) / kTicksPerSecond, chunk.frame->GetPCM(),
                   2.0 * chunk.frame->GetFormat().sampleRate);
    }

    std::mutex mutex_;
    std::vector<Picture> pictures_;
    BeepFinder beeps_;
};

/// A file that can be held up, and of which only a part may exist yet.
class ThrottledFile : public av::AVMovieBigFileDataSource {
public:
    using AVMovieBigFileDataSource::AVMovieBigFileDataSource;

    // Cuts the request at `GetEnd`. With `length` at 1000, a read of 188 bytes from 900 gets at
    // most 100, and one from 1200 gets none. While stalled, it answers 0 bytes wherever it is
    // asked to read.
    size_t Read(int64_t position, std::span<uint8_t> buffer) override {
        const auto available = size_t(std::max<int64_t>(GetEnd() - position, 0));
        return isStalled ? 0
                         : AVMovieBigFileDataSource::Read(position,
                                                          buffer.first(std::min(buffer.size(), available)));
    }
    int64_t GetEnd() override { return std::min<int64_t>(AVMovieBigFileDataSource::GetEnd(), length); }

    std::atomic<bool> isStalled = false;
    // The largest value leaves the end to the real file; a smaller one makes the file look as if
    // it were still growing.
    std::atomic<int64_t> length = INT64_MAX;
};

/// What the preview knows of a clip.
struct IndexedClip {
    // `info` is computed from the member `path`, as `clipPath` has been moved from by then. This
    // relies on `path` being declared before `info`.
    explicit IndexedClip(std::string clipPath)
        : path(std::move(clipPath)), info(AnalyzeMPEGStreams(TFSSpec(path)).info) {
        GorimMPEGParserBase parser;
        parser.Begin(TFSSpec(path), info);
        // The body is empty because the call itself does the work, block by block, until it
        // answers false. Only then is the index fetched.
        while (parser.ParseNextBlock()) {
        }
        const auto index = parser.Finish();
        for (const MPEGStreamInfoEntry& entry : index->GetEntries())
            entries.push_back({entry.byteOffset, entry.time});
        streamChanges = index->GetStreamChanges();
    }
    // Goes by the end of the name alone, so "m2ts" counts as well as "ts".
    bool IsTransportStream() const { return path.ends_with("ts"); }

    std::string path;
    MPSFileInfo info;
    std::vector<av::AVMovieIndexEntry> entries;
    StreamChanges streamChanges;
};

// Opens a clip as a movie, with its index as metadata, and connects the player to a
// `RecordingScreen`. Tests steer the player through `->`, hold up its input through `file` and
// read the results from `screen`.
class PlayerRig {
public:
    using Movie = av::AVPublicInterfaceKavel::Movie;

    /// The function may change how the movie is opened.
    explicit PlayerRig(const IndexedClip& clip, const std::function<void(Movie&)>& change = nullptr) {
        const bool isTS = clip.IsTransportStream();
        auto source = std::make_unique<ThrottledFile>(OpenMPEGFile(TFSSpec(clip.path)), isTS);
        // Kept before ownership moves into the movie and on to the player, so the pointer is good
        // only while they keep this source.
        file = source.get();
        Movie movie{.containerKind = isTS ? av::kContainerTransportStream : av::kContainerProgramStream,
                    .dataSource = std::move(source),
                    .metaData = std::make_shared<av::AVMovieMetaData>(clip.entries)};
        movie.metaData->SetStreamChanges(clip.streamChanges);
        // Runs when all fields are filled but before the player takes the movie, so it can replace
        // any of them.
        if (change) change(movie);
        player_ = std::make_unique<av::AVMoviePlayer>(std::make_unique<Host>(std::move(movie)));
        player_->SetChunkClient(screen);
        av::AVPIDInterface& streams = player_->GetPIDInterface();
        if (clip.info.video.codec) streams.SetStream(av::kSlotVideo, EntryOf(clip.info.video));
        // Only the first audio stream is chosen; a clip without audio or video leaves that slot
        // unset.
        if (!clip.info.audio.empty()) streams.SetStream(av::kSlotAudio, EntryOf(clip.info.audio[0]));
        streams.ApplyStreams(false);
    }

    av::AVMoviePlayer* operator->() { return player_.get(); }

    template <class Stream>
    static av::AVStreamPIDEntry EntryOf(const Stream& stream) {
        OSType codec = stream.codec;
        // Not every stream type has a `subCode`, so it is looked at only where it exists. For
        // "lpcm" it replaces the general code.
        if constexpr (requires { stream.subCode; }) codec = codec == FourCC("lpcm") ? stream.subCode : codec;
        return {stream.streamID, AVStreamKindFromCodec(codec), 0};
    }

    /// Answers the picture that ends the seek.
    int Seek(int64_t time) {
        player_->SetTime({time, av::AVMovieSetTimeRequest::kSnap | av::AVMovieSetTimeRequest::kDirect});
        EXPECT_TRUE(RunUntil([&] { return !player_->IsSeeking(); }));
        // After a timeout the test is marked as failed but still gets the last picture recorded,
        // or -1.
        return screen->GetLast();
    }
    /// Until the player stops by itself.
    std::vector<int> PlayToEnd() {
        player_->SetPaused(false);
        EXPECT_TRUE(RunUntil([&] { return player_->IsPaused(); }));
        // Includes pictures recorded before playing, such as that of a seek, unless the screen was
        // cleared.
        return screen->GetNumbers();
    }

    /// As the preview does; the rig is of no use afterwards.
    void CloseInBackground() {
        player_->LeaveMainThread();
        // Leaves `player_` null, so neither `->` nor `file` may be used from here on. `screen` is
        // shared and can still be read.
        DestroyInBackground(std::move(player_));
    }

    const std::shared_ptr<RecordingScreen> screen = std::make_shared<RecordingScreen>();
    ThrottledFile* file;

private:
    /// Leaves the person's preferences alone.
    class Host : public av::AVPublicInterfaceKavel {
    public:
        using AVPublicInterfaceKavel::AVPublicInterfaceKavel;
        av::AVPrefsInterface& GetPrefsInterface() override { return prefs_; }

    private:
        struct Prefs : av::AVPrefsInterface {
            // Only the video settings come from the usual preferences class; everything else stays
            // as `AVPrefsInterface` itself has it.
            av::AVVideoSettings GetVideoSettings() override {
                return av::AVPrefsInterfaceKavel().GetVideoSettings();
            }
        } prefs_;
    };

    // Declared last and so destroyed first, while `screen` still exists.
    std::unique_ptr<av::AVMoviePlayer> player_;
};
