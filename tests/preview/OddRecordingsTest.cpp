// One healthy recording, made odd in the ways that receivers, recorders and simple tools have: the preview
// shows what the conversion will hold.
#include "core/BitStream.h"
#include "core/ByteWriter.h"
#include "movies/decode/FrameReader.h"
#include "platform/codecs/Resampler.h"
#include "support/FieldVideo.h"
#include "support/PlayerRig.h"
#include "support/SoundServer.h"

#include <array>

namespace {

constexpr int kFrames = 60;

struct TSPacket : std::array<uint8_t, av::kTSPacketSize> {
    av::TSPacketRef Ref() const { return {data()}; }
    size_t GetPayloadStart() const { return (*this)[3] & 0x20 ? 5u + (*this)[4] : 4u; }
    bool HasPayload() const { return (*this)[3] & 0x10; }
    bool StartsPES() const {
        return Ref().StartsUnit() && GetPayloadStart() + 9 < size() &&
               GetBE24(data() + GetPayloadStart()) == 1;
    }
    uint8_t* GetPES() { return data() + GetPayloadStart(); }
    bool IsVideo() const { return Ref().GetPID() == 0x100; }
    void SetCounter(int counter) { (*this)[3] = uint8_t(((*this)[3] & 0xF0) | (counter & 15)); }

