#include "import/SourceOpening.h"
#include "media/mp4/SampleDescription.h"
#include "movies/decode/SampleAdapter.h"
#include "platform/codecs/Scaler.h"
#include "support/Frames.h"

#include <gmock/gmock.h>

#include <random>

using namespace platform;

namespace {

/// Hands every sample of a track to its adapter and decoder.
template <class Decoder, class Frame>
std::vector<Frame> DecodeSamples(const Media& media, Decoder& decoder, SampleAdapter& adapter) {
    std::vector<Frame> frames;
    Frame frame;
    const auto send = [&](const std::vector<Packet>& packets) {
        for (const Packet& packet : packets) {
            while (decoder.Send(packet) == DecodeResult::NeedsOutput) {
                while (decoder.Receive(frame) == DecodeResult::Done) frames.push_back(frame);
            }
            while (decoder.Receive(frame) == DecodeResult::Done) frames.push_back(frame);
        }
    };
    SampleData data(media.GetDataReference());
    for (size_t i = 0; i < media.GetSamples().GetEntryCount(); i++) {
        const SampleTable::Entry entry = media.GetSamples().GetEntry(i);
        Packet sample(size_t(entry.size));
        data.Read(entry.offset, {sample.WritableData(), sample.Size()});
        sample.pts = sample.dts = entry.time;
        sample.key = entry.IsSync();
        send(adapter.Convert(sample));
    }
    send(adapter.Finish());
    decoder.Finish();
    while (decoder.Receive(frame) == DecodeResult::Done) frames.push_back(frame);
    return frames;
}

const Media* FindMedia(const Movie& movie, OSType type) {
    for (size_t i = 0; i < movie.GetTrackCount(); i++) {
        if (movie.GetTrack(i).GetMedia().GetType() == type) return &movie.GetTrack(i).GetMedia();
    }
    return nullptr;
}

void ComparePictures(const std::string& path, const Media& media) {
    const Handle description = media.GetSampleDescription();
    auto adapter = SampleAdapter::Create(FourCC("vide"), description.GetBytes());
    ASSERT_TRUE(adapter) << "nothing decodes " << std::hex << media.GetFormat();
    auto decoder = OpenVideoDecoder(*adapter, media.GetFormat(), {});
    ASSERT_TRUE(decoder);
    std::vector<uint8_t> bytes;
    // Layouts without a plain form are compared in colors.
    Scaler scaler;
    bool inColors = false;
    for (const VideoFrame& frame : DecodeSamples<VideoDecoder, VideoFrame>(media, *decoder, *adapter)) {
        inColors |= frame.format == PixelFormat::Other;
        AppendPicture(bytes,
                      inColors ? scaler.Convert(frame, PixelFormat::BGRX, frame.width, frame.height) : frame);
    }
    const char* form = inColors ? " -vf scale=flags=bicubic+accurate_rnd -pix_fmt bgr0" : "";
    EXPECT_TRUE(SameBytes(bytes, FFmpegBytes("-i " + Quoted(path) + " -map 0:v:0 -fps_mode passthrough" +
                                             form + " -f rawvideo")));
}

void CompareAudio(const std::string& path, const Media& media) {
    const Handle description = media.GetSampleDescription();
    auto adapter = SampleAdapter::Create(FourCC("soun"), description.GetBytes());
    ASSERT_TRUE(adapter) << "nothing decodes " << std::hex << media.GetFormat();
    auto decoder = OpenAudioDecoder(*adapter, media.GetFormat());
    ASSERT_TRUE(decoder);
    std::vector<uint8_t> bytes;
    SampleFormat format = SampleFormat::None;
    for (const AudioFrame& frame : DecodeSamples<AudioDecoder, AudioFrame>(media, *decoder, *adapter)) {
        format = frame.format;
        AppendAudio(bytes, frame);
    }
    constexpr const char* kForms[] = {"", "u8", "s16le", "s32le", "data -c:a pcm_s64le", "f32le", "f64le"};
    const std::vector<uint8_t> theirs =
        FFmpegBytes("-flags2 skip_manual -i " + Quoted(path) + " -map 0:a:0 -f " + kForms[int(format)]);
    // Movies end their audio with the pictures, and some decoders leave their own beginning out.
    ASSERT_GT(bytes.size(), theirs.size() / 2);
    EXPECT_FALSE(std::ranges::search(theirs, bytes).empty())
        << bytes.size() << " bytes aren't among " << theirs.size();
}

/// The judge decodes the source that the file was made of.
void CompareWithFFmpeg(const std::string& path, const std::string& source) {
    std::unique_ptr<Movie> movie;
    ASSERT_EQ(OpenMovieFromSource(TFSSpec(path.c_str()), movie), noErr);
    const Media* pictures = FindMedia(*movie, FourCC("vide"));
    const Media* audio = FindMedia(*movie, FourCC("soun"));
    ASSERT_TRUE(pictures);
    ComparePictures(source, *pictures);
    if (audio) CompareAudio(source, *audio);
}

struct SampleClip {
    const char* name;
    const char* coding;
};

class RealSamples : public ::testing::TestWithParam<SampleClip> {};

}  // namespace

