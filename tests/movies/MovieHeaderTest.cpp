#include "core/BitStream.h"
#include "core/ByteWriter.h"
#include "core/Errors.h"
#include "movies/MovieHeader.h"
#include "movies/MovieOpening.h"
#include "support/Tools.h"

#include <gmock/gmock.h>

#include <random>

namespace {

DataReference Source(const std::string& path) {
    return DataReference::ForFile(TFSSpec(path));
}

/// One sample as both judges can tell it.
struct Packet {
    int64_t position, size, dts, pts, duration;
    bool key;
    bool operator==(const Packet&) const = default;
    friend void PrintTo(const Packet& packet, std::ostream* out) {
        *out << "{at " << packet.position << " size " << packet.size << " dts " << packet.dts << " pts "
             << packet.pts << " duration " << packet.duration << (packet.key ? " key}" : "}");
    }
};

std::vector<Packet> ReadTable(const SampleTable& samples) {
    std::vector<Packet> packets;
    for (size_t i = 0; i < samples.GetEntryCount(); ++i) {
        const SampleTable::Entry entry = samples.GetEntry(i);
        packets.push_back({entry.offset, entry.size, entry.time, entry.GetDisplayTime(), entry.GetLength(),
                           entry.IsSync()});
    }
    return packets;
}

std::vector<Packet> ProbePackets(const std::string& path, int stream) {
    std::vector<Packet> packets;
    for (const ProbeRow& row :
         Probe(path, "-ignore_editlist 1 -show_packets -select_streams " + std::to_string(stream))) {
        const auto number = [&](const char* name) { return std::strtoll(row.at(name).c_str(), nullptr, 10); };
        packets.push_back({number("pos"), number("size"), number("dts"), number("pts"), number("duration"),
                           row.at("flags")[0] == 'K'});
    }
    return packets;
}

/// Audio in single samples is grouped at will: what counts is which bytes play when.
std::vector<Packet> Join(const std::vector<Packet>& packets) {
    std::vector<Packet> joined;
    for (const Packet& packet : packets) {
        if (!joined.empty() && joined.back().position + joined.back().size == packet.position &&
            joined.back().dts + joined.back().duration == packet.dts) {
            joined.back().size += packet.size;
            joined.back().duration += packet.duration;
        } else {
            joined.push_back(packet);
        }
    }
    return joined;
}

/// The same atoms with 64-bit chunk offsets and 16-bit sample sizes, for data that moved by `shift` bytes.
std::vector<uint8_t> RewriteTables(std::span<const uint8_t> atoms, int64_t shift) {
    ByteWriter out;
    while (atoms.size() >= 8) {
        const uint32_t size = GetBE32(atoms.data()), type = GetBE32(atoms.data() + 4);
        const std::span<const uint8_t> body = atoms.subspan(8, size - 8);
        atoms = atoms.subspan(size);
        ByteWriter changed;
        OSType newType = type;
        if (type == FourCC("stco")) {
            newType = FourCC("co64");
            changed.Bytes(body.first(8));
            for (size_t i = 8; i < body.size(); i += 4) changed.BE64(uint64_t(GetBE32(&body[i]) + shift));
        } else if (type == FourCC("stsz") && GetBE32(&body[4]) == 0) {
            newType = FourCC("stz2");
            changed.BE32(0).BE32(16).Bytes(body.subspan(8, 4));
            for (size_t i = 12; i < body.size(); i += 4) changed.BE16(GetBE32(&body[i]));
        } else if (type == FourCC("moov") || type == FourCC("trak") || type == FourCC("mdia") ||
                   type == FourCC("minf") || type == FourCC("stbl")) {
            changed.Bytes(RewriteTables(body, shift));
        } else {
            changed.Bytes(body);
        }
        out.BE32(uint32_t(changed.GetSize() + 8)).BE32(newType).Bytes(changed.Get());
    }
    return out.Take();
}

/// A copy of the file whose data begins behind a hole of more than 4 GiB.
std::string MoveBehindHole(const std::string& path, const std::string& moved) {
    constexpr int64_t kHole = int64_t(5) << 30;
    const std::vector<uint8_t> file = ReadWholeFile(path);
    size_t position = 0, header = 0;
    for (; position + 8 <= file.size(); position += GetBE32(&file[position]))
        if (GetBE32(&file[position + 4]) == FourCC("moov")) header = position;
    std::ofstream out(moved, std::ios::binary);
    const auto write = [&](std::span<const uint8_t> bytes) {
        out.write(reinterpret_cast<const char*>(bytes.data()), std::streamsize(bytes.size()));
    };
    const size_t start = GetBE32(&file[0]);  // behind 'ftyp'
    write(std::span(file).first(start));
    write(ByteWriter().BE32(1).Text("free").BE64(kHole).Get());
    out.seekp(int64_t(start) + kHole);
    write(std::span(file).subspan(start, header - start));
    write(RewriteTables(std::span(file).subspan(header), kHole));
    return moved;
}

/// As a phone held upright writes its header: the picture is to be turned clockwise by a quarter.
void TurnFirstTrack(const std::string& path, uint32_t height) {
    std::vector<uint8_t> file = ReadWholeFile(path);
    constexpr std::string_view kType = "tkhd";
    const auto header = std::search(file.begin(), file.end(), kType.begin(), kType.end());
    const std::vector<uint8_t> matrix = ByteWriter()
                                            .BE32(0)
                                            .BE32(0x10000)
                                            .BE32(0)
                                            .BE32(0xFFFF0000)
                                            .Zeros(8)
                                            .BE32(height << 16)
                                            .BE32(0)
                                            .BE32(0x40000000)
                                            .Take();
    std::copy(matrix.begin(), matrix.end(), header + 44);
    WriteWholeFile(path, file);
}

struct Clip {
    const char* name;
    const char* coding;
};

class MovieHeaderTest : public testing::TestWithParam<Clip> {
protected:
    ScratchFolder scratch_;
};

TEST_P(MovieHeaderTest, SamplesAreWhereTheForeignReaderSeesThem) {
    const std::string path = MakeClip(scratch_ / GetParam().name, GetParam().coding);
    const std::unique_ptr<Movie> movie = NewMovieFromDataRef(Source(path));
    const std::vector<ProbeRow> streams = Probe(path, "-show_streams");
    ASSERT_EQ(movie->GetTrackCount(), streams.size());
    for (size_t i = 0; i < streams.size(); ++i) {
        SCOPED_TRACE(i);
        const Media& media = movie->GetTrack(i).GetMedia();
        ASSERT_FALSE(media.GetDemuxedStream());
        EXPECT_EQ("1/" + std::to_string(media.GetTimeScale()), streams[i].at("time_base"));
        std::vector<Packet> ours = ReadTable(media.GetSamples()), theirs = ProbePackets(path, int(i));
        if (ours.size() != theirs.size()) ours = Join(ours), theirs = Join(theirs);
        for (std::vector<Packet>* packets : {&ours, &theirs})  // the judge guesses them from the frame rate
            for (Packet& packet : *packets) packet.duration = 0;
        EXPECT_EQ(ours, theirs);
    }
}

INSTANTIATE_TEST_SUITE_P(
    Clips, MovieHeaderTest,
    testing::Values(
        Clip{"b-frames.mp4", "-c:v libx264 -bf 3 -g 12 -c:a aac"},
        Clip{"tracks.mov",
             "-map 0:v -map 1:a -map 1:a -map 0:v -c:v:0 mjpeg -c:v:1 libx264 -c:a:0 pcm_s16be -c:a:1 ac3"},
        Clip{"varying.mp4", "-vf select='not(mod(n\\,3))+eq(n\\,10)' -fps_mode vfr -c:v libx264 -c:a aac"},
        Clip{"phone.3gp", "-s 176x144 -c:v h263 -c:a aac"},
        Clip{"low.mov", "-c:v mpeg4 -bf 2 -c:a adpcm_ima_qt -ar 22050"}),
    [](const auto& info) {
        return std::string(info.param.name).substr(0, std::string(info.param.name).find_first_of(".-"));
    });

TEST(MovieHeader, ReadsLargeOffsetsAndCompactSizes) {
    ScratchFolder scratch;
    const std::string small =
        MakeClip(scratch / "small.mp4", "-c:v libx264 -preset ultrafast -b:v 200k -c:a aac", 1);
    const std::string path = MoveBehindHole(small, scratch / "large.mp4");
    const std::unique_ptr<Movie> movie = NewMovieFromDataRef(Source(path));
    ASSERT_EQ(movie->GetTrackCount(), 2u);
    for (int i = 0; i < 2; ++i) {
        const std::vector<Packet> packets = ReadTable(movie->GetTrack(size_t(i)).GetMedia().GetSamples());
        EXPECT_EQ(packets, ProbePackets(path, i));
        EXPECT_GT(packets[0].position, int64_t(5) << 30);
    }
}

TEST(MovieHeader, KeepsWhatTheFileSaysOfItsTracks) {
    ScratchFolder scratch;
    WriteWholeFile(scratch / "text.srt", [] {
        const std::string text = "1\n00:00:00,500 --> 00:00:01,500\nHello\n";
        return std::vector<uint8_t>(text.begin(), text.end());
    }());
    RunFFmpeg("-f lavfi -i testsrc2=size=640x360:duration=2 -f lavfi -i sine=duration=1.5 -i " +
              Quoted(scratch / "text.srt") +
              " -c:v libx264 -c:a aac -c:s mov_text -metadata:s:a language=ger "
              "-aspect 4:3 " +
              Quoted(scratch / "a.mp4"));
    TurnFirstTrack(scratch / "a.mp4", 360);
    EXPECT_EQ(Probe(scratch / "a.mp4", "-select_streams v -show_streams")[0].at("rotation"), "-90");
    const std::unique_ptr<Movie> movie = NewMovieFromDataRef(Source(scratch / "a.mp4"));
    ASSERT_EQ(movie->GetTrackCount(), 3u);
    const Track &video = movie->GetTrack(0), &audio = movie->GetTrack(1), &text = movie->GetTrack(2);
    EXPECT_EQ(video.GetID(), 1u);
    EXPECT_EQ(movie->FindTrack(3), &text);
    EXPECT_EQ(video.GetMatrix().GetType(), MatrixRecord::Type::kLinearTranslate);
    EXPECT_EQ(video.GetWidth(), 480);
    EXPECT_EQ(movie->GetBox(), (Rect{0, 0, 480, 360}));
    EXPECT_EQ(audio.GetMedia().GetLanguage(), ('g' - 0x60) << 10 | ('e' - 0x60) << 5 | ('r' - 0x60));
    EXPECT_EQ(text.GetMedia().GetFormat(), FourCC("tx3g"));
    EXPECT_NEAR(movie->GetSeconds(), 2.0, 0.05);
    // The audio's first frame only helps the decoder to begin.
    EXPECT_EQ(audio.TrackTimeToMediaTime(0), 1024);
    EXPECT_EQ(text.TrackTimeToMediaTime(movie->GetTimeScale()), text.GetMedia().GetTimeScale());

    TurnFirstTrack(scratch / "a.mp4", 0);
    EXPECT_EQ(NewMovieFromDataRef(Source(scratch / "a.mp4"))->GetBox(), movie->GetBox()) << "without a shift";
}

TEST(MovieHeader, ReadsTheTimeCode) {
    ScratchFolder scratch;
    const std::string path =
        MakeClip(scratch / "a.mov", "-c:v mpeg4 -timecode 01:00:10:05", 2, "320x240", "25");
    const std::unique_ptr<Movie> movie = NewMovieFromDataRef(Source(path));
    const std::vector<Track*> codes = movie->GetTrack(0).GetReferences(FourCC("tmcd"));
    ASSERT_EQ(codes.size(), 1u);
    const Media& media = codes[0]->GetMedia();
    ASSERT_TRUE(media.GetTimeCode(0));
    EXPECT_DOUBLE_EQ(media.GetTimeCode(0)->GetSeconds(), 3610.2);
    EXPECT_DOUBLE_EQ(media.GetTimeCode(media.GetTimeScale())->GetSeconds(), 3611.2);
}

TEST(MovieHeader, RefusesHeadersWithFragmentsInMemoryAndOpensTheirFiles) {
    ScratchFolder scratch;
    const std::string path =
        MakeClip(scratch / "live.mp4", "-c:v libx264 -c:a aac -movflags frag_keyframe+empty_moov");
    CBigFile file{TFSSpec(path)};
    file.OpenDataFork();
    const Handle body = ReadMovieHeaderOfFile(file);
    ASSERT_TRUE(body);
    const Handle header(
        ByteWriter().BE32(uint32_t(body.GetSize() + 8)).Text("moov").Bytes(body.GetBytes()).Take());
    EXPECT_THROW(NewMovieForDataRefFromHandle(header, Source(path)), LException);
    const std::unique_ptr<Movie> movie = NewMovieFromDataRef(Source(path));
    ASSERT_EQ(movie->GetTrackCount(), 2u);
    EXPECT_TRUE(movie->GetTrack(0).GetMedia().GetDemuxedStream());
    EXPECT_NEAR(movie->GetSeconds(), 2.0, 0.1);
}

double GetShownSeconds(const Track& track) {
    int64_t shown = 0;
    for (const Edit& edit : track.GetEdits()) shown += edit.IsEmpty() ? 0 : edit.mediaDuration;
    return double(shown) / track.GetMedia().GetTimeScale();
}

TEST(MovieHeader, ADamagedTableIsOutvotedByTheOthers) {
    struct Case {
        const char* damage;
        const char* table;
        size_t track;   // pictures, sound
        size_t offset;  // behind version and flags
        uint32_t value;
    };
    constexpr Case kCases[] = {
        {"the pictures' edit begins nowhere", "elst", 0, 8, 0x9ABCDEF0},
        {"the sound's edit begins nowhere", "elst", 1, 8, 0x9ABCDEF0},
        {"the pictures' edit stands still", "elst", 0, 12, 0},
        {"the sound's edit stands still", "elst", 1, 12, 0},
        {"the pictures' edit has a whole number for its speed", "elst", 0, 12, 1},
        {"the pictures have no time scale", "mdhd", 0, 8, 0},
        {"the sound has no time scale", "mdhd", 1, 8, 0},
        {"a picture lasts for days", "stts", 0, 8, 0x7ABCDEF0},
        {"a picture is shown days later", "ctts", 0, 40, 0x7ABCDEF0},
        {"one size for all pictures, though each has its own", "stsz", 0, 0, 256},
        {"one size for all packets, though each has its own", "stsz", 1, 0, 256},
        {"the sound's track has no number", "tkhd", 1, 8, 0},
        {"the sound's track has the pictures' number", "tkhd", 1, 8, 1},
        {"the pictures' track has a number that can't be", "tkhd", 0, 8, 0xFFFFFFFF},
    };
    ScratchFolder scratch;
    const std::string path = MakeClip(scratch / "a.mp4", "-c:v libx264 -bf 2 -c:a aac");
    CBigFile file{TFSSpec(path)};
    file.OpenDataFork();
    const std::vector<uint8_t> header = ReadMovieHeaderOfFile(file).CopyBytes();
    const std::unique_ptr<Movie> whole = ParseMovieHeader(header, Source(path));
    ASSERT_EQ(whole->GetTrackCount(), 2u);
    const auto find = [&](std::string_view table, size_t track) {
        auto place = header.begin();
        for (size_t i = 0; i <= track; ++i)
            place = std::search(place + 1, header.end(), table.begin(), table.end());
        return size_t(place - header.begin()) + 8;
    };
    for (const auto& [damage, table, index, offset, value] : kCases) {
        SCOPED_TRACE(damage);
        std::vector<uint8_t> damaged = header;
        std::ranges::copy(ByteWriter().BE32(value).Get(),
                          damaged.begin() + ptrdiff_t(find(table, index) + offset));
        const std::unique_ptr<Movie> movie = ParseMovieHeader(damaged, Source(path));
        ASSERT_EQ(movie->GetTrackCount(), 2u);
        const Track &found = movie->GetTrack(index), &expected = whole->GetTrack(index);
        EXPECT_NEAR(GetShownSeconds(found), GetShownSeconds(expected), 0.1);
        const SampleTable &samples = found.GetMedia().GetSamples(), &all = expected.GetMedia().GetSamples();
        ASSERT_EQ(samples.GetEntryCount(), all.GetEntryCount());
        const SampleTable::Entry last = samples.GetEntry(samples.GetEntryCount() - 1),
                                 expectedLast = all.GetEntry(all.GetEntryCount() - 1);
        EXPECT_EQ(last.offset, expectedLast.offset);
        EXPECT_EQ(last.size, expectedLast.size);
        EXPECT_NEAR(double(last.time) / found.GetMedia().GetTimeScale(),
                    double(expectedLast.time) / expected.GetMedia().GetTimeScale(), 0.1);
    }
}

TEST(MovieHeader, AFilmStaysWholeThoughItsHeadersStateLess) {
    ScratchFolder scratch;
    const std::string path = MakeClip(scratch / "a.mp4", "-c:v libx264 -an -video_track_timescale 12800");
    CBigFile file{TFSSpec(path)};
    file.OpenDataFork();
    std::vector<uint8_t> header = ReadMovieHeaderOfFile(file).CopyBytes();
    const auto patch = [&](std::string_view atom, size_t offset, uint32_t value) {
        const auto place = std::search(header.begin(), header.end(), atom.begin(), atom.end());
        std::ranges::copy(ByteWriter().BE32(value).Get(), place + 8 + ptrdiff_t(offset));
    };
    const auto getDuration = [&] {
        return ParseMovieHeader(header, Source(path))->GetTrack(0).GetMedia().GetSamples().GetDuration();
    };
    constexpr uint32_t kTimeScale = 12800, kPicture = 0x06000000;
    patch("mvhd", 8, kTimeScale);
    patch("mvhd", 12, kTimeScale / 4);
    patch("mdhd", 12, kTimeScale / 4);
    EXPECT_EQ(getDuration(), 2 * kTimeScale) << "they are from before it grew";

    constexpr int64_t kDuration = 50LL * kPicture;
    static_assert(kDuration > UINT32_MAX);
    patch("stts", 8, kPicture);
    patch("mdhd", 12, uint32_t(kDuration));
    patch("mvhd", 12, uint32_t(kDuration));
    EXPECT_EQ(getDuration(), kDuration) << "32 bits have run over";
}

TEST(MovieHeader, TheLastPictureIsShownThoughItsLengthIsUnknown) {
    ScratchFolder scratch;
    const std::string path =
        MakeClip(scratch / "a.mp4", "-vf select='not(eq(n\\,48))' -fps_mode vfr -c:v libx264 -bf 0 -an", 2,
                 "320x240", "25");
    std::vector<uint8_t> file = ReadWholeFile(path);
    const std::vector<uint8_t> lastPictures = ByteWriter().BE32(1).BE32(1024).BE32(1).BE32(512).Take();
    const auto row = std::ranges::search(file, lastPictures);
    ASSERT_FALSE(row.empty());
    std::fill(row.end() - 4, row.end(), 0);
    WriteWholeFile(path, file);
    const std::unique_ptr<Movie> movie = NewMovieFromDataRef(Source(path));
    EXPECT_NEAR(double(movie->GetTrack(0).GetMedia().GetSamples().GetDuration()), 2 * 12800, 25)
        << "about as long as the others, not as the pause before it";
}

TEST(MovieHeader, DamagedHeadersGiveAStatus) {
    ScratchFolder scratch;
    const std::string path = MakeClip(scratch / "a.mov", "-c:v libx264 -c:a pcm_s16le", 1);
    CBigFile file{TFSSpec(path)};
    file.OpenDataFork();
    const std::vector<uint8_t> whole = ReadMovieHeaderOfFile(file).CopyBytes();
    const DataReference source = Source(path);
    std::mt19937 random(1);
    int opened = 0;
    for (int round = 0; round < 3000; ++round) {
        std::vector<uint8_t> damaged = whole;
        if (round % 4 == 0) damaged.resize(random() % damaged.size());
        for (int i = 0; i < 1 + round % 7 && !damaged.empty(); ++i)
            damaged[random() % damaged.size()] = uint8_t(random() % 3 ? random() : 0xFF);
        try {
            const std::unique_ptr<Movie> movie = ParseMovieHeader(damaged, source);
            ++opened;
            for (size_t i = 0; i < movie->GetTrackCount(); ++i) {
                const Track& track = movie->GetTrack(i);
                track.GetMedia().GetTimeCode(0);
                track.GetNextSampleTime(1);
                track.GetMedia().GetSamples().FindSyncEntryFor(1000);
            }
            movie->GetBox();
            movie->GetNextVideoSyncTime(0);
        } catch (const LException& error) {
            EXPECT_NE(error.GetCode(), noErr);
        }
    }
    EXPECT_GT(opened, 1000);  // most damage leaves something to look at
}

}  // namespace
