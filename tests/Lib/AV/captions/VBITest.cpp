#include "Lib/AV/captions/AVDisplayVBI.h"
#include "Lib/AV/captions/AVVBIQueueThread.h"
#include "Lib/AV/captions/Overlay.h"
#include "Lib/AV/core/frames/AVFrameVBI.h"
#include "core/NotificationCenter.h"
#include "core/ReverseBits.h"

#include <libzvbi.h>

#include <future>
#include <random>

using testing::ElementsAre;

namespace {

vbi_sliced MakeLine(uint32_t service, uint32_t number, const Bytes& data) {
    vbi_sliced line = {service, number, {}};
    std::ranges::copy(data, line.data);
    return line;
}

/// The lines 7 to 23 of both fields, as a capture card samples them.
Bytes DrawLines(int lineSystem, const std::vector<vbi_sliced>& lines, unsigned noise = 0) {
    vbi_sampling_par sampling = {};
    sampling.scanning = lineSystem;
    sampling.sampling_format = VBI_PIXFMT_YUV420;
    sampling.sampling_rate = 27'000'000;
    sampling.bytes_per_line = AVVBISlicer::kSamplesPerLine;
    sampling.offset = lineSystem == 525 ? 244 : 264;
    sampling.start[0] = 7;
    sampling.start[1] = lineSystem == 525 ? 270 : 320;
    sampling.count[0] = sampling.count[1] = 17;
    sampling.interlaced = sampling.synchronous = true;
    Bytes samples(34 * AVVBISlicer::kSamplesPerLine);
    EXPECT_TRUE(vbi_raw_vbi_image(samples.data(), samples.size(), &sampling, 16, 235, false, lines.data(),
                                  unsigned(lines.size())));
    if (noise) vbi_raw_add_noise(samples.data(), &sampling, 0, 5'000'000, noise, lines[0].data[0]);
    return samples;
}

class Units : public CVBIParserClient {
public:
    using Unit = std::tuple<VBIUnit::Type, int, int, Bytes>;  // with field and line

    void OnUnit(const AVVBITimeHeader& times, const VBIUnit& unit) override {
        units.emplace_back(unit.type, unit.field, unit.line, Bytes(unit.bytes.begin(), unit.bytes.end()));
        unitPTS = times.unitPTS;
    }
    std::vector<Unit> Add(CVBIParser::Input input, const Bytes& bytes, bool isStart = true,
                          size_t length = 0) {
        parser.AddData(input, {bytes, length, isStart, isStart ? 500 : 0, 0});
        return std::exchange(units, {});
    }