TEST_P(RealSamples, DecodeAsWithFFmpeg) {
    ScratchFolder folder;
    const std::string path = MakeClip(folder / GetParam().name, GetParam().coding, 0.6, "160x120");
    CompareWithFFmpeg(path, path);
}

TEST(SampleAdapter, ReadsWhatMkvmergeWrites) {
    ScratchFolder folder;
    struct Case {
        const char *coding, *source, *packing;
    };
    for (const Case& clip :
         {Case{"-c:v libx264 -c:a aac", "a.mp4", "--compression 0:zlib --compression 1:zlib"},
          Case{"-c:v rv20 -c:a ac3", "a.rm", ""}}) {
        SCOPED_TRACE(clip.source);
        const std::string source = MakeClip(folder / clip.source, clip.coding, 0.6, "160x120"),
                          path = folder / "a.mkv";
        RunCommand("mkvmerge -q -o " + Quoted(path) + " " + clip.packing + " " + Quoted(source));
        CompareWithFFmpeg(path, source);
    }
}

// Newer versions of ffmpeg write a description for this codec that they can't read themselves.
TEST(SampleAdapter, ReadsQuickTimeCodecsInMatroska) {
    ScratchFolder folder;
    const std::string source = MakeClip(folder / "a.mov", "-c:v svq1 -c:a pcm_s24le", 0.6, "160x120"),
                      path = folder / "a.mkv";
    RunFFmpeg("-i " + Quoted(source) + " -c copy " + Quoted(path));
    CompareWithFFmpeg(path, source);
}

TEST(SampleAdapter, PutsBackTheBytesThatAllSamplesShare) {
    std::vector<uint8_t> description =
        MakeImageDescription({.codec = FourCC("XVID"), .width = 16, .height = 16});
    const uint8_t packing[] = {3, 0, 0, 1};
    AddImageDescriptionAtom(description, FourCC("MCmp"), packing);
    auto adapter = SampleAdapter::Create(FourCC("vide"), description);
    ASSERT_TRUE(adapter);
    const uint8_t stripped[] = {0xB6, 0x10};
    Packet sample(stripped);
    sample.pts = 7;
    const std::vector<Packet> packets = adapter->Convert(sample);
    ASSERT_EQ(packets.size(), 1u);
    EXPECT_THAT(packets[0].Data(), ::testing::ElementsAre(0, 0, 1, 0xB6, 0x10));
    EXPECT_EQ(packets[0].pts, 7);

    // A way that nothing here undoes must not pass for a codec's own bytes.
    const uint8_t unknown[] = {2};
    description = MakeImageDescription({.codec = FourCC("XVID"), .width = 16, .height = 16});
    AddImageDescriptionAtom(description, FourCC("MCmp"), unknown);
    EXPECT_FALSE(SampleAdapter::Create(FourCC("vide"), description));
}

