#include "core/BitStream.h"
#include "core/ByteReader.h"
#include "core/ByteWriter.h"
#include "platform/codecs/Demuxer.h"
#include "platform/codecs/FrameParser.h"
#include "platform/codecs/Resampler.h"
#include "platform/codecs/Scaler.h"
#include "platform/codecs/VideoFilter.h"
#include "support/Frames.h"
#include "support/VC1Clips.h"

#include <atomic>
#include <cstdlib>
#include <map>
#include <random>

using namespace platform;

namespace {

/// `amount` grows by what is read.
ByteSource MakeSource(const std::vector<uint8_t>& file, size_t* amount = nullptr) {
    const auto readAt = [&file, amount](void* buffer, size_t count, int64_t position) -> int64_t {
        const size_t start = std::min(size_t(position), file.size());
        count = std::min(count, file.size() - start);
        std::copy_n(file.data() + start, count, static_cast<uint8_t*>(buffer));
        if (amount) *amount += count;
        return int64_t(count);
    };
    return {readAt, int64_t(file.size())};
}

/// Selects the first stream of a kind; damage can take it away.
std::optional<CodecParameters> SelectFirst(Demuxer& demuxer, StreamKind kind) {
    const auto& streams = demuxer.GetStreams();
    const auto stream = std::ranges::find(streams, kind, [](auto& each) { return each.codec.kind; });
    if (stream == streams.end()) return {};
    demuxer.SelectStreams({int(stream - streams.begin())});
    return stream->codec;
}

/// All frames of a file's first stream of a kind.
std::vector<VideoFrame> DecodePictures(const std::string& path, const VideoDecoderOptions& options = {}) {
    std::vector<VideoFrame> frames;
    auto demuxer = Demuxer::Open(path);
    if (!demuxer) return frames;
    const auto codec = SelectFirst(*demuxer, StreamKind::Video);
    auto decoder = codec ? OpenVideoDecoder(*codec, options) : nullptr;
    if (!decoder) return frames;
    VideoFrame frame;
    Packet packet;
    while (demuxer->Read(packet) == kStatusOK) {
        while (decoder->Send(packet) == DecodeResult::NeedsOutput)
            while (decoder->Receive(frame) == DecodeResult::Done) frames.push_back(frame);
    }
    decoder->Finish();
    while (decoder->Receive(frame) == DecodeResult::Done) frames.push_back(frame);
    return frames;
}

std::vector<AudioFrame> DecodeAudio(const std::string& path) {
    std::vector<AudioFrame> frames;
    auto demuxer = Demuxer::Open(path);
    if (!demuxer) return frames;
    const auto codec = SelectFirst(*demuxer, StreamKind::Audio);
    auto decoder = codec ? OpenAudioDecoder(*codec) : nullptr;
    if (!decoder) return frames;
    AudioFrame frame;
    Packet packet;
    while (demuxer->Read(packet) == kStatusOK) {
        decoder->Send(packet);
        while (decoder->Receive(frame) == DecodeResult::Done) frames.push_back(frame);
    }
    decoder->Finish();
    while (decoder->Receive(frame) == DecodeResult::Done) frames.push_back(frame);
    return frames;
}

struct PictureCase {
    const char* name;
    const char* coding;
    PixelFormat format;
};

}  // namespace

TEST(Codecs, PicturesEqualThoseOfFFmpeg) {
    const PictureCase kCases[] = {
        {"b-frames.mp4", "-an -c:v libx264 -bf 3 -pix_fmt yuv420p", PixelFormat::YUV420P},
        {"mpeg2.ts", "-an -c:v mpeg2video -bf 2 -flags +ilme+ildct -qscale:v 3", PixelFormat::YUV420P},
        {"packed.avi", "-an -c:v mpeg4 -bf 1", PixelFormat::YUV420P},
        {"vp8.webm", "-an -c:v libvpx", PixelFormat::YUV420P},
        {"full-range.mov", "-an -c:v mjpeg -pix_fmt yuvj422p", PixelFormat::YUV422P},
    };
    ScratchFolder folder;
    for (const PictureCase& clip : kCases) {
        SCOPED_TRACE(clip.name);
        const std::string path = MakeClip(folder / clip.name, clip.coding);
        const std::vector<VideoFrame> frames = DecodePictures(path);
        std::vector<uint8_t> bytes;
        int64_t last = kNoTime;
        for (const VideoFrame& frame : frames) {
            EXPECT_EQ(frame.format, clip.format);
            EXPECT_GT(frame.pts, last);
            last = frame.pts;
            AppendPicture(bytes, frame);
        }
        EXPECT_TRUE(
            SameBytes(bytes, FFmpegBytes("-i " + Quoted(path) + " -fps_mode passthrough -f rawvideo")));
    }
}

/// So many blocks of memory later, FFmpeg is refused one.
static std::atomic<int> blocksToFailure = -1;
extern "C" int posix_memalign(void** block, size_t alignment, size_t size) noexcept {
    if (blocksToFailure >= 0 && blocksToFailure-- == 0) return ENOMEM;
    *block = aligned_alloc(alignment, (size + alignment - 1) / alignment * alignment);
    return *block ? 0 : ENOMEM;
}

