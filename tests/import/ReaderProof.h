// Compares the tracks of a reader's movie with what ffprobe finds in the same file.
#pragma once

#include "import/readers/COwnReader.h"
#include "media/ContentCompression.h"
#include "media/mp4/SampleDescription.h"
#include "movies/Movie.h"
#include "support/Tools.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <iomanip>
#include <memory>

inline std::unique_ptr<Movie> BuildMovie(const std::string& path) {
    const auto reader = COwnReader::ForSource(TFSSpec(path));
    if (!reader) return nullptr;
    EXPECT_EQ(reader->Open(-1), noErr);
    std::unique_ptr<Movie> movie;
    EXPECT_EQ(reader->BuildMovie(movie), noErr);
    return movie;
}

/// ffprobe's checksum of packet data.
inline std::string Adler32(std::span<const uint8_t> bytes) {
    uint32_t a = 1, b = 0;
    for (const uint8_t byte : bytes) {
        a = (a + byte) % 65521;
        b = (b + a) % 65521;
    }
    std::ostringstream text;
    text << std::hex << std::setw(8) << std::setfill('0') << (b << 16 | a);
    return text.str();
}

/// Movies begin with the file's first picture or audio. Newer versions of ffprobe don't count the audio that
/// only starts the decoder.
inline double ProbeStart(const std::string& path) {
    double start = std::stod(Probe(path, "-show_format").at(0).at("start_time"));
    for (const ProbeRow& packet : Probe(path, "-select_streams a -show_entries packet=pts_time"))
        if (packet.at("pts_time") != "N/A") start = std::min(start, std::stod(packet.at("pts_time")));
    return start;
}

struct PacketRules {
    double tolerance = 0.0027;  // seconds: a millisecond of the file and a tick of the movie
    bool keyFlags = true;
};

/// What the track's description says about packed frames; empty for plain ones.
inline std::vector<uint8_t> GetPacking(const Media& media) {
    const Handle description = media.GetSampleDescription();
    const SampleDescriptionReader reader(description.GetBytes());
    AtomWalker atoms = media.GetType() == FourCC("vide") ? reader.GetImageAtoms() : reader.GetAudioAtoms();
    while (const auto atom = atoms.Next())
        if (atom->type == FourCC("MCmp")) return {atom->body.begin(), atom->body.end()};
    return {};
}

/// Every sample of the track is the packet of the same number in the stream: its bytes, key flag and time.
inline void ExpectSamplesArePackets(const Track& track, const std::string& path, const std::string& stream,
                                    const PacketRules& rules = {}) {
    SCOPED_TRACE(path + " " + stream);
    const auto packets = Probe(path, "-select_streams " + stream + " -show_packets -show_data_hash adler32");
    const Media& media = track.GetMedia();
    const SampleTable& samples = media.GetSamples();
    ASSERT_EQ(samples.GetEntryCount(), packets.size());
    ASSERT_FALSE(packets.empty());
    SampleData data(media.GetDataReference());
    const auto packing = GetPacking(media);
    const bool isVideo = media.GetType() == FourCC("vide");
    const std::string clock = isVideo && packets[0].at("pts_time") != "N/A" ? "pts_time" : "dts_time";
    const Edit& edit = track.GetEdits().back();
    const auto movieTime = [&](int64_t mediaTime) {
        return double(edit.start) / track.GetMovie().GetTimeScale() +
               double(mediaTime - edit.mediaStart) / media.GetTimeScale();
    };
    const double start = ProbeStart(path);
    for (size_t i = 0; i < packets.size(); ++i) {
        SCOPED_TRACE("packet " + std::to_string(i));
        const auto entry = samples.GetEntry(i);
        std::vector<uint8_t> bytes(size_t(entry.size));
        data.Read(entry.offset, bytes);
        if (!packing.empty()) bytes = UnpackFrame(packing, bytes, kMaxUnpackedHeaderSize).value();
        ASSERT_EQ(std::to_string(bytes.size()), packets[i].at("size"));
        ASSERT_THAT(packets[i].at("data_hash"), testing::EndsWith(Adler32(bytes)));
        if (isVideo && rules.keyFlags) {
            ASSERT_EQ(entry.IsSync(), packets[i].at("flags").starts_with("K"));
        }
        ASSERT_NEAR(movieTime(entry.GetDisplayTime()), std::stod(packets[i].at(clock)) - start,
                    rules.tolerance);
    }
}

/// What is asked before the whole file is indexed: the streams, and a key frame for a preview picture.
inline void ExpectStreamsAndKeyFrame(const std::string& path) {
    const auto reader = COwnReader::ForSource(TFSSpec(path));
    ASSERT_TRUE(reader);
    ASSERT_EQ(reader->Open(1), noErr);
    ImporterMovieInfo info;
    ASSERT_EQ(reader->GetStreamInfo(info), noErr);
    const auto video = Probe(path, "-select_streams v:0 -show_streams").at(0);
    const auto audio = Probe(path, "-select_streams a:0 -show_streams").at(0);
    ASSERT_EQ(info.audio.size(), 1u);
    EXPECT_EQ(std::to_string(info.video.width), video.at("width"));
    EXPECT_EQ(std::to_string(info.video.height), video.at("height"));
    EXPECT_NEAR(info.video.frameRate, 25, 0.5);
    EXPECT_FALSE(info.video.interlaced);
    EXPECT_EQ(std::to_string(info.audio[0].sampleRate), audio.at("sample_rate"));
    EXPECT_EQ(std::to_string(info.audio[0].channels), audio.at("channels"));

    const ReaderKeyFrame frame = reader->GetKeyFrameAtTime(45'000);
    ASSERT_FALSE(frame.bytes.empty());
    EXPECT_GE(frame.time, 45'000);
    std::vector<std::string> keyFrames;
    for (const ProbeRow& packet : Probe(path, "-select_streams v:0 -show_packets -show_data_hash adler32")) {
        if (packet.at("flags").starts_with("K")) keyFrames.push_back(packet.at("data_hash"));
    }
    EXPECT_THAT(keyFrames, testing::Contains(testing::EndsWith(Adler32(frame.bytes))));
}

struct ClipKind {
    const char* coding;  // ffmpeg's options
    OSType video, audio;
};

/// A clip of each kind becomes a movie with one track of pictures and one of audio, sample by sample as
/// ffprobe finds them.
inline void ExpectMoviesOfClips(const std::string& extension, std::initializer_list<ClipKind> kinds,
                                const PacketRules& videoRules = {}, const PacketRules& audioRules = {}) {
    ScratchFolder folder;
    for (const ClipKind& kind : kinds) {
        SCOPED_TRACE(kind.coding);
        const std::string path = MakeClip(folder / ("clip." + extension), kind.coding);
        ExpectStreamsAndKeyFrame(path);
        const auto movie = BuildMovie(path);
        ASSERT_TRUE(movie);
        ASSERT_EQ(movie->GetTrackCount(), 2u);
        EXPECT_EQ(movie->GetTrack(0).GetMedia().GetFormat(), kind.video);
        EXPECT_EQ(movie->GetTrack(1).GetMedia().GetFormat(), kind.audio);
        ExpectSamplesArePackets(movie->GetTrack(0), path, "v:0", videoRules);
        ExpectSamplesArePackets(movie->GetTrack(1), path, "a:0", audioRules);
        EXPECT_NEAR(movie->GetSeconds(), 2, 0.1);
    }
}
