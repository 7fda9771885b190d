// Probes, recordings, the recording index, identities of files, camera volumes.
#include "core/BitStream.h"
#include "core/ByteWriter.h"
#include "media/mp4/Atoms.h"
#include "media/mpeg/CMPSDemuxer.h"
#include "media/mpeg/MPEGAnalysis.h"
#include "media/mpeg/MPEGStreamInfo.h"
#include "media/mpeg/MPSFileInfo.h"
#include "media/sources/CameraVolumeDiscover.h"
#include "media/sources/FileIdentity.h"
#include "media/sources/Probes.h"
#include "media/sources/Recordings.h"
#include "media/sources/SourceFiles.h"
#include "media/sources/SourceScanner.h"
#include "platform/base/MainLoop.h"
#include "support/Tools.h"

namespace {

namespace fs = std::filesystem;

/// Sectors of a Video CD, as a ripped file has them.
class VideoCDSectors {
public:
    static constexpr size_t kPack = 2324;
    enum : uint32_t { kFiles = 0x08, kEmpty = 0x60, kVideo = 0x62 };

    VideoCDSectors& Add(uint32_t submode, std::span<const uint8_t> data) {
        for (size_t at = 0; at + kPack <= data.size(); at += kPack) {
            out_.U8(0).BE32(0xFFFFFFFF).BE32(0xFFFFFFFF).BE16(0xFFFF).U8(0).Zeros(6).U8(submode).Zeros(5);
            out_.Bytes(data.subspan(at, kPack)).Zeros(4);
        }
        return *this;
    }
    VideoCDSectors& AddEmpty(size_t count) { return Add(kEmpty, std::vector<uint8_t>(count * kPack)); }
    std::vector<uint8_t> Take() { return out_.Take(); }

private:
    ByteWriter out_;
};

/// Which probe takes a file first: 1 Video CD, 2 program, 3 transport, 4 elementary stream; 0 none.
int FirstProbe(const std::string& path) {
    const TFSSpec file(path);
    return ProbeVideoCD(file)            ? 1
           : ProbeProgramStream(file)    ? 2
           : ProbeTransportStream(file)  ? 3
           : ProbeElementaryStream(file) ? 4
                                         : 0;
}

}  // namespace

TEST(Probes, EachTakesItsOwnFiles) {
    const ScratchFolder folder;
    struct Case {
        const char *name, *coding;
        int probe;
    };
    // The names say nothing.
    for (const Case& c : {Case{"a.ts", "-c:v mpeg2video -c:a mp2 -f vob", 2},
                          {"b.vob", "-c:v libx264 -c:a mp2 -f mpegts", 3},
                          {"c.mpg", "-c:v libx264 -c:a ac3 -f mpegts -mpegts_m2ts_mode 1", 3},
                          {"d.avi", "-map 0 -c:v mpeg2video -f mpeg2video", 4},
                          {"e.mpg", "-map 0 -c:v mpeg4 -f m4v", 4},
                          {"f.mpg", "-map 0 -c:v libx264 -f h264", 4},
                          {"g.mpg", "-c:v mpeg4 -c:a mp2 -f avi", 0},
                          {"h.mpg", "-c:v mpeg2video -c:a mp2 -f matroska", 0},
                          {"i.mpg", "-c:v libx264 -c:a aac -f mp4", 0},
                          {"j.mpg", "-c:v mpeg2video -c:a mp2 -f mov", 0},
                          {"k.mpg", "-c:v libx264 -c:a aac -f flv", 0},
                          {"l.mpg", "-c:v msmpeg4 -c:a mp2 -f asf", 0},
                          {"m.mpg", "-map 1 -c:a mp2 -f mp2", 0}}) {
        const std::string path = MakeClip(folder / c.name, c.coding, 1);
        EXPECT_EQ(FirstProbe(path), c.probe) << c.name;
        EXPECT_EQ(ProbeASFFile(TFSSpec(path)), c.name[0] == 'l');
        EXPECT_EQ(ProbeQuickTimeFile(TFSSpec(path)), c.name[0] == 'i' || c.name[0] == 'j');
        EXPECT_EQ(AcceptsSourceFile(TFSSpec(path)), true) << c.name;
    }
    EXPECT_TRUE(ProbeProgramStream(TFSSpec(folder / "a.ts"))->isMPEG2);
    EXPECT_EQ(ProbeElementaryStream(TFSSpec(folder / "f.mpg"))->codec, FourCC("h264"));
    WriteWholeFile(folder / "README.md", std::vector<uint8_t>(93, 'G'));
    EXPECT_EQ(FirstProbe(folder / "README.md"), 0);
    EXPECT_EQ(FirstProbe(folder.GetPath()), 0);
    EXPECT_EQ(FirstProbe(folder / "missing"), 0);
}