// Some of these failures leave its threads waiting for each other.
TEST(Codecs, ADecoderThatLackedMemoryCanBeClosed) {
    const ScratchFolder folder;
    const auto demuxer = Demuxer::Open(MakeClip(folder / "a.avi", "-an -c:v mpeg4"));
    const auto codec = SelectFirst(*demuxer, StreamKind::Video);
    std::vector<Packet> packets(16);
    for (Packet& packet : packets) ASSERT_EQ(demuxer->Read(packet), kStatusOK);
    for (int blocks = 0; blocks < 300; blocks += 10) {
        const auto decoder = OpenVideoDecoder(*codec, {});
        blocksToFailure = blocks;
        try {
            for (const Packet& packet : packets) decoder->Send(packet);
        } catch (const std::bad_alloc&) {
        }
        blocksToFailure = -1;
    }
}

TEST(Codecs, TheFillerBelowHDTVIsNoPicture) {
    ScratchFolder folder;
    for (const VideoFrame& frame :
         DecodePictures(MakeClip(folder / "a.ts", "-an -c:v mpeg2video", 0.2, "64x1088")))
        EXPECT_EQ(frame.height, 1080);
}

TEST(Codecs, DeinterlacedFramesKeepTheShapeThatWasCorrected) {
    ScratchFolder folder;
    UprightFilter filter(false, 0);
    std::vector<VideoFrame> ready;
    for (VideoFrame frame :
         DecodePictures(MakeClip(folder / "a.ts", "-an -c:v mpeg2video -flags +ilme+ildct", 0.2))) {
        frame.pixelAspect = {16, 11};
        for (const VideoFrame& each : filter.Add(frame)) ready.push_back(each);
    }
    EXPECT_FALSE(ready.empty());
    for (const VideoFrame& frame : ready) EXPECT_EQ(frame.pixelAspect, (Rational{16, 11}));
}

TEST(Codecs, FramesTellTheirFacts) {
    ScratchFolder folder;
    const std::string path =
        MakeClip(folder / "facts.ts",
                 "-an -vf scale=352:288,setdar=4/3,setfield=tff,"
                 "setparams=colorspace=smpte170m:color_primaries=smpte170m:color_trc=smpte170m "
                 "-c:v mpeg2video -flags +ilme+ildct");
    const std::vector<VideoFrame> frames = DecodePictures(path);
    ASSERT_FALSE(frames.empty());
    const VideoFrame& frame = frames.front();
    EXPECT_EQ(frame.pixelAspect, (Rational{12, 11}));
    EXPECT_EQ(frame.color, (ColorDescription{6, 6, 6, false}));
    EXPECT_TRUE(frame.interlaced);
    EXPECT_TRUE(frame.topFieldFirst);
    EXPECT_TRUE(frame.key);
    EXPECT_EQ(frame.pictureType, 'I');
}

TEST(Codecs, DamageIsToldOfTheSameFramesHoweverManyThreadsDecode) {
    const ScratchFolder folder;
    for (const std::string coding : {"libx264", "mpeg4 -bf 2"}) {
        SCOPED_TRACE(coding);
        // The same clip on every machine: some damage FFmpeg's threads really decode differently, each time.
        const std::string path =
            MakeClip(folder / "a.mkv", "-an -c:v " + coding + " -threads 2 -bsf:v noise=3000", 4);
        const auto findDamage = [&](int threads) {
            std::vector<int64_t> times;
            for (const VideoFrame& frame : DecodePictures(path, {.threads = threads}))
                if (frame.damaged) times.push_back(frame.pts);
            return times;
        };
        const std::vector<int64_t> damage = findDamage(1);
        EXPECT_GT(damage.size(), 10u);
        EXPECT_EQ(findDamage(8), damage);
    }
}

TEST(Codecs, PicturesOfWMV9MayEndWithTheirLastBlock) {
    const std::vector<uint8_t> unit =
        VC1Clips().main[0];  // behind start codes: size and header, then a key frame
    const std::vector<uint8_t> key(unit.begin() + 16, unit.end());
    CodecParameters codec;
    codec.kind = StreamKind::Video;
    codec.codec = "wmv3";
    codec.extradata.assign(unit.begin() + 8, unit.begin() + 12);
    codec.width = 64, codec.height = 48;
    // All twelve blocks are skipped, and a bit for each says so.
    const BitWriter skipped =
        BitWriter().Bits(2, 0).Bits(1, 1).Bits(5, 12).Bits(1, 1).Bits(11, 0).Bits(12, 0xFFF);
    ASSERT_EQ(skipped.GetBytes().size(), 4u);

    auto decoder = OpenVideoDecoder(codec, {});
    ASSERT_TRUE(decoder);
    std::vector<VideoFrame> frames;
    for (const std::vector<uint8_t>& bytes : {key, skipped.GetBytes(), {}}) {
        if (bytes.empty()) decoder->Finish();
        EXPECT_EQ(decoder->Send(Packet(bytes)), DecodeResult::Done);
        for (VideoFrame frame; decoder->Receive(frame) == DecodeResult::Done;) frames.push_back(frame);
    }
    ASSERT_EQ(frames.size(), 2u);
    EXPECT_EQ(frames[1].pictureType, 'P');
    EXPECT_FALSE(frames[1].damaged);
}

