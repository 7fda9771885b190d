// Decoder, display and timing together, judged by the numbers that are burnt into the pictures shown.
#include "Lib/AV/core/host/AVChunks.h"
#include "Lib/AV/mpegvideo/headers/MDHeaderParsers.h"
#include "Lib/AV/video/decoder/AVVideoProcessorFactory.h"
#include "movies/decode/Components.h"
#include "support/VC1Clips.h"
#include "support/VideoChain.h"

#include <sched.h>

#include <future>
#include <random>

using namespace video_chain;
using namespace std::chrono_literals;

namespace {

constexpr int64_t kFrameTime = 3600;
constexpr char kMPEG2[] = "-an -c:v mpeg2video -q:v 4 -bf 2 -g 12 -sc_threshold 1e9";
constexpr char kMPEG4[] = "-an -c:v mpeg4 -q:v 3 -bf 2 -g 12 -sc_threshold 1e9";
constexpr char kH264[] = "-an -c:v libx264 -preset veryfast -bf 3 -g 12 -x264-params b-adapt=0:scenecut=0";

class RecordingOutput : public AVVideoOutput {
public:
    struct Shown {
        int number;
        int64_t pts, clockTime;
    };

    std::vector<Shown> Take() {
        const std::lock_guard lock(mutex_);
        return std::exchange(shown_, {});
    }
    size_t Count() {
        const std::lock_guard lock(mutex_);
        return shown_.size();
    }
    void ShowPicture(const AVFrameVideo& frame, int32_t) override {
        const std::lock_guard lock(mutex_);
        shown_.push_back({read(frame), frame.GetPTS(), clock->GetTime()});
    }
    void SetPort(platform::View*) override {}
    platform::View* GetPort() const override { return nullptr; }
    void SetBounds(const platform::Rect&) override {}
    platform::Rect GetBounds() const override { return {}; }
    void ClearPicture(int32_t) override {}

    TCounted<CTimeBase> clock;
    std::function<int(const AVFrameVideo&)> read = ReadNumber;

private:
    std::mutex mutex_;
    std::vector<Shown> shown_;
};

class VideoChainTest : public testing::Test {
protected:
    VideoChainTest() { output->clock = chain.clock; }
    ~VideoChainTest() override {
        SetMPEG2DecoderID(FourCC("M2DX"));
        SetH264DecoderID(FourCC("H2FF"));
        SetVC1DecoderID(FourCC("V1FF"));
        SetMPEG4DecoderID(FourCC("M4FF"));
    }

    Clip MakeClip(const std::string& coding, double seconds = 2, int first = 0,
                  const std::string& size = "352x288", const std::string& name = "clip.ts") {
        return ReadClip(MakeNumberedClip(folder / name, coding, seconds, "25", size, first),
                        first * kFrameTime);
    }
    /// Each of them must have come with its own timestamp, and not before that.
    std::vector<int> TakeNumbers() {
        std::vector<int> numbers;
        for (const auto& shown : output->Take()) {
            EXPECT_EQ(shown.pts, shown.number * kFrameTime);
            EXPECT_GE((shown.clockTime - shown.pts) * (chain.clock->IsReverse() ? -1 : 1), 0) << shown.number;
            numbers.push_back(shown.number);
        }
        return numbers;
    }
    AVPlayerStatus GetStatus() {
        AVPlayerStatus status;
        chain.decoder.GetStatus(status);
        return status;
    }
    static std::span<const TCounted<CodedFrame>> FromKeyFrame(const Clip& clip, int number) {
        const auto key = std::ranges::find(clip, number * kFrameTime, &AVFrame::GetPTS);
        EXPECT_EQ((*key)->GetPictureType(), kPictureI);
        return {key, clip.end()};
    }

