#include "Lib/AV/core/frames/AVCodedFrames.h"
#include "Lib/AV/core/frames/AVFrameAudio.h"
#include "Lib/AV/core/parsers/AVPictureTimer.h"
#include "support/FieldVideo.h"
#include "support/Frames.h"
#include "support/StreamInput.h"
#include "support/Tools.h"
#include "support/VC1Video.h"

#include <random>
#include <set>

namespace av {
namespace {

const AVFrameVideo& Picture(const TCounted<AVFrame>& frame) {
    return static_cast<const AVFrameVideo&>(*frame);
}

struct Clip {
    const char *name, *coding, *rate = "25";
};

// The thin streams put several pictures into one pack, so that most have no time stamp of their own.
const Clip kVideoClips[] = {
    {"mpeg2.ts", "-c:v mpeg2video -g 12 -bf 2 -b:v 1M -c:a mp2"},
    {"mpeg1.ts", "-c:v mpeg1video -g 12 -bf 1 -c:a mp2"},
    {"h264.ts", "-c:v libx264 -preset veryfast -g 20 -bf 3 -x264-params b-pyramid=none:slices=2 -c:a aac"},
    {"mbaff.ts", "-c:v libx264 -preset veryfast -g 20 -bf 0 -flags +ildct+ilme -c:a ac3", "30000/1001"},
    {"mpeg4.ts", "-c:v mpeg4 -g 15 -bf 2 -c:a mp2"},
    {"mpeg2.vob", "-c:v mpeg2video -g 15 -bf 2 -b:v 2M -c:a ac3 -f dvd"},
    {"thin-mpeg2.vob", "-s 64x48 -c:v mpeg2video -g 15 -bf 2 -q:v 20 -c:a mp2 -f vob", "30000/1001"},
    {"thin-mpeg1.mpg", "-s 64x48 -c:v mpeg1video -g 9 -bf 2 -q:v 20 -c:a mp2 -f mpeg"},
    {"thin-h264.vob",
     "-s 64x48 -c:v libx264 -preset veryfast -g 20 -bf 3 -x264-params b-pyramid=none -c:a mp2 -f vob"},
    {"thin-mpeg4.vob", "-s 64x48 -c:v mpeg4 -g 15 -bf 2 -q:v 20 -c:a mp2 -f vob"},
};

TEST(Parsers, PicturesAgreeWithFFprobe) {
    const ScratchFolder folder;
    for (const Clip& clip : kVideoClips) {
        SCOPED_TRACE(clip.name);
        const std::string path = MakeClip(folder / clip.name, clip.coding, 3, "320x240", clip.rate);
        StreamInput input(ReadWholeFile(path));
        if (clip.name == std::string("thin-mpeg4.vob"))
            input.GetStreams().SetStream(kSlotVideo, {0xE0, kStreamMPEG4Video});
        input.Read();
        EXPECT_EQ(input.markers, 1);

        const std::vector<ProbeRow> packets = Probe(path, "-select_streams v:0 -show_packets");
        ASSERT_EQ(input.video.size(), packets.size());
        for (size_t i = 0; i < packets.size(); ++i) {
            EXPECT_EQ(input.video[i]->GetDataSize(), std::stoi(packets[i].at("size"))) << i;
            EXPECT_EQ(bool(input.video[i]->GetFlags() & AVFrame::kSequenceStart),
                      packets[i].at("flags")[0] == 'K')
                << i;
            if (packets[i].at("pts") == "N/A") continue;
            EXPECT_NEAR(input.video[i]->GetPTS(), std::stoll(packets[i].at("pts")), 1) << i;
        }

        // In the order of their times they are the decoder's pictures, one frame apart.
        std::ranges::sort(input.video, {}, &AVFrame::GetPTS);
        const std::vector<ProbeRow> frames = Probe(path, "-select_streams v:0 -show_frames");
        ASSERT_EQ(input.video.size(), frames.size());
        const double duration = clip.rate == std::string("25") ? 3600 : 3003;
        for (size_t i = 0; i < frames.size(); ++i) {
            const AVFrameVideo& picture = Picture(input.video[i]);
            EXPECT_EQ(picture.GetPictureTypeLetter(), frames[i].at("pict_type")) << i;
            EXPECT_NEAR(picture.GetCTS(), double(i) * duration, 1) << i;
            if (i > 3) {  // MPEG-4 tells its rate only by the times of its pictures
                EXPECT_NEAR(picture.GetDuration(), duration, 1) << i;
            }
            EXPECT_EQ(picture.IsInterlaced(), frames[i].at("interlaced_frame") == "1") << i;
            EXPECT_EQ(picture.GetGeometry().width, std::stoi(frames[i].at("width")));
        }
    }
}

const Clip kAudioClips[] = {
    {"mp2.ts", "-c:a mp2 -ar 44100"},
    {"mp3.ts", "-c:a libmp3lame -ar 24000"},
    {"ac3.ts", "-c:a ac3 -ar 44100 -ac 6"},
    {"eac3.ts", "-c:a eac3"},
    {"dts.m2ts", "-c:a dca -ac 2 -strict -2 -mpegts_m2ts_mode 1"},
    {"adts.ts", "-c:a aac"},
    {"latm.ts", "-c:a aac -mpegts_flags latm"},
    {"s302m.ts", "-c:a s302m -ac 2 -strict -2"},
    {"truehd.m2ts", "-c:a truehd -ac 2 -strict -2 -mpegts_m2ts_mode 1"},
    {"lpcm.m2ts", "-c:a pcm_bluray -ac 2 -mpegts_m2ts_mode 1"},
    {"mp2.mpg", "-c:a mp2 -f mpeg"},
    {"ac3.vob", "-c:a ac3 -f dvd"},
    {"dts.vob", "-c:a dca -ac 2 -strict -2 -f dvd"},
    {"lpcm.vob", "-c:a pcm_dvd -ac 2 -f dvd -muxrate 10080000"},
};

std::vector<uint8_t> ReadStream(const std::string& path) {
    std::vector<uint8_t> bytes = ReadWholeFile(path), packets;
    if (!path.ends_with(".m2ts")) return bytes;
    for (auto at = bytes.begin(); bytes.end() - at >= 192; at += 192)
        packets.insert(packets.end(), at + 4, at + 192);
    return packets;
}

TEST(Parsers, AudioFramesAgreeWithFFprobe) {
    const ScratchFolder folder;
    for (const Clip& clip : kAudioClips) {
        SCOPED_TRACE(clip.name);
        const std::string path =
            MakeClip(folder / clip.name, std::string("-c:v mpeg2video -bf 2 ") + clip.coding);
        StreamInput input(ReadStream(path));
        input.Read();
        const ProbeRow stream = Probe(path, "-select_streams a:0 -show_streams").at(0);
        const std::vector<ProbeRow> packets = Probe(path, "-select_streams a:0 -show_packets");
        ASSERT_EQ(input.audio.size(), packets.size());
        const int64_t start = input.video.at(0)->GetPTS();
        for (size_t i = 0; i < packets.size() && !HasFailure(); ++i) {
            const auto& frame = static_cast<const AVFrameAudio&>(*input.audio[i]);
            EXPECT_EQ(frame.GetDataSize(), std::stoi(packets[i].at("size"))) << i;
            // ffprobe adds up durations that are rounded down; the stamps of DVD LPCM aren't those of its
            // packets.
            const int64_t tolerance = frame.GetCodecId() == kAudioCodecDVDLPCM ? frame.GetDuration() / 2 : 4;
            EXPECT_NEAR(frame.GetPTS(), std::stoll(packets[i].at("pts")), tolerance) << i;
            EXPECT_EQ(frame.GetCTS(), frame.GetPTS() - start) << i;
            EXPECT_EQ(frame.GetFormat().sampleRate, std::stoi(stream.at("sample_rate")));
            EXPECT_EQ(frame.GetFormat().outputChannels, std::stoi(stream.at("channels")));
        }
    }
}

/// In tiny packets, of which only the first has a time stamp.
std::vector<TCounted<AVFrame>> ParsePackets(int32_t key, const std::vector<AVFeedPacket>& packets) {
    struct Client : AVFrameClient {
        void ReceiveFrame(TCounted<AVFrame> frame) override {
            if (!frame->IsMarker()) frames.push_back(std::move(frame));
        }
        std::vector<TCounted<AVFrame>> frames;
    } client;
    AVTimeStampTracker tracker;
    const auto parser = AVParser::Create(*AVStreamFormatTable::GetRow(key), {&client, &tracker});
    parser->Parse(packets);
    parser->Flush();
    return client.frames;
}

std::vector<TCounted<AVFrame>> ParseElementary(int32_t key, std::span<const uint8_t> bytes,
                                               size_t piece = 7) {
    std::vector<AVFeedPacket> packets;
    for (size_t at = 0; at < bytes.size(); at += piece)
        packets.push_back(
            {.payload = bytes.subspan(at, std::min(piece, bytes.size() - at)), .pts = at == 0 ? 90000 : 0});
    return ParsePackets(key, packets);
}

TEST(Parsers, CodingsThatNoContainerOfFFmpegTakesAgreeAsRawStreams) {
    const ScratchFolder folder;
    const struct {
        const char *name, *coding;
        int32_t key;
    } cases[] = {{"a.h263", "-an -s 176x144 -c:v h263", kStreamH263},
                 {"a.mlp", "-vn -ac 2 -c:a mlp -strict -2", kStreamMLP}};
    for (const auto& test : cases) {
        const std::string path = MakeClip(folder / test.name, test.coding, 1);
        std::vector<int> ours, theirs;
        for (const auto& frame : ParseElementary(test.key, ReadWholeFile(path)))
            ours.push_back(frame->GetDataSize());
        for (const ProbeRow& packet : Probe(path, "-show_packets"))
            theirs.push_back(std::stoi(packet.at("size")));
        EXPECT_EQ(ours, theirs) << test.name;
    }
}

TEST(Parsers, CodingsThatNobodyEncodesAreCutByTheirSyntax) {
    std::vector<uint8_t> vc1;
    const auto append = [&](uint8_t code, const BitWriter& bits) {
        vc1.insert(vc1.end(), {0, 0, 1, code});
        std::ranges::copy(bits.GetBytes(), std::back_inserter(vc1));
    };
    append(0x0F, vc1_video::MakeSequenceHeader({1280, 720, 1, 2, 1}, 0));
    append(0x0E, vc1_video::MakeEntryPoint());
    for (const uint32_t type : {0b11001111, 0b01111111, 0b10111111})
        append(0x0D, BitWriter().Bits(8, type).Bits(24, 0xABCDEF));
    append(0x0E, vc1_video::MakeEntryPoint());
    append(0x0D, BitWriter().Bits(8, 0b11001111).Bits(24, 0xABCDEF));
    std::string types;
    for (const auto& frame : ParseElementary(kStreamVC1, vc1)) {
        // An entry point gets the sequence header that it lacks.
        EXPECT_EQ(frame->GetPayload()[3], Picture(frame).GetPictureType() == kPictureI ? 0x0F : 0x0D);
        EXPECT_EQ(frame->GetPTS(), 90000 + 3600 * int64_t(types.size()));
        EXPECT_EQ(Picture(frame).GetGeometry(), (AVVideoGeometry{1280, 720, 1}));
        EXPECT_EQ(Picture(frame).GetColorSpace(), kColorBT709);
        types += Picture(frame).GetPictureTypeLetter();
    }
    EXPECT_EQ(types, "IPBI");
    vc1.insert(vc1.begin(), {0, 0, 1, 0x0D, 0x55});
    // The only time stamp was that of the picture before.
    EXPECT_EQ(ParseElementary(kStreamVC1, vc1).at(0)->GetPTS(), 1) << "the start of the index";

    // DRA: 32 words, 8 blocks, 48 kHz, two channels; behind a sync word by chance.
    std::vector<uint8_t> header = BitWriter()
                                      .Bits(16, 0x7FFF)
                                      .Bits(1, 0)
                                      .Bits(10, 32)
                                      .Bits(2, 3)
                                      .Bits(4, 8)
                                      .Bits(3, 1)
                                      .Align()
                                      .GetBytes();
    std::vector<uint8_t> dra = header;
    header.resize(128);
    for (int i = 0; i < 4; ++i) dra.insert(dra.end(), header.begin(), header.end());
    const auto frames = ParseElementary(kStreamDRA, dra);
    ASSERT_EQ(frames.size(), 4u);
    EXPECT_EQ(frames[3]->GetPTS(), 90000 + 3 * 1920);
    EXPECT_EQ(static_cast<const AVFrameAudio&>(*frames[3]).GetFormat().bitRate, 64);
}

TEST(Parsers, TwoFieldPicturesMakeOneFrame) {
    for (const bool topFirst : {true, false}) {
        for (const auto& frames : {ParseElementary(kStreamMPEGVideo, field_video::MakeMPEG2(5, topFirst)),
                                   ParseElementary(kStreamH264, field_video::MakeH264(5, topFirst))}) {
            ASSERT_EQ(frames.size(), 5u);
            for (size_t i = 0; i < frames.size(); ++i) {
                EXPECT_EQ(frames[i]->GetPTS(), 90000 + int64_t(i) * frames[0]->GetDuration());
                EXPECT_TRUE(Picture(frames[i]).IsFieldCoded());
                EXPECT_EQ(Picture(frames[i]).IsTopFieldFirst(), topFirst);
            }
        }
    }
}

// With "bff" alone the picture timing says top first, against the order counts.
TEST(Parsers, H264FramesTellWhichFieldIsFirst) {
    for (const std::string order : {"tff", "bff", "bff -x264opts bff=1"}) {
        const auto frames = ParseElementary(
            kStreamH264,
            FFmpegBytes("-f lavfi -i testsrc2=size=64x64 -frames:v 5 -flags +ildct+ilme -vf setfield=" +
                        order + " -c:v libx264 -f h264"));
        ASSERT_EQ(frames.size(), 5u);
        for (const auto& frame : frames) EXPECT_EQ(Picture(frame).IsTopFieldFirst(), order == "tff") << order;
    }
}

std::vector<size_t> FindCodes(const std::vector<uint8_t>& bytes, uint8_t code) {
    std::vector<size_t> places;
    for (size_t at = FastFindStartCodePrefix(bytes); at + 3 < bytes.size();
         at = FastFindStartCodePrefix(bytes, at + 3)) {
        if (bytes[at + 3] == code) places.push_back(at);
    }
    return places;
}

TEST(Parsers, MPEG2GetsPulldownTimesItsSequenceHeaderBackAndKeepsUserData) {
    const ScratchFolder folder;
    std::vector<uint8_t> bytes = ReadWholeFile(
        MakeClip(folder / "a.m2v", "-an -c:v mpeg2video -g 12 -sc_threshold 1000000000 -flags +ildct", 2,
                 "64x48", "30000/1001"));
    int pictures = 0;
    for (const size_t at : FindCodes(bytes, 0xB5)) {
        if (bytes[at + 4] >> 4 == 8 && pictures++ % 2 == 0) bytes[at + 7] |= 2;  // repeat_first_field
    }
    const size_t firstSlice = FindCodes(bytes, 0x01).at(13);
    bytes.insert(bytes.begin() + ptrdiff_t(firstSlice), {0, 0, 1, 0xB2, 'G', 'A', '9', '4'});
    const std::vector<size_t> headers = FindCodes(bytes, 0xB3), groups = FindCodes(bytes, 0xB8);
    const std::vector<uint8_t> header(bytes.begin(), bytes.begin() + ptrdiff_t(groups[0]));
    bytes.erase(bytes.begin() + ptrdiff_t(headers.at(2)), bytes.begin() + ptrdiff_t(groups.at(2)));

    const auto frames = ParseElementary(kStreamMPEGVideo, bytes);
    ASSERT_EQ(frames.size(), 60u);
    for (size_t i = 0; i < frames.size(); ++i) {
        EXPECT_EQ(frames[i]->GetDuration(), i % 2 == 0 ? 4505 : 3003) << i;
        EXPECT_NEAR(frames[i]->GetCTS(), double(i) * 3003 * 5 / 4, 1) << i;
        EXPECT_EQ(bool(Picture(frames[i]).GetUserData()), i == 13) << i;
    }
    EXPECT_TRUE(frames[24]->GetFlags() & AVFrame::kSequenceStart);
    EXPECT_TRUE(std::ranges::equal(frames[24]->GetPayload().first(header.size()), header));
    const AVUserData::Entry& entry = Picture(frames[13]).GetUserData()->GetEntries()[0];
    EXPECT_EQ(entry.data, (std::vector<uint8_t>{'G', 'A', '9', '4'}));
    EXPECT_EQ(entry.time, frames[13]->GetCTS());
}

TEST(Parsers, DecodingCanStartAtKeyPicturesThatHaveNoHeadersOfTheirOwn) {
    struct Case {
        std::string coding;
        int32_t key;
        std::vector<uint8_t> headers;  // that only the first picture keeps
    };
    const ScratchFolder folder;
    for (const auto& [coding, key, headers] :
         {Case{"libx264 -preset veryfast -f h264", kStreamH264, {0x67, 0x68}},
          Case{"libx264 -preset veryfast -x264-params open-gop=1 -f h264", kStreamH264, {0x67, 0x68}},
          Case{"mpeg2video -bf 0 -f mpeg2video", kStreamMPEGVideo, {0xB3, 0xB8}},
          Case{"mpeg4 -bf 0 -strict very -f m4v", kStreamMPEG4Video, {}}}) {
        SCOPED_TRACE(coding);
        std::vector<uint8_t> bytes = FFmpegBytes(
            "-f lavfi -i testsrc2=s=64x64 -frames:v 20 -g 5 -bf 1 -sc_threshold 0 -c:v " + coding);
        const uint8_t filler = key == kStreamH264 ? 0x0C : 0xB2;
        for (const uint8_t code : headers) {
            const std::vector<size_t> places = FindCodes(bytes, code);
            for (const size_t at : std::span(places).subspan(1)) bytes[at + 3] = filler;
        }
        const auto frames = ParseElementary(key, bytes);
        const auto isKey = [](const auto& frame) { return frame->GetFlags() & AVFrame::kSequenceStart; };
        EXPECT_EQ(std::ranges::count_if(frames, isKey), 4);
        const auto start = std::find_if(frames.begin() + 1, frames.end(), isKey);
        const std::string path = folder / ("rest." + coding.substr(coding.rfind(' ') + 1));
        std::ofstream file(path, std::ios::binary);
        for (auto frame = start; frame != frames.end(); ++frame) {
            const std::span<const uint8_t> payload = (*frame)->GetPayload();
            file.write(reinterpret_cast<const char*>(payload.data()), std::streamsize(payload.size()));
        }
        file.close();
        // Newer versions of ffprobe don't know this coding by so little.
        const std::string format = key == kStreamMPEG4Video ? " -f m4v" : "";
        EXPECT_EQ(Probe(path, "-show_frames" + format).size(), size_t(frames.end() - start));
    }
}

TEST(Parsers, AfterAChangeOfTheAudioLayerParsingBeginsAnewAtTheNextStamp) {
    const auto encode = [](const std::string& format) {
        return FFmpegBytes("-f lavfi -i sine=d=0.2:r=48000 -write_xing 0 -id3v2_version 0 -f " + format);
    };
    const std::vector<uint8_t> layer2 = encode("mp2"), layer3 = encode("mp3");
    const auto frames = ParsePackets(
        kStreamMPEGAudio,
        {{.payload = layer2, .pts = 90000}, {.payload = layer3}, {.payload = layer3, .pts = 200000}});
    std::vector<std::pair<int32_t, int64_t>> starts;
    for (const auto& frame : frames) {
        if (frame->GetFlags() & AVFrame::kDiscontinuity)
            starts.emplace_back(FrameCast<AVFrameAudio>(frame)->GetFormat().subFormat, frame->GetPTS());
    }
    EXPECT_EQ(starts, (decltype(starts){{2, 90000}, {3, 200000}}));
}

TEST(Parsers, PicturesAreCountedInTheirSecondOnceItsStartWasSeen) {
    std::vector<int64_t> counts;
    AVTimeStampTracker tracker;
    AVPictureTimer timer(tracker, false, [&](const TCounted<AVFrame>& frame) {
        counts.push_back(Picture(frame).GetFrameInSecond());
    });
    const auto play = [&](int first, int count) {
        timer.Reset();
        for (int number = first; number < first + count; ++number) {
            const auto frame = MakeCounted<AVFrameVideoYUV>();
            frame->SetIndexTime(number * 3600);
            timer.Add({.frame = frame, .duration = 3600, .stamp = number * 3600});
        }
        timer.ReleaseAll();
        return std::exchange(counts, {});
    };
    EXPECT_EQ(play(0, 3), (std::vector<int64_t>{0, 1, 2}));
    EXPECT_EQ(play(48, 4), (std::vector<int64_t>{-1, -1, 0, 1}));
}

TEST(Parsers, FramesBeforeTheReferenceTimeAreNotDeliverable) {
    struct Client : AVFrameClient {
        void ReceiveFrame(TCounted<AVFrame> frame) override { deliverable.push_back(frame->IsDeliverable()); }
        std::vector<bool> deliverable;
    } client;
    const ScratchFolder folder;
    const std::vector<uint8_t> bytes =
        ReadWholeFile(MakeClip(folder / "a.m2v", "-an -c:v mpeg2video -g 1", 0.16, "64x48"));
    AVTimeStampTracker tracker;
    const auto parser = AVParser::Create(*AVStreamFormatTable::GetRow(kStreamMPEGVideo), {&client, &tracker});
    parser->SetReferenceTime(100);
    for (const int64_t mark : {99, 100}) {
        parser->SetPositionMark(mark);
        // The last picture is still being collected.
        if (mark == 100) {
            EXPECT_EQ(client.deliverable, std::vector<bool>(3, false));
        }
        parser->Parse(std::array{AVFeedPacket{.payload = bytes, .pts = mark * 14400}});
    }
    parser->Flush();
    EXPECT_EQ(std::ranges::count(client.deliverable, true), 6);  // with the marker
}

TEST(Parsers, LostPacketsCostOnlyTheFramesThatTheyHitAndGroupsWithoutTheirKeyPicture) {
    const ScratchFolder folder;
    for (const char* coding :
         {"-c:v mpeg2video -g 3 -q:v 25 -c:a mp2",
          // The frames' sizes tell how many were lost, unless a packet takes a whole one away.
          "-c:v libx264 -preset veryfast -g 3 -crf 40 -c:a aac -b:a 128k",
          "-c:v mpeg4 -g 3 -q:v 25 -c:a ac3"}) {
        SCOPED_TRACE(coding);
        const std::string path =
            MakeClip(folder / "a.ts", coding + std::string(" -sc_threshold 1000000000 -bf 0"), 10, "160x120");
        const std::vector<uint8_t> bytes = ReadWholeFile(path);
        StreamInput whole(bytes);
        whole.Read();

        // Every PES packet that loses something, by the place where it starts.
        std::mt19937 random(1);
        std::vector<uint8_t> damaged;
        std::map<int, int64_t> packetStart;
        std::set<int64_t> hit;
        for (size_t at = 0; at < bytes.size(); at += kTSPacketSize) {
            const TSPacketRef packet{&bytes[at]};
            const bool isLost = at > 2000 && at + 20000 < bytes.size() && random() % 100 == 0;
            if (isLost) hit.insert(packetStart[packet.GetPID()]);  // its end can't be told from a loss
            if (packet.StartsUnit()) packetStart[packet.GetPID()] = int64_t(at);
            if (isLost) hit.insert(packetStart[packet.GetPID()]);
            if (!isLost) damaged.insert(damaged.end(), packet.packet, packet.packet + kTSPacketSize);
        }
        StreamInput input(damaged);
        input.Read();

        for (const bool isVideo : {true, false}) {
            const auto& sent = isVideo ? whole.video : whole.audio;
            const auto& received = isVideo ? input.video : input.audio;
            const std::vector<ProbeRow> rows =
                Probe(path, std::string("-show_packets -select_streams ") + (isVideo ? "v" : "a"));
            ASSERT_EQ(rows.size(), sent.size());
            bool isDecodable = true;
            int64_t position = 0;
            size_t whole = 0;
            for (size_t i = 0; i < sent.size(); ++i) {
                if (rows[i].at("pos") != "N/A") position = std::stoll(rows[i].at("pos"));
                const bool isHit = hit.contains(position);
                if (!isVideo || sent[i]->GetFlags() & AVFrame::kSequenceStart) isDecodable = !isHit;
                const auto found = std::ranges::find_if(received, [&](const auto& frame) {
                    return std::abs(frame->GetPTS() - sent[i]->GetPTS()) <= 2;
                });
                if (found == received.end()) {
                    EXPECT_TRUE(isHit || !isDecodable) << i;
                    continue;
                }
                const bool isWhole = std::ranges::equal((*found)->GetPayload(), sent[i]->GetPayload());
                EXPECT_TRUE(isWhole || (isVideo && isHit)) << i << (isVideo ? " picture" : " sound");
                whole += isWhole;
            }
            EXPECT_GT(whole, sent.size() / 2);
            EXPECT_LT(whole, sent.size());
        }
    }
}

TEST(Parsers, DamagedStreamsDoNoHarm) {
    const ScratchFolder folder;
    std::mt19937 random(7);
    std::vector<Clip> clips(std::begin(kVideoClips), std::end(kVideoClips));
    clips.insert(clips.end(), std::begin(kAudioClips), std::end(kAudioClips));
    for (const Clip& clip : clips) {
        const std::vector<uint8_t> bytes =
            ReadStream(MakeClip(folder / clip.name, clip.coding, 0.4, "64x48"));
        for (int round = 0; round < 30; ++round) {
            std::vector<uint8_t> damaged = bytes;
            for (size_t count = 1 + random() % 200; count > 0; --count)
                damaged[1 + random() % (bytes.size() - 1)] = uint8_t(random());
            damaged.erase(damaged.begin() + ptrdiff_t(damaged.size() / 2),
                          damaged.begin() + ptrdiff_t(damaged.size() / 2 + random() % 300));
            StreamInput input(damaged);
            input.Read(0, 1 + random() % 5000);
            EXPECT_EQ(input.markers, 1);
        }
    }
}

}  // namespace
}  // namespace av
