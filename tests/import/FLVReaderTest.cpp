#include "ReaderProof.h"
#include "core/ByteWriter.h"
#include "import/readers/flv/CAMFObject.h"
#include "import/readers/flv/CFLVImporter.h"
#include "media/bitstream/H264AnnexB.h"

#include <bit>
#include <numeric>

using testing::ElementsAre;

TEST(FLVReader, SamplesAreThePacketsThatFFprobeFinds) {
    // The timestamps are whole milliseconds, and pictures are shown at multiples of their length.
    ExpectMoviesOfClips("flv",
                        {{"-c:v libx264 -bf 2 -g 12 -c:a aac", FourCC("avc1"), FourCC("mp4a")},
                         {"-c:v flv1 -g 10 -c:a libmp3lame -ar 44100", FourCC("FLV1"), FourCC(".mp3")},
                         {"-c:v flashsv -c:a adpcm_swf -ar 22050", FourCC("FSV1"), FourCC("FlAd")},
                         {"-c:v flashsv2 -c:a nellymoser -ar 11025 -ac 1", FourCC("FSV2"), FourCC("NELL")},
                         {"-c:v flv1 -c:a libspeex -ar 16000 -ac 1", FourCC("FLV1"), FourCC("XiSp")}},
                        {.tolerance = 0.021});
}

namespace {

using Bytes = std::vector<uint8_t>;

class FLVWriter {
public:
    static constexpr int kPictures = 1, kAudio = 4;
    explicit FLVWriter(int announced = kPictures | kAudio) {
        out_.Text("FLV").U8(1).U8(uint32_t(announced)).BE32(9).BE32(0);
    }
    FLVWriter& Tag(int type, uint32_t time, const Bytes& body) {
        out_.U8(uint32_t(type)).BE24(uint32_t(body.size())).BE24(time & 0xFFFFFF).U8(time >> 24).BE24(0);
        out_.Bytes(body).BE32(uint32_t(body.size() + 11));
        return *this;
    }
    FLVWriter& Metadata(const std::string& key, double value) {
        ByteWriter body;
        body.U8(2).BE16(10).Text("onMetaData").U8(8).BE32(1).BE16(uint32_t(key.size())).Text(key);
        return Tag(18, 0, body.U8(0).BE64(std::bit_cast<uint64_t>(value)).BE24(9).Take());
    }
    // Sorenson H.263 of 160 x 120.
    FLVWriter& Picture(uint32_t time, bool isKeyFrame = true) {
        return Tag(9, time, {uint8_t(isKeyFrame ? 0x12 : 0x22), 0, 0, 0x84, 0x03, 0, 0, 0, 0});
    }
    // ADPCM, 44,100 Hz, mono; 128 samples by its size.
    FLVWriter& Audio(uint32_t time) { return Tag(8, time, Bytes(33, 0x1E)); }
    std::unique_ptr<Movie> Build(const ScratchFolder& folder) {
        WriteWholeFile(folder / "made.flv", out_.Take());
        return BuildMovie(folder / "made.flv");
    }

private:
    ByteWriter out_;
};

std::vector<int> GetDurations(const Track& track) {
    std::vector<int> durations;
    const SampleTable& samples = track.GetMedia().GetSamples();
    for (size_t i = 0; i < samples.GetEntryCount(); ++i) durations.push_back(samples.GetEntry(i).duration);
    return durations;
}

}  // namespace

TEST(FLVReader, TimestampsBecomeDurations) {
    ScratchFolder folder;
    const auto movie = FLVWriter()
                           .Picture(3000)
                           .Picture(3040, false)
                           .Picture(3040, false)
                           .Picture(3100, false)
                           .Audio(500)
                           .Audio(502)
                           .Build(folder);
    ASSERT_TRUE(movie);
    EXPECT_THAT(GetDurations(movie->GetTrack(0)), ElementsAre(40, 30, 30, 30));
    const auto& edits = movie->GetTrack(0).GetEdits();
    ASSERT_EQ(edits.size(), 2u);
    EXPECT_TRUE(edits[0].IsEmpty());
    EXPECT_EQ(edits[0].duration, 1500) << "the sound begins two and a half seconds earlier";
    EXPECT_EQ(movie->GetTrack(1).GetEdits().size(), 1u);
}