// Cut off behind "spectral band replication" a configuration reads as plain AAC, which says the same.
TEST(SampleAdapter, MendsCutAACConfigurations) {
    const auto configure = [](std::vector<uint8_t> config) {
        auto description =
            MakeSoundDescription({.format = FourCC("mp4a"), .channels = 2, .sampleRate = 24000});
        const auto esds = MakeElementaryStreamDescriptor({ElementaryStreamDescriptor::kAudio, config}, 1);
        AddSoundDescriptionAtom(description, FourCC("esds"), esds);
        const auto adapter = SampleAdapter::Create(FourCC("soun"), description);
        return adapter ? adapter->GetParameters().extradata : std::vector<uint8_t>();
    };
    using Bytes = std::vector<uint8_t>;
    EXPECT_EQ(configure({0x2B, 0x10}), (Bytes{0x13, 0x10}));
    EXPECT_EQ(configure({0x13, 0x10}), (Bytes{0x13, 0x10}));
    EXPECT_EQ(configure({0x2B, 0x11, 0x88, 0x00}), (Bytes{0x2B, 0x11, 0x88, 0x00}));
}

TEST(SampleAdapter, SurvivesDamagedDescriptionsAndSamples) {
    ScratchFolder folder;
    std::mt19937 random(5);
    for (const SampleClip& clip :
         {SampleClip{"a.mkv", "-c:v libtheora -c:a libvorbis"},
          SampleClip{"b.avi", "-c:v msvideo1 -c:a adpcm_ms"}, SampleClip{"c.mov", "-c:v qtrle -c:a alac"},
          SampleClip{"d.avi", "-c:v rawvideo -pix_fmt pal8 -c:a mp3"},
          SampleClip{"e.mp4", "-c:v libx264 -c:a aac"}}) {
        std::unique_ptr<Movie> movie;
        const std::string path = MakeClip(folder / clip.name, clip.coding, 0.2, "160x120");
        ASSERT_EQ(OpenMovieFromSource(TFSSpec(path.c_str()), movie), noErr);
        for (size_t track = 0; track < movie->GetTrackCount(); track++) {
            const Media& media = movie->GetTrack(track).GetMedia();
            const SampleTable::Entry entry = media.GetSamples().GetEntry(0);
            std::vector<uint8_t> bytes(size_t(entry.size));
            SampleData(media.GetDataReference()).Read(entry.offset, bytes);
            for (int round = 0; round < 60; round++) {
                std::vector<uint8_t> description = media.GetSampleDescription().CopyBytes(), sample = bytes;
                for (int i = 0; i < 4; i++) description[random() % description.size()] = uint8_t(random());
                for (int i = 0; i < 8; i++) sample[random() % sample.size()] = uint8_t(random());
                if (round % 4 == 0) description.resize(random() % description.size());
                if (round % 4 == 1) sample.resize(random() % sample.size());
                const auto adapter = SampleAdapter::Create(media.GetType(), description);
                if (!adapter) continue;
                const std::vector<Packet> packets = adapter->Convert(Packet(sample));
                if (media.GetType() == FourCC("soun")) {
                    AudioFrame frame;
                    if (auto decoder = OpenAudioDecoder(*adapter, 0)) {
                        for (const Packet& packet : packets) decoder->Send(packet);
                        while (decoder->Receive(frame) == DecodeResult::Done) {
                        }
                    }
                } else if (auto decoder = OpenVideoDecoder(*adapter, 0, {.threads = 1})) {
                    VideoFrame frame;
                    for (const Packet& packet : packets) decoder->Send(packet);
                    while (decoder->Receive(frame) == DecodeResult::Done) {
                    }
                }
            }
        }
    }
}