TEST(Codecs, AudioEqualsThatOfFFmpeg) {
    ScratchFolder folder;
    for (auto [name, coding] : {std::pair("tone.mp4", "-vn -c:a aac -ac 2"),
                                {"tone.ac3", "-vn -c:a ac3 -ac 6"},
                                {"tone.mp3", "-vn -c:a libmp3lame"},
                                {"tone.flac", "-vn -c:a flac"}}) {
        SCOPED_TRACE(name);
        const std::string path = MakeClip(folder / name, coding);
        std::vector<uint8_t> bytes;
        for (const AudioFrame& frame : DecodeAudio(path)) AppendAudio(bytes, frame);
        const char* form = std::string(name).ends_with("flac") ? " -f s16le" : " -f f32le";
        EXPECT_TRUE(SameBytes(bytes, FFmpegBytes("-i " + Quoted(path) + form)));
    }
}

/// Garbage can look like a frame that describes its channels.
TEST(Codecs, AudioKeepsItsChannelsBehindGarbage) {
    constexpr uint8_t kSixChannels[] = {0xA0, 0x9C, 0x40, 0x00, 0x04, 0x23, 0x29, 0xD2,
                                        0xB6, 0xBE, 0x33, 0xAD, 0xF3, 0xBE, 0xF8, 0x00,
                                        0x20, 0x64, 0x00, 0x01, 0x90, 0x00, 0x0E};
    ScratchFolder folder;
    auto demuxer = Demuxer::Open(MakeClip(folder / "a.mp4", "-vn -c:a aac -ac 2"));
    ASSERT_TRUE(demuxer);
    const auto decoder = OpenAudioDecoder(*SelectFirst(*demuxer, StreamKind::Audio));
    EXPECT_EQ(decoder->Send(Packet(kSixChannels)), DecodeResult::Done);
    AudioFrame frame;
    EXPECT_EQ(decoder->Receive(frame), DecodeResult::Damaged);
    int frames = 0;
    for (Packet packet; demuxer->Read(packet) == kStatusOK;) {
        decoder->Send(packet);
        while (decoder->Receive(frame) == DecodeResult::Done) {
            EXPECT_EQ(frame.channels, 2);
            ++frames;
        }
    }
    EXPECT_GT(frames, 40);
}

TEST(Codecs, AudioChangesItsChannelsWhereABroadcastDidThatWasCopiedIntoAFilm) {
    const std::vector<int> kChannels = {2, 6, 2, 1, 2};
    ScratchFolder folder;
    for (const int channels : kChannels) {
        const std::string part =
            MakeClip(folder / "part.aac", "-vn -c:a aac -ac " + std::to_string(channels), 1);
        RunCommand("cat " + Quoted(part) + " >>" + Quoted(folder / "all.aac"));
    }
    RunFFmpeg("-i " + Quoted(folder / "all.aac") + " -c copy " + Quoted(folder / "film.mp4"));
    std::vector<int> found;
    for (const AudioFrame& frame : DecodeAudio(folder / "film.mp4"))
        if (found.empty() || found.back() != frame.channels) found.push_back(frame.channels);
    EXPECT_EQ(found, kChannels);
}

TEST(Codecs, PacketsThroughOwnReadsEqualThoseOfFFprobe) {
    ScratchFolder folder;
    const std::string path = MakeClip(folder / "a.mkv", "-c:v libx264 -g 10 -bf 2 -c:a ac3");
    const std::vector<uint8_t> file = ReadWholeFile(path);
    const ByteSource source = MakeSource(file);
    auto demuxer = Demuxer::Open(source, "a.mkv");
    ASSERT_TRUE(demuxer);
    EXPECT_EQ(demuxer->GetStreams()[0].codec.codec, "h264");
    EXPECT_EQ(demuxer->GetStreams()[1].codec.sampleRate, 48000);
    EXPECT_EQ(demuxer->GetStreams()[0].frameRate, (Rational{25, 1}));

    Packet packet;
    for (const ProbeRow& expected : Probe(path, "-show_packets")) {
        ASSERT_EQ(demuxer->Read(packet), kStatusOK);
        EXPECT_EQ(std::to_string(packet.stream), expected.at("stream_index"));
        EXPECT_EQ(std::to_string(packet.pts), expected.at("pts"));
        EXPECT_EQ(std::to_string(packet.Size()), expected.at("size"));
        EXPECT_EQ(packet.key, expected.at("flags")[0] == 'K');
    }
    EXPECT_EQ(demuxer->Read(packet), kStatusEndOfFile);

    // The key frame at or before one second.
    demuxer->SelectStreams({0});
    ASSERT_EQ(demuxer->Seek(0, 1000), kStatusOK);
    ASSERT_EQ(demuxer->Read(packet), kStatusOK);
    EXPECT_TRUE(packet.key);
    EXPECT_GE(packet.pts, 800);
    EXPECT_LE(packet.pts, 1000);
    EXPECT_FALSE(demuxer->GetIndex(0).empty());
}

