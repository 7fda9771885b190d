// Damaged and hostile sources give an answer; the sanitizers watch.
#include "core/ByteWriter.h"
#include "media/discs/BluRayTables.h"
#include "media/discs/DVDTitleSet.h"
#include "media/mpeg/CMPSProvider.h"
#include "media/mpeg/MPEGAnalysis.h"
#include "media/mpeg/MPSFileInfo.h"
#include "media/mpeg/StreamKinds.h"
#include "media/sources/Probes.h"
#include "support/Tools.h"

#include <random>

namespace {

using Bytes = std::vector<uint8_t>;

/// Changes some bytes, leaves out a piece, doubles one or cuts the end off.
Bytes Damage(Bytes bytes, uint32_t seed) {
    std::mt19937 random(seed);
    const auto place = [&] { return bytes.empty() ? 0 : size_t(random() % bytes.size()); };
    const int changes = int(random() % 60);
    for (int i = 0; i < changes && !bytes.empty(); ++i)
        bytes[place()] = uint8_t(random() % 3 ? random() : 0xFF);
    if (random() % 4 == 0) bytes.resize(place());
    if (random() % 4 == 0) {
        const size_t start = place(), size = std::min<size_t>(random() % 5000, bytes.size() - start);
        bytes.erase(bytes.begin() + ptrdiff_t(start), bytes.begin() + ptrdiff_t(start + size));
    }
    if (random() % 4 == 0) {
        const size_t start = place(), size = std::min<size_t>(random() % 5000, bytes.size() - start);
        const Bytes piece(bytes.begin() + ptrdiff_t(start), bytes.begin() + ptrdiff_t(start + size));
        bytes.insert(bytes.begin() + ptrdiff_t(place()), piece.begin(), piece.end());
    }
    return bytes;
}

void ReadEverything(const TFSSpec& file) {
    ProbeVideoCD(file);
    ProbeProgramStream(file);
    ProbeTransportStream(file);
    ProbeElementaryStream(file);
    const MPSFileInfo info = AnalyzeMPEGStreams(file).info;
    std::vector<CMPSProvider::Stream> streams;
    if (info.video.codec != 0) streams.push_back({info.video.codec, info.video.streamID});
    for (const MPSAudioInfo& audio : info.audio)
        streams.push_back({IsLPCMKind(audio.subCode) ? audio.subCode : audio.codec, audio.streamID});
    for (const MPSSubtitleInfo& subtitle : info.subtitles)
        if (subtitle.codec != FourCC("c608")) streams.push_back({subtitle.codec, subtitle.streamID});
    CMPSProvider provider;
    if (provider.OpenStreams(file, streams) != noErr) return;
    size_t bytes = 0;
    const size_t size = size_t(provider.GetFileSize());
    while (const MPSAccessUnit* unit = provider.ReadNextFrame()) bytes += unit->bytes.size();
    EXPECT_LE(bytes, size);
    provider.Seek(int64_t(size / 2));
    provider.ReadNextFrame();
    provider.SeekToTime(info.duration / 2);
    provider.ReadNextFrame();
}

}  // namespace

TEST(DamagedSources, Streams) {
    const ScratchFolder folder;
    const char* const kCodings[] = {
        "-map 0 -map 1 -map 1 -map 1 -c:v mpeg2video -bf 2 -c:a:0 mp2 -c:a:1 ac3 -c:a:2 pcm_dvd -f vob",
        "-map 0 -map 1 -map 1 -map 1 -c:v libx264 -c:a:0 aac -c:a:1 eac3 -c:a:2 dca -strict -2 -f mpegts",
        "-map 0 -map 1 -map 1 -c:v mpeg4 -c:a:0 pcm_bluray -c:a:1 truehd -ac 2 -strict -2 -f mpegts "
        "-mpegts_m2ts_mode 1",
        "-c:v mpeg1video -c:a aac -mpegts_flags latm -f mpegts",
        "-map 0 -c:v libx264 -f h264",
        "-map 0 -c:v mpeg4 -f m4v",
    };
    for (const char* coding : kCodings) {
        SCOPED_TRACE(coding);
        const Bytes clip = ReadWholeFile(MakeClip(folder / "clip", coding, 0.6, "176x144"));
        for (uint32_t seed = 0; seed < 40; ++seed) {
            WriteWholeFile(folder / "damaged", Damage(clip, seed));
            ReadEverything(TFSSpec(folder / "damaged"));
        }
    }
}