TEST(FLVReader, OneFalseTimestampMovesNoOtherFrame) {
    ScratchFolder folder;
    struct Case {
        uint32_t time, falseTime;
    };
    for (const auto& [falseAt, falseTime] :
         {Case{5200, 0}, Case{5200, 0x800000}, Case{5200, 0x7FFFFFFF}, Case{5000, 20'000},
          Case{5000, 0x800000}, Case{5000, 0x7FFFFFFF}}) {
        FLVWriter writer;
        for (uint32_t time = 5000; time < 5400; time += 40)
            writer.Picture(time == falseAt ? falseTime : time, time == 5000);
        const auto movie = writer.Build(folder);
        ASSERT_TRUE(movie);
        std::vector<int> durations = GetDurations(movie->GetTrack(0));
        EXPECT_THAT(durations, ::testing::Each(::testing::AllOf(::testing::Ge(1), ::testing::Le(80))));
        EXPECT_EQ(std::accumulate(durations.begin(), durations.end(), 0), 400) << falseTime;
    }
}

TEST(FLVReader, EachSenderOfARecordingHasItsOwnHeaders) {
    constexpr ptrdiff_t kFileHeader = 13;
    ScratchFolder folder;
    Bytes film = ReadWholeFile(MakeClip(folder / "1.flv", "-c:v libx264 -c:a aac -ar 48000", 2));
    const Bytes next = ReadWholeFile(MakeClip(
        folder / "2.flv", "-c:v libx264 -s 160x120 -c:a aac -ar 44100 -ac 1 -output_ts_offset 2", 2));
    film.insert(film.end(), next.begin() + kFileHeader, next.end());
    WriteWholeFile(folder / "film.flv", film);
    const auto movie = BuildMovie(folder / "film.flv");
    ASSERT_TRUE(movie);
    for (const size_t track : {0, 1}) {
        const SampleTable& samples = movie->GetTrack(track).GetMedia().GetSamples();
        EXPECT_EQ(samples.GetEntry(0).descriptionIndex, 1);
        EXPECT_EQ(samples.GetEntry(samples.GetEntryCount() - 1).descriptionIndex, 2);
        EXPECT_EQ(samples.GetSampleDescriptions().size(), 2u);
    }
}

TEST(FLVReader, AClockThatJumpsByDaysMakesNoGap) {
    ScratchFolder folder;
    for (const uint32_t jump : {40u, 200u}) {
        FLVWriter writer;
        for (uint32_t time = 0; time < 400; time += 40) {
            const uint32_t clock = time < jump ? time : time + 2'000'000'000;
            writer.Picture(clock, time == 0).Audio(clock);
        }
        const auto movie = writer.Build(folder);
        ASSERT_TRUE(movie);
        EXPECT_THAT(GetDurations(movie->GetTrack(0)), ::testing::Each(40)) << jump;
        EXPECT_LT(movie->GetTrack(1).GetMedia().GetDuration(), 44100) << jump;
    }
}

TEST(FLVReader, AudioAndVideoWithClocksOfTheirOwnGoTogether) {
    ScratchFolder folder;
    FLVWriter writer;
    for (uint32_t time = 0; time < 400; time += 40) writer.Picture(time, time == 0).Audio(time + 5'000'000);
    const auto movie = writer.Build(folder);
    ASSERT_TRUE(movie);
    ASSERT_EQ(movie->GetTrackCount(), 2u);
    EXPECT_LE(movie->GetTrack(1).GetEdits()[0].duration, 300);
    EXPECT_LT(movie->GetSeconds(), 0.5);
}

// The recorder left out the decoder configuration, or said nothing of when pictures are shown.
TEST(FLVReader, WhatRecordersLeaveOutIsFoundInTheH264) {
    ScratchFolder folder;
    const std::string path = MakeClip(
        folder / "clip.flv", "-c:v libx264 -x264-params repeat-headers=1:bframes=2:b-adapt=0 -c:a aac");
    const auto expected = BuildMovie(path);
    const Bytes film = ReadWholeFile(path);
    // Calls it with the body of each tag with H.264, behind the codec.
    const auto change = [&](const auto& changeBody) {
        Bytes changed = film;
        for (size_t tag = 13; tag + 11 < changed.size(); tag += 15 + GetBE24(&changed[tag + 1]))
            if (changed[tag] == 9)
                changeBody(std::span(changed).subspan(tag + 12, GetBE24(&changed[tag + 1]) - 1));
        WriteWholeFile(path, changed);
        return BuildMovie(path);
    };
    const auto removeHeader = [](std::span<uint8_t> body) {
        if (body[0] == 0) body[0] = 2;
    };
    const auto useStartCodes = [&](std::span<uint8_t> body) {
        removeHeader(body);
        if (body[0] == 1) ConvertLength4NALsInPlace(body.subspan(4));
    };
    const auto removeOffsets = [](std::span<uint8_t> body) { std::fill_n(&body[1], 3, uint8_t(0)); };
    for (const auto& movie : {change(removeHeader), change(useStartCodes), change(removeOffsets)}) {
        ASSERT_TRUE(movie);
        const Track &track = movie->GetTrack(0), &whole = expected->GetTrack(0);
        EXPECT_EQ(track.GetWidth(), whole.GetWidth());
        EXPECT_EQ(track.GetMedia().GetSamples().GetEntryCount(), 50u);
        ASSERT_EQ(track.GetEdits().size(), whole.GetEdits().size());
        EXPECT_EQ(track.GetEdits()[0].duration, whole.GetEdits()[0].duration);
    }
}

TEST(FLVReader, AClockMayBeginBelowZeroOrRunOver) {
    ScratchFolder folder;
    for (const uint32_t start : {0xFFFFFF00u, 0x7FFFFF00u, 0xB0000000u}) {
        FLVWriter writer;
        for (uint32_t time = start; time != start + 400; time += 40)
            writer.Picture(time, time == start).Audio(time);
        const auto movie = writer.Build(folder);
        ASSERT_TRUE(movie);
        EXPECT_THAT(GetDurations(movie->GetTrack(0)), ::testing::Each(40)) << start;
        for (const size_t track : {0, 1}) EXPECT_EQ(movie->GetTrack(track).GetEdits().size(), 1u) << start;
    }
}

TEST(FLVReader, AudioWhoseClockStandsStillKeepsItsLength) {
    ScratchFolder folder;
    FLVWriter writer;
    for (uint32_t time = 0; time < 400; time += 40) writer.Picture(time, time == 0).Audio(0);
    const auto movie = writer.Build(folder);
    ASSERT_TRUE(movie);
    EXPECT_THAT(GetDurations(movie->GetTrack(1)), ::testing::Each(128));
}

TEST(FLVReader, GoesOnBehindDamage) {
    ScratchFolder folder;
    const std::string path = MakeClip(folder / "film.flv", "-c:v flv -q:v 4 -c:a mp3", 6);
    std::vector<uint8_t> bytes = ReadWholeFile(path);
    std::fill_n(bytes.begin() + long(bytes.size() / 2), bytes.size() / 20, uint8_t(0xA5));
    WriteWholeFile(path, bytes);
    const auto movie = BuildMovie(path);
    ASSERT_TRUE(movie);
    EXPECT_NEAR(movie->GetSeconds(), 6, 0.1);
    EXPECT_GT(movie->GetTrack(0).GetMedia().GetSamples().GetEntryCount(), 130u);
}

TEST(FLVReader, IndexesTheBeginningFirst) {
    ScratchFolder folder;
    FLVWriter writer(FLVWriter::kPictures);
    writer.Tag(18, 0, {2, 0, 0});
    for (uint32_t time = 0; time < 10'000; time += 100) writer.Picture(time, time % 1000 == 0);
    writer.Build(folder);
    CFLVImporter reader(TFSSpec(folder / "made.flv"));
    ASSERT_EQ(reader.Open(1), noErr);
    EXPECT_TRUE(reader.IsScanning());
    EXPECT_NEAR(reader.GetScanProgress(), 0.21, 0.02);
    ImporterMovieInfo info;
    EXPECT_EQ(reader.GetStreamInfo(info), noErr);
    EXPECT_NEAR(info.duration, 10, 1);
    EXPECT_EQ(info.video.width, 160);
    EXPECT_EQ(reader.GetKeyFrameAtTime(8'500 * 90).time, 9'000 * 90) << "found beyond the index";
    reader.ContinueScanning(1000);
    EXPECT_FALSE(reader.IsScanning());
}

TEST(FLVReader, FindsPicturesThatBeginLate) {
    ScratchFolder folder;
    FLVWriter writer;
    for (uint32_t time = 0; time < 5'000; time += 100) writer.Audio(time);
    for (uint32_t time = 5'000; time < 10'000; time += 100) writer.Picture(time);
    writer.Build(folder);
    CFLVImporter reader(TFSSpec(folder / "made.flv"));
    ASSERT_EQ(reader.Open(1), noErr);
    ImporterMovieInfo info;
    EXPECT_EQ(reader.GetStreamInfo(info), noErr);
    EXPECT_EQ(info.video.width, 160);
}

TEST(FLVReader, FindsAudioThatBeginsLateWhereSomeIsStated) {
    const struct {
        int announced;
        const char* stated;
        bool hasAudio;
    } kFilms[] = {{FLVWriter::kPictures | FLVWriter::kAudio, "duration", true},
                  {FLVWriter::kPictures, "audiocodecid", true},
                  {FLVWriter::kPictures | FLVWriter::kAudio, "videocodecid", false}};
    for (const auto& film : kFilms) {
        SCOPED_TRACE(film.stated);
        ScratchFolder folder;
        FLVWriter writer(film.announced);
        writer.Metadata(film.stated, 2);
        for (uint32_t time = 0; time < 10'000; time += 100) {
            writer.Picture(time);
            if (film.hasAudio && time >= 5'000) writer.Audio(time);
        }
        writer.Build(folder);
        CFLVImporter reader(TFSSpec(folder / "made.flv"));
        ASSERT_EQ(reader.Open(1), noErr);
        EXPECT_LT(reader.GetScanProgress(), 0.4) << "no more than needed is read";
        ImporterMovieInfo info;
        EXPECT_EQ(reader.GetStreamInfo(info), noErr);
        EXPECT_EQ(info.audio.size(), film.hasAudio);
    }
}

TEST(FLVReader, BeforeTheIndexIsWholeTheLengthIsLikely) {
    constexpr size_t kUsual = 9, kLarge = 1000;
    const struct {
        size_t startBytes, bytes;  // of each picture in the first seconds, and behind them
        int joined;                // recordings of ten seconds
        int stated, expected;
    } kFilms[] = {{kUsual, kUsual, 1, 14, 14}, {kUsual, kUsual, 1, 100, 10}, {kLarge, kUsual, 1, 10, 10},
                  {kLarge, kUsual, 1, 0, 10},  {kUsual, kLarge, 1, 10, 10},  {kUsual, kUsual, 3, 0, 30}};
    for (const auto& film : kFilms) {
        SCOPED_TRACE(film.expected);
        ScratchFolder folder;
        FLVWriter writer(FLVWriter::kPictures);
        writer.Metadata("duration", film.stated);
        for (uint32_t time = 0; time < uint32_t(film.joined) * 10'000; time += 100) {
            Bytes picture = {0x12, 0, 0, 0x84, 0x03, 0, 0, 0, 0};
            picture.resize(time < 3000 ? film.startBytes : film.bytes);
            writer.Tag(9, time % 10'000, picture);
        }
        writer.Build(folder);
        CFLVImporter reader(TFSSpec(folder / "made.flv"));
        ASSERT_EQ(reader.Open(1), noErr);
        ASSERT_TRUE(reader.IsScanning());
        ImporterMovieInfo info;
        EXPECT_EQ(reader.GetStreamInfo(info), noErr);
        EXPECT_NEAR(info.duration, film.expected, film.expected * 0.2);
    }
}

TEST(AMFObject, ParsesWhatIsThere) {
    const auto parse = [](ByteWriter& bytes) { return CAMFObject::Parse(bytes.Get()); };
    const auto name = parse(ByteWriter().U8(2).BE16(10).Text("onMetaData"));
    ASSERT_TRUE(name);
    EXPECT_EQ(name->GetString(), "onMetaData");
    EXPECT_EQ(name->GetEncodedSize(), 13u);

    ByteWriter array;  // of 12 values, it says
    array.U8(8)
        .BE32(12)
        .BE16(5)
        .Text("width")
        .U8(0)
        .BE64(std::bit_cast<uint64_t>(640.0))
        .BE16(0)
        .U8(9)
        .Text("more");
    const auto values = parse(array);
    ASSERT_TRUE(values && values->Find("width"));
    EXPECT_EQ(values->Find("width")->GetNumber(), 640);
    EXPECT_FALSE(values->Find("height"));
    EXPECT_EQ(values->GetEncodedSize(), array.GetSize() - 4);

    EXPECT_FALSE(parse(ByteWriter().U8(0).BE32(0))) << "half a number";
    EXPECT_FALSE(parse(ByteWriter().U8(12).BE32(0x80000000)));
    ByteWriter deep;
    for (int i = 0; i < 1'000'000; ++i) deep.U8(10).BE32(1);
    EXPECT_TRUE(parse(deep)) << "what is nested too deep is left out";
}