TEST(Codecs, PicturesInASFBeginWithTheAudioAndKeepTheirTimesBehindAJump) {
    const std::string kSlides = " -vf select='not(mod(n\\,10))' -fps_mode vfr";
    const std::pair<std::string, int64_t> kCodings[] = {// and milliseconds from picture to picture
                                                        {"mpeg4", 40},
                                                        {"mpeg4 -bf 2", 40},
                                                        {"libx264 -bf 0", 40},
                                                        {"libx264 -bf 3", 40},
                                                        {"wmv2", 40},
                                                        {"mpeg2video -bf 2" + kSlides, 400},
                                                        {"mpeg4 -bf 2" + kSlides, 400},
                                                        {"libx264 -bf 1" + kSlides, 400},
                                                        {"libx264 -bf 3" + kSlides, 400}};
    const ScratchFolder folder;
    for (const auto& [coding, step] : kCodings) {
        SCOPED_TRACE(coding);
        const auto demuxer =
            Demuxer::Open(MakeClip(folder / "a.asf", "-c:a pcm_s16le -c:v " + coding, double(step) / 20));
        ASSERT_TRUE(demuxer);
        std::map<int, int64_t> starts;
        Packet packet;
        while (starts.size() < 2 && demuxer->Read(packet) == kStatusOK)
            starts.try_emplace(packet.stream, packet.dts);
        EXPECT_NEAR(double(starts[0]), double(starts[1]), 1);

        ASSERT_EQ(demuxer->Seek(0, 12 * step), kStatusOK);
        std::vector<int64_t> times;
        while (demuxer->Read(packet) == kStatusOK)
            if (packet.stream == 0) times.push_back(packet.dts);
        ASSERT_GE(times.size(), 4u);
        for (size_t i = 0; i < times.size(); ++i) EXPECT_EQ(times[i], times[0] + step * int64_t(i));
    }
}

TEST(Codecs, PicturesAroundAHoleInASFKeepTheirTimes) {
    const ScratchFolder folder;
    for (const char* coding : {"libx264", "mpeg4", "mpeg2video"}) {
        SCOPED_TRACE(coding);
        const std::string film =
            MakeClip(folder / "a.asf", "-c:a pcm_s16le -b:v 200k -bf 2 -c:v " + std::string(coding), 6);
        const auto readPictures = [&] {  // places and times
            std::vector<std::pair<int64_t, int64_t>> pictures;
            const auto demuxer = Demuxer::Open(film);
            for (Packet packet; demuxer && demuxer->Read(packet) == kStatusOK;)
                if (packet.stream == 0) pictures.emplace_back(packet.position, packet.dts);
            return pictures;
        };
        const auto whole = readPictures();
        ASSERT_EQ(whole.size(), 150u);
        std::vector<uint8_t> bytes = ReadWholeFile(film);
        const auto hole = bytes.begin() + whole[50].first;
        bytes.erase(hole, bytes.begin() + whole[100].first);
        WriteWholeFile(film, bytes);
        const auto damaged = readPictures();
        const auto behind = std::ranges::find_if(
            damaged, [&](const auto& picture) { return picture.first >= whole[50].first; });
        EXPECT_GT(behind - damaged.begin(), 40);
        EXPECT_TRUE(std::equal(damaged.begin(), behind, whole.begin()));
        EXPECT_EQ(damaged.back().second, whole.back().second);
    }
}

// A stream breaks off, comes back with a clock that begins anew, and is written on into the same file.
TEST(Codecs, RecordingsInOneASFFileFollowEachOther) {
    const ScratchFolder folder;
    const std::string film = MakeClip(folder / "a.asf", "-c:v wmv2 -g 10 -c:a wmav2 -q 5", 2);
    const std::vector<uint8_t> bytes = ReadWholeFile(film);
    constexpr uint8_t kData[] = {0x36, 0x26, 0xB2, 0x75, 0x8E, 0x66, 0xCF, 0x11};
    const auto data = std::ranges::search(bytes, kData).begin();
    const auto end = data + ptrdiff_t(ByteReader({data + 16, 8}).LE64());
    const std::vector<uint8_t> packets(data + 50, end);
    const auto countPackets = [&](const std::vector<uint8_t>& file, std::map<int, int>& counts) {
        WriteWholeFile(film, file);
        const auto demuxer = Demuxer::Open(film);
        std::map<int, int64_t> times;
        for (Packet packet; demuxer && demuxer->Read(packet) == kStatusOK; ++counts[packet.stream]) {
            const auto [last, isFirst] = times.try_emplace(packet.stream, packet.pts);
            const auto step = double(packet.pts - std::exchange(last->second, packet.pts));
            EXPECT_NEAR(step, isFirst ? 0 : 45, 25) << counts[packet.stream];
        }
    };
    std::map<int, int> alone;
    countPackets(bytes, alone);
    ASSERT_EQ(alone[0], 50);
    const std::vector<uint8_t> withoutIndex(bytes.begin(), end);
    for (const auto& first : {bytes, withoutIndex}) {
        std::vector<uint8_t> joined = first;
        for (int recordings = 2; recordings <= 3; ++recordings) {
            joined.insert(joined.end(), packets.begin(), packets.end());
            std::map<int, int> counts;
            countPackets(joined, counts);
            for (const auto& [stream, count] : alone) EXPECT_EQ(counts[stream], recordings * count);
        }
    }
}

TEST(Codecs, TelevisionRecordingsInASFKeepTheTimesThatTheyTell) {
    const ScratchFolder folder;
    // As the title's UTF-16, this is the name by which their header announces times of showing.
    const std::string film = MakeClip(
        folder / "a.asf",
        "-an -c:v mpeg2video -bf 2 -metadata title='\uC02A\uFD3C\u06DB\u4CFA\u1C80\u1272\u87D3\uE445'");
    const auto demuxer = Demuxer::Open(film);
    ASSERT_TRUE(demuxer);
    Packet packet;
    for (const ProbeRow& expected : Probe(film, "-show_packets")) {
        ASSERT_EQ(demuxer->Read(packet), kStatusOK);
        EXPECT_EQ(std::to_string(packet.dts), expected.at("dts"));
    }
}