TEST(Probes, ScrambledProgramStreams) {
    const ScratchFolder folder;
    const std::string path = MakeClip(folder / "a.vob", "-c:v mpeg2video -c:a mp2 -f vob", 1);
    EXPECT_FALSE(ProbeProgramStream(TFSSpec(path))->isScrambled);
    std::vector<uint8_t> bytes = ReadWholeFile(path);
    size_t at = bytes.size() / 2;  // protected discs begin with clear packs
    while (GetBE32(&bytes[at]) != 0x1E0) ++at;
    for (; at + 6 < bytes.size(); ++at)
        if (GetBE32(&bytes[at]) == 0x1E0) bytes[at + 6] |= 0x10;
    WriteWholeFile(path, bytes);
    EXPECT_TRUE(ProbeProgramStream(TFSSpec(path))->isScrambled);
}

TEST(Probes, VideoCDTracksReadAsPacks) {
    const ScratchFolder folder;
    const std::string packs = MakeClip(folder / "packs.mpg", "-target pal-vcd", 2);
    const std::string track = folder / "AVSEQ03.DAT";
    std::vector<uint8_t> bytes = ByteWriter().Text("RIFF").LE32(0).Text("CDXAfmt ").Zeros(28).Take();
    const std::vector<uint8_t> sectors =
        VideoCDSectors().AddEmpty(30).Add(VideoCDSectors::kVideo, ReadWholeFile(packs)).Take();
    bytes.insert(bytes.end(), sectors.begin(), sectors.end());
    WriteWholeFile(track, bytes);
    ASSERT_TRUE(ProbeVideoCD(TFSSpec(track)));
    EXPECT_EQ(ProbeVideoCD(TFSSpec(track))->trackNumber, 3);
    EXPECT_FALSE(ProbeProgramStream(TFSSpec(track))->isMPEG2);

    const std::shared_ptr<CBigFile> file = OpenMPEGFile(TFSSpec(track));
    std::vector<uint8_t> read(size_t(file->GetLength()));
    file->ReadAt(read.data(), read.size(), 0);
    EXPECT_TRUE(read == ReadWholeFile(packs));
    std::vector<uint8_t> piece(5000);
    file->ReadAt(piece.data(), piece.size(), 7777);
    EXPECT_TRUE(std::equal(piece.begin(), piece.end(), read.begin() + 7777));

    const MPSFileInfo info = AnalyzeMPEGStreams(TFSSpec(track)).info;
    EXPECT_EQ(info.container, FourCC("m1s "));
    EXPECT_EQ(info.video.width, 352);
    EXPECT_NEAR(double(info.duration) / 90000, 2, 0.1);
}

TEST(Probes, ImagesOfVideoCDsAreTheirFilms) {
    const ScratchFolder folder;
    const std::string packs = MakeClip(folder / "packs.mpg", "-target pal-vcd", 2);
    const std::vector<uint8_t> film = ReadWholeFile(packs), files(1200 * VideoCDSectors::kPack, 'f');
    const std::string image = folder / "disc.bin";
    WriteWholeFile(image, VideoCDSectors()
                              .Add(VideoCDSectors::kFiles, files)
                              .AddEmpty(30)
                              .Add(VideoCDSectors::kVideo, film)
                              .AddEmpty(225)
                              .Add(VideoCDSectors::kVideo, film)
                              .Take());
    const std::shared_ptr<CBigFile> file = OpenMPEGFile(TFSSpec(image));
    CMPSDemuxer demuxer(file);
    size_t packets = 0;
    for (MPSPacket packet; demuxer.ReadNextPacket(packet);) ++packets;
    EXPECT_GT(packets, 100u);
    EXPECT_LT(demuxer.GetUnreadableBytes(), int64_t(VideoCDSectors::kPack));
    EXPECT_EQ(file->GetLength(), int64_t(2 * film.size() + 225 * VideoCDSectors::kPack));
}