TEST(DamagedSources, NothingButStartCodes) {
    const ScratchFolder folder;
    std::mt19937 random(1);
    for (int file = 0; file < 20; ++file) {
        ByteWriter out;
        out.BE32(0x1BA).BE32(0x44000400).BE32(0x0401FFFF).BE16(0xFFF8);
        while (out.GetSize() < 100000) {
            constexpr uint8_t kCodes[] = {0x00, 0x01, 0x07, 0x08, 0x0D, 0x0F, 0x20, 0x65, 0x67, 0x68,
                                          0xB3, 0xB5, 0xB6, 0xB8, 0xBA, 0xBD, 0xC0, 0xE0, 0xFD};
            out.BE24(1).U8(kCodes[random() % sizeof kCodes]);
            for (uint32_t i = random() % 30; i > 0; --i) out.U8(random() % 4 ? random() : 0);
        }
        WriteWholeFile(folder / "codes", out.Take());
        ReadEverything(TFSSpec(folder / "codes"));
    }
}

TEST(DamagedSources, DiscTables) {
    const ScratchFolder folder;
    WriteWholeFile(folder / "VTS_01_1.VOB", Bytes(10 * 2048));
    // A title set with one title of two cells, one of them in interleaved units.
    Bytes tables(4 * 2048);
    const auto put = [&](size_t at, const ByteWriter& bytes) {
        std::copy(bytes.Get().begin(), bytes.Get().end(), tables.begin() + ptrdiff_t(at));
    };
    put(0, ByteWriter().Text("DVDVIDEO-VTS"));
    put(0xC8, ByteWriter().BE32(1).BE32(2));
    put(2048, ByteWriter().BE16(1).BE16(0).BE32(15).BE32(12).BE16(1).BE16(1));
    put(4096, ByteWriter().BE16(1).BE16(0).BE32(2000).BE32(0x81000000).BE32(16));
    put(4096 + 16, ByteWriter().BE16(0).U8(1).U8(2));
    put(4096 + 16 + 0xE8, ByteWriter().BE16(0x100));
    for (size_t cell = 0; cell < 2; ++cell)
        put(4096 + 16 + 0x100 + cell * 24, ByteWriter()
                                               .U8(cell ? 4 : 2)
                                               .Zeros(3)
                                               .BE32(0x00000540)
                                               .BE32(uint32_t(cell) * 4)
                                               .Zeros(8)
                                               .BE32(uint32_t(cell) * 4 + 3));
    WriteWholeFile(folder / "VTS_01_0.IFO", tables);
    const std::optional<DVDTitleSet> set = DVDTitleSet::Read(TFSSpec(folder / "VTS_01_1.VOB"));
    ASSERT_TRUE(set);
    ASSERT_EQ(set->titles.at(0).pieces.size(), 2u);

    for (uint32_t seed = 0; seed < 400; ++seed) {
        WriteWholeFile(folder / "VTS_01_0.IFO", Damage(tables, seed));
        DVDTitleSet::Read(TFSSpec(folder / "VTS_01_1.VOB"));
    }
    ByteWriter clip;
    clip.Text("HDMV0200").BE32(0).BE32(40).Zeros(24).BE32(0).U8(0).U8(1).BE32(0).BE16(0x100).U8(2).U8(0);
    clip.BE16(0x1011).U8(5).U8(0x1B).Zeros(4).BE16(0x1100).U8(5).U8(0x81).U8(0x31).Text("jpn");
    for (uint32_t seed = 0; seed < 400; ++seed) {
        WriteWholeFile(folder / "clip", Damage({clip.Get().begin(), clip.Get().end()}, seed));
        ReadClipInformation(TFSSpec(folder / "clip"));
    }
}
