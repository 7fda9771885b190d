#include "core/Errors.h"
#include "movies/MovieOpening.h"
#include "movies/TimeScale.h"
#include "movies/decode/FrameReader.h"
#include "support/DecodingTimes.h"
#include "support/Frames.h"
#include "support/Tools.h"

#include <cmath>
#include <cstring>
#include <numbers>
#include <random>
#include <thread>

namespace {

std::unique_ptr<Movie> OpenMovie(const std::string& path) {
    return NewMovieFromDataRef(DataReference::ForFile(TFSSpec(path)));
}

/// All that a reader delivers, put together.
struct Film {
    std::vector<uint8_t> pictures, audio;
    std::vector<double> times;  // of the pictures, in seconds
    size_t pictureSize = 0;
    double pictureEnd = 0, audioEnd = 0;
};

Film ReadAll(FrameReader& reader) {
    Film film;
    while (const std::optional<ReaderItem> item = reader.Read()) {
        const double time = double(item->time) / kReaderTimeScale,
                     end = time + double(item->duration) / kReaderTimeScale;
        if (item->kind == ReaderItem::Kind::kPicture) {
            film.times.push_back(time);
            EXPECT_GE(time + 1e-9, film.pictureEnd);
            film.pictureEnd = end;
            AppendPicture(film.pictures, item->picture);
            film.pictureSize = film.pictures.size() / film.times.size();
        } else if (item->kind == ReaderItem::Kind::kAudio) {
            EXPECT_NEAR(time, film.audioEnd, 1e-9);
            film.audioEnd = end;
            AppendAudio(film.audio, item->audioFrame);
        }
    }
    EXPECT_EQ(reader.GetStatus(), noErr);
    return film;
}

std::vector<double> ProbeTimes(const std::string& path) {
    std::vector<double> times;
    for (const ProbeRow& row : Probe(path, "-select_streams v:0 -show_frames"))
        times.push_back(std::stod(row.at("best_effort_timestamp_time")));
    return times;
}

struct Clip {
    const char* name;
    const char* coding;
    int samplesBefore = 0;  // that older judges play although they lie before the start
};

class FrameReaderTest : public testing::TestWithParam<Clip> {
protected:
    ScratchFolder scratch_;
};

TEST_P(FrameReaderTest, DecodesWhatTheForeignDecoderDoes) {
    const std::string path = MakeClip(scratch_ / GetParam().name, GetParam().coding);
    const auto reader = FrameReader::Open(*OpenMovie(path));
    const Film film = ReadAll(*reader);
    EXPECT_TRUE(
        SameBytes(film.pictures, FFmpegBytes("-i " + path + " -map v:0 -fps_mode passthrough -f rawvideo")));
    const std::vector<double> times = ProbeTimes(path);
    ASSERT_EQ(film.times.size(), times.size());
    for (size_t i = 0; i < times.size(); ++i) ASSERT_NEAR(film.times[i], times[i], 0.0006) << i;

    // The judge adds the rest of the last coded frame, which the file says isn't part of the audio.
    const std::string format = reader->GetAudio()->codec.codec == "aac" ? "f32le" : "s16le";
    std::vector<uint8_t> audio =
        FFmpegBytes("-i " + path + " -map a:0 -f " + format + " -acodec pcm_" + format);
    const size_t before = size_t(GetParam().samplesBefore) * 4;
    if (audio.size() >= film.audio.size() + before)
        audio.erase(audio.begin(), audio.begin() + ptrdiff_t(before));
    ASSERT_GE(audio.size() + 64, film.audio.size());
    EXPECT_LT(audio.size(), film.audio.size() + 2048 * 8);
    audio.resize(film.audio.size());
    EXPECT_TRUE(SameBytes(film.audio, audio));
}

INSTANTIATE_TEST_SUITE_P(
    Clips, FrameReaderTest,
    testing::Values(Clip{"reordered.mp4", "-c:v libx264 -bf 3 -g 12 -c:a aac"},
                    Clip{"plain.mov", "-c:v mjpeg -pix_fmt yuvj422p -c:a pcm_s16le"},
                    Clip{"wavelets.mp4", "-c:v jpeg2000 -c:a aac"},
                    Clip{"varying.mp4",
                         "-vf select='not(mod(n\\,3))+eq(n\\,10)' -fps_mode vfr -c:v libx264 -c:a aac"},
                    Clip{"fragmented.mp4", "-c:v libx264 -c:a aac -movflags frag_keyframe+delay_moov", 1024},
                    Clip{"windows.asf", "-c:v wmv2 -c:a pcm_s16le"}),
    [](const auto& info) {
        return std::string(info.param.name).substr(0, std::string(info.param.name).find('.'));
    });

constexpr int64_t kSecond = kReaderTimeScale;

std::vector<uint8_t> PictureAt(const Film& film, size_t index) {
    const auto start = film.pictures.begin() + ptrdiff_t(index * film.pictureSize);
    return {start, start + ptrdiff_t(film.pictureSize)};
}

/// The picture on screen and the audio heard from this time on.
void ExpectAfterSeek(FrameReader& reader, const Film& film, double time, int bytesPerSample) {
    SCOPED_TRACE(time);
    reader.Seek(std::llround(time * kSecond));
    const auto next = std::upper_bound(film.times.begin(), film.times.end(), time + 1e-9);
    const size_t index = size_t(std::max<ptrdiff_t>(next - film.times.begin(), 1) - 1);
    bool hasPicture = false, hasAudio = !reader.GetAudio();
    while (!hasPicture || !hasAudio) {
        const std::optional<ReaderItem> item = reader.Read();
        ASSERT_TRUE(item);
        if (item->kind == ReaderItem::Kind::kPicture && !std::exchange(hasPicture, true)) {
            EXPECT_NEAR(double(item->time) / kSecond, film.times[index], 1e-6);
            std::vector<uint8_t> picture;
            AppendPicture(picture, item->picture);
            EXPECT_TRUE(SameBytes(picture, PictureAt(film, index)));
        } else if (item->kind == ReaderItem::Kind::kAudio && !std::exchange(hasAudio, true)) {
            EXPECT_NEAR(double(item->time) / kSecond, time, 1e-4);
            std::vector<uint8_t> audio;
            AppendAudio(audio, item->audioFrame);
            const size_t start =
                size_t(std::llround(time * item->audioFrame.sampleRate)) * size_t(bytesPerSample);
            ASSERT_LE(start + audio.size(), film.audio.size());
            EXPECT_TRUE(SameBytes(audio, {film.audio.begin() + ptrdiff_t(start),
                                          film.audio.begin() + ptrdiff_t(start + audio.size())}));
        }
    }
}

TEST(FrameReader, SeeksToTheFrameAndTheSample) {
    struct {
        const char *name, *coding;
        int bytesPerSample;
    } const clips[] = {{"a.mp4", "-c:v libx264 -bf 3 -g 25 -c:a aac -aac_pns 0", 4},
                       // Its pages tell when they end, and the last one nothing.
                       {"a.ogv", "-c:v libtheora -g 25 -c:a flac", 2}};
    for (const auto& clip : clips) {
        SCOPED_TRACE(clip.name);
        ScratchFolder scratch;
        const std::string path = MakeClip(scratch / clip.name, clip.coding, 6);
        const std::unique_ptr<Movie> movie = OpenMovie(path);
        const Film film = ReadAll(*FrameReader::Open(*movie));
        const auto reader = FrameReader::Open(*movie);
        for (const double time : {3.0, 1.48, 1.5, 0.0, 5.5, 0.999, 4.04, 2.0, 5.92})
            ExpectAfterSeek(*reader, film, time, clip.bytesPerSample);
        EXPECT_TRUE(
            SameBytes(PictureAt(film, 101), FFmpegBytes("-ss 4.04 -i " + path + " -frames:v 1 -f rawvideo")));
        reader->Seek(0);
        EXPECT_TRUE(SameBytes(ReadAll(*reader).audio, film.audio));
    }
}

TEST(FrameReader, LeavesOutWhatIsCut) {
    // The second has no key pictures but is renewed piece by piece.
    for (const std::string coding : {"-g 25", "-g 25 -x264-params intra-refresh=1"}) {
        SCOPED_TRACE(coding);
        ScratchFolder scratch;
        const std::string path = MakeClip(scratch / "a.mov", "-c:v libx264 -c:a pcm_s16le " + coding, 4);
        const std::unique_ptr<Movie> movie = OpenMovie(path);
        const Film film = ReadAll(*FrameReader::Open(*movie));
        // From the start, over a key frame, and to the end.
        const ReaderOptions options{
            .cuts = {{0, kSecond / 5}, {kSecond, kSecond * 5 / 2}, {kSecond * 7 / 2, kSecond * 100}}};
        const auto reader = FrameReader::Open(*movie, options);
        EXPECT_EQ(reader->GetDuration(), kSecond * 9 / 5);
        Film cut = ReadAll(*reader);
        std::vector<uint8_t> pictures, audio;
        for (const auto& [start, end] : {std::pair(0.2, 1.0), std::pair(2.5, 3.5)}) {
            for (size_t i = 0; i < film.times.size();
                 ++i) {  // a picture that is cut through is seen for the rest
                if (film.times[i] >= end - 0.001 || film.times[i] + 0.04 <= start + 0.001) continue;
                const std::vector<uint8_t> picture = PictureAt(film, i);
                pictures.insert(pictures.end(), picture.begin(), picture.end());
            }
            audio.insert(audio.end(), film.audio.begin() + std::lround(start * 48000) * 2,
                         film.audio.begin() + std::lround(end * 48000) * 2);
        }
        EXPECT_TRUE(SameBytes(cut.pictures, pictures));
        ASSERT_EQ(cut.audio.size(), audio.size());
        for (std::vector<uint8_t>* each : {&cut.audio, &audio})  // but what is faded there
            std::fill_n(each->begin() + (38400 - 240) * 2, 480 * 2, 0);
        EXPECT_TRUE(SameBytes(cut.audio, audio));
        EXPECT_NEAR(cut.pictureEnd, 1.8, 0.001);
    }
}

TEST(FrameReader, CutsDontClick) {
    const ScratchFolder scratch;
    auto movie = OpenMovie(MakeClip(scratch / "a.mov", "-c:v libx264 -c:a pcm_s16le"));
    const auto read = [&](const std::vector<ReaderTimeRange>& cuts) {
        const std::vector<uint8_t> bytes = ReadAll(*FrameReader::Open(*movie, {.cuts = cuts})).audio;
        std::vector<int16_t> audio(bytes.size() / 2);
        std::memcpy(audio.data(), bytes.data(), bytes.size());
        return audio;
    };
    const auto findLargestStep = [](const std::vector<int16_t>& audio) {
        int largest = 0;
        for (size_t i = 1; i < audio.size(); ++i)
            largest = std::max(largest, std::abs(audio[i] - audio[i - 1]));
        return largest;
    };
    const std::vector<int16_t> whole = read({});
    // From the top of a wave to the bottom of another.
    const std::vector<int16_t> cut = read({{kSecond * 441 / 1760, kSecond * 1323 / 1760}});
    EXPECT_NEAR(double(cut.size()), double(whole.size()) - 48000 * 882 / 1760, 1);
    EXPECT_LT(findLargestStep(cut), findLargestStep(whole) * 1.2);
    EXPECT_EQ(read({{kSecond, kSecond}}), whole) << "where nothing is cut, the audio goes on";

    // Times in whole milliseconds: one frame ends at 682.3, the next begins at 683.
    movie = OpenMovie(MakeClip(scratch / "b.mkv", "-c:v libx264 -c:a flac -frame_size 1024"));
    EXPECT_LT(findLargestStep(read({{kSecond * 441 / 1760, kSecond * 6827 / 10000}})),
              findLargestStep(whole) * 1.2);
}

TEST(FrameReader, CutsLeaveNoFlashes) {
    const ScratchFolder scratch;
    const std::unique_ptr<Movie> even = OpenMovie(MakeClip(scratch / "even.mp4", "-c:v libx264 -an", 4));
    // 10 pictures a second, and 50 from the third second on.
    const std::unique_ptr<Movie> faster =
        OpenMovie(MakeClip(scratch / "faster.ts",
                           "-vf \"settb=1/1000,setpts='if(lt(N,20),N*100,1600+N*20)'\" -fps_mode vfr"
                           " -enc_time_base 1:1000 -c:v libx264 -bf 0 -an",
                           4));
    const struct {
        const char* what;
        const Movie& movie;
        ReaderTimeRange milliseconds;
        size_t pictures;
    } cuts[] = {{"5 and 10 ms are left of two pictures", *even, {970, 1995}, 24 + 50},
                {"half of each is left", *even, {980, 1980}, 25 + 51},
                {"short pictures are whole", *faster, {2200, 2400}, 20 + 10 + 60}};
    for (const auto& [what, movie, milliseconds, pictures] : cuts) {
        const ReaderTimeRange cut{milliseconds.start * kSecond / 1000, milliseconds.end * kSecond / 1000};
        EXPECT_EQ(ReadAll(*FrameReader::Open(movie, {.cuts = {cut}})).times.size(), pictures) << what;
    }
}

TEST(FrameReader, LosesNothingWhereAJumpLeadsIntoAGradualRefresh) {
    ScratchFolder scratch;
    const std::unique_ptr<Movie> movie = OpenMovie(
        MakeClip(scratch / "a.mp4", "-c:v libx264 -g 50 -x264-params intra-refresh=1 -an", 12, "320x240"));
    const auto reader = FrameReader::Open(*movie, {.cuts = {{0, 10 * kSecond}}});
    EXPECT_EQ(ReadAll(*reader).times.size(), 50);
}

TEST(FrameReader, LosesNothingWhereAJumpLeadsBetweenKeyPictures) {
    ScratchFolder scratch;
    for (const std::string keyDistance : {"25", "250"}) {
        const std::unique_ptr<Movie> movie =
            OpenMovie(MakeClip(scratch / "a.wtv", "-c:v libx264 -qp 8 -c:a mp2 -g " + keyDistance, 4));
        const auto reader = FrameReader::Open(*movie, {.cuts = {{kSecond, kSecond * 29 / 10}}});
        EXPECT_EQ(ReadAll(*reader).times.size(), 25 + 28) << keyDistance;
    }
}

TEST(FrameReader, CutsBehindTheLastPictureTakeNone) {
    const struct {
        const char *name, *coding;
        double cut;
    } films[] = {{"longer-than-it-says.nut", "-r 50 -c:v mpeg4 -c:a libmp3lame", 4},
                 {"sound-goes-on.mp4", "-vf trim=end=1 -c:v mpeg4 -c:a aac", 1.5}};
    for (const auto& [name, coding, cut] : films) {
        SCOPED_TRACE(name);
        ScratchFolder scratch;
        const std::unique_ptr<Movie> movie = OpenMovie(MakeClip(scratch / name, coding, 2));
        const auto start = int64_t(cut * kSecond);
        const auto reader = FrameReader::Open(*movie, {.cuts = {{start, start + kSecond / 4}}});
        EXPECT_EQ(ReadAll(*reader).times.size(), ReadAll(*FrameReader::Open(*movie)).times.size());
    }
}

/// The length of a large recording that was joined from many pieces is a guess.
TEST(FrameReader, CutsMayLieBehindAGuessedLength) {
    const ScratchFolder folder;
    const std::string path = folder / "a.ts",
                      busy = "-an -c:v mpeg2video -threads 8 -b:v 24M -minrate 24M -maxrate 24M";
    MakeClip(path, busy + " -bufsize 2M", 2);
    const int64_t busySize = int64_t(std::filesystem::file_size(path));
    MakeClip(folder / "calm.ts", "-an -c:v mpeg2video -b:v 50k", 60, "64x48");
    RunCommand("cat " + Quoted(folder / "calm.ts") + " >> " + Quoted(path));
    const auto pieces = std::make_shared<CBigFile>(TFSSpec(path));
    const int64_t size = int64_t(std::filesystem::file_size(path));
    std::vector<CVectoredFile::Extent> extents(50, {0, busySize});
    extents.push_back({busySize, size - busySize});
    extents.insert(extents.end(), 10, {0, busySize});
    const MPEGSource film{TFSSpec(path), 0, {}, std::make_shared<CVectoredFile>(pieces, extents)};

    const auto read = [&](std::vector<ReaderTimeRange> cuts) {
        for (ReaderTimeRange& cut : cuts) cut = {cut.start * kReaderTimeScale, cut.end * kReaderTimeScale};
        ReaderOptions options;
        options.cuts = std::move(cuts);
        return ReadAll(*FrameReader::Open(film, options)).times.size();
    };
    ASSERT_LT(FrameReader::Open(film)->GetDuration(), 170 * kReaderTimeScale);  // really 180 s
    EXPECT_EQ(read({{0, 178}}), 50u);
    EXPECT_EQ(read({{0, 176}, {177, 1000}}), 25u);
}

TEST(FrameReader, CutsKeepThePicturesThatTheAudioOutlasts) {
    ScratchFolder scratch;
    const std::string path = MakeClip(scratch / "a.ts", "-vf trim=end=1 -c:v libx264 -c:a aac", 15);
    const ReaderOptions options{.cuts = {{2 * kSecond, 3 * kSecond}}};
    const auto reader = FrameReader::Open(MPEGSource{TFSSpec(path), 0, {}, nullptr}, options);
    EXPECT_EQ(ReadAll(*reader).times.size(), 25u + 1);  // the last one still stands behind the cut
}

TEST(FrameReader, CutsKeepTheSlidesBeforeThem) {
    ScratchFolder scratch;
    const std::string path =
        MakeClip(scratch / "a.ts",
                 "-an -frames:v 12 -c:v mpeg2video -bf 2 -bsf:v setts=pts=PTS*25:dts=DTS*25 -f mpegts", 1);
    ForgetDecodingTimes(path);
    for (const int64_t slides : {2, 5}) {  // the next one in the file is shown seconds later
        const ReaderOptions options{.cuts = {{slides * kSecond - kSecond / 2, kSecond * 100}}};
        const auto reader = FrameReader::Open(MPEGSource{TFSSpec(path), 0, {}, nullptr}, options);
        EXPECT_EQ(int64_t(ReadAll(*reader).times.size()), slides);
    }
}

/// Some encoders tell it at the start alone.
TEST(FrameReader, CutsKeepTheShape) {
    ScratchFolder scratch;
    const std::string video = scratch / "a.m2v", path = scratch / "a.mpg";
    RunCommand(
        "ffmpeg -v error -f lavfi -i testsrc2=s=352x288:r=25:d=3 -pix_fmt yuv420p -f yuv4mpegpipe - |"
        "mpeg2enc -v 0 -f 3 -b 2000 -a 2 -x 270 -y 288 -o " +
        video + "; mplex -v 0 -f 3 -o " + path + " " + video);
    const ReaderOptions options{.cuts = {{kSecond, 2 * kSecond}}};
    const auto reader = FrameReader::Open(MPEGSource{TFSSpec(path), 0, {}, nullptr}, options);
    int count = 0;
    for (std::optional<ReaderItem> item; (item = reader->Read()); ++count)
        EXPECT_NEAR(item->picture.pixelAspect.AsDouble(), 64.0 / 45, 0.001) << count;
    EXPECT_EQ(count, 50);
}

TEST(FrameReader, CutsKeepTheAudioThatLiesBeforeItsSlide) {
    constexpr size_t kSilence = 1000;  // bytes
    ScratchFolder scratch;
    const std::unique_ptr<Movie> movie =
        OpenMovie(MakeClip(scratch / "a.ogv", "-c:v libtheora -c:a libvorbis", 30, "320x240", "0.2"));
    const auto reader = FrameReader::Open(*movie, {.cuts = {{kSecond, kSecond * 18 / 5}}});
    const Film film = ReadAll(*reader);
    EXPECT_EQ(std::search_n(film.audio.begin(), film.audio.end(), kSilence, 0), film.audio.end());
}

TEST(FrameReader, CutsKeepTheAudioThatLiesFarBehindItsPictures) {
    ScratchFolder scratch;
    // This format's writer closes the pause in the times of the audio, but not in its places.
    const std::string path = MakeClip(
        scratch / "a.rm", "-af aselect='not(between(t\\,2\\,22))' -c:v rv20 -c:a ac3", 30, "176x144");
    const auto reader = FrameReader::Open(*OpenMovie(path), {.cuts = {{5 * kSecond, 100 * kSecond}}});
    EXPECT_NEAR(ReadAll(*reader).audioEnd, 5, 0.01);
}

TEST(FrameReader, CutsInHealthyFilmsAreNoLoss) {
    const char* const kPauses = "-vf \"select='gt(mod(n,7),2)'\" -fps_mode vfr -c:v libx264 -bf 2 -g 999 -an";
    const char* const kFilms[][2] = {{"pauses.mkv", kPauses}, {"raw.hevc", "-map 0 -c:v libx265 -g 50"}};
    for (const auto& [name, coding] : kFilms) {
        SCOPED_TRACE(name);
        ScratchFolder scratch;
        const std::unique_ptr<Movie> movie = OpenMovie(MakeClip(scratch / name, coding, 8));
        const auto reader = FrameReader::Open(*movie, {.cuts = {{kSecond * 4, kSecond * 5}}});
        ReadAll(*reader);
        EXPECT_EQ(reader->GetLoss().video.lostTime, 0);
        EXPECT_EQ(reader->GetLoss().gapTime, 0);
    }
}

TEST(FrameReader, ReadersAndCopiesDontDisturbEachOther) {
    ScratchFolder scratch;
    const std::string path = MakeClip(
        scratch / "a.mp4", "-map 0:v -map 1:a -map 1:a -c:v libx264 -c:a aac -filter:a:1 volume=0.5");
    const std::unique_ptr<Movie> movie = OpenMovie(path);
    const Film expected = ReadAll(*FrameReader::Open(*movie));
    std::vector<Film> films(3);
    std::vector<std::thread> threads;
    for (Film& film : films) threads.emplace_back([&] { film = ReadAll(*FrameReader::Open(*movie)); });
    Movie copy(*movie);
    copy.FindTrack(2)->SetEnabled(false);
    copy.FindTrack(3)->SetEnabled(true);
    const Film other = ReadAll(*FrameReader::Open(copy, {.video = -1}));
    for (std::thread& thread : threads) thread.join();
    for (const Film& film : films) {
        EXPECT_TRUE(SameBytes(film.pictures, expected.pictures));
        EXPECT_TRUE(SameBytes(film.audio, expected.audio));
    }
    EXPECT_TRUE(other.pictures.empty());
    EXPECT_EQ(other.audio.size(), expected.audio.size());
    EXPECT_NE(other.audio, expected.audio);
}

TEST(FrameReader, FillsGapsWithSilenceAndHoldsThePicture) {
    ScratchFolder scratch;
    const std::string path = MakeClip(scratch / "a.mov", "-c:v mjpeg -pix_fmt yuvj422p -c:a pcm_s16le", 1);
    const std::unique_ptr<Movie> movie = OpenMovie(path);
    const Film whole = ReadAll(*FrameReader::Open(*movie));
    for (size_t i = 0; i < 2; ++i) {  // half a second of the movie, two of nothing, and the movie's end
        Track& track = movie->GetTrack(i);
        const int64_t half = movie->GetTimeScale() / 2;
        track.InsertEmptySegment(half, 4 * half);
    }
    const Film film = ReadAll(*FrameReader::Open(*movie));
    EXPECT_EQ(film.times.size(), whole.times.size() + 1);  // the picture in the middle is seen twice
    EXPECT_NEAR(film.pictureEnd, 3, 0.001);
    std::vector<uint8_t> audio(whole.audio.begin(), whole.audio.begin() + 48000);
    audio.resize(audio.size() + 2 * 96000);
    audio.insert(audio.end(), whole.audio.begin() + 48000, whole.audio.end());
    EXPECT_TRUE(SameBytes(film.audio, audio));
}

// As cameras and capture sticks record it. Only where audio is really missing there is silence.
TEST(FrameReader, FollowsAnAudioClockThatIsOff) {
    constexpr double kRate = 44100, kPitch = 441, kGapStart = 20, kGap = 0.2;
    const ScratchFolder scratch;
    const std::string path = scratch / "a.mkv";
    for (const double speed : {1.0025, 0.9975}) {
        SCOPED_TRACE(speed);
        RunFFmpeg("-f lavfi -i sine=f=441:d=40 -c:a pcm_s16le " + (scratch / "even.mkv"));
        RunFFmpeg("-i " + (scratch / "even.mkv") + " -c copy -bsf:a \"setts=ts=TS*" + std::to_string(speed) +
                  "+200*gte(TS\\,20000)\" " + Quoted(path));
        const auto reader = FrameReader::Open(*OpenMovie(path));
        std::vector<double> samples;
        while (const std::optional<ReaderItem> item = reader->Read()) {
            ASSERT_EQ(item->audioFrame.format, platform::SampleFormat::S16);
            const auto* values = reinterpret_cast<const int16_t*>(item->audioFrame.Plane());
            samples.insert(samples.end(), values, values + item->audioFrame.samples);
        }
        EXPECT_NEAR(double(samples.size()) / kRate, 40 * speed + kGap, 0.034);
        // Of a sine each sample follows from the two before it.
        const double factor = 2 * std::cos(2 * std::numbers::pi * kPitch / kRate);
        int jumps = 0, silent = 0;
        for (size_t i = 2; i < samples.size() - 100; ++i) {
            const bool isSilent = samples[i] == 0 && samples[i - 1] == 0 && samples[i - 2] == 0;
            silent += isSilent;
            const bool isAtGap = std::abs(double(i) / kRate - kGapStart * speed - kGap / 2) < kGap;
            jumps += !isAtGap &&
                     (isSilent || std::abs(samples[i] + samples[i - 2] - factor * samples[i - 1]) > 20);
        }
        EXPECT_EQ(jumps, 0);
        EXPECT_NEAR(silent / kRate, kGap, 0.04);
    }
}

TEST(FrameReader, GoesOnInOtherTracksWhereAnEditorPastedAClip) {
    const ScratchFolder scratch;
    const std::string film = MakeClip(scratch / "film.mov", "-c:v libx264 -c:a pcm_s16le"),
                      clip = MakeClip(scratch / "clip.mov", "-c:v mjpeg -c:a pcm_s16be", 1),
                      path = scratch / "pasted.mov";
    RunFFmpeg("-i " + film + " -i " + clip + " -map 0 -map 1 -c copy " + path);
    const std::unique_ptr<Movie> movie = OpenMovie(path);
    const int64_t second = movie->GetTimeScale();
    for (const size_t track : {0u, 1u}) movie->GetTrack(track).InsertEmptySegment(second, second);
    for (const size_t track : {2u, 3u}) movie->GetTrack(track).InsertEmptySegment(0, second);

    const Film pasted = ReadAll(*FrameReader::Open(*OpenMovie(clip)));
    Film expected = ReadAll(*FrameReader::Open(*OpenMovie(film)));
    const auto insertMiddle = [](std::vector<uint8_t>& bytes, const std::vector<uint8_t>& inserted) {
        bytes.insert(bytes.begin() + ptrdiff_t(bytes.size() / 2), inserted.begin(), inserted.end());
    };
    insertMiddle(expected.pictures, pasted.pictures);
    insertMiddle(expected.audio, pasted.audio);
    const auto reader = FrameReader::Open(*movie);
    const Film whole = ReadAll(*reader);
    EXPECT_TRUE(SameBytes(whole.pictures, expected.pictures));
    EXPECT_TRUE(SameBytes(whole.audio, expected.audio));
    EXPECT_EQ(reader->GetLoss().video.lostTime + reader->GetLoss().audio.lostTime, 0);
    for (const size_t index : {60u, 30u, 10u}) {
        reader->Seek(std::llround(whole.times[index] * kReaderTimeScale));
        const std::optional<ReaderItem> item = reader->Read();
        ASSERT_TRUE(item && item->kind == ReaderItem::Kind::kPicture);
        std::vector<uint8_t> picture;
        AppendPicture(picture, item->picture);
        EXPECT_TRUE(SameBytes(picture, PictureAt(whole, index))) << index;
    }
}

TEST(FrameReader, StopsWhenCancelledAndAtTheEndOfACutOffFile) {
    ScratchFolder scratch;
    const std::string path = MakeClip(scratch / "a.mp4", "-c:v libx264 -c:a aac -movflags faststart");
    const auto cancelled = FrameReader::Open(*OpenMovie(path));
    EXPECT_TRUE(cancelled->Read());
    cancelled->Cancel();
    EXPECT_FALSE(cancelled->Read());
    EXPECT_EQ(cancelled->GetStatus(), kErrCancelled);

    std::filesystem::resize_file(path, std::filesystem::file_size(path) * 2 / 3);
    const Film film = ReadAll(*FrameReader::Open(*OpenMovie(path)));
    EXPECT_GT(film.times.size(), 10u);
    EXPECT_LT(film.times.size(), 50u);

    const std::unique_ptr<Movie> movie = OpenMovie(path);
    std::filesystem::remove(path);
    EXPECT_THROW(FrameReader::Open(*movie), LException);
    EXPECT_THROW(FrameReader::Open(*movie, {.video = 77}), LException);
}

TEST(FrameReader, GivesSubtitlesBeforeThePicturesThatTheyLieOn) {
    ScratchFolder scratch;
    const std::string text =
        "1\n00:00:00,480 --> 00:00:01,000\nOne\n\n2\n00:00:01,400 --> 00:00:01,800\nTwo\n";
    WriteWholeFile(scratch / "a.srt", {text.begin(), text.end()});
    const std::string path =
        MakeClip(scratch / "a.mp4",
                 "-i " + Quoted(scratch / "a.srt") + " -map 0 -map 2 -c:v libx264 -bf 2 -c:s mov_text");
    const std::unique_ptr<Movie> movie = OpenMovie(path);
    EXPECT_TRUE(FrameReader::Open(*movie)->GetSubtitle());
    const auto reader =
        FrameReader::Open(*movie, {.subtitle = 2, .cuts = {{kSecond * 3 / 2, kSecond * 8 / 5}}});
    std::vector<std::pair<double, double>> shown;
    double pictureTime = -1;
    while (const std::optional<ReaderItem> item = reader->Read()) {
        const double time = double(item->time) / kSecond;
        if (item->kind == ReaderItem::Kind::kPicture) pictureTime = time;
        if (item->kind != ReaderItem::Kind::kSubtitle || !item->subtitle) continue;
        EXPECT_LT(pictureTime, time);
        shown.emplace_back(std::round(time * 100) / 100,
                           std::round((time + double(item->duration) / kSecond) * 100) / 100);
    }
    // The second one is cut in two.
    EXPECT_EQ(shown, (std::vector<std::pair<double, double>>{{0.48, 1.0}, {1.4, 1.5}, {1.5, 1.7}}));
}

TEST(FrameReader, PassesCodedAudioOn) {
    ScratchFolder scratch;
    const std::string path = MakeClip(scratch / "a.mov", "-c:v libx264 -c:a ac3", 4);
    // 32 ms to a frame: the frames around the cut are those whose middles are left.
    const auto reader = FrameReader::Open(
        *OpenMovie(path), {.video = -1, .audioPackets = true, .cuts = {{kSecond, kSecond * 2}}});
    std::vector<int64_t> positions;
    int64_t end = 0;
    while (const std::optional<ReaderItem> item = reader->Read()) {
        if (item->kind != ReaderItem::Kind::kAudioPacket) continue;
        EXPECT_NEAR(double(item->time - end) / kSecond, 0, 0.0165);
        end = item->time + item->duration;
        positions.push_back(item->packet.position);
    }
    std::vector<int64_t> expected;
    for (const ProbeRow& row : Probe(path, "-select_streams a -show_packets")) {
        const double middle = std::stod(row.at("pts_time")) + 0.016;
        if (middle < 1 || middle >= 2) expected.push_back(std::stoll(row.at("pos")));
    }
    EXPECT_NEAR(double(positions.size()), double(expected.size()), 1);
    EXPECT_NEAR(double(end) / kSecond, 3, 0.033);
    for (const int64_t position : positions) EXPECT_TRUE(std::ranges::count(expected, position)) << position;
}

TEST(FrameReader, DamagedFilesGiveAStatusOrWhatIsLeft) {
    ScratchFolder scratch;
    std::mt19937 random(7);
    for (const char* coding :
         {"-c:v libx264 -bf 2 -c:a aac a.mp4", "-c:v mpeg4 -c:a pcm_s16le a.mov",
          "-c:v wmv2 -c:a wmav2 a.asf", "-c:v libx264 -c:a aac -movflags frag_keyframe b.mp4",
          "-c:v mpeg2video -c:a mp2 a.mpg", "-c:v libx264 -c:a ac3 a.ts"}) {
        SCOPED_TRACE(coding);
        const std::string options = coding, name = options.substr(options.rfind(' ') + 1);
        const std::string path =
            MakeClip(scratch / name, options.substr(0, options.rfind(' ')), 0.4, "64x48");
        const std::vector<uint8_t> whole = ReadWholeFile(path);
        for (int round = 0; round < 40; ++round) {
            std::vector<uint8_t> damaged = whole;
            if (round % 5 == 0) damaged.resize(random() % damaged.size());
            for (int i = 0; i < 1 << round % 7 && !damaged.empty(); ++i)
                damaged[random() % damaged.size()] = uint8_t(random());
            WriteWholeFile(path, damaged);
            try {
                const bool isMPEG = name == "a.mpg" || name == "a.ts";
                const auto reader = isMPEG ? FrameReader::Open(MPEGSource{TFSSpec(path), 0, {}, nullptr})
                                           : FrameReader::Open(*OpenMovie(path));
                int items = 0;
                while (reader->Read() && ++items < 100'000) {
                }
                EXPECT_LT(items, 100'000);
                reader->Seek(kSecond / 5);
                reader->Read();
            } catch (const LException& error) {
                EXPECT_NE(error.GetCode(), noErr);
            }
        }
    }
}

class MPEGReaderTest : public testing::TestWithParam<Clip> {
protected:
    ScratchFolder scratch_;
};

TEST_P(MPEGReaderTest, DecodesAndSeeksInStreams) {
    std::string path = MakeClip(scratch_ / GetParam().name, GetParam().coding, 8);
    if (GetParam().name == std::string_view("shared.ts")) {  // four pictures have one timestamp
        const std::string start = Probe(path, "-select_streams v:0 -show_packets").at(0).at("pts");
        const auto round = [&](const std::string& stamp) {
            return "'floor((" + stamp + "-" + start + ")/14400)*14400+" + start + "'";
        };
        path = scratch_ / "copy.ts";
        RunFFmpeg("-i " + (scratch_ / "shared.ts") + " -c copy -copyts -bsf:v setts=pts=" + round("PTS") +
                  ":dts=" + round("DTS") + " " + path);
    }
    const auto reader = FrameReader::Open(MPEGSource{TFSSpec(path), 0, {}, nullptr});
    ASSERT_TRUE(reader->GetVideo());
    const Film film = ReadAll(*reader);
    EXPECT_TRUE(
        SameBytes(film.pictures, FFmpegBytes("-i " + path + " -map v:0 -fps_mode passthrough -f rawvideo")));
    ASSERT_EQ(film.times.size(), 200u);
    for (size_t i = 0; i < film.times.size(); ++i) ASSERT_NEAR(film.times[i], double(i) / 25, 1e-4) << i;
    for (const double time : {6.0, 1.48, 3.3, 0.0, 7.6}) {
        SCOPED_TRACE(time);
        reader->Seek(std::llround(time * kSecond));
        std::optional<ReaderItem> item;
        do item = reader->Read();
        while (item && item->kind != ReaderItem::Kind::kPicture);
        ASSERT_TRUE(item);
        const size_t index = size_t(time * 25 + 0.01);
        EXPECT_NEAR(double(item->time) / kSecond, film.times[index], 0.0006);
        std::vector<uint8_t> picture;
        AppendPicture(picture, item->picture);
        EXPECT_TRUE(SameBytes(picture, PictureAt(film, index)));
    }
}

INSTANTIATE_TEST_SUITE_P(
    Clips, MPEGReaderTest,
    testing::Values(Clip{"avc.ts", "-c:v libx264 -bf 2 -g 25 -c:a ac3"},
                    Clip{"dvd.mpg", "-f dvd -c:v mpeg2video -bf 2 -g 15 -c:a mp2"},
                    Clip{"one.mpg", "-f mpeg -c:v mpeg1video -g 12 -c:a mp2"},
                    Clip{"shared.ts", "-c:v libx264 -bf 2 -g 25 -c:a ac3"}),
    [](const auto& info) {
        return std::string(info.param.name).substr(0, std::string(info.param.name).find('.'));
    });

/// A receiver that connects once more begins anywhere. Without their key picture the next ones are garbage.
TEST(FrameReader, HoldsThePictureUpToTheNextKeyPictureBehindALostOne) {
    const ScratchFolder folder;
    const std::tuple<const char*, size_t, double> kFilms[] = {
        {"libx264 -x264-params scenecut=0", 25, 1.36},  // other pictures are missing, too
        {"libx264 -x264-params scenecut=0", 39, 0.8},
        {"libx264 -x264-params scenecut=0", 50, 0.36},  // some come again
        {"libx264 -x264-params scenecut=0:slices=4", 39, 0.8},
        {"libx264 -x264-params scenecut=0:open-gop=1:bframes=1:b-adapt=0", 38, 0.84},
        {"libx264 -x264-params scenecut=0:open-gop=1:bframes=1:b-adapt=0:slices=4", 38, 0.84},
        {"mpeg2video -sc_threshold 1000000000", 20, 1.56},
        {"mpeg2video -sc_threshold 1000000000", 50, 0.36},
    };
    for (const auto& [coding, last, lostSeconds] : kFilms) {
        SCOPED_TRACE(std::string(coding) + " " + std::to_string(last));
        const std::string path =
            MakeClip(folder / "a.ts", std::string("-an -g 20 -bf 0 -b:v 1M -c:v ") + coding, 4, "320x240");
        const std::vector<uint8_t> film = ReadWholeFile(path);
        std::vector<ProbeRow> packets = Probe(path, "-select_streams v -show_packets");
        std::erase_if(packets, [](const ProbeRow& row) { return row.count("pos") == 0; });
        const auto begin = [&](size_t picture) {
            return film.begin() + std::stol(packets.at(picture).at("pos"));
        };
        size_t key = 30;
        while (packets.at(key).at("flags")[0] != 'K') ++key;
        std::vector<uint8_t> bytes(film.begin(), begin(last + 1));
        bytes.insert(bytes.end(), begin(key) + 5 * 188, film.end());
        WriteWholeFile(path, bytes);
        const auto reader = FrameReader::Open(MPEGSource{TFSSpec(path), 0, {}, nullptr});
        EXPECT_EQ(ReadAll(*reader).times.size(), last + 1 + 40);
        EXPECT_NEAR(double(reader->GetLoss().video.lostTime) / kReaderTimeScale, lostSeconds, 0.05);
    }
}

TEST(FrameReader, GoesOnWhereABroadcastChangesItsCodecs) {
    const ScratchFolder scratch;
    const std::string joined = scratch / "joined.ts";
    std::vector<uint8_t> pictures;
    double start = 0;
    for (const char* coding :
         {"-c:v mpeg2video -c:a mp2", "-c:v libx264 -c:a ac3", "-c:v mpeg2video -c:a aac",
          "-c:v mpeg2video -c:a aac -mpegts_flags latm", "-c:v libx264 -c:a mp2 -mpegts_start_pid 0x200"}) {
        const std::string path =
            MakeClip(scratch / "piece.ts", coding + (" -bf 0 -output_ts_offset " + std::to_string(start)));
        start += 2.04;  // the encoders begin up to a frame apart
        RunCommand("cat " + Quoted(path) + " >>" + Quoted(joined));
        const std::vector<uint8_t> piece =
            FFmpegBytes("-i " + Quoted(path) + " -map v:0 -fps_mode passthrough -f rawvideo");
        pictures.insert(pictures.end(), piece.begin(), piece.end());
    }
    const auto reader = FrameReader::Open(MPEGSource{TFSSpec(joined), 0, {}, nullptr});
    const Film film = ReadAll(*reader);
    EXPECT_TRUE(SameBytes(film.pictures, pictures));
    EXPECT_NEAR(film.audioEnd, start, 0.1);
    constexpr int64_t kLongestSilence = 48'000 / 10 * 4;
    EXPECT_EQ(std::ranges::search_n(film.audio, kLongestSilence, 0).size(), 0u);
    EXPECT_EQ(reader->GetLoss().audio.lostTime, 0);
    for (const size_t index : {80u, 10u, 230u}) {
        reader->Seek(std::llround(film.times[index] * kSecond));
        const std::optional<ReaderItem> item = reader->Read();
        ASSERT_TRUE(item && item->kind == ReaderItem::Kind::kPicture);
        std::vector<uint8_t> picture;
        AppendPicture(picture, item->picture);
        EXPECT_TRUE(SameBytes(picture, PictureAt(film, index))) << index;
    }
}

}  // namespace