TEST(Recordings, FilesBesideTheStream) {
    const ScratchFolder folder;
    fs::create_directory(folder / "Show");
    MakeClip(folder / "Show/Show.ts", "-c:v libx264 -c:a mp2 -metadata service_name=Channel", 1);
    RunCommand(
        "python3 -c 'import plistlib, sys; plistlib.dump({\"info\": {\"recording title\": \"Film\", "
        "\"episode title\": \"Part 1\"}}, open(sys.argv[1], \"wb\"), fmt=plistlib.FMT_BINARY)' " +
        Quoted(folder / "Show/Show.gorimr"));
    RunCommand(
        "python3 -c 'import plistlib, sys; plistlib.dump({\"epg info\": {\"YEAR\": \"1999\"}}, "
        "open(sys.argv[1], \"wb\"))' " +
        Quoted(folder / "Show/Show.gorimp"));
    for (const char* source : {"Show", "Show/Show.ts", "Show/Show.gorimr"}) {
        const std::optional<RecordingFiles> files = FindRecordingFiles(TFSSpec(folder / source));
        ASSERT_TRUE(files) << source;
        EXPECT_TRUE(files->isTransportStream);
        EXPECT_EQ(files->streamFile, TFSSpec(folder / "Show/Show.ts"));
        const RecordingTitles titles = ReadRecordingTitles(TFSSpec(folder / source));
        EXPECT_EQ(titles.name, TCFString("Film - Part 1"));
        EXPECT_EQ(titles.episodeTitle, TCFString("Part 1"));
        TCFDictionary guide;
        EXPECT_TRUE(CopyRecordingEPGInfo(TFSSpec(folder / source)).GetDictionary("epg info", guide));
    }
    std::ofstream(folder / "Show/Show.gorimr")
        << "<plist><dict><key>info</key><dict><key>recording title</key><string>"
        << std::string(5'000'000, 'x') << "</string></dict></dict></plist>";
    EXPECT_EQ(ReadRecordingTitles(TFSSpec(folder / "Show")).name.GetLength(), 4095);
    EXPECT_TRUE(ProbeTransportStream(TFSSpec(folder / "Show/Show.ts"))->isRecording);
    EXPECT_TRUE(AnalyzeMPEGStreams(TFSSpec(folder / "Show/Show.ts")).name.IsEmpty());

    fs::rename(folder / "Show/Show.ts", folder / "alone.ts");
    EXPECT_FALSE(FindRecordingFiles(TFSSpec(folder / "alone.ts")));
    EXPECT_FALSE(ProbeTransportStream(TFSSpec(folder / "alone.ts"))->isRecording);
    EXPECT_EQ(AnalyzeMPEGStreams(TFSSpec(folder / "alone.ts")).name, TCFString("Channel"));
    EXPECT_EQ(ReadRecordingTitles(TFSSpec(folder / "alone.ts")).name, TCFString("alone"));
    EXPECT_TRUE(CopyRecordingInfo(TFSSpec(folder / "alone.ts")).IsEmpty());
}

TEST(MPEGStreamInfo, KeepsFindsAndSavesAccessPoints) {
    const ScratchFolder folder;
    const TFSSpec file(folder / "index.gorimi");
    MPEGStreamInfo index;
    index.SetFile(file);
    for (const int64_t time : {900, 2000, 1000, 3000}) {
        MPEGStreamInfoEntry entry;
        entry.time = time;
        entry.byteOffset = time * 188;
        entry.flags = time == 2000 ? 0 : MPEGStreamInfoEntry::kAccessPoint;
        entry.reserved2[3] = 7;
        index.AddEntry(entry);
    }
    index.FinishIndex();
    EXPECT_EQ(index.Save(), noErr);

    const std::vector<uint8_t> bytes = ReadWholeFile(file.GetPOSIXPath());
    ASSERT_EQ(bytes.size(), 160u);
    EXPECT_EQ(GetBE32(&bytes[0]), 0xFCFC0100u);
    EXPECT_EQ(GetBE64(&bytes[4]), 900u * 188);
    EXPECT_EQ(GetBE32(&bytes[24]), 3u);
    EXPECT_EQ(bytes[31], 7);

    std::vector<uint8_t> longer = bytes;
    longer.resize(175);  // a cut-off entry
    WriteWholeFile(file.GetPOSIXPath(), longer);
    MPEGStreamInfo loaded;
    loaded.SetFile(file);
    ASSERT_EQ(loaded.Load(), noErr);
    EXPECT_EQ(loaded.GetEntryCount(), 4);
    EXPECT_EQ(loaded.GetDuration(), 2100);
    EXPECT_EQ(loaded.GetTimeAtOffset(1000 * 188), 100);
    EXPECT_EQ(loaded.GetTimeAtOffset(5), -1);
    EXPECT_EQ(loaded.SnapToAccessPoint(1500, false), 100);  // the entry at 1,100 is none
    EXPECT_EQ(loaded.SnapToAccessPoint(1500, true), 0);
    EXPECT_EQ(loaded.FindAccessPoint(false, 1, 1)->index, 3);
    EXPECT_FALSE(loaded.FindAccessPoint(false, 3, 1));
    EXPECT_EQ(loaded.Save(), noErr);
    EXPECT_TRUE(ReadWholeFile(file.GetPOSIXPath()) == bytes);

    MPEGStreamInfo missing;
    missing.SetFile(TFSSpec(folder / "none.gorimi"));
    EXPECT_NE(missing.Load(), noErr);
    std::ofstream(folder / "none.gorimi");
    fs::resize_file(folder / "none.gorimi", 250 << 20);  // a file with a hole costs its sender nothing
    EXPECT_NE(missing.Load(), noErr);
    EXPECT_EQ(missing.GetEntryCount(), 0);
}