    /// As many bytes of the payload as fit behind the adaptation field are there; the rest is filled up.
    TSPacket WithPayload(std::span<const uint8_t> payload, bool keepsField) const {
        TSPacket packet = *this;
        const size_t start = size() - payload.size(), used = keepsField ? GetPayloadStart() : 4;
        std::fill(packet.begin() + ptrdiff_t(used), packet.end(), uint8_t(0xFF));
        if (start > 4) {
            packet[3] |= 0x20;
            packet[4] = uint8_t(start - 5);
            if (start > 5 && used <= 5) packet[5] = 0;
        }
        std::ranges::copy(payload, packet.begin() + ptrdiff_t(start));
        return packet;
    }
};

using Stream = std::vector<TSPacket>;

void ChangePackets(std::vector<uint8_t>& bytes, const std::function<void(Stream&)>& change) {
    Stream stream(bytes.size() / av::kTSPacketSize);
    for (size_t i = 0; i < stream.size(); ++i)
        std::copy_n(&bytes[i * av::kTSPacketSize], av::kTSPacketSize, stream[i].begin());
    change(stream);
    bytes.clear();
    for (const TSPacket& packet : stream) bytes.insert(bytes.end(), packet.begin(), packet.end());
}

void Renumber(Stream& stream) {
    std::map<int, int> counters;
    for (TSPacket& packet : stream)
        packet.SetCounter(packet.HasPayload() ? counters[packet.Ref().GetPID()]++
                                              : counters[packet.Ref().GetPID()] - 1);
}

void SetCounters(Stream& stream, const std::function<int(int count, bool startsPES)>& number) {
    std::map<int, int> counts;
    for (TSPacket& packet : stream)
        if (packet.HasPayload() && packet.Ref().GetPID() >= 0x100)
            packet.SetCounter(number(counts[packet.Ref().GetPID()]++, packet.StartsPES()));
}

void SendTwice(Stream& stream) {
    Stream repeated;
    for (size_t i = 0; i < stream.size(); ++i) {
        repeated.push_back(stream[i]);
        if (stream[i].HasPayload() && (i % 5 == 0 || stream[i].StartsPES())) repeated.push_back(stream[i]);
    }
    stream = repeated;
}

void SplitHeaders(Stream& stream) {
    Stream split;
    size_t count = 0;
    for (TSPacket& packet : stream) {
        const std::span<const uint8_t> payload = std::span(packet).subspan(packet.GetPayloadStart());
        if (!packet.StartsPES() || ++count % 3 != 0) {
            split.push_back(packet);
            continue;
        }
        const size_t first = std::array{14u, 2u, 8u}[count / 3 % 3];  // with a timestamp it is 14 long
        split.push_back(packet.WithPayload(payload.first(first), true));
        packet[1] &= ~0x40;
        packet[3] &= 0xDF;
        split.push_back(packet.WithPayload(payload.subspan(first), false));
    }
    Renumber(split);
    stream = split;
}

/// Behind it all counters go on elsewhere.
void AnnounceJump(Stream& stream) {
    int shift = 0;
    for (size_t i = 0; i < stream.size(); ++i) {
        TSPacket& packet = stream[i];
        if (!packet.IsVideo() || !packet.HasPayload()) continue;
        if (shift == 0 && i > stream.size() / 3 && packet[3] & 0x20 && packet[4] > 0) {
            packet[5] |= 0x80;
            shift = 7;
        }
        packet.SetCounter((packet[3] & 15) + shift);
    }
}

/// From the lower half of a picture, which is given by its place in the stream.
auto LosePackets(int picture, size_t count) {
    return [=](Stream& stream) {
        int started = 0;
        size_t begin = 0, end = 0;
        for (size_t i = 0; i < stream.size(); ++i) {
            if (!stream[i].IsVideo() || !stream[i].StartsPES()) continue;
            if (started == picture) begin = i;
            if (started++ == picture + 1) end = i;
        }
        size_t lost = 0;
        for (size_t i = begin + (end - begin) * 3 / 4; lost < count; ++i) {
            if (!stream[i].IsVideo()) continue;
            stream.erase(stream.begin() + ptrdiff_t(i--));
            ++lost;
        }
    };
}

/// With the headers that say what it is.
void LoseStartOfAKeyPicture(Stream& stream) {
    constexpr int kRandomAccess = 0x40;
    int keys = 0;
    std::erase_if(stream, [&](const TSPacket& packet) {
        return packet.IsVideo() && packet.StartsPES() && packet[5] & kRandomAccess && ++keys == 3;
    });
}

/// From one picture to another.
auto LosePictures(int from, int to) {
    return [=](Stream& stream) {
        int started = -1;
        std::erase_if(stream, [&](const TSPacket& packet) {
            if (!packet.IsVideo()) return false;
            started += packet.StartsPES();
            return started >= from && started < to;
        });
    };
}

void RemoveStamps(std::span<uint8_t> pes) {
    std::fill_n(pes.begin() + 9, pes[8], uint8_t(0xFF));
    pes[7] &= 0x3F;
}

void RemoveVideoStamps(Stream& stream) {
    for (TSPacket& packet : stream)
        if (packet.IsVideo() && packet.StartsPES()) RemoveStamps({packet.GetPES(), packet.end()});
}

void DamagePacket(Stream& stream) {
    size_t at = stream.size() / 2;
    while (!stream[at].IsVideo() || stream[at].StartsPES()) ++at;
    stream[at][1] |= 0x80;
    std::fill(stream[at].begin() + 30, stream[at].end(), uint8_t(0x55));
}

using ChangeStamp = std::function<int64_t(int number, int64_t stamp)>;

/// The number is that of the PES packet in its stream.
void ChangeStampsOf(uint8_t* pes, int number, const ChangeStamp& change) {
    if (pes[7] >> 6 == 0) return;
    for (uint8_t* stamp = pes + 9; stamp < pes + 9 + (pes[7] >> 6 == 3 ? 10 : 5); stamp += 5) {
        const int64_t time = change(number, int64_t(stamp[0] >> 1 & 7) << 30 |
                                                (GetBE16(stamp + 1) >> 1) << 15 | GetBE16(stamp + 3) >> 1);
        stamp[0] = uint8_t((stamp[0] & 0xF1) | (time >> 30 & 7) << 1);
        for (const int shift : {15, 0}) {
            stamp[shift ? 1 : 3] = uint8_t(time >> (shift + 7));
            stamp[shift ? 2 : 4] = uint8_t(time >> shift << 1 | 1);
        }
    }
}

auto ChangeStamps(int pid, const ChangeStamp& change) {
    return [=](Stream& stream) {
        int number = 0;
        for (TSPacket& packet : stream)
            if (packet.Ref().GetPID() == pid && packet.StartsPES())
                ChangeStampsOf(packet.GetPES(), number++, change);
    };
}

auto ShiftStamps(int pid, int64_t seconds) {
    return ChangeStamps(pid, [=](int, int64_t stamp) { return stamp + seconds * kTicksPerSecond; });
}

TSPacket MakeTable(int pid, ByteWriter section) {
    section.BE32(CalcMPEGCRC32(section.Get()));
    TSPacket packet;
    packet.fill(0xFF);
    const std::array<uint8_t, 5> header = {0x47, uint8_t(0x40 | pid >> 8), uint8_t(pid), 0x10, 0};
    std::ranges::copy(header, packet.begin());
    std::ranges::copy(section.Get(), packet.begin() + 5);
    return packet;
}

/// As receivers store it that keep the table of the whole multiplex: its other programs aren't there.
Stream MakeChannel(const Stream& film, int program, int shift, bool hasOwnClockPackets = false) {
    constexpr int kClockPID = 0x1F0;
    const int clockPID = hasOwnClockPackets ? kClockPID : 0x100 + shift;
    ByteWriter programs, streams;
    for (int i = 0; i < 8; ++i)
        programs.BE16(uint32_t(program + i)).BE16(uint32_t(0xE000 | (0x1000 + shift + i)));
    streams.U8(2)
        .BE16(uint32_t(0xE100 + shift))
        .BE16(0xF000)
        .U8(3)
        .BE16(uint32_t(0xE101 + shift))
        .BE16(0xF000);
    const auto begin = [](uint8_t table, size_t size, int id) {
        return ByteWriter().U8(table).BE16(0xB000 | uint32_t(size + 9)).BE16(uint32_t(id)).U8(0xC1).BE16(0);
    };
    const TSPacket association = MakeTable(0, begin(0, programs.GetSize(), 1).Bytes(programs.Get()));
    const TSPacket map = MakeTable(0x1000 + shift, begin(2, streams.GetSize() + 4, program)
                                                       .BE16(uint32_t(0xE000 | clockPID))
                                                       .BE16(0xF000)
                                                       .Bytes(streams.Get()));
    Stream stream;
    for (TSPacket packet : film) {
        const int pid = packet.Ref().GetPID();
        if (hasOwnClockPackets && av::TSPacketGetPCR(packet.Ref()) >= 0) {
            TSPacket& clock = stream.emplace_back();
            clock.fill(0xFF);
            std::ranges::copy(std::array<uint8_t, 6>{0x47, kClockPID >> 8, kClockPID & 0xFF, 0x20, 183, 0x10},
                              clock.begin());
            std::copy_n(packet.begin() + 6, 6, clock.begin() + 6);
            packet[5] &= 0xEF;
        }
        if (pid == 0) packet = association;
        if (pid == 0x1000) packet = map;
        if (pid == 0x100 || pid == 0x101) packet[2] = uint8_t(pid + shift);
        stream.push_back(packet);
    }
    Renumber(stream);
    return stream;
}

auto JoinChannels(bool hasSecondOwnClockPackets) {
    return [=](Stream& stream) {
        const Stream second = MakeChannel(stream, 40, 0x20, hasSecondOwnClockPackets);
        stream = MakeChannel(stream, 1, 0);
        stream.insert(stream.end(), second.begin(), second.end());
    };
}

// What the standard allows, and our own engine refuses

void ForEachHeader(std::vector<uint8_t>& bytes, uint8_t code,
                   const std::function<void(uint8_t* header)>& change) {
    const std::array<uint8_t, 4> start = {0, 0, 1, code};
    for (auto at = bytes.begin();
         (at = std::search(at, bytes.end() - 16, start.begin(), start.end())) < bytes.end() - 16;)
        change(&*(at += 4));
}

void SetReservedAspect(std::vector<uint8_t>& bytes) {
    ForEachHeader(bytes, 0xB3, [](uint8_t* header) { header[3] = uint8_t(0x80 | (header[3] & 15)); });
}

void SetHighProfile(std::vector<uint8_t>& bytes) {
    ForEachHeader(bytes, 0xB5, [](uint8_t* header) {
        if (header[0] >> 4 == 1) header[0] = 0x11;
    });
}

// Program streams

void ForEachPacket(std::vector<uint8_t>& bytes, const std::function<void(std::span<uint8_t> pes)>& change) {
    for (size_t at = FastFindStartCodePrefix(bytes); at + 9 < bytes.size();
         at = FastFindStartCodePrefix(bytes, at)) {
        const size_t size = bytes[at + 3] < 0xBB ? 4 : 6u + GetBE16(&bytes[at + 4]);
        if (bytes[at + 3] >= 0xBD) change(std::span(bytes).subspan(at, std::min(size, bytes.size() - at)));
        at += size;
    }
}

void RemovePSVideoStamps(std::vector<uint8_t>& bytes) {
    ForEachPacket(bytes, [](std::span<uint8_t> pes) {
        if (pes[3] == 0xE0) RemoveStamps(pes);
    });
}

auto ChangePSStamps(int streamID, const ChangeStamp& change) {
    return [=](std::vector<uint8_t>& bytes) {
        int number = 0;
        ForEachPacket(bytes, [&](std::span<uint8_t> pes) {
            if (pes[3] == streamID) ChangeStampsOf(pes.data(), number++, change);
        });
    };
}

auto ShiftPSStamps(int streamID, int64_t seconds) {
    return ChangePSStamps(streamID, [=](int, int64_t stamp) { return stamp + seconds * kTicksPerSecond; });
}

/// Some tools put AC-3 into private stream 1 without the four bytes in front that discs have.
void MakeAC3Plain(std::vector<uint8_t>& bytes) {
    ForEachPacket(bytes, [](std::span<uint8_t> pes) {
        if (pes[3] != 0xBD) return;
        std::fill_n(pes.begin() + 9 + pes[8], 4, uint8_t(0xFF));
        pes[8] += 4;
    });
}

/// Codes 2 and 3 of MPEG-1 stand for shapes of pixels, but some encoders mean that of the picture.
void SetStandardAspect(std::vector<uint8_t>& bytes) {
    ForEachHeader(bytes, 0xB3, [](uint8_t* header) { header[3] = uint8_t(0x20 | (header[3] & 15)); });
}

// Recordings that change

std::vector<uint8_t> MakeRecording(const std::string& inputs, const std::string& coding) {
    const ScratchFolder folder;
    RunFFmpeg(inputs + " " + coding + " " + Quoted(folder / "a.ts"));
    return ReadWholeFile(folder / "a.ts");
}

auto Append(const std::string& coding) {
    return [=](std::vector<uint8_t>& bytes) {
        const auto next = MakeRecording(NumberedInputs(kFrames / 25.0, "25", "320x240", kFrames), coding);
        bytes.insert(bytes.end(), next.begin(), next.end());
    };
}

/// Both were cut between two key pictures, and the other one has another clock.
auto AppendCut(const std::string& coding) {
    return [=](std::vector<uint8_t>& bytes) {
        const auto place = [](size_t size, double part) {
            return ptrdiff_t(double(size / av::kTSPacketSize) * part) * av::kTSPacketSize;
        };
        const size_t joint = bytes.size();
        Append(coding + " -output_ts_offset 5000")(bytes);
        bytes.erase(bytes.begin() + place(joint, 0.7),
                    bytes.begin() + ptrdiff_t(joint) + place(bytes.size() - joint, 0.25));
    };
}

/// As a tool does that copies the rest and leaves no trace in stamps and counters.
auto CutOut(const std::string& from, const std::string& to) {
    return [=](std::vector<uint8_t>& bytes) {
        const ScratchFolder folder;
        WriteWholeFile(folder / "a.ts", bytes);
        const std::string list = "file a.ts\noutpoint " + from + "\nfile a.ts\ninpoint " + to + "\n";
        WriteWholeFile(folder / "list", std::vector<uint8_t>(list.begin(), list.end()));
        bytes = MakeRecording("-f concat -i " + Quoted(folder / "list"), "-c copy");
    };
}

/// At first its tables name no video.
void BeginAsRadio(std::vector<uint8_t>& bytes) {
    const auto radio = MakeRecording("-f lavfi -i sine=r=48000:d=5", "-c:a mp2 -streamid 0:257");
    bytes.insert(bytes.begin(), radio.begin(), radio.end());
}

struct Oddity {
    const char* name;
    const char* coding;
    std::function<void(Stream&)> change = nullptr;
    std::function<void(std::vector<uint8_t>&)> changeBytes = nullptr;
    /// Why the preview shows something else.
    const char* difference = nullptr;
    const char* extension = "ts";
    av::AVContainerKind container = av::kContainerNone;  // that the preview is told
    bool isWhole = false;                                // every picture comes at its time
    size_t pictures = kFrames / 2;                       // at least
    int frames = kFrames;
};

void PrintTo(const Oddity& oddity, std::ostream* out) {
    *out << oddity.name;
}

const char* const kMPEG2 = "-c:v mpeg2video -g 12 -bf 2 -q:v 8 -sc_threshold 1000000000 -c:a mp2";
const char* const kProgramStream =
    "-c:v mpeg2video -g 12 -bf 2 -q:v 8 -sc_threshold 1000000000 -c:a mp2 -f dvd";
const char* const kH264 =
    "-c:v libx264 -preset veryfast -g 12 -bf 2 -sc_threshold 0 -x264-params b-adapt=0:b-pyramid=none -crf 30 "
    "-pix_fmt yuv420p -c:a mp2";
const char* const kOpenGroups =
    "-c:v libx264 -preset veryfast -x264-params open-gop=1:keyint=15:min-keyint=15:scenecut=0:b-adapt=0 -crf "
    "30 -pix_fmt yuv420p -c:a mp2";
const char* const kOneGroup =
    "-c:v libx264 -preset veryfast -g 250 -bf 2 -sc_threshold 0 -crf 30 -pix_fmt yuv420p -c:a mp2";

struct Shown {
    std::vector<std::pair<int, int>> pictures;  // number and time in frames
    double sound = 0;                           // seconds
    std::vector<double> beeps;
    double shape = 0;  // width over height of the last picture