INSTANTIATE_TEST_SUITE_P(
    , RealSamples,
    ::testing::Values(  //
        SampleClip{"h264-aac.mkv", "-c:v libx264 -bf 2 -c:a aac"},
        SampleClip{"mpeg4-mp3.mkv", "-c:v mpeg4 -bf 1 -c:a mp3"},
        SampleClip{"theora-vorbis.mkv", "-c:v libtheora -c:a libvorbis"},
        SampleClip{"vp8-flac.mkv", "-c:v libvpx -c:a flac"},
        SampleClip{"mpeg2-ac3.mkv", "-c:v mpeg2video -c:a ac3"},
        SampleClip{"msmpeg4-pcm.mkv", "-c:v msmpeg4v3 -c:a pcm_s24le"},
        SampleClip{"mjpeg-dts.mkv", "-c:v mjpeg -c:a dca -strict -2"},
        SampleClip{"raw-float.mkv", "-c:v rawvideo -c:a pcm_f32le"},
        SampleClip{"snow-truehd.mkv", "-c:v snow -c:a truehd -strict -2"},
        SampleClip{"cinepak-pcm64.mkv", "-c:v cinepak -c:a pcm_s64le"},
        SampleClip{"mpeg4-pcm64.avi", "-c:v mpeg4 -c:a pcm_s64le"},
        SampleClip{"xvid-mp3.avi", "-c:v mpeg4 -vtag XVID -c:a mp3"},
        SampleClip{"div3-pcm.avi", "-c:v msmpeg4v3 -c:a pcm_s16le"},
        SampleClip{"mp42-u8.avi", "-c:v msmpeg4v2 -c:a pcm_u8"},
        SampleClip{"mjpeg-ac3.avi", "-c:v mjpeg -c:a ac3"},
        SampleClip{"cinepak-adpcm.avi", "-c:v cinepak -c:a adpcm_ms"},
        SampleClip{"bgr24-pcm24.avi", "-c:v bmp -c:a pcm_s24le"},
        SampleClip{"raw24-alaw.avi", "-c:v rawvideo -pix_fmt bgr24 -c:a pcm_alaw"},
        SampleClip{"raw16-ima.avi", "-c:v rawvideo -pix_fmt rgb555le -c:a adpcm_ima_wav"},
        SampleClip{"raw8-mp2.avi", "-c:v rawvideo -pix_fmt pal8 -c:a mp2"},
        SampleClip{"i420-float.avi", "-c:v rawvideo -pix_fmt yuv420p -c:a pcm_f32le"},
        SampleClip{"msvideo-wma.avi", "-c:v msvideo1 -c:a wmav2"},
        SampleClip{"h264-aac.avi", "-c:v libx264 -bf 0 -c:a aac"},
        SampleClip{"wmv2-vorbis.avi", "-c:v wmv2 -c:a libvorbis"},
        SampleClip{"ffv1-none.avi", "-c:v ffv1 -an"},
        SampleClip{"flv1-speex.flv", "-c:v flv1 -c:a libspeex -ar 16000 -ac 1"},
        SampleClip{"flashsv-nelly.flv", "-c:v flashsv -c:a nellymoser -ar 44100 -ac 1"},
        SampleClip{"h264-aac.flv", "-c:v libx264 -bf 2 -c:a aac"},
        SampleClip{"flashsv2-adpcm.flv", "-c:v flashsv2 -c:a adpcm_swf -ar 44100"},
        SampleClip{"svq1-ima4.mov", "-c:v svq1 -c:a adpcm_ima_qt"},
        SampleClip{"qtrle-twos.mov", "-c:v qtrle -c:a pcm_s16be"},
        SampleClip{"dv-sowt.mov", "-c:v dvvideo -s 720x576 -pix_fmt yuv420p -c:a pcm_s16le"},
        SampleClip{"prores-in24.mov", "-c:v prores -c:a pcm_s24le"},
        SampleClip{"raw-float.mov", "-c:v rawvideo -pix_fmt rgb24 -c:a pcm_f32le"},
        SampleClip{"uyvy-alac.mov", "-c:v rawvideo -pix_fmt uyvy422 -c:a alac"},
        SampleClip{"gray.mov", "-c:v qtrle -pix_fmt gray -an"},
        SampleClip{"colors.mov", "-c:v rawvideo -pix_fmt pal8 -an"},
        SampleClip{"png-mulaw.mov", "-c:v png -c:a pcm_mulaw"},
        SampleClip{"hevc-ac3.mp4", "-c:v libx265 -x265-params log-level=none -c:a ac3"},
        SampleClip{"mpeg4-mp3.mp4", "-c:v mpeg4 -c:a mp3"},
        SampleClip{"h263-aac.3gp", "-c:v h263 -s 176x144 -c:a aac"},
        SampleClip{"vp9-opus.mp4", "-c:v libvpx-vp9 -c:a libopus"}),
    [](const auto& info) {
        std::string name = info.param.name;
        for (char& c : name)
            if (!isalnum(c)) c = '_';
        return name;
    });