TEST(Codecs, PicturesWithoutATimeComeInEvenSteps) {
    const ScratchFolder folder;
    const auto demuxer = Demuxer::Open(MakeClip(folder / "a.mkv", "-an -c:v mpeg2video -bf 2", 4));
    ASSERT_TRUE(demuxer);
    const auto decoder = OpenVideoDecoder(demuxer->GetStreams()[0].codec, {});
    std::vector<int64_t> times;
    const auto receiveAll = [&] {
        for (VideoFrame frame; decoder->Receive(frame) == DecodeResult::Done;) times.push_back(frame.pts);
    };
    int64_t latest = -1;
    for (Packet packet; demuxer->Read(packet) == kStatusOK;) {
        packet.dts = kNoTime;
        if (packet.pts > latest)
            latest = packet.pts;
        else
            packet.pts = kNoTime;  // a B picture
        decoder->Send(packet);
        receiveAll();
    }
    decoder->Finish();
    receiveAll();
    ASSERT_EQ(times.size(), 100u);
    for (size_t i = 3; i < times.size(); ++i) EXPECT_NEAR(double(times[i]), 40.0 * double(i), 2);
}

TEST(Codecs, LittleIsReadAheadForPicturesInASFWhenPacketsAreTiny) {
    const ScratchFolder folder;
    const std::vector<uint8_t> file = ReadWholeFile(MakeClip(
        folder / "a.asf", "-c:v libx264 -bf 2 -vf trim=end_frame=2 -c:a pcm_u8 -af asetnsamples=n=1", 5));
    size_t amount = 0;
    const auto demuxer = Demuxer::Open(MakeSource(file, &amount), "a.asf");
    ASSERT_TRUE(demuxer);
    Packet packet;
    while (demuxer->Read(packet) == kStatusOK && packet.stream != 0) {
    }
    EXPECT_LT(amount, file.size() / 2);
}

TEST(Codecs, PicturesInMXFKeepTheirTimesWhenReadingBeginsWithAJump) {
    const ScratchFolder folder;
    const std::pair<std::string, std::vector<int64_t>> kCodings[] = {{"", {24, 25, 26, 27}},
                                                                     {"-bf 2", {24, 22, 23, 27}}};
    for (const auto& [coding, expected] : kCodings) {
        const auto demuxer = Demuxer::Open(
            MakeClip(folder / "a.mxf", "-c:v mpeg2video -g 12 -c:a pcm_s16le -ar 48000 " + coding, 2));
        ASSERT_TRUE(demuxer);
        ASSERT_EQ(demuxer->Seek(0, 25), kStatusOK);
        std::vector<int64_t> times;
        for (Packet packet; times.size() < 4 && demuxer->Read(packet) == kStatusOK;)
            if (packet.stream == 0) times.push_back(packet.pts);
        EXPECT_EQ(times, expected);
    }
}

// As a camera's film is whose copy broke off: its index stands at its end.
TEST(Codecs, JumpsInMXFFindTheirPlaceAlsoWithoutAnIndex) {
    const ScratchFolder folder;
    for (const char* coding : {"mpeg2video -g 5 -bf 2 -q 2", "libx264 -g 20 -crf 10"}) {
        const std::string film =
            MakeClip(folder / "a.mxf",
                     "-vf noise=alls=60:allf=t -c:a pcm_s16le -ar 48000 -c:v " + std::string(coding), 9);
        std::filesystem::resize_file(film, std::filesystem::file_size(film) * 2 / 3);
        std::ifstream file(film, std::ios::binary);
        int64_t bytesRead = 0;
        const auto readAt = [&](void* buffer, size_t count, int64_t position) {
            file.clear();
            file.seekg(position).read(static_cast<char*>(buffer), std::streamsize(count));
            bytesRead += file.gcount();
            return int64_t(file.gcount());
        };
        const int64_t length = int64_t(std::filesystem::file_size(film));
        const auto demuxer = Demuxer::Open(ByteSource{readAt, length}, film);
        ASSERT_TRUE(demuxer);
        std::map<std::pair<int, int64_t>, int64_t> places;  // by stream and time
        for (Packet packet; demuxer->Read(packet) == kStatusOK;)
            places[{packet.stream, packet.dts}] = packet.position;
        EXPECT_GT(places.size(), 270u);
        for (const int64_t time : {139, 22, 75, 1000}) {
            bytesRead = 0;
            ASSERT_EQ(demuxer->Seek(0, time), kStatusOK);
            EXPECT_LT(bytesRead, length * 3 / 4) << coding << " to " << time;
            Packet packet;
            for (int i = 0; i < 8 && demuxer->Read(packet) == kStatusOK; ++i) {
                if (i == 0) {
                    EXPECT_TRUE(packet.stream == 0 && packet.key && packet.dts <= time);
                    EXPECT_GT(packet.dts, std::min<int64_t>(time, 150) - 22);
                }
                EXPECT_EQ(packet.position, (places[{packet.stream, packet.dts}]))
                    << coding << " to " << time << ", packet " << i;
            }
        }
    }
}