    CVBIParser parser{*this};
    std::vector<Unit> units;
    int64_t unitPTS = 0;
};
using Unit = Units::Unit;
using enum CVBIParser::Input;

TEST(VBI, TheSlicerReadsWhatASimulatorDraws) {
    std::mt19937 random(5);
    const auto draw = [&](size_t count) {
        Bytes bytes(count);
        for (uint8_t& byte : bytes) byte = uint8_t(random());
        return bytes;
    };
    const auto slice = [](int lineSystem, const std::vector<vbi_sliced>& lines, unsigned noise) {
        const Bytes stream = WriteSlicedLines(
            AVVBISlicer(lineSystem, {7, 17}, {7, 17}).SliceBuffer(DrawLines(lineSystem, lines, noise)));
        Units units;
        for (int repeat = 0; repeat < 7; ++repeat)  // the wide-screen signal must be steady
            EXPECT_EQ(units.Add(kDataField, stream).size(), lines.size() - (lineSystem == 625));
        return units.Add(kDataField, stream);
    };
    for (unsigned round = 0; round < 100; ++round) {
        SCOPED_TRACE(round);
        const unsigned noise = round % 2 * 10;
        const Bytes page = draw(42), other = draw(42), vps = draw(13), pair = draw(2), second = draw(2);
        const Bytes wss = {uint8_t(random()), uint8_t(random() & 0x3F)}, runIn = {0x55, 0x55, 0x27};
        ASSERT_THAT(
            slice(625,
                  {MakeLine(VBI_SLICED_TELETEXT_B, 9, page), MakeLine(VBI_SLICED_VPS, 16, vps),
                   MakeLine(VBI_SLICED_WSS_625, 23, wss), MakeLine(VBI_SLICED_TELETEXT_B, 335, other)},
                  noise),
            ElementsAre(Unit(VBIUnit::kTeletext, 0, 9, runIn + page),
                        Unit(VBIUnit::kVPS, 0, 16, Bytes(2) + vps),
                        Unit(VBIUnit::kWideScreen, 0, 23, {wss[1], wss[0]}),
                        Unit(VBIUnit::kTeletext, 1, 22, runIn + other)));
        const auto checked = [](const Bytes& bytes) {
            return Bytes{CheckCaptionParity(bytes[0]), CheckCaptionParity(bytes[1])};
        };
        ASSERT_THAT(
            slice(525,
                  {MakeLine(VBI_SLICED_CAPTION_525, 21, pair), MakeLine(VBI_SLICED_CAPTION_525, 284, second)},
                  noise),
            ElementsAre(Unit(VBIUnit::kCaptionPair, 0, 21, checked(pair)),
                        Unit(VBIUnit::kCaptionPair, 1, 21, checked(second))));
    }
}

TEST(VBI, DataUnitsGiveTheAspectAndCaptionsInContinuousTime) {
    Overlay overlay(1, 1);
    for (const uint8_t code : {8, 1, 2, 11, 4, 13, 14, 7, 0})
        overlay.Push(kFeedVBI, {0x10, 0xC4, 3, 0xF7, ReverseBits(code), 0x03});
    EXPECT_THAT(overlay.aspects, ElementsAre(0.75, 9.0 / 14, 9.0 / 14, 0.5625, 0.5625, 0, 0, 0.5625));

    std::vector<int64_t> times;
    const NotificationObserver observer(kClosedCaptionNotification, [&](const Notification& notification) {
        times.push_back(ReadCCEvent(notification)->time);
    });
    overlay.decoder.SelectCaptionChannel(kCC1);
    const Bytes letter = {0x10, 0xC5, 3, 0xD5, 0x61, 0x80};
    for (const auto& [pts, indexTime] :
         {std::pair(900'000, 0), {903'003, 0}, {906'006, 0}, {909'009, 9000}, {990'000, 9000}})
        overlay.decoder.PushPacket({.kind = kFeedVBI,
                                    .payload = letter,
                                    .pts = pts,
                                    .indexTime = indexTime,
                                    .flags = AVFeedPacket::kPESStart});
    ServeCalls();
    EXPECT_THAT(times, ElementsAre(0, 3003, 6006, 9000, 9000));
}

TEST(VBI, PiecesBecomeUnits) {
    Units units;
    const auto unit = [](VBIUnit::Type type, const Bytes& bytes) {
        return ElementsAre(Unit(type, 0, 0, bytes));
    };
    const auto none = testing::IsEmpty();
    EXPECT_THAT(units.Add(kDVDSubpicture, {0, 6, 1, 2, 3, 4}, false), none);
    EXPECT_THAT(units.Add(kDVDSubpicture, {0, 0, 0, 0, 0, 8, 1}), none);
    EXPECT_THAT(units.Add(kDVDSubpicture, {2}, false),
                unit(VBIUnit::kDVDSubpicture, {0, 0, 0, 0, 0, 8, 1, 2}));
    EXPECT_EQ(units.unitPTS, 500);

    EXPECT_THAT(units.Add(kBluRayGraphics, {0x16, 0, 1, 9, 0x14, 0}, true, 11),
                unit(VBIUnit::kBluRayGraphics, {0x16, 0, 1, 9}));
    EXPECT_THAT(units.Add(kBluRayGraphics, {1, 8}, false), unit(VBIUnit::kBluRayGraphics, {0x14, 0, 1, 8}));
    EXPECT_THAT(units.Add(kBluRayGraphics, {0x80, 0, 0}, false),
                unit(VBIUnit::kBluRayGraphics, {0x80, 0, 0}));
    EXPECT_THAT(units.Add(kBluRayGraphics, {0x80, 0, 0}, false), none);

    const Bytes group = {4, 0, 0, 0, 1, 7, 0, 0};
    EXPECT_THAT(units.Add(kARIBCaption, Bytes{0x81, 0xFF, 0xF0} + group), none);
    EXPECT_THAT(units.Add(kARIBCaption, Bytes{0x80, 0xFF, 0xF0} + group), unit(VBIUnit::kARIBCaption, group));

    EXPECT_THAT(units.Add(kDataField, {0x20, 0, 0x0F}, true, 4), none);
    EXPECT_THAT(units.Add(kDataField, {0xFF}, false), unit(VBIUnit::kDVBSubtitle, {0x0F, 0xFF}));
    EXPECT_THAT(units.Add(kDataField, {0x10, 0x02, 2, 0xE7, 0xE4, 0x02, 44, 0xE8}),
                ElementsAre(Unit(VBIUnit::kTeletext, 1, 7, Bytes{0, 0, 0x27} + Bytes(42))));
    EXPECT_THAT(units.Add(kDataField, {0x85, 0xC5, 3, 0xD5, 0x61, 0x80}), none);
}

TEST(VBI, TheQueueThreadTakesEveryKindOfBuffer) {
    struct Host : AVTransferTarget, AVTransferQueue {
        AVTransferQueue& GetFilledQueue(Media) override { return *this; }
        AVTransferQueue& GetFreeQueue(Media) override { return *this; }
        AVTransferBuffer* WaitForBuffer(LXTime) override {
            return taken < buffers.size() ? &buffers[taken++] : nullptr;
        }
        void PutBuffer(AVTransferBuffer* buffer) override {
            if (buffer == &buffers.back()) done.set_value();
        }
        int32_t GetCount() const override { return 0; }

        std::array<AVVBITransferBuffer, 4> buffers;
        size_t taken = 0;
        std::promise<void> done;
    } host;
    const Bytes raw = DrawLines(525, {MakeLine(VBI_SLICED_CAPTION_525, 21, {0x61, 0x62})}), ready = {1, 2};
    const AVVBISlicedLine line = {
        .line = 21, .bitCount = 16, .service = kVBIClosedCaptions, .data = {0x61, 0x62}};
    for (AVVBITransferBuffer& buffer : host.buffers) {
        buffer.payload = raw;
        buffer.fields[0] = buffer.fields[1] = {7, 17};
    }
    host.buffers[0].duration = 3003;
    host.buffers[1].duration = 3600;  // no service of that system is there
    host.buffers[2].isPreSliced = true;
    host.buffers[2].payload = {reinterpret_cast<const uint8_t*>(&line), sizeof line};
    host.buffers[3].isReadyPacket = true;
    host.buffers[3].payload = ready;
    host.buffers[3].rewrapValue = 9;

    std::vector<Bytes> payloads;
    const AVVBIQueueThread thread(
        host,
        [&](const AVFeedPacket& packet) {
            payloads.emplace_back(packet.payload.begin(), packet.payload.end());
        },
        nullptr);
    host.done.get_future().wait();
    const Bytes sliced = ToBytes("\x80\xFF\xFFGorv") +
                         Bytes{0, 0xFF, 0xFF, 0x90, 0x80, 0x82, 2, 0x54, 0x61, 0x62, 0, 2, 0, 0, 0, 0};
    EXPECT_THAT(payloads, ElementsAre(sliced, sliced,
                                      ToBytes("\x82GorR") + Bytes{0, 0, 0, 0, 0, 0, 0, 9, 0, 0, 0, 2, 1, 2}));
    EXPECT_FALSE(host.buffers[3].isReadyPacket);
}

TEST(VBI, TheDisplayFiresFramesAtTheirTimeUnlessFlushed) {
    const auto clock = MakeCounted<CTimeBase>();
    std::promise<int64_t> fired;
    AVDisplayVBI display(clock, nullptr);
    const auto push = [&](int64_t pts) {
        const auto frame = MakeCounted<AVFrameVBI>();
        frame->SetTimes(pts, pts, 0);
        frame->AddCallback([&] { fired.set_value(clock->GetTime()); });
        display.PushFrame(frame);
    };
    push(10);
    push(20);
    display.Flush();
    push(4500);
    push(1'000'000'000);  // still waits at the end
    clock->Start();
    EXPECT_GE(fired.get_future().get(), 4499);
}

}  // namespace