    /// From the first picture on.
    void MakeRelative() {
        if (pictures.empty()) return;
        const int start = pictures[0].second;
        for (auto& [number, time] : pictures) time -= start;
        for (double& beep : beeps) beep -= start / 25.0;
    }
};

Shown Convert(const std::string& path) {
    const auto reader = FrameReader::Open(MPEGSource{.location = TFSSpec(path), .ranges = {}, .openFile = {}},
                                          {.fromFirstPicture = true});
    Shown shown;
    platform::Resampler resampler({.channels = 1});
    BeepFinder finder;
    while (const std::optional<ReaderItem> item = reader->Read()) {
        if (item->kind == ReaderItem::Kind::kAudio)
            if (const platform::AudioFrame audio = resampler.Convert(item->audioFrame))
                finder.Add(double(item->time) / kReaderTimeScale,
                           {reinterpret_cast<const float*>(audio.Plane()), size_t(audio.samples)}, 48000);
        if (item->kind != ReaderItem::Kind::kPicture) continue;
        const platform::VideoFrame& frame = item->picture;
        const double pixelAspect = frame.pixelAspect.AsDouble();
        shown.shape = frame.width * (pixelAspect > 0 ? pixelAspect : 1) / frame.height;
        const uint8_t* const row = frame.planes[0] + ptrdiff_t(frame.height / 2) * frame.rowBytes[0];
        int number = 0;
        for (int bit = 0; bit < kNumberBits; ++bit)
            number |= (row[frame.width * (2 * bit + 1) / (2 * kNumberBits)] > 127) << bit;
        shown.pictures.emplace_back(number, std::lround(double(item->time) * 25 / kReaderTimeScale));
    }
    const StreamLoss loss = reader->GetLoss().audio;
    if (reader->GetAudio()) shown.sound = double(loss.statedTime - loss.lostTime) / kReaderTimeScale;
    shown.beeps = finder.beeps;
    shown.MakeRelative();
    return shown;
}

Shown Preview(const std::string& path, av::AVContainerKind container) {
    PlayerRig player(IndexedClip(path), [&](PlayerRig::Movie& movie) {
        if (container != av::kContainerNone) movie.containerKind = container;
    });
    player.Seek(0);
    player.PlayToEnd();
    Shown shown;
    const std::vector<RecordingScreen::Picture> pictures = player.screen->GetPictures();
    for (const RecordingScreen::Picture& picture : pictures) {
        const std::pair<int, int> entry(picture.number,
                                        std::lround(double(picture.cts - pictures[0].cts) / 3600));
        if (shown.pictures.empty() || shown.pictures.back() != entry) shown.pictures.push_back(entry);
    }
    if (!pictures.empty()) shown.shape = pictures.back().shape;
    shown.sound = double(player.screen->audioTime) / kTicksPerSecond;
    for (const double beep : player.screen->GetBeeps())
        shown.beeps.push_back(beep - double(pictures[0].cts) / kTicksPerSecond);
    return shown;
}

std::string Compare(Shown converted, Shown previewed) {
    std::ranges::sort(converted.pictures);
    std::ranges::sort(previewed.pictures);
    std::vector<std::pair<int, int>> missing, others;
    std::ranges::set_difference(converted.pictures, previewed.pictures, std::back_inserter(missing));
    std::ranges::set_difference(previewed.pictures, converted.pictures, std::back_inserter(others));
    if (!missing.empty() || !others.empty())
        return "the preview lacks " + testing::PrintToString(missing) + " and shows " +
               testing::PrintToString(others);
    if (std::abs(previewed.shape - converted.shape) > 0.01)
        return "shapes are " + std::to_string(converted.shape) + " and, in the preview, " +
               std::to_string(previewed.shape);
    if (previewed.sound < converted.sound - 0.3)
        return std::to_string(converted.sound) + " s of sound, but in the preview " +
               std::to_string(previewed.sound);
    const bool areBeepsAlike = std::ranges::equal(converted.beeps, previewed.beeps,
                                                  [](double a, double b) { return std::abs(a - b) < 0.1; });
    if (!areBeepsAlike)
        return "beeps at " + testing::PrintToString(converted.beeps) + ", but in the preview at " +
               testing::PrintToString(previewed.beeps);
    return "";
}

class OddRecordings : public testing::TestWithParam<Oddity> {};

TEST_P(OddRecordings, ThePreviewShowsWhatTheConversionHolds) {
    const Oddity& oddity = GetParam();
    const ScratchFolder folder;
    const SoundDevices noDevices("");
    const std::string path = folder / "a." + oddity.extension, length = std::to_string(oddity.frames / 25.0);
    RunFFmpeg(NumberedInputs(oddity.frames / 25.0, "25", "320x48") + " -f lavfi -i testsrc2=s=320x240:d=" +
              length + " -filter_complex '[2]noise=alls=20:allf=t[busy];[busy][0]overlay=y=96' -map 1:a " +
              oddity.coding + " " + Quoted(path));
    std::vector<uint8_t> bytes = ReadWholeFile(path);
    if (oddity.change) ChangePackets(bytes, oddity.change);
    if (oddity.changeBytes) oddity.changeBytes(bytes);
    WriteWholeFile(path, bytes);

    const Shown converted = Convert(path);
    EXPECT_GE(converted.pictures.size(), oddity.pictures);
    EXPECT_GE(converted.sound, kFrames / 25.0 - 0.5);
    EXPECT_TRUE(std::ranges::is_sorted(converted.pictures, {}, &std::pair<int, int>::second));
    if (oddity.isWhole) {
        for (int i = 0; i < kFrames; ++i) ASSERT_EQ(converted.pictures.at(size_t(i)), std::pair(i, i));
        for (const double beep : converted.beeps) EXPECT_NEAR(beep, std::round(beep), 0.1);
    }
    if (oddity.difference)
        EXPECT_NE(Compare(converted, Preview(path, oddity.container)), "")
            << "no longer: " << oddity.difference;
    else
        ExpectOneGoodAttempt([&] { return Compare(converted, Preview(path, oddity.container)); });
}

/// As tools leave them that keep only the packets of pictures and sound.
void RemoveClock(Stream& stream) {
    for (TSPacket& packet : stream)
        if (av::TSPacketGetPCR(packet.Ref()) >= 0) packet[5] &= 0xEF;
}

TEST(JoinedRecordings, FollowEachOtherWhereOneTellsNoClock) {
    struct Part {
        int start, seconds;
        bool isTimed;
    };
    const ScratchFolder folder;
    const SoundDevices noDevices("");
    const std::string path = folder / "a.ts";
    const auto join = [&](const std::vector<Part>& parts) {
        std::vector<uint8_t> bytes;
        for (const auto& [start, seconds, isTimed] : parts) {
            std::vector<uint8_t> part =
                MakeRecording(NumberedInputs(seconds, "25", "160x48"),
                              std::string(kMPEG2) + " -output_ts_offset " + std::to_string(start));
            if (!isTimed) ChangePackets(part, RemoveClock);
            bytes.insert(bytes.end(), part.begin(), part.end());
        }
        WriteWholeFile(path, bytes);
    };
    for (const std::vector<Part>& parts : {std::vector<Part>{{6000, 3, true}, {1000, 3, false}},
                                           {{6000, 3, false}, {1000, 3, true}},
                                           {{1000, 3, false}, {6000, 3, true}},
                                           {{1000, 3, true}, {6000, 1, false}, {1004, 2, true}},
                                           {{1000, 3, true}, {6000, 3, false}}}) {
        join(parts);
        int seconds = 0;
        for (const Part& part : parts) seconds += part.seconds;
        const Shown shown = Convert(path);
        ASSERT_EQ(shown.pictures.size(), size_t(seconds * 25));
        EXPECT_NEAR(shown.pictures.back().second, seconds * 25, 5);
        EXPECT_EQ(shown.beeps.size(), size_t(seconds));
    }
    ExpectOneGoodAttempt([&] {
        const int end = Preview(path, av::kContainerNone).pictures.back().second;
        return std::abs(end - 150) <= 5 ? "" : "the preview ends with frame " + std::to_string(end);
    });
}

/// What names the streams of a part lies before the place where reading begins.
TEST(JoinedChannels, ShowThePicturesThatAreSoughtInEither) {
    constexpr int kSeconds = 4;
    const ScratchFolder folder;
    const SoundDevices noDevices("");
    const std::string path = MakeNumberedClip(folder / "a.ts", kOneGroup, kSeconds, "25", "320x240");
    std::vector<uint8_t> bytes = ReadWholeFile(path);
    ChangePackets(bytes, JoinChannels(false));
    WriteWholeFile(path, bytes);
    const IndexedClip clip(path);
    for (const bool isJointKnown : {true, false}) {
        PlayerRig player(clip, [&](PlayerRig::Movie& movie) {
            if (!isJointKnown) movie.metaData = std::make_shared<av::AVMovieMetaData>(clip.entries);
        });
        for (const int picture : {30, 150, 40})
            EXPECT_EQ(player.Seek(int64_t(picture) * kTicksPerSecond / 25), picture % (kSeconds * 25));
    }
}

// Television

struct ClockChange {
    const char* name;
    double step;  // seconds
    bool isAnnounced = false;
    double jitter = 0;
};
constexpr ClockChange kClockChanges[] = {
    {"goes on", 0},        {"jumps forwards", 5000},    {"jumps back", -1000}, {"is said to jump", 0, true},
    {"steps back", -0.05}, {"jitters", 0, false, 0.02},
};

void SetClock(TSPacket& packet, double seconds) {
    const auto time = uint64_t(seconds * kTicksPerSecond);
    ByteWriter field;
    field.BE32(uint32_t(time >> 1)).U8(uint8_t(time << 7 | 0x7E)).U8(0);
    std::ranges::copy(field.Get(), packet.begin() + 6);
}

TSPacket MakeClockPacket(double seconds, bool isAnnounced) {
    TSPacket packet;
    packet.fill(0xFF);
    std::ranges::copy(std::array<uint8_t, 6>{0x47, 1, 0, 0x20, 183, uint8_t(isAnnounced << 7 | 0x10)},
                      packet.begin());
    SetClock(packet, seconds);
    return packet;
}

/// Sends pictures so many seconds before the sound that belongs to them. The clock changes before the first
/// packet of sound from `changeTime` on, and is told right there, or only with a later picture.
void SendPicturesEarly(Stream& stream, double lead, const ClockChange& change, double changeTime,
                       bool isToldAtOnce) {
    constexpr double kStart = 2000, kLeastLead = 0.2;
    std::vector<std::pair<double, TSPacket>> sent;  // and when
    std::map<int, double> times;
    for (TSPacket& packet : stream) {
        double& time = times[packet.Ref().GetPID()];
        if (packet.StartsPES())
            ChangeStampsOf(packet.GetPES(), 0, [&](int, int64_t stamp) {  // the last one is that of decoding
                time = double(stamp) / kTicksPerSecond - kLeastLead - (packet.IsVideo() ? lead : 0);
                return stamp;
            });
        sent.emplace_back(time, packet);
    }
    std::ranges::stable_sort(sent, {}, &std::pair<double, TSPacket>::first);
    stream.clear();
    double offset = kStart;
    bool hasChanged = false;
    int clocks = 0;
    for (auto& [time, packet] : sent) {
        if (!hasChanged && time >= changeTime && packet.StartsPES() && !packet.IsVideo()) {
            hasChanged = true;
            offset += change.step;
            if (isToldAtOnce) stream.push_back(MakeClockPacket(time + offset, change.isAnnounced));
        }
        if (packet.StartsPES())
            ChangeStampsOf(packet.GetPES(), 0, [&](int, int64_t stamp) {
                return stamp + std::llround(offset * kTicksPerSecond);
            });
        if (packet.IsVideo() && packet[3] & 0x20 && packet[4] > 0 && packet[5] & 0x10)
            SetClock(packet, time + offset + change.jitter * (++clocks % 3 - 1));
        stream.push_back(packet);
    }
    Renumber(stream);
}

void MakeFieldPairs(const std::string& path, int seconds) {
    WriteWholeFile(path + ".264", field_video::MakeH264(seconds * 25, true));
    RunFFmpeg("-r 50 -i " + Quoted(path + ".264") + " " + NumberedInputs(seconds, "25", "16x16") +
              " -map 0 -map 2 -c:v copy -c:a mp2 " + Quoted(path));
}

class Television : public testing::TestWithParam<std::pair<const char*, const char*>> {};

TEST_P(Television, KeepsPicturesAndSoundInStep) {
    constexpr int kSeconds = 8;
    const ScratchFolder folder;
    const SoundDevices noDevices("");
    const std::string path = folder / "a.ts";
    const char* const coding = GetParam().second;
    if (coding)
        MakeNumberedClip(path, coding, kSeconds, "25", "160x48");
    else
        MakeFieldPairs(path, kSeconds);
    const std::vector<uint8_t> film = ReadWholeFile(path);
    bool isToldAtOnce = false;
    for (const ClockChange& change : kClockChanges) {
        for (const double lead : {0.3, 0.7, 1.5, 2.8, 4.9}) {
            isToldAtOnce = !isToldAtOnce;  // in turn for each change and lead
            SCOPED_TRACE(testing::Message() << "pictures come " << lead << " s early, the clock "
                                            << change.name << (isToldAtOnce ? "" : ", told later"));
            std::vector<uint8_t> bytes = film;
            ChangePackets(bytes, [&](Stream& stream) {
                SendPicturesEarly(stream, lead, change, (kSeconds - lead) / 2, isToldAtOnce);
            });
            WriteWholeFile(path, bytes);
            const Shown shown = Convert(path);
            // With a key picture a recording may have been joined on: two before that would refer to others.
            EXPECT_GE(shown.pictures.size(), size_t(kSeconds * 25 - 2));
            EXPECT_EQ(shown.beeps.size(), size_t(kSeconds));
            for (const auto& [number, time] : shown.pictures) {
                const auto second = size_t(number / 25);
                if (number % 25 > 0 || second >= shown.beeps.size()) continue;
                EXPECT_NEAR(time / 25.0, shown.beeps[second], 0.05);
            }
            if (coding && change.step < -1 && lead == 1.5)
                ExpectOneGoodAttempt([&] { return Compare(shown, Preview(path, av::kContainerNone)); });
        }
    }
}
INSTANTIATE_TEST_SUITE_P(
    All, Television,
    testing::Values(std::pair("MPEG2", kMPEG2), std::pair("OpenGroupsOfH264", kOpenGroups),
                    std::pair("FieldPairsOfH264", nullptr),
                    std::pair("MPEG2WithAC3", "-c:v mpeg2video -g 12 -bf 2 -q:v 8 -c:a ac3")),
    [](const auto& test) { return std::string(test.param.first); });

/// Where no sound goes on, the clock may only have paused.
TEST(OtherTracks, TellThatTheClockJumpsBeforeTheChosenSoundBegins) {
    constexpr int kSeconds = 3;
    const ScratchFolder folder;
    const SoundDevices noDevices("");
    const std::string path = MakeNumberedClip(folder / "a.ts", std::string("-map 0 -map 1 -map 1 ") + kMPEG2,
                                              kSeconds, "25", "160x48");
    std::vector<uint8_t> bytes = ReadWholeFile(path);
    ChangePackets(bytes, [](Stream& stream) {
        SendPicturesEarly(stream, 0.3, {"", 300}, kSeconds / 2.0, true);
        const auto begin = stream.begin() + ptrdiff_t(stream.size() * 4 / 5);
        stream.erase(std::remove_if(stream.begin(), begin,
                                    [](const TSPacket& packet) { return packet.Ref().GetPID() == 0x101; }),
                     begin);
    });
    WriteWholeFile(path, bytes);
    const Shown converted = Convert(path);
    EXPECT_EQ(converted.pictures.back().second, kSeconds * 25 - 1);
    ExpectOneGoodAttempt([&] {
        Shown previewed = Preview(path, av::kContainerNone);
        previewed.sound = converted.sound;  // with the silence before it
        return Compare(converted, previewed);
    });
}

/// Recordings begin and end at any packet.
TEST_P(Television, IsWholeWhereItWasCutAndJoined) {
    constexpr int kSeconds = 12;
    constexpr ClockChange kNone{"", 0}, kOtherClock{"", 5000}, kEarlierClock{"", -1000};
    const ScratchFolder folder;
    const std::string path = folder / "a.ts";
    if (const char* const coding = GetParam().second)
        MakeNumberedClip(path, coding, kSeconds, "25", "160x48");
    else
        MakeFieldPairs(path, kSeconds);
    const std::vector<uint8_t> film = ReadWholeFile(path);
    const auto send = [&](double lead, const ClockChange& change, double from, double to) {
        Stream part;
        std::vector<uint8_t> bytes = film;
        ChangePackets(bytes, [&](Stream& stream) {
            SendPicturesEarly(stream, lead, change, -100, true);
            const auto at = [&](double place) {
                return stream.begin() + ptrdiff_t(double(stream.size()) * place);
            };
            part.assign(at(from), at(to));
        });
        return part;
    };
    const auto join = [](Stream first, const Stream& second) {
        first.insert(first.end(), second.begin(), second.end());
        return first;
    };
    const auto getLoss = [&](const Stream& stream) {
        std::vector<uint8_t> bytes;
        for (const TSPacket& packet : stream) bytes.insert(bytes.end(), packet.begin(), packet.end());
        WriteWholeFile(path, bytes);
        const auto reader = FrameReader::Open(
            MPEGSource{.location = TFSSpec(path), .ranges = {}, .openFile = {}}, {.fromFirstPicture = true});
        while (reader->Read()) {
        }
        return reader->GetLoss();
    };
    for (const double lead : {0.3, 3.0, 4.9}) {
        SCOPED_TRACE(testing::Message() << "pictures come " << lead << " s early");
        const Stream first = send(lead, kNone, 0.03, 0.57);
        Stream radio = first;
        std::erase_if(radio, [](const TSPacket& packet) { return packet.IsVideo(); });
        for (const auto& [name, stream] :
             {std::pair("cut", first), std::pair("joined", join(first, send(lead, kOtherClock, 0.31, 0.93))),
              std::pair("joined with an earlier one", join(first, send(0.3, kEarlierClock, 0.31, 0.93))),
              std::pair("joined with radio", join(radio, send(lead, kOtherClock, 0.31, 0.93)))}) {
            const ReaderLoss loss = getLoss(stream);
            EXPECT_EQ(loss.video.lostTime + loss.video.spoiledTime + loss.audio.lostTime + loss.breakTime, 0)
                << name;
        }
    }
}

/// Nothing was read of what lies before.
TEST(JoinedProgramStreams, HaveSoundBehindASeekIntoTheSecond) {
    const ScratchFolder folder;
    const SoundDevices noDevices("");
    const std::string path = folder / "a.mpg";
    RunFFmpeg(NumberedInputs(5, "25", "320x240") + " -c:v mpeg2video -g 12 -c:a ac3 -f dvd " + Quoted(path));
    std::vector<uint8_t> bytes = ReadWholeFile(path);
    Append(kProgramStream)(bytes);
    WriteWholeFile(path, bytes);
    PlayerRig player{IndexedClip(path)};
    player.Seek(5 * kTicksPerSecond + kTicksPerSecond / 2);
    player.PlayToEnd();
    EXPECT_FALSE(player.screen->GetBeeps().empty());
}

/// Broadcasters send 16 more bytes with each packet, which mend errors.
void AddParity(std::vector<uint8_t>& bytes) {
    std::vector<uint8_t> wide;
    for (size_t at = 0; at < bytes.size(); at += av::kTSPacketSize) {
        wide.insert(wide.end(), &bytes[at], &bytes[at] + av::kTSPacketSize);
        wide.insert(wide.end(), 16, 0);
    }
    bytes = wide;
}

INSTANTIATE_TEST_SUITE_P(
    All, OddRecordings,
    testing::Values(
        Oddity{.name = "radioLiesBetween",  // plays longest, and so begins first
               .coding = kMPEG2,
               .changeBytes =
                   [](std::vector<uint8_t>& bytes) {
                       const auto radio =
                           MakeRecording("-f lavfi -i aevalsrc=0:s=48000:d=5", "-c:a mp2 -streamid 0:257");
                       bytes.insert(bytes.end(), radio.begin(), radio.end());
                       Append(kMPEG2)(bytes);
                   },
               .difference = "the decoder still holds the last pictures before the radio when they are due",
               .pictures = 2 * kFrames},
        Oddity{.name = "healthy", .coding = kMPEG2}, Oddity{.name = "healthyH264", .coding = kH264},
        Oddity{.name = "headersOfH264ComeWithEachPicture",
               .coding = "-c:v libx264 -preset veryfast -g 25 -bf 2 -crf 30 -pix_fmt yuv420p -c:a mp2 "
                         "-flags:v +global_header -bsf:v dump_extra=freq=all"},
        Oddity{.name = "countersAreZero",
               .coding = kMPEG2,
               .change = [](Stream& stream) { SetCounters(stream, [](int, bool) { return 0; }); }},
        Oddity{.name = "countersAreRandom",
               .coding = kH264,
               .change =
                   [](Stream& stream) {
                       SetCounters(stream, [](int count, bool) { return count * count / 3; });
                   }},
        Oddity{.name = "countersBeginWithEachPicture",
               .coding = kMPEG2,
               .change =
                   [](Stream& stream) {
                       SetCounters(stream, [place = 0](int, bool startsPES) mutable {
                           return place = startsPES ? 0 : place + 1;
                       });
                   }},
        Oddity{.name = "packetsAreSentTwice", .coding = kMPEG2, .change = SendTwice},
        Oddity{.name = "headersLieAcrossPackets", .coding = kMPEG2, .change = SplitHeaders},
        Oddity{.name = "aJumpIsAnnounced", .coding = kMPEG2, .change = AnnounceJump},
        Oddity{.name = "videoWithoutStamps",
               .coding = kMPEG2,
               .change = RemoveVideoStamps,
               .isWhole = true,
               .frames = 6 * 25},
        Oddity{.name = "programStreamWithoutStamps",
               .coding = kProgramStream,
               .changeBytes = RemovePSVideoStamps,
               .extension = "mpg"},
        Oddity{.name = "healthyProgramStream",
               .coding = "-c:v mpeg2video -g 12 -bf 2 -q:v 8 -sc_threshold 1000000000 -c:a ac3 -f dvd",
               .extension = "mpg"},
        Oddity{.name = "plainAC3InAProgramStream",
               .coding = "-c:v mpeg2video -g 12 -bf 2 -q:v 8 -sc_threshold 1000000000 -c:a ac3 -f dvd",
               .changeBytes = MakeAC3Plain,
               .extension = "mpg"},
        Oddity{.name = "aPacketOfAKeyPictureIsLost", .coding = kMPEG2, .change = LosePackets(22, 1)},
        Oddity{.name = "aPacketOfAPredictedPictureIsLost", .coding = kMPEG2, .change = LosePackets(25, 1)},
        Oddity{.name = "aPacketOfABPictureIsLost", .coding = kMPEG2, .change = LosePackets(26, 1)},
        Oddity{.name = "aPacketIsLostFarFromTheNextKeyPicture",
               .coding = kOneGroup,
               .change = LosePackets(20, 1)},
        Oddity{.name = "theStartOfAKeyPictureOfOpenGroupsIsLost",
               .coding = kOpenGroups,
               .change = LoseStartOfAKeyPicture},
        Oddity{.name = "aKeyPictureIsLost", .coding = kMPEG2, .change = LosePictures(22, 23)},
        Oddity{.name = "aGroupIsLost", .coding = kMPEG2, .change = LosePictures(20, 32)},
        Oddity{.name = "aGroupOfH264IsLost", .coding = kH264, .change = LosePictures(22, 34)},
        Oddity{.name = "groupsOfH264WereCutOut",
               .coding = kOpenGroups,
               .changeBytes = CutOut("1.75", "2.4"),
               .pictures = 70,
               .frames = 100},
        Oddity{.name = "videoIsStampedAMinuteLater", .coding = kMPEG2, .change = ShiftStamps(0x100, 70)},
        Oddity{.name = "soundIsStampedAnHourLater", .coding = kH264, .change = ShiftStamps(0x101, 3600)},
        Oddity{.name = "aRecorderKnowsTheStreamsOfStampsThatLieApart",
               .coding = kMPEG2,
               .change = ShiftStamps(0x101, 3600),
               .container = av::kContainerRecording},
        Oddity{.name = "soundOfAProgramStreamIsStampedAnHourLater",
               .coding = kProgramStream,
               .changeBytes = ShiftPSStamps(0xC0, 3600),
               .extension = "mpg",
               .isWhole = true},
        Oddity{.name = "videoOfAProgramStreamIsStampedAMinuteLater",
               .coding = kProgramStream,
               .changeBytes = ShiftPSStamps(0xE0, 70),
               .extension = "mpg",
               .isWhole = true},
        Oddity{
            .name = "theFirstStampsOfPicturesAreZero",  // as encoders write them before they have begun
            .coding = kMPEG2,
            .change = ChangeStamps(0x100, [](int number, int64_t stamp) { return number < 3 ? 1 : stamp; }),
            .isWhole = true},
        Oddity{.name = "somePicturesHaveFalseStamps",
               .coding = kMPEG2,
               .change = ChangeStamps(0x100,
                                      [](int number, int64_t stamp) {
                                          return number % 7 == 3 ? stamp + (int64_t(number) << 25) : stamp;
                                      })},
        Oddity{.name = "anotherChannelFollows", .coding = kMPEG2, .change = JoinChannels(false)},
        Oddity{.name = "anotherChannelFollowsWhoseClockHasItsOwnPackets",
               .coding = kMPEG2,
               .change = JoinChannels(true),
               .pictures = 2 * kFrames},
        Oddity{.name = "aReservedAspectRatio", .coding = kMPEG2, .changeBytes = SetReservedAspect},
        Oddity{.name = "highProfile", .coding = kMPEG2, .changeBytes = SetHighProfile},
        Oddity{.name = "mpeg1WithAnAspectOfMPEG2",
               .coding = "-c:v mpeg1video -g 12 -bf 2 -q:v 8 -sc_threshold 1000000000 -c:a mp2",
               .changeBytes = SetStandardAspect,
               .extension = "mpg"},
        Oddity{.name = "clipsOfACameraOfWhichOneIsSilent",  // each counts from the same time
               .coding = kMPEG2,
               .changeBytes =
                   [](std::vector<uint8_t>& bytes) {
                       Append("-c:v mpeg2video -g 12 -bf 2 -q:v 8 -an")(bytes);
                       Append(kMPEG2)(bytes);
                   },
               .difference = "it plays nothing where the film has silence",
               .pictures = 3 * kFrames},
        Oddity{.name = "recordingsWereCutAndJoinedWhereTheCounterGoesOn",
               .coding = kMPEG2,
               .changeBytes =
                   [](std::vector<uint8_t>& bytes) {
                       AppendCut(kMPEG2)(bytes);
                       ChangePackets(bytes, [](Stream& stream) {
                           int count = 0;
                           for (TSPacket& packet : stream)
                               if (packet.IsVideo()) packet.SetCounter((count += packet.HasPayload()));
                       });
                   }},
        Oddity{.name = "programStreamsWereCutAndJoined",
               .coding = kProgramStream,
               .changeBytes = AppendCut(kProgramStream),
               .extension = "mpg"},
        Oddity{.name = "h264FollowsMPEG2BeforeItsTables",
               .coding = kMPEG2,
               .changeBytes =
                   [](std::vector<uint8_t>& bytes) {
                       const size_t joint = bytes.size() / av::kTSPacketSize;
                       Append(kH264)(bytes);
                       ChangePackets(bytes, [joint](Stream& stream) {
                           const auto begin = stream.begin() + ptrdiff_t(joint);
                           const auto end = begin + (stream.end() - begin) / 4;
                           const auto isTable = [](const TSPacket& packet) {
                               return packet.Ref().GetPID() == 0 || packet.Ref().GetPID() == 0x1000;
                           };
                           stream.erase(std::remove_if(begin, end, isTable), end);
                       });
                   },
               .pictures = 2 * kFrames},
        Oddity{.name = "mpeg2FollowsH264",
               .coding = kH264,
               .changeBytes = Append(kMPEG2),
               .pictures = 2 * kFrames},
        Oddity{.name = "dolbyDigitalFollowsAAC",
               .coding = "-c:v mpeg2video -g 12 -bf 2 -q:v 8 -sc_threshold 1000000000 -c:a aac",
               .changeBytes = Append("-c:v mpeg2video -g 12 -bf 2 -q:v 8 -c:a ac3"),
               .pictures = 2 * kFrames},
        Oddity{.name = "dolbyDigitalFollowsMPEGAudio",
               .coding = kMPEG2,
               .changeBytes = Append("-c:v mpeg2video -g 12 -bf 2 -q:v 8 -c:a ac3"),
               .pictures = 2 * kFrames},
        Oddity{.name = "dtsThatNoTableNamesFollowsMPEGAudio",
               .coding = kMPEG2,
               .changeBytes = Append("-c:v mpeg2video -g 12 -bf 2 -q:v 8 -strict -2 -c:a dca"),
               .pictures = 2 * kFrames},
        Oddity{.name = "noTableNamesDTSAndTheTrueHDThatFollows",
               .coding = "-c:v mpeg2video -g 12 -bf 2 -q:v 8 -sc_threshold 1000000000 -strict -2 -c:a dca",
               .changeBytes = Append("-c:v mpeg2video -g 12 -bf 2 -q:v 8 -strict -2 -c:a truehd"),
               .pictures = 2 * kFrames},
        Oddity{.name = "programStreamThatGoesOnInH264",
               .coding = kProgramStream,
               .changeBytes = Append("-c:v libx264 -preset veryfast -g 25 -bf 2 -crf 30 -c:a mp2 -f vob"),
               .extension = "mpg",
               .pictures = 2 * kFrames - 3},
        Oddity{.name = "mpegAudioFollowsDTSInAProgramStream",
               .coding = "-c:v mpeg2video -g 12 -bf 2 -q:v 8 -sc_threshold 1000000000 -strict -2 -c:a dca "
                         "-ar 48000 -f dvd",
               .changeBytes = Append(kProgramStream),
               .extension = "mpg",
               .pictures = 2 * kFrames},
        Oddity{.name = "dolbyDigitalFollowsMPEGAudioInAProgramStream",
               .coding = kProgramStream,
               .changeBytes = Append("-c:v mpeg2video -g 12 -bf 2 -q:v 8 -c:a ac3 -f dvd"),
               .extension = "mpg",
               .pictures = 2 * kFrames},
        Oddity{.name = "hevcFollowsMPEG2",
               .coding = kMPEG2,
               .changeBytes = Append("-c:v libx265 -preset ultrafast -x265-params log-level=none -an"),
               .pictures = kFrames},
        Oddity{.name = "beginsAsRadio",
               .coding = "-c:v mpeg2video -g 12 -bf 2 -q:v 8 -sc_threshold 1000000000 -c:a mp2 "
                         "-output_ts_offset 5",
               .changeBytes = BeginAsRadio,
               .pictures = kFrames},
        Oddity{.name = "aRecordingWasJoinedToRadio",
               .coding = kMPEG2,
               .changeBytes = BeginAsRadio,
               .pictures = kFrames},
        Oddity{.name = "aPacketIsDamaged", .coding = kMPEG2, .change = DamagePacket},
        Oddity{.name = "packetsOf192Bytes", .coding = kMPEG2, .extension = "m2ts"},
        Oddity{.name = "packetsOf204Bytes", .coding = kMPEG2, .changeBytes = AddParity}),
    [](const auto& test) { return std::string(test.param.name); });

}  // namespace