// There is an index for each ten seconds, and one of them is in the hole. A picture comes first behind it.
TEST(Codecs, PicturesInMXFKeepTheirTimesBehindAHole) {
    const ScratchFolder folder;
    const auto readTimes = [](const std::string& film) {
        std::map<int64_t, int64_t> times;  // by place
        const auto demuxer = Demuxer::Open(film);
        for (Packet packet; demuxer && demuxer->Read(packet) == kStatusOK;)
            if (packet.stream == 0) times[packet.position] = std::max(packet.pts, packet.dts);
        return times;
    };
    for (const char* coding : {"mpeg2video", "libx264"}) {
        const std::string film = MakeClip(
            folder / "a.mxf", "-s 96x64 -g 120 -c:a pcm_s16le -ar 48000 -c:v " + std::string(coding), 16);
        const std::map<int64_t, int64_t> times = readTimes(film);
        const int64_t third = int64_t(std::filesystem::file_size(film)) / 3,
                      end = times.lower_bound(2 * third)->first;
        std::fstream(film, std::ios::in | std::ios::out | std::ios::binary).seekp(third)
            << std::string(size_t(end - third), '\0');
        int count = 0;
        for (const auto& [place, time] : readTimes(film)) {
            if (place < end) continue;
            EXPECT_EQ(time, times.at(place)) << coding << ", picture " << ++count << " behind the hole";
        }
    }
}