    ScratchFolder folder;
    const TCounted<RecordingOutput> output = MakeCounted<RecordingOutput>();
    VideoChain chain{output};
};

struct BackEnd {
    const char* id;
    std::string coding;
    const char* name = "clip.ts";
};

void PrintTo(const BackEnd& backEnd, std::ostream* out) {
    *out << backEnd.id;
}

class EveryBackEnd : public VideoChainTest, public testing::WithParamInterface<BackEnd> {
protected:
    EveryBackEnd() {
        GetH264DecoderID();  // the first call decides anew
        SetMPEG2DecoderID(id);
        SetH264DecoderID(id);
    }
    const OSType id = FourCC(reinterpret_cast<const char (&)[5]>(*GetParam().id));
    const Clip clip = MakeClip(GetParam().coding, 2, 0, "352x288", GetParam().name);
};

INSTANTIATE_TEST_SUITE_P(
    Video, EveryBackEnd,
    testing::Values(BackEnd{"M2DX", kMPEG2}, BackEnd{"M2MD", kMPEG2}, BackEnd{"M2FF", kMPEG2},
                    BackEnd{"H2FF", kH264}, BackEnd{"H2QT", std::string(kH264) + " -profile:v main"},
                    BackEnd{"M4FF", kMPEG4},
                    BackEnd{"H3QT", "-an -c:v h263 -q:v 3 -g 12 -sc_threshold 1e9", "clip.mov"}),
    testing::PrintToStringParamName());

TEST_P(EveryBackEnd, ShowsEachPictureOnceAtItsTimeUpToTheLast) {
    chain.Play(clip);
    EXPECT_EQ(TakeNumbers(), Count(0, 50));
    const AVPlayerStatus status = GetStatus();
    EXPECT_EQ(
        std::tuple(status.backEndID, status.videoPresent, status.width, status.height, status.frameRate),
        std::tuple(id, true, 352, 288, 25.0));
    EXPECT_EQ(chain.dropper->CountRecentDrops(100'000'000), 0);
}

// The reset meets decoder and display wherever they happen to be.
TEST_P(EveryBackEnd, ShowsNoOldPictureAfterASeek) {
    std::mt19937 random(7);
    // Pictures wait in the display's queue while the next one is on its way there.
    chain.onDecoded = [](const AVFrameVideo&) { std::this_thread::sleep_for(500us); };
    output->read = [](const AVFrameVideo& frame) {
        std::this_thread::sleep_for(1ms);
        return ReadNumber(frame);
    };
    for (int seek = 0; seek < 25; ++seek) {
        const int target = 12 * int(random() % 4);
        const size_t wanted = random() % 6;
        chain.Push(FromKeyFrame(clip, target));
        ASSERT_TRUE(WaitUntil([&] { return output->Count() >= wanted; }));
        if (seek % 2 == 0) {  // a busy machine holds the reset up halfway
            chain.decoder.SetOutputEnabled(false);
            std::this_thread::sleep_for(3ms);
        }
        chain.Reset();
        std::vector<int> numbers;
        for (const auto& shown : output->Take()) numbers.push_back(shown.number);
        ASSERT_EQ(numbers, Count(target, target + int(numbers.size()))) << seek;
    }
    chain.Play(FromKeyFrame(clip, 36));
    EXPECT_EQ(TakeNumbers(), Count(36, 50));
}

TEST_P(EveryBackEnd, PlaysInReverseWithoutBPictures) {
    chain.clock->SetReverse(true);
    chain.decoder.SetPlayMode(AVVideoDecoder::kReverse);
    chain.pool.SetCount(VideoChain::kBuffers + AVImageReverse::kMaxPictures);
    std::vector<int> expected;
    for (auto end = clip.end(); end != clip.begin();) {
        const auto begin =
            std::find_if(std::reverse_iterator(end), clip.rend(),
                         [](const auto& frame) { return frame->GetFlags() & AVFrame::kSequenceStart; })
                .base() -
            1;
        (*begin)->OrFlags(AVFrame::kDiscontinuity);
        chain.Push({begin, end});
        end = begin;
    }
    chain.Finish();
    for (const auto& frame : clip)
        if (frame->GetPictureType() != kPictureB) expected.push_back(int(frame->GetPTS() / kFrameTime));
    std::ranges::sort(expected, std::greater());
    EXPECT_EQ(TakeNumbers(), expected);
}

TEST_F(VideoChainTest, DropsWhileTheDecoderIsSlowAndRecovers) {
    const Clip clip = MakeClip(kMPEG2, 12);
    for (const double slowness : {1.6, 4.0, 30.0}) {
        chain.Reset();
        chain.onDecoded = [&, count = 0](const AVFrameVideo& frame) mutable {
            // Time passes only here, so the display must have caught up.
            EXPECT_TRUE(WaitUntil([&] { return chain.pool.CountInUse() <= 2; }));
            if (++count > 24 && chain.clock->GetTime() < 120 * kFrameTime)
                chain.clock->SetTime(std::max(chain.clock->GetTime(), frame.GetPTS() - kFrameTime) +
                                     int64_t(slowness * kFrameTime));
        };
        chain.Play(clip);
        const auto shown = output->Take();
        std::vector<int> numbers;
        for (const auto& picture : shown) {
            EXPECT_EQ(picture.pts, picture.number * kFrameTime);
            EXPECT_TRUE(numbers.empty() || picture.number > numbers.back());
            numbers.push_back(picture.number);
        }
        EXPECT_LT(numbers.size(), 290u) << slowness;
        EXPECT_TRUE(std::ranges::includes(numbers, Count(0, 24))) << slowness;
        EXPECT_TRUE(std::ranges::includes(numbers, Count(200, 300))) << testing::PrintToString(numbers);
        EXPECT_GT(chain.dropper->CountRecentDrops(100'000'000), 0);
    }
}

TEST_F(VideoChainTest, PicturesKeepTheirTimestampsAfterLosses) {
    for (const char* coding : {kMPEG2, kH264}) {
        const Clip clip = MakeClip(coding);
        int destroyed = 0;
        for (size_t i = 3; i < 30; ++i) {
            if (clip[i]->GetPictureType() != kPictureB || clip[i + 1]->GetPictureType() == kPictureB)
                continue;
            clip[i]->SetPayload(std::vector<uint8_t>(100, 0x55));
            ++destroyed;
        }
        ASSERT_GT(destroyed, 0);
        chain.Reset();
        chain.Play(clip);
        EXPECT_EQ(TakeNumbers().size(), size_t(50 - destroyed));
    }
}

TEST_F(VideoChainTest, TimestampsInCodedOrderCostOneGroupAtMost) {
    const Clip clip = MakeClip(kH264);
    for (size_t i = 0; i < clip.size(); ++i)
        clip[i]->SetTimes(int64_t(i) * kFrameTime, int64_t(i) * kFrameTime, kFrameTime);
    chain.Play(clip);
    std::vector<int> numbers;
    for (const auto& shown : output->Take()) numbers.push_back(shown.number);
    EXPECT_TRUE(std::ranges::is_sorted(numbers));
    EXPECT_TRUE(std::ranges::includes(numbers, Count(12, 46))) << testing::PrintToString(numbers);
}

TEST_F(VideoChainTest, ADamagedTimestampCostsOnlyItsNeighbors) {
    for (const char* coding : {kMPEG2, kH264}) {
        const Clip clip = MakeClip(coding);
        const auto damaged =
            std::ranges::find(clip.begin() + 5, clip.end(), kPictureB, &CodedFrame::pictureType);
        (*damaged)->SetTimes((*damaged)->GetPTS() + 4 * kFrameTime, (*damaged)->GetCTS(), kFrameTime);
        chain.Reset();
        chain.Play(clip);
        std::vector<int> numbers;
        for (const auto& shown : output->Take())
            if (shown.number >= 14 && shown.pts == shown.number * kFrameTime) numbers.push_back(shown.number);
        EXPECT_EQ(numbers, Count(14, 50)) << coding;
    }
}

TEST_F(VideoChainTest, ShowsVC1OfBothProfilesThroughLibraryAndComponent) {
    const VC1Clips clips;
    output->read = [](const AVFrameVideo& frame) {
        return GetLuma(frame, 32, 4) << 8 | GetLuma(frame, 20, 9);
    };
    for (const auto* units : {&clips.advanced, &clips.main}) {
        Clip clip;
        for (const auto& unit : *units) {
            const int64_t time = std::ssize(clip) * kFrameTime;
            const auto& frame = clip.emplace_back(MakeCounted<CodedFrame>(kFrameWMV, kVideoVC1));
            frame->SetPayload(unit);
            frame->SetTimes(time, time, kFrameTime);
            frame->geometry = {64, 48, 1};
        }
        const auto play = [&](OSType backEnd) {
            SetVC1DecoderID(backEnd);
            chain.Reset();
            chain.Play(clip);
            EXPECT_EQ(GetStatus().backEndID, backEnd);
            std::vector<int> samples;
            for (const auto& shown : output->Take()) samples.push_back(shown.number);
            return samples;
        };
        const std::vector<int> byLibrary = play(FourCC("V1FF"));
        EXPECT_EQ(byLibrary.size(), 4u);
        EXPECT_EQ(play(FourCC("V1QT")), byLibrary);
    }
}

TEST_F(VideoChainTest, ReportsAMissingDivXDecompressorAndPlaysThroughOneThatIsThere) {
    struct Errors : AVErrorInterface {
        void ReportDecoderMissing() override { ++missing; }
        int missing = 0;
    } errors;
    SetMPEG4DecoderID(FourCC("M4QT"));
    AVVideoProcessorFactory::CreateProcessor(&errors, {kVideoMPEG4});
    EXPECT_EQ(errors.missing, 1);

    ComponentRecord record;
    record.description = {FourCC("imdc"), FourCC("DX50"), FourCC("DARC")};
    record.version = 611;
    record.codec = "mpeg4";
    RegisterComponent(record);
    chain.Play(MakeClip(kMPEG4));
    EXPECT_EQ(GetStatus().backEndID, FourCC("M4QT"));
    EXPECT_EQ(TakeNumbers(), Count(0, 50));
}

TEST_F(VideoChainTest, AComponentsPicturesOf422KeepEveryChromaRow) {
    GetH264DecoderID();
    SetH264DecoderID(FourCC("H2QT"));
    RunFFmpeg(
        "-f lavfi -i "
        "\"color=size=352x288:duration=0.08,format=yuv422p,geq=lum=99:cb='64+128*mod(Y,2)':cr=128\" "
        "-c:v libx264 -qp 0 " +
        Quoted(folder / "rows.ts"));
    output->read = [](const AVFrameVideo& frame) {
        AVImageBuffer& buffer = *frame.GetImageBuffer();
        return buffer.GetBaseAddress()[buffer.GetRowBytes()] - buffer.GetBaseAddress()[0];
    };
    const Clip clip = ReadClip(folder / "rows.ts");
    for (const auto& frame : clip) frame->SetCodingInfo({kVideoH264});  // else the library would get it
    chain.Play(clip);
    EXPECT_EQ(GetStatus().backEndID, FourCC("H2QT"));
    EXPECT_EQ(output->Take().at(1).number, 128);
}

TEST_F(VideoChainTest, AnExportsPacingHoldsThePusherUntilAReset) {
    struct Client : AVExportClient {
        void ReceiveVideoChunk(std::unique_ptr<AVVideoExportChunk>) override {}
        void ReceiveAudioChunk(std::unique_ptr<AVAudioExportChunk>) override {}
        std::optional<int32_t> GetPacingRate() override { return 1; }
    } client;
    AVPipelineConfig config = chain.config;
    config.exportClient = &client;
    AVVideoDecoder decoder(config, chain.pool, chain.display, chain.dropper);
    const auto frame = MakeCounted<CodedFrame>(kFrameMPEG12, kVideoMPEG12);
    frame->SetPayload(std::vector<uint8_t>(100, 0x55));
    frame->SetTimes(0, 0, kFrameTime);
    frame->geometry = {10000, 10000, 1};  // 100 seconds

    const auto pushing = std::async(std::launch::async, [&] { decoder.PushFrame(frame); });
    ASSERT_TRUE(WaitUntil([&] { return decoder.GetBlanker().GetLatest().has_value(); }));
    EXPECT_EQ(pushing.wait_for(std::chrono::milliseconds(200)), std::future_status::timeout);
    decoder.Reset();
    EXPECT_EQ(pushing.wait_for(kPatience), std::future_status::ready);
}

TEST_F(VideoChainTest, BehindASeekThePusherGoesOnThoughTheClockStands) {
    chain.clock->Stop();
    chain.logic->SetFreeRun(true);
    std::atomic<bool> isShowing = false, isReleased = false;
    output->read = [&](const AVFrameVideo& frame) {
        isShowing = true;
        EXPECT_TRUE(WaitUntil([&] { return isReleased.load(); }));
        return ReadNumber(frame);
    };
    const Clip clip = MakeClip(kMPEG2);
    const auto pushing = std::async(std::launch::async, [&] { chain.Push(clip); });
    EXPECT_TRUE(
        WaitUntil([&] { return isShowing && chain.pool.IsStarved() && chain.decoder.IsSourceAtEnd(); }));
    chain.logic->SetFreeRun(false);  // the seek has its picture
    isReleased = true;
    EXPECT_EQ(pushing.wait_for(kPatience), std::future_status::ready);
    EXPECT_EQ(output->Count(), 1u);
    chain.Reset();
}

TEST_F(VideoChainTest, FollowsChangesOfSizeCodingAndBackEnd) {
    chain.Push(MakeClip(kMPEG2, 1));
    chain.Play(MakeClip(kMPEG2, 1, 25, "720x576"));
    EXPECT_EQ(GetStatus().width, 720);
    chain.Push(MakeClip(kH264, 1, 50));  // and on, as where recordings were joined
    chain.Push(MakeClip(kMPEG2, 1, 75));
    SetMPEG2DecoderID(FourCC("M2MD"));
    chain.Play(MakeClip(kMPEG2, 1, 100));
    EXPECT_EQ(GetStatus().backEndID, FourCC("M2MD"));
    EXPECT_EQ(TakeNumbers(), Count(0, 125));
}

// The standard allows repeated fields only where a film was stretched, but some broadcasters don't care.
TEST_F(VideoChainTest, ThePlatformsDecoderTakesOverWhatOurMPEG2EngineRefuses) {
    constexpr uint8_t kPictureCoding[] = {0, 0, 1, 0xB5};
    const Clip clip = MakeClip(std::string("-flags +ildct+ilme ") + kMPEG2, 2);
    for (const size_t first : {0, 20, 25, 26}) {
        chain.Reset();
        for (size_t i = 0; i < clip.size(); ++i) {
            std::vector<uint8_t> payload(clip[i]->GetPayload().begin(), clip[i]->GetPayload().end());
            for (auto at = payload.begin();
                 i >= first && (at = std::search(at, payload.end(), std::begin(kPictureCoding),
                                                 std::end(kPictureCoding))) != payload.end();
                 at += 4)
                if (at[4] >> 4 == 8)
                    at[7] |= 2, at[8] &= 0x7F;  // repeat_first_field, but no progressive_frame
            const auto frame = MakeCounted<CodedFrame>(*clip[i]);
            frame->SetPayload(payload);
            frame->AppendZeros(AVFrame::kPadding);
            frame->isInterlaced = false;
            chain.decoder.PushFrame(frame);
        }
        chain.Finish();
        EXPECT_EQ(TakeNumbers(), Count(0, 50)) << first;
    }
    EXPECT_TRUE(MDHeaderWatch().Accepts(clip[0]->GetPayload()));
    EXPECT_FALSE(MDHeaderWatch().Accepts(MakeClip(kMPEG2, 0.1, 0, "64x2816")[0]->GetPayload()));
}

TEST_F(VideoChainTest, WithoutADecoderTheStreamIsUnsupportedAndStillEnds) {
    EXPECT_TRUE(GetStatus().videoPresent);
    const Clip clip = MakeClip(kMPEG2, 0.2);
    for (const auto& frame : clip) frame->SetCodingInfo({});
    chain.Play(clip);
    EXPECT_FALSE(GetStatus().videoPresent);
    EXPECT_EQ(output->Count(), 0u);
}

// A bar moves 8 pixels with every field. Each picture must have it at one place, in the rows of both fields.
TEST_F(VideoChainTest, MakesFiftyPicturesOfASecondOf25i) {
    output->read = [](const AVFrameVideo& frame) {
        std::vector<int> fields;
        for (const int row : {60, 61}) {
            double sum = 0, weight = 0;
            for (int x = 16; x < 700; ++x) {
                const int luma = std::max(0, GetLuma(frame, x, row) - 40);
                sum += x * luma, weight += luma;
            }
            fields.push_back(int(std::lround((sum / weight - 43.5) / 8)));
        }
        return fields[0] == fields[1] ? fields[0] : -1;
    };
    for (const std::string order : {"tff", "bff"}) {
        RunFFmpeg(
            "-f lavfi -i "
            "\"color=black:size=720x128:rate=50:duration=1.2,geq=lum='if(between(X-8*N,40,47),235,16)':cb="
            "128:cr=128,"
            "interlace=lowpass=0:scan=" +
            order + "\" -flags +ildct+ilme -vf setfield=" + order + " " + kMPEG2 + " " +
            Quoted(folder / "i.ts"));
        const Clip clip = ReadClip(folder / "i.ts");
        for (const OSType backEnd : {FourCC("M2DX"), FourCC("M2MD")}) {
            SetMPEG2DecoderID(backEnd);
            chain.Reset();
            chain.Play(clip);
            const auto shown = output->Take();
            ASSERT_EQ(shown.size(), 60u);
            for (int field = 0; field < 60; ++field) {
                EXPECT_EQ(shown[size_t(field)].number, field) << order;
                EXPECT_EQ(shown[size_t(field)].pts, field * kFrameTime / 2);
            }
            EXPECT_EQ(chain.display.GetCurrentPictureStatus(false)->duration, kFrameTime);
        }
        chain.Reset();
        chain.display.UpdateWeaveInhibit(AVVideoDisplay::kInhibitByRate, 0);
        chain.Play(clip);
        EXPECT_EQ(output->Take().size(), 30u);
        chain.display.UpdateWeaveInhibit(0, AVVideoDisplay::kInhibitByRate);
    }
}

TEST_F(VideoChainTest, StepsWhilePausedAndResumesFromThePictureOnScreen) {
    chain.clock->Stop();
    chain.Push(MakeClip(kMPEG2, 1, 10));
    for (int number = 10; number < 15; ++number) {
        ASSERT_TRUE(WaitUntil([&] {
            return chain.display.GetNextPictureTime() == (number + 1) * kFrameTime && chain.pool.IsStarved();
        }));
        ASSERT_TRUE(
            WaitUntil([&] { return chain.display.GetLastPresentedTimes().pts == number * kFrameTime; }));
        EXPECT_EQ(output->Take().size(), 1u);
        if (number < 14) chain.display.WaitForPresentingPicture(true);
    }
    chain.display.ResumePresentation();
    EXPECT_EQ(chain.clock->GetTime(), 14 * kFrameTime);
    chain.clock->Start();
    chain.Finish();
    EXPECT_EQ(TakeNumbers(), Count(15, 35));
}

TEST_F(VideoChainTest, HeldAndSuppressedPicturesAreNotDrawn) {
    const Clip clip = MakeClip(kMPEG2, 0.4);
    chain.display.SetHold(true);
    chain.Play(clip);
    EXPECT_EQ(chain.display.GetLastPresentedTimes().pts, 9 * kFrameTime);
    chain.display.SetHold(false);
    chain.Reset();
    chain.display.SuppressFor(1'000'000'000);
    chain.Play(clip);
    EXPECT_EQ(output->Count(), 0u);
    EXPECT_FALSE(chain.display.GetCurrentPictureStatus(false));
}

TEST_F(VideoChainTest, ATransferPullsTheClockToEachPicture) {
    const Clip clip = MakeClip(kMPEG2, 1);
    VideoChain transfer(output, {}, 0);
    output->clock = transfer.clock;
    transfer.clock->SetRate(1);
    transfer.synchronizer->SetVideoResyncDisabled(false);
    for (const auto& frame : clip)  // an hour apart
        frame->SetTimes(frame->GetPTS() * 90000, frame->GetCTS() * 90000, kFrameTime);
    transfer.Play(clip);
    const auto shown = output->Take();
    EXPECT_EQ(shown.size(), 25u);
    for (const auto& picture : shown) EXPECT_NEAR(picture.clockTime, picture.pts, 60 * kTicksPerSecond);
}

TEST_F(VideoChainTest, AnUnpacedTransferIgnoresTheClockAndOneOfLowLatencyQueuesOnePicture) {
    const Clip clip = MakeClip(kMPEG2, 1);
    VideoChain transfer(output, {}, AVPlayerOwner::kTransferUnpaced | AVPlayerOwner::kTransferLowLatency);
    transfer.clock->Stop();
    std::atomic<bool> isDrawing = false, isReleased = false;
    output->read = [&](const AVFrameVideo& frame) {
        isDrawing = true;
        EXPECT_TRUE(WaitUntil([&] { return isReleased.load(); }));
        return ReadNumber(frame);
    };
    const std::span frames(clip);
    transfer.Push(frames.first(2));  // the decoder keeps the second until the next one comes
    EXPECT_TRUE(WaitUntil([&] { return isDrawing.load(); }));
    transfer.Push(frames.subspan(2));
    transfer.decoder.PushFrame(AVFrameFactory::CreateFrame(kFrameMarker));
    EXPECT_TRUE(WaitUntil(
        [&] { return transfer.display.HasQueuedFrames() && transfer.decoder.IsWaitingForInput(); }));
    isReleased = true;
    EXPECT_TRUE(WaitUntil([&] { return transfer.CountEnds() == 1; }));
    std::vector<int> numbers;
    for (const auto& shown : output->Take()) numbers.push_back(shown.number);
    EXPECT_EQ(numbers, Count(0, 2));
}

TEST_F(VideoChainTest, TheDisplaysPriorityRisesWithTheFrameRate) {
    if (std::system("chrt --rr 16 true 2>/dev/null") != 0)
        GTEST_SKIP() << "this user has no real-time scheduling";
    output->read = [](const AVFrameVideo&) {
        sched_param parameters = {};
        sched_getparam(0, &parameters);
        return parameters.sched_priority;
    };
    const Clip clip = MakeClip("-an -c:v mpeg2video", 0.12);
    for (size_t i = 0; const int64_t duration : {180000, 3600, 1500})
        clip[i]->SetTimes(clip[i]->GetPTS(), clip[i]->GetCTS(), duration), ++i;
    chain.Play(clip);
    const auto shown = output->Take();
    ASSERT_EQ(shown.size(), 3u);
    EXPECT_LT(shown[0].number, shown[1].number);
    EXPECT_LT(shown[1].number, shown[2].number);
}

TEST_F(VideoChainTest, ShowsOnePictureEveryTwoSeconds) {
    const Clip clip = MakeClip("-an -c:v mpeg2video", 0.12);
    for (const auto& frame : clip)
        frame->SetTimes(frame->GetPTS() * 50, frame->GetCTS() * 50, 50 * kFrameTime);
    chain.Play(clip);
    EXPECT_EQ(output->Count(), 3u);
}

TEST_F(VideoChainTest, HalvesPicturesForASmallDisplayUntilItGrows) {
    SetMPEG2DecoderID(FourCC("M2MD"));
    const Clip clip = MakeClip(kMPEG2, 1, 0, "720x576");
    EXPECT_FALSE(chain.decoder.SetDisplayRect({0, 0, 160, 128}));
    chain.onDecoded = [](const AVFrameVideo& frame) {
        EXPECT_TRUE(frame.GetImageBuffer()->GetPictureInfo().isHalfSize);
    };
    chain.Play(clip);
    EXPECT_EQ(TakeNumbers(), Count(0, 25));
    EXPECT_FALSE(chain.decoder.SetDisplayRect({0, 0, 170, 136}));
    EXPECT_TRUE(chain.decoder.SetDisplayRect({0, 0, 720, 576}));
}

TEST_F(VideoChainTest, SnapshotHasSquarePixelsAndTheFramesColors) {
    chain.decoder.SetOverscanSettings({});
    RunFFmpeg(
        "-f lavfi -i color=0xC03020:size=720x576:duration=0.1,format=rgb24 -vf "
        "scale=out_color_matrix=bt709,format=yuv420p -c:v mpeg2video -q:v 1 " +
        Quoted(folder / "red.ts"));
    const Clip clip = ReadClip(folder / "red.ts");
    for (const auto& frame : clip) frame->geometry.pixelRatio = 0.9375, frame->SetColorSpace(kColorBT709);
    chain.Play(clip);
    const platform::Image snapshot = chain.display.GetCurrentPictureStatus(true)->snapshot;
    ASSERT_EQ(std::pair(snapshot.GetWidth(), snapshot.GetHeight()), std::pair(768, 576));
    const platform::Color color = snapshot.GetPixel(760, 570);
    EXPECT_NEAR(color.red, 0xC0, 3);
    EXPECT_NEAR(color.green, 0x30, 3);
    EXPECT_NEAR(color.blue, 0x20, 3);
}

TEST_P(EveryBackEnd, SurvivesDamagedFramesAndFalseSizes) {
    output->read = [](const AVFrameVideo&) { return 0; };
    std::mt19937 random(3);
    Clip damaged;
    for (int round = 0; round < 4; ++round) {
        for (const auto& original : clip) {
            const auto frame = MakeCounted<CodedFrame>(*original);
            std::vector<uint8_t> bytes(frame->GetPayload().begin(), frame->GetPayload().end());
            for (int hit = 0; hit < round; ++hit)
                bytes[random() % std::min<size_t>(bytes.size(), 40)] ^= uint8_t(1 << random() % 8);
            frame->SetPayload(bytes);
            frame->AppendZeros(AVFrame::kPadding);
            if (round == 0) frame->geometry = {1920, 1080, 1};
            damaged.push_back(frame);
        }
    }
    chain.Play(damaged);
    chain.Reset();
    output->Take();
    output->read = ReadNumber;
    chain.Play(clip);
    EXPECT_EQ(TakeNumbers(), Count(0, 50));
}

}  // namespace