TEST(SourceFiles, IdentitiesAndMetadata) {
    const ScratchFolder folder;
    const std::string path = MakeClip(folder / "a.mp4", "-c:v libx264 -metadata title=Holiday", 1);
    const TFileCache identity = MakeFileIdentity(TFSSpec(path));
    EXPECT_EQ(identity.path, path);
    EXPECT_TRUE(FileIdentityEquals(identity, MakeFileIdentity(TFSSpec(path))));
    const uint64_t volume = TFSSpec(path).GetVolumeRefNum();
    EXPECT_EQ(UpdateVolumeRefNum(volume), volume);
    EXPECT_EQ(UpdateVolumeRefNum(123456789), 123456789u);
    EXPECT_EQ(MakeFileIdentity(TFSSpec(folder.GetPath().string())), TFileCache());

    const std::vector<uint8_t> meta = ReadTagsOfFile(TFSSpec(path)).meta;
    ASSERT_GT(meta.size(), 8u);
    EXPECT_EQ(GetBE32(meta.data()), meta.size());
    EXPECT_NE(std::string(meta.begin(), meta.end()).find("Holiday"), std::string::npos);
    std::ofstream(path, std::ios::app) << "more";
    EXPECT_FALSE(FileIdentityEquals(identity, MakeFileIdentity(TFSSpec(path))));
    EXPECT_TRUE(ReadTagsOfFile(TFSSpec(folder / "missing")).meta.empty());
}

TEST(CameraVolumes, AreCardsWithACamerasFolders) {
    const ScratchFolder folder;
    for (const char* path : {"card/private/AVCHD", "stick/Documents", "photos/DCIM/100", "films/DCIM/100",
                             "disc/BDMV", "inner/BDMV"})
        fs::create_directories(folder / path);
    WriteWholeFile(folder / "photos/DCIM/100/a.jpg", {1});
    WriteWholeFile(folder / "films/DCIM/100/a.MOV", {1});

    struct Client : CameraVolumeDiscoverNotificationClient {
        void CameraVolumesChanged(bool appeared) override { calls += appeared ? 'a' : 'g'; }
        std::string calls;
    } client;
    std::vector<std::string> mounted = {"stick", "card", "photos", "disc", "inner"};
    CameraVolumeDiscover::System system;
    system.listVolumes = [&] {
        std::vector<platform::Volume> volumes;
        for (const std::string& name : mounted)
            volumes.push_back({folder / name, "/dev/" + name, "vfat", false});
        return volumes;
    };
    system.getDisk = [](const std::string& device) {
        platform::Disk disk;
        disk.isRemovable = device != "/dev/inner";
        disk.isOptical = device == "/dev/disc";
        return disk;
    };
    CameraVolumeDiscover discover(system);
    discover.SetClient(&client);
    discover.Scan();
    EXPECT_EQ(discover.GetVolumes(), std::vector<TFSSpec>{TFSSpec(folder / "card")});
    EXPECT_EQ(client.calls, "");  // never from inside another call
    platform::RunMainLoopSlice(0.05);
    EXPECT_EQ(client.calls, "a");

    mounted = {"films", "card"};
    discover.Scan();
    EXPECT_EQ(discover.GetVolumes(),
              (std::vector<TFSSpec>{TFSSpec(folder / "card"), TFSSpec(folder / "films")}));
    mounted = {};
    discover.Scan();
    platform::RunMainLoopSlice(0.05);
    EXPECT_EQ(client.calls, "aag");
    EXPECT_FALSE(discover.HasVolume());
}