TEST(Codecs, ASentenceOnASilentTapeIsFound) {
    const ScratchFolder folder;
    const auto makeFrame = [&](const std::string& audio) {
        const std::string path = folder / "a.dv";
        RunFFmpeg("-f lavfi -i color=s=720x576:r=25 -f lavfi -i sine=r=48000 -pix_fmt yuv420p -map 0 " +
                  audio + " -t 0.2 " + path);
        std::vector<uint8_t> frame = ReadWholeFile(path);
        frame.resize(144'000);
        return frame;
    };
    const std::vector<uint8_t> silent = makeFrame(""), spoken = makeFrame("-map 1 -ac 2");
    const int64_t size = int64_t(silent.size());
    constexpr int64_t kFrames = 90'000, kFirstSpoken = 45'010, kSpoken = 50;
    int64_t bytesRead = 0;
    const auto readAt = [&](void* buffer, size_t count, int64_t position) -> int64_t {
        const int64_t frame = position / size, offset = position % size;
        if (frame >= kFrames) return 0;
        const auto& bytes = frame >= kFirstSpoken && frame < kFirstSpoken + kSpoken ? spoken : silent;
        count = std::min(count, size_t(size - offset));
        std::copy_n(bytes.begin() + offset, count, static_cast<uint8_t*>(buffer));
        bytesRead += int64_t(count);
        return int64_t(count);
    };
    const auto demuxer = Demuxer::Open({readAt, kFrames * size}, "a.dv");
    ASSERT_TRUE(demuxer);
    EXPECT_LT(bytesRead, 50'000'000) << "a tape opens quickly";
    ASSERT_EQ(demuxer->GetStreams().size(), 2u);
    int64_t audio = 0;
    Packet packet;
    for (const int64_t start : {int64_t(0), kFirstSpoken - 10}) {
        const Rational ticks = demuxer->GetStreams()[0].timeBase;
        ASSERT_EQ(demuxer->Seek(0, start * ticks.denominator / ticks.numerator / 25), kStatusOK);
        for (int pictures = 0; pictures < 100 && demuxer->Read(packet) == kStatusOK;) {
            pictures += packet.stream == 0;
            audio += packet.stream == 1;
        }
        EXPECT_EQ(audio, start > 0 ? kSpoken : 0);
    }
}

TEST(Codecs, AudioInOggHasItsTimesAlsoWhenItBeginsLateAndBehindAJump) {
    const ScratchFolder folder;
    for (const char* coding : {"libvorbis", "libopus", "flac", "libspeex -ar 16000"}) {
        const std::string film = MakeClip(folder / "a.ogv",
                                          "-itsoffset 1 -f lavfi -i sine=duration=3 -map 0:v -map 2:a "
                                          "-c:v libtheora -c:a " +
                                              std::string(coding),
                                          4);
        const auto readPages = [&](int64_t start) {  // in 1/25 s
            const auto demuxer = Demuxer::Open(film);
            if (start > 0) demuxer->Seek(0, start);
            std::map<int64_t, double> starts;
            for (Packet packet; demuxer->Read(packet) == kStatusOK;)
                if (packet.stream == 1)
                    starts.try_emplace(packet.position,
                                       double(packet.pts) * demuxer->GetStreams()[1].timeBase.AsDouble());
            return starts;
        };
        const std::map<int64_t, double> pages = readPages(0);
        ASSERT_GE(pages.size(), 3u) << coding;
        EXPECT_NEAR(pages.begin()->second, 1, 0.03) << coding;
        for (const int64_t start : {30, 60, 99})
            for (const auto& [position, seconds] : readPages(start))
                EXPECT_NEAR(seconds, pages.at(position), 0.03) << coding << " from " << start;
    }
}

TEST(Codecs, PagesOfOggMayClaimAnyEnd) {
    const ScratchFolder folder;
    const std::string film = MakeClip(folder / "a.ogg", "-vn -c:a flac");
    const auto countPackets = [&] {
        const auto demuxer = Demuxer::Open(film);
        int count = 0;
        for (Packet packet; demuxer && demuxer->Read(packet) == kStatusOK;) ++count;
        return count;
    };
    const int healthy = countPackets();
    const std::vector<uint8_t> file = ReadWholeFile(film);
    for (const uint64_t end : {uint64_t(INT64_MIN), uint64_t(INT64_MAX)}) {
        std::vector<uint8_t> bytes = file;
        for (size_t at = 0, size; at < bytes.size(); at += size) {
            const std::span<uint8_t> rest = std::span(bytes).subspan(at);
            size = 27u + rest[26];
            for (size_t i = 27; i < 27u + rest[26]; ++i) size += rest[i];
            if (std::ranges::count(rest.subspan(6, 8), 0) == 8) continue;  // headers
            for (size_t i = 0; i < 8; ++i) rest[6 + i] = uint8_t(end >> 8 * i);
            std::ranges::fill(rest.subspan(22, 4), 0);
            const uint32_t sum = CalcMPEGCRC32(rest.first(size), 0);
            for (size_t i = 0; i < 4; ++i) rest[22 + i] = uint8_t(sum >> 8 * i);
        }
        WriteWholeFile(film, bytes);
        EXPECT_EQ(countPackets(), healthy);
    }
}

TEST(Codecs, FrameParserFindsFramesInAnyPieces) {
    ScratchFolder folder;
    const std::string path = MakeClip(folder / "tone.ac3", "-vn -c:a ac3");
    const std::vector<uint8_t> file = ReadWholeFile(path);
    CodecParameters parameters;
    parameters.codec = "ac3";
    auto parser = FrameParser::Create(parameters);
    ASSERT_TRUE(parser);
    std::mt19937 random(1);
    std::vector<Packet> frames;
    for (size_t at = 0; at < file.size();) {
        const size_t count = std::min<size_t>(file.size() - at, 1 + random() % 5000);
        for (Packet& frame : parser->Parse(Packet(std::span(file).subspan(at, count))))
            frames.push_back(frame);
        at += count;
    }
    for (Packet& frame : parser->Finish()) frames.push_back(frame);
    const std::vector<ProbeRow> packets = Probe(path, "-show_packets");
    ASSERT_EQ(frames.size(), packets.size());
    for (size_t i = 0; i < frames.size(); i++) {
        EXPECT_EQ(std::to_string(frames[i].Size()), packets[i].at("size"));
    }
}

TEST(Codecs, ScalesAsFFmpegDoes) {
    ScratchFolder folder;
    const std::string path = MakeClip(folder / "a.mp4", "-an -c:v libx264 -pix_fmt yuv420p", 0.2);
    const std::vector<VideoFrame> frames = DecodePictures(path);
    ASSERT_FALSE(frames.empty());
    for (int threads : {1, 3}) {
        Scaler scaler(ScaleQuality::Good, threads);
        std::vector<uint8_t> small, colors;
        for (const VideoFrame& frame : frames) {
            AppendPicture(small, scaler.Convert(frame, PixelFormat::YUV420P, 200, 150));
        }
        for (const VideoFrame& frame : frames) {
            AppendPicture(colors, scaler.Convert(frame, PixelFormat::BGRX, 320, 240));
        }
        EXPECT_TRUE(SameBytes(
            small,
            FFmpegBytes("-i " + Quoted(path) + " -vf scale=200:150:flags=bicubic+accurate_rnd -f rawvideo")));
        EXPECT_TRUE(SameBytes(
            colors, FFmpegBytes("-i " + Quoted(path) +
                                " -vf scale=flags=bicubic+accurate_rnd -pix_fmt bgr0 -f rawvideo")));
    }
}

TEST(Codecs, ConvertsTheRangeOfColorsAsFFmpegDoes) {
    ScratchFolder folder;
    for (const std::string format :
         {"yuv420p", "gray", "yuv420p10le", "yuv422p10le", "yuv444p10le", "gbrp10le"}) {
        const std::string path =
            MakeClip(folder / (format + ".nut"), "-an -frames:v 1 -c:v ffv1 -pix_fmt " + format);
        std::vector<VideoFrame> frames = DecodePictures(path);
        ASSERT_EQ(frames.size(), 1u) << format;
        VideoFrame film = VideoFrame::Allocate(PixelFormat::YUV420P, 320, 240);
        film.color.matrix = frames[0].color.matrix = 5;
        for (const std::string range : {"tv", "pc"}) {
            frames[0].color.fullRange = range == "pc";
            ASSERT_TRUE(Scaler().Convert(frames[0], film));
            std::vector<uint8_t> bytes;
            AppendPicture(bytes, film);
            // Newer versions of the filter take all gray for "pc", and leave only that as it is.
            const std::string ranges = format == "gray" && range == "tv" ? "out_range=pc:in_range=pc"
                                                                         : "out_range=tv:in_range=" + range;
            EXPECT_TRUE(SameBytes(
                bytes, FFmpegBytes("-i " + Quoted(path) + " -vf scale=flags=bicubic+accurate_rnd:" + ranges +
                                   ",format=yuv420p -f rawvideo")))
                << format << " " << range;
        }
    }
}

TEST(Codecs, ResamplesWithoutLosingTime) {
    ScratchFolder folder;
    const std::string path = MakeClip(folder / "tone.flac", "-vn -c:a flac -ar 44100 -ac 1");
    Resampler resampler({SampleFormat::F32, true, 48000, 2, 0});
    int64_t samples = 0;
    for (const AudioFrame& frame : DecodeAudio(path)) samples += resampler.Convert(frame).samples;
    const AudioFrame rest = resampler.Finish();
    samples += rest.samples;
    EXPECT_EQ(rest.channels, 2);
    EXPECT_NEAR(double(samples), 96000, 1);
}

TEST(Codecs, SubtitlesLargerThanAnyScreenAreRefused) {
    const auto countPictures = [](const char* name, std::span<const uint8_t> packet) {
        CodecParameters codec;
        codec.kind = StreamKind::Subtitle;
        codec.codec = name;
        SubtitleBitmaps bitmaps;
        OpenPictureSubtitleDecoder(codec)->Decode(Packet(packet), bitmaps);
        return bitmaps.bitmaps.size();
    };
    const auto countBluRay = [&](uint32_t width, uint32_t height) {
        ByteWriter rows;  // one run of color 1 in each
        for (uint32_t y = 0; y < height; ++y) rows.U8(0).BE16(0xC000 | width).U8(1).BE16(0);
        ByteWriter out;  // composition with one object, palette, object, end
        out.U8(0x16).BE16(19).BE16(width).BE16(height).U8(0x10).BE16(0).BE24(0x800000).U8(1).Zeros(8);
        out.U8(0x14).BE16(7).BE16(0).U8(1).BE32(0xEB8080FF);
        out.U8(0x15).BE16(uint32_t(rows.Get().size()) + 11).BE24(0).U8(0xC0);
        out.BE24(uint32_t(rows.Get().size()) + 4).BE16(width).BE16(height).Bytes(rows.Get());
        out.U8(0x80).BE16(0);
        return countPictures("hdmv_pgs_subtitle", out.Get());
    };
    EXPECT_EQ(countBluRay(3840, 2160), 1u);
    EXPECT_EQ(countBluRay(8000, 8000), 0u);
    const auto countDivX = [&](uint32_t width, uint32_t height) {
        ByteWriter out;
        out.Text("[00:00:00.000-00:00:02.000]").LE16(width).LE16(height).Zeros(height + 100);
        return countPictures("xsub", out.Get());
    };
    EXPECT_EQ(countDivX(640, 480), 1u);
    EXPECT_EQ(countDivX(8000, 8000), 0u);
}

TEST(Codecs, PicturesOfMoreUnitsThanAnyHasAreRefused) {
    ScratchFolder folder;
    const std::pair<const char*, std::vector<uint8_t>> kCases[] = {
        {"-c:v libx264 -f h264", {0, 0, 1, 9, 0xF0}}, {"-c:v libx264 -f mp4", {0, 0, 0, 2, 9, 0xF0}}};
    for (const auto& [coding, emptyUnit] : kCases) {
        SCOPED_TRACE(coding);
        const auto demuxer = Demuxer::Open(MakeClip(folder / "clip", coding, 0.1, "64x48"));
        ASSERT_TRUE(demuxer);
        const auto codec = SelectFirst(*demuxer, StreamKind::Video);
        Packet packet;
        ASSERT_EQ(demuxer->Read(packet), kStatusOK);
        for (const int count : {100, 200'000}) {
            std::vector<uint8_t> bytes(packet.Data().begin(), packet.Data().end());
            for (int i = 0; i < count; ++i) bytes.insert(bytes.end(), emptyUnit.begin(), emptyUnit.end());
            EXPECT_EQ(OpenVideoDecoder(*codec, {})->Send(packet.WithBytes(bytes)),
                      count == 100 ? DecodeResult::Done : DecodeResult::Damaged);
        }
    }
}

TEST(Codecs, AnUnknownDurationStaysUnknown) {
    ScratchFolder folder;
    ByteWriter out;  // a packet of video without a time, one of audio that begins after 1.8 seconds
    out.BE32(0x1E0).BE16(0).BE24(0x800BEE).BE16(0x4000);
    out.BE32(0x1C0).BE16(0x0B00).BE24(0x808005).BE32(0x210009D4).U8(0x8D).Zeros(53);
    WriteWholeFile(folder / "short.mpg", out.Take());
    const auto demuxer = Demuxer::Open(folder / "short.mpg");
    ASSERT_TRUE(demuxer);
    EXPECT_GT(demuxer->GetStartMicroseconds(), 1'000'000);
    EXPECT_EQ(demuxer->GetDurationMicroseconds(), kNoTime);
}

TEST(Codecs, DamagedFilesEndWithAStatus) {
    ScratchFolder folder;
    std::mt19937 random(7);
    for (auto [name, coding] : {std::pair("a.mp4", "-c:v libx264 -c:a aac"),
                                {"a.avi", "-c:v mjpeg -c:a mp3"},
                                {"a.mkv", "-c:v mpeg2video -c:a vorbis -strict -2 -ac 2"}}) {
        const std::vector<uint8_t> file = ReadWholeFile(MakeClip(folder / name, coding, 0.4));
        for (int round = 0; round < 12; round++) {
            std::vector<uint8_t> damaged = file;
            for (int i = 0; i < 40; i++) damaged[random() % damaged.size()] = uint8_t(random());
            if (round % 3 == 0) damaged.resize(random() % damaged.size());
            const std::string path = folder / ("damaged-" + std::string(name));
            WriteWholeFile(path, damaged);
            DecodePictures(path);
            DecodeAudio(path);
        }
    }
    int32_t status = 0;
    EXPECT_FALSE(Demuxer::Open(folder / "missing.mp4", {}, &status));
    EXPECT_EQ(status, kStatusNotFound);
}
