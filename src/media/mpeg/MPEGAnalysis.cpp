/*
 * Finds the streams of an MPEG transport, program or elementary stream and describes them, with
 * languages, kinds and duration. An Analyzer opens the source and goes one of three ways by its
 * layout: tables or the data themselves tell which describers to make, packets are fed to them,
 * and those that come to a description are copied into the result. Other places of the file are
 * searched for what the start left open. Languages and a disc's order are written into the copied
 * entries, so they come after the copying. Results of plain files are kept and given again while
 * size and modification time stay the same.
 */
#include "media/mpeg/MPEGAnalysis.h"

#include "Lib/AV/ts/PMTStreams.h"
#include "Lib/AV/ts/TSPacket.h"
#include "core/ASCII.h"
#include "core/ByteReader.h"
#include "core/Errors.h"
#include "core/Refusals.h"
#include "core/text/Languages.h"
#include "media/BasicMovieInfo.h"
#include "media/discs/DVDTitleSet.h"
#include "media/discs/DiscFolders.h"
#include "media/mpeg/CMPSDemuxer.h"
#include "media/mpeg/StreamKinds.h"
#include "media/mpeg/analysis/ContainerDetection.h"
#include "media/mpeg/analysis/StreamDescriber.h"
#include "media/mpeg/analysis/StreamDuration.h"
#include "media/mpeg/demuxing/TransportTables.h"
#include "media/sources/Recordings.h"
#include "platform/base/Files.h"
#include "platform/base/ReadCancellation.h"

#include <algorithm>
#include <cctype>
#include <deque>
#include <memory>
#include <mutex>
#include <set>

namespace {

using Kind = StreamDescriber::Kind;
constexpr int64_t kMegabyte = 1 << 20;
constexpr int64_t kWithoutTable =
    8 * kMegabyte;  // by then every stream of a program stream has come, but subtitles

// Made for a single Run. The describers are its working state; the steps add, replace and drop
// them until TakeDescriptions turns what is left into entries of the result.
class Analyzer {
public:
    Analyzer(const TFSSpec& location, int32_t titleOrProgram, const CFileRangeList& ranges)
        : location_(location), ranges_(ranges) {
        // At first the number that was asked for. A transport stream replaces it by that of the
        // program it chose.
        info_.titleOrProgram = titleOrProgram;
    }

    MPSAnalysis Run(std::shared_ptr<CBigFile> openFile) {
        if (const OSStatus status = demuxer_.Open(location_, ranges_, std::move(openFile)))
            return {.status = status};
        info_.byteSize = GetByteSize();
        info_.beginsWithTables = BeginsWithTables(*demuxer_.GetFile());
        switch (demuxer_.GetLayout()) {
            case ContainerKind::kTransportStream:
                AnalyzeTransportStream();
                break;
            case ContainerKind::kProgramStream:
                AnalyzeProgramStream();
                break;
            case ContainerKind::kElementaryStream:
                AnalyzeElementaryStream();
                break;
            case ContainerKind::kNone:
                break;
        }
        constexpr int64_t kSeveral = 10;  // damage makes some look scrambled
        // A layout that is none of the three ends here, too, with nothing found. Nine scrambled
        // packets still count as damage, ten make the source a protected one. The rest of the
        // result is dropped, but the refused codec goes along, so that the caller can name it.
        if (!HasStreams())
            return {.status = demuxer_.GetScrambledPackets() < kSeveral
                                  ? Missing("stream that can be read")
                                  : Missing("stream that isn't scrambled", kErrSourceProtected),
                    .refusedVideoCodec = result_.refusedVideoCodec};
        return result_;
    }

private:
    bool HasStreams() const {
        return info_.video.codec != 0 || !info_.audio.empty() || !info_.subtitles.empty();
    }
    int64_t GetByteSize();

    void AnalyzeTransportStream();
    const TransportTables::Program& ChooseProgram(const TransportTables& tables);
    void AddTransportStreams(const TransportTables::Program& program);
    void NoteRefusedAudio(const TransportTables::Program& program);
    void ReadTransportLanguages(const TransportTables::Program& program);
    void AnalyzeProgramStream();
    void LeaveOutStandIns();
    std::optional<DVDTitleSet> FindTitleSet() const;
    void FindLateSubtitles();
    void ReadTitleSet();
    void AnalyzeElementaryStream();

    StreamDescriber* FindDescriber(int32_t streamID) const;
    void AddDescriber(int32_t streamID, Kind kind, OSType codec) {
        describers_.push_back(std::make_unique<StreamDescriber>(streamID, kind, codec));
    }
    /// Makes one for a stream that no table told of; null when it is none of ours.
    StreamDescriber* Discover(const MPSPacket& packet);
    bool IsUnnamedVideo(const StreamDescriber& describer, const MPSPacket& packet) const;
    void Describe(int64_t least);
    void FindLateVideo(const TransportTables::Program& program);
    TransportTables::Program FindLateAudio();
    void FindFurtherAudio(const TransportTables::Program& program);
    int64_t GetPosition(int64_t place) const;
    void ReadStreamsAt(int64_t place, Kind kind, int64_t length);
    TransportTables ReadTablesAt(int64_t position);
    TransportTables::Program ReadProgramAt(int64_t position);
    void FollowRadio(TransportTables& tables);
    const StreamDescriber* FindFilm() const;
    void TakeDescriptions();
    void MeasureTime();

    const TFSSpec location_;
    const CFileRangeList ranges_;
    CMPSDemuxer demuxer_;
    // Their order decides which video FindFilm prefers and how the tracks are lined up. Each is
    // allocated on its own, so a pointer to one stays good when the vector grows, but not when
    // that one is erased.
    std::vector<std::unique_ptr<StreamDescriber>> describers_;
    // Then Discover may make describers, and AddTransportStreams leaves the demuxer's choice of
    // streams alone.
    bool discovers_ = false;  // no table tells the streams
    // Needed just for the name of an elementary stream's container.
    bool isMPEG1Video_ = false;
    // Streams of which the start had nothing. It is kept apart from the describers because those
    // are made anew at each place.
    std::set<int32_t> lateAudio_;
    MPSAnalysis result_;
    // Refers into result_, so what is written here is what Run returns.
    MPSFileInfo& info_ = result_.info;
};

// The length of the ranges where there are some, else the larger of what the demuxer and the file
// system tell. A location that isn't valid counts as 0.
int64_t Analyzer::GetByteSize() {
    if (!ranges_.empty()) return ranges_.GetLength();
    // A title set has further files.
    return std::max(demuxer_.GetFileSize(), location_.IsValid() ? location_.GetForkSize() : 0);
}

StreamDescriber* Analyzer::FindDescriber(int32_t streamID) const {
    for (const auto& describer : describers_)
        if (describer->GetStreamID() == streamID) return describer.get();
    return nullptr;
}

StreamDescriber* Analyzer::Discover(const MPSPacket& packet) {
    constexpr size_t kMaxStreams = 64;
    // A description has to begin with a unit, so a stream that is met in the middle of one waits
    // for the next. The limit keeps damaged data, which may show ever new IDs, from making
    // describers without end.
    if (!discovers_ || !packet.startsUnit || describers_.size() == kMaxStreams) return nullptr;
    if (packet.IsVideo()) {
        AddDescriber(packet.streamID, Kind::kVideo, 0);
    } else if (packet.pesStreamID >= 0xC0 && packet.pesStreamID <= 0xDF) {
        AddDescriber(packet.streamID, Kind::kAudio, 0);
    } else if (demuxer_.GetLayout() == ContainerKind::kProgramStream) {
        // Private substreams have IDs from 0x100 on, with their sub-code in the low byte: 0x120 is
        // looked up as 0x20. Without a codec for it the stream is passed over, whereas a codec of
        // 0 further up and down means that the data have yet to tell it.
        const OSType codec =
            packet.streamID < 0x100 ? 0 : GetSubstreamCodec(uint8_t(packet.streamID), demuxer_.IsHighRate());
        if (codec == 0) return nullptr;
        AddDescriber(packet.streamID, IsSubtitleCodec(codec) ? Kind::kSubtitle : Kind::kAudio, codec);
    } else if (packet.pesStreamID == 0xBD || packet.pesStreamID == 0xFD) {
        // In a transport stream private data may be audio of several codecs, so it is taken for
        // audio and the describer has to find out.
        AddDescriber(packet.streamID, Kind::kAudio, 0);
    } else {
        return nullptr;
    }
    return describers_.back().get();
}

/// Some tables call a program's only video private data.
bool Analyzer::IsUnnamedVideo(const StreamDescriber& describer, const MPSPacket& packet) const {
    // False as soon as there is a describer for video, so that a stream of unknown kind can't
    // become a second one beside it.
    return describer.IsUnknown() && describer.GetKind() == Kind::kAudio && packet.IsVideo() &&
           std::ranges::none_of(describers_, [](const auto& d) { return d->GetKind() == Kind::kVideo; });
}

/// Reads on from the start until every stream is described and, where no table tells them, all had time to
/// come.
void Analyzer::Describe(int64_t least) {
    // What a table calls unknown may be no audio at all, and isn't waited for.
    const auto isDone = [this](const auto& describer) {
        const bool mayBeNone = describer->IsUnknown() && describer->GetKind() == Kind::kAudio;
        return describer->IsDone() || (mayBeNone && !discovers_);
    };
    MPSPacket packet;
    bool isComplete = false;
    const int64_t start = FindContent(*demuxer_.GetFile());
    demuxer_.SetEnd(start + kFarthestKeyPicture);
    // Both must hold before it stops early: every stream is done and `least` bytes lie behind.
    // When all are described after 200 KB and `least` is a megabyte, it reads on to the megabyte.
    // A stream that is never done holds it up no farther than the end set above.
    while (!(isComplete && demuxer_.GetPosition() >= start + least) && demuxer_.ReadNextPacket(packet)) {
        StreamDescriber* describer = FindDescriber(packet.streamID);
        if (!describer) describer = Discover(packet);
        if (!describer) continue;
        if (IsUnnamedVideo(*describer, packet)) {
            // A describer's kind is fixed when it is made, so another one takes its place and gets
            // this packet as its first. The old pointer is dead after the erasing and has to be
            // set anew before it is used.
            std::erase_if(describers_, [&](const auto& each) { return each.get() == describer; });
            AddDescriber(packet.streamID, Kind::kVideo, 0);
            describer = describers_.back().get();
            isComplete = false;
        }
        const bool wasDone = isDone(describer);
        describer->Add(packet);
        // When this describer was done and the others were, too, nothing can have changed, and the
        // search through all is spared. A stream that has just been discovered and isn't done
        // takes isComplete back to false.
        if (!wasDone || !isComplete) isComplete = std::all_of(describers_.begin(), describers_.end(), isDone);
    }
    for (const auto& describer : describers_) describer->Finish();
}

constexpr int64_t kPlaces = 8;

/// Some places all over the file, from 1.
int64_t Analyzer::GetPosition(int64_t place) const {
    // Stepping back a megabyte leaves something to read at the last place, too. In a file of 800
    // MB place 1 is at 99 MB and place 8 at 799 MB. In one of 4 MB an eighth is less than a
    // megabyte, so 512 KB are taken off and place 1 is 0, not negative.
    const int64_t size = demuxer_.GetFileSize();
    return size * place / kPlaces - std::min(kMegabyte, size / kPlaces);
}

void Analyzer::ReadStreamsAt(int64_t place, Kind kind, int64_t length) {
    const int64_t position = GetPosition(place);
    demuxer_.SetEnd(position + length);
    demuxer_.Seek(position);
    // Streams that are described already get no packets from here, so data from far apart don't
    // mix in them.
    const auto isOpen = [kind](const StreamDescriber& describer) {
        return describer.GetKind() == kind && !describer.IsDescribed();
    };
    MPSPacket packet;
    while (demuxer_.ReadNextPacket(packet)) {
        StreamDescriber* describer = FindDescriber(packet.streamID);
        // New video isn't taken up at these places. Other streams are, where no table tells them,
        // as Discover answers null otherwise.
        if (!describer && !packet.IsVideo()) describer = Discover(packet);
        if (describer && isOpen(*describer)) describer->Add(packet);
    }
    for (const auto& describer : describers_)
        if (isOpen(*describer)) describer->Finish();
}

/// What begins as radio may be a film half an hour later.
void Analyzer::FindLateVideo(const TransportTables::Program& program) {
    constexpr int64_t kToKeyPicture = 4 * kMegabyte;
    const auto isVideo = [](const auto& describer) { return describer->GetKind() == Kind::kVideo; };
    const auto hasCome = [&](const auto& describer) {
        return isVideo(describer) && describer->GetFirstTimestamp() != 0;
    };
    const bool isNamed = std::ranges::any_of(describers_, isVideo);
    // Ends at the first place where a video has a timestamp; 0 means that none has come. When the
    // program names no video there is nothing to look for, and the describers stay as they are.
    for (int64_t place = 1; isNamed && place <= kPlaces && std::ranges::none_of(describers_, hasCome);
         ++place) {
        // AddTransportStreams passes over a stream that has a describer, so the fruitless ones
        // must go first. The new ones begin without remains of the place before.
        std::erase_if(describers_, isVideo);
        AddTransportStreams(program);
        ReadStreamsAt(place, Kind::kVideo, kToKeyPicture);
    }
}

/// Where the start has no audio, it may begin long after the video: looks at some places farther on. Answers
/// the program as a transport stream's tables have it there.
TransportTables::Program Analyzer::FindLateAudio() {
    const auto isAudio = [](const auto& describer) { return describer->GetKind() == Kind::kAudio; };
    const auto hasAudio = [&] {
        return std::ranges::any_of(describers_, [&](const auto& describer) {
            // For a codec that a table names, a timestamp is proof enough. What it calls unknown
            // must have been described, since it may be no audio at all.
            return isAudio(describer) && (describer->IsDescribed() ||
                                          (!describer->IsUnknown() && describer->GetFirstTimestamp() != 0));
        });
    };
    TransportTables::Program program;
    for (int64_t place = 1; place <= kPlaces && !hasAudio(); ++place) {
        // Without this a stream to which a later table gives another codec would keep its old
        // describer.
        std::erase_if(describers_, isAudio);
        // Tables may change along a recording, so each place is asked for its own. The program
        // stays empty when the start had audio or when no table tells the streams, and the caller
        // goes by that.
        if (!discovers_) AddTransportStreams(program = ReadProgramAt(GetPosition(place)));
        ReadStreamsAt(place, Kind::kAudio, kMegabyte);
    }
    return program;
}

/// What the table names beside the first audio may begin long after it.
void Analyzer::FindFurtherAudio(const TransportTables::Program& program) {
    // Awaited is audio of a known codec of which not even a timestamp has come. A stream that had
    // one but gave no description isn't looked for again.
    const auto isAwaited = [](const auto& describer) {
        return describer->GetKind() == Kind::kAudio && !describer->IsDescribed() && !describer->IsUnknown() &&
               describer->GetFirstTimestamp() == 0;
    };
    for (int64_t place = 1; place <= kPlaces && std::ranges::any_of(describers_, isAwaited); ++place) {
        // Has to come before the erasing, after which nothing shows that the stream was missing at
        // the start. TakeDescriptions makes beginsLate of it.
        for (const auto& describer : describers_)
            if (isAwaited(describer)) lateAudio_.insert(describer->GetStreamID());
        std::erase_if(describers_, isAwaited);
        AddTransportStreams(program);
        ReadStreamsAt(place, Kind::kAudio, kMegabyte);
    }
}

TransportTables Analyzer::ReadTablesAt(int64_t position) {
    // Goes back to the start of a packet, counted from the start of the file: 1000 becomes 940,
    // which is 5 packets of 188 bytes. The megabyte from there is then read as if it were a file
    // of its own.
    position -= position % av::kTSPacketSize;
    CVectoredFile place(demuxer_.GetFile(), {{position, kMegabyte}});
    return ReadTransportTables(place);
}

// Looks for the number in info_, so the program must have been chosen before. Empty when the
// tables there don't have it.
TransportTables::Program Analyzer::ReadProgramAt(int64_t position) {
    for (const TransportTables::Program& program : ReadTablesAt(position).programs)
        if (program.number == info_.titleOrProgram) return program;
    return {};
}

/// The first video, unless it is a still or a slide show beside the film.
const StreamDescriber* Analyzer::FindFilm() const {
    constexpr int kOfSlides = 8;  // times as many has a film
    const StreamDescriber* film = nullptr;
    for (const auto& describer : describers_) {
        if (describer->GetKind() != Kind::kVideo || !describer->IsDescribed()) continue;
        // Compared with the film so far, so the order counts. After a video of 2 pictures one of
        // 20 takes over, as that is more than 16; one of 10 doesn't.
        if (!film || describer->GetPictureCount() > kOfSlides * film->GetPictureCount())
            film = describer.get();
    }
    return film;
}

void Analyzer::TakeDescriptions() {
    const StreamDescriber* const film = FindFilm();
    for (const auto& describer : describers_) {
        if (!describer->IsDescribed()) continue;
        if (describer.get() == film) {
            info_.video = describer->GetVideo();
            info_.pulldown = describer->GetPulldown();
            isMPEG1Video_ = describer->IsMPEG1();
            info_.startTime = describer->GetFirstTimestamp();
            if (describer->HasClosedCaptions())
                info_.subtitles.push_back({.codec = FourCC("c608"), .streamID = info_.video.streamID});
        } else if (describer->GetKind() == Kind::kVideo) {
            // There is a film here, as FindFilm answers null only when no video is described. A
            // single picture or a video of another codec doesn't count.
            info_.hasOtherVideo |=
                describer->GetPictureCount() > 1 && describer->GetVideo().codec == film->GetVideo().codec;
        } else if (describer->GetKind() == Kind::kAudio && info_.audio.size() < MPSFileInfo::kMaxAudio) {
            info_.audio.push_back(describer->GetAudio());
            info_.audio.back().beginsLate = lateAudio_.contains(describer->GetStreamID());
        } else if (describer->GetKind() == Kind::kSubtitle &&
                   info_.subtitles.size() < MPSFileInfo::kMaxSubtitles) {
            info_.subtitles.push_back(describer->GetSubtitle());
        }
    }
}

// Comes after the entries have their final order, because without video the first audio gives the
// start time. With neither video nor audio the duration stays as it was.
void Analyzer::MeasureTime() {
    std::vector<CMPSProvider::Stream> streams;
    if (info_.video.codec != 0)
        streams.push_back(
            {info_.video.codec, info_.video.streamID, info_.video.frameRate, info_.video.falseDuration});
    for (const MPSAudioInfo& audio : info_.audio) streams.push_back({audio.GetFormat(), audio.streamID});
    if (streams.empty()) return;
    // The front is an audio stream then, and its describer exists, since the entry was copied from
    // it.
    if (info_.video.codec == 0)
        info_.startTime = FindDescriber(streams.front().streamID)->GetFirstTimestamp();
    // The ranges may know their duration. 0 means that they don't, and the streams are measured.
    info_.duration = ranges_.GetDuration();
    if (info_.duration == 0) info_.duration = MeasureStreamDuration(demuxer_.GetFile(), streams);
}

// Transport streams

/// Which of the streams come unscrambled; the programs' video decides when enough was read.
std::vector<bool> FindClearStreams(CBigFile& file, const TransportTables& tables) {
    constexpr int64_t kEnough = 8 * kMegabyte;
    // A PID has 13 bits, so 8192 flags cover them all, and the mask 0x1FFF keeps an index from a
    // table within them.
    std::vector<bool> clear(8192);
    // A whole number of packets, so that none lies across two blocks.
    std::vector<uint8_t> block(size_t(av::kTSPacketSize) * 2048);
    const auto hasClearVideo = [&](const TransportTables::Program& program) {
        return std::any_of(program.streams.begin(), program.streams.end(),
                           [&](const av::AVStreamPIDEntry& stream) {
                               return av::IsVideoStreamKey(stream.key) && clear[size_t(stream.pid) & 0x1FFF];
                           });
    };
    for (int64_t position = 0; position < kEnough; position += int64_t(block.size())) {
        const size_t count = file.ReadAtMost(block.data(), block.size(), position);
        for (size_t at = 0; at + av::kTSPacketSize <= count; at += av::kTSPacketSize) {
            const av::TSPacketRef packet{&block[at]};
            // The bit 0x10 says that the packet has a payload. One without it tells nothing about
            // whether the stream's data can be read.
            if (block[at] == av::kTSSyncByte && block[at + 3] & 0x10 && !packet.IsScrambled())
                clear[size_t(packet.GetPID())] = true;
        }
        // A program without video, or with scrambled video only, keeps this from ending early;
        // then the end of the file or the 8 MB end it.
        if (count < block.size() ||
            std::all_of(tables.programs.begin(), tables.programs.end(), hasClearVideo))
            break;
    }
    return clear;
}

/// Some tables leave out their only program's audio. What it is, its data tell.
void AddUnnamedAudio(CBigFile& file, TransportTables::Program& program) {
    // A stream of unspecified kind may turn out to be the audio, so nothing is added beside it,
    // either.
    if (std::ranges::any_of(program.streams, [](const av::AVStreamPIDEntry& stream) {
            return av::IsAudioStreamKey(stream.key) || stream.key == av::kStreamUnspecified;
        }))
        return;
    const std::vector<uint8_t> bytes = ReadBeginning(file, kMegabyte);
    for (size_t at = 0; at + av::kTSPacketSize <= bytes.size(); at += av::kTSPacketSize) {
        const av::TSPacketRef packet{&bytes[at]};
        const std::span<const uint8_t> payload = av::TSPacketGetPayload(packet);
        if (bytes[at] != av::kTSSyncByte || !packet.StartsUnit() || payload.size() < 4) continue;
        // A unit begins with 0, 0, 1 and the ID of its stream. 0xBD is private data, and a shift
        // by 5 gives 6 for the IDs of MPEG audio, 0xC0 to 0xDF; 0xE0, the first of video, gives 7.
        const bool isAudio = ByteReader(payload).BE24() == 1 && (payload[3] == 0xBD || payload[3] >> 5 == 6);
        // Adds a PID once, however many units of it come, and leaves alone what the table already
        // names as something else, such as subtitles in private data.
        if (isAudio && std::ranges::count(program.streams, packet.GetPID(), &av::AVStreamPIDEntry::pid) == 0)
            program.streams.push_back({packet.GetPID(), av::kStreamUnspecified, 0});
    }
}

bool IsDefaultName(const TCFString& name) {
    // What multiplexers write when nobody named the service: "Service01".
    const std::string text = name.GetUTF8CString();
    // The digits and blanks are looked for behind the seven letters. "Service 3" and a bare
    // "Service" are default names, "Service TV" isn't.
    return text.starts_with("Service") &&
           std::all_of(text.begin() + 7, text.end(), [](char c) { return c == ' ' || IsDigit(c); });
}

// Goes by the stream types in the program map and answers the first that is listed here, in the
// map's order; 0 when there is none.
OSType FindRefusedVideoCodec(const TransportTables::Program& program) {
    constexpr std::pair<uint8_t, OSType> kStreamTypes[] = {
        {0x21, FourCC("J2K ")}, {0x24, FourCC("HEVC")}, {0x33, FourCC("VVC ")}, {0x42, FourCC("AVS ")},
        {0xD1, FourCC("drac")}, {0xD2, FourCC("AVS2")}, {0xD4, FourCC("AVS3")}};
    for (const av::PMTView::Stream& stream : av::PMTView(program.pmt).streams) {
        for (const auto& [type, codec] : kStreamTypes)
            if (stream.streamType == type) return codec;
    }
    return 0;
}

/// A code for the name of audio that nobody here takes apart; 0 for everything else.
OSType FindRefusedAudioCodec(const av::PMTView::Stream& stream) {
    constexpr uint8_t kRawAAC = 0x1C, kMPEGH = 0x2D;
    constexpr uint8_t kRegistration = 0x05, kExtension = 0x7F, kAC4 = 0x15;
    if (stream.streamType == kRawAAC) return FourCC("mp4a");
    if (stream.streamType == kMPEGH) return FourCC("mhm1");
    for (const av::DescriptorView& descriptor : stream.descriptors) {
        ByteReader in(descriptor.data);
        // The first byte of an extension descriptor says which extension it is.
        if (descriptor.tag == kExtension && in.U8() == kAC4) return FourCC("AC-4");
        if (descriptor.tag != kRegistration) continue;
        // A registration descriptor begins with four letters. Others than these two leave the
        // search going, as a later descriptor may tell more.
        if (const OSType format = in.BE32(); format == FourCC("Opus") || format == FourCC("AC-4"))
            return format;
    }
    return 0;
}

/// Also audio whose packets came and held no frame.
void Analyzer::NoteRefusedAudio(const TransportTables::Program& program) {
    for (const av::PMTView::Stream& stream : av::PMTView(program.pmt).streams) {
        const StreamDescriber* const describer = FindDescriber(stream.elementaryPID);
        if (describer && describer->IsDescribed()) continue;
        // The program map is asked first. When it names nothing refused, an audio describer that
        // stayed without description gives its codec, provided that a timestamp came or packets
        // were scrambled. Audio of a codec still unknown, 0, isn't noted. All this needs the
        // searches for late audio to be over.
        OSType codec = FindRefusedAudioCodec(stream);
        if (!codec && describer && describer->GetKind() == Kind::kAudio &&
            (describer->GetFirstTimestamp() != 0 || demuxer_.GetScrambledPackets() > 0))
            codec = describer->GetCodec();
        if (codec) result_.refusedAudioCodecs.push_back(codec);
    }
}

/// Of a recording that begins as radio the tables name the video only where it comes. Its audio goes on
/// there.
void Analyzer::FollowRadio(TransportTables& tables) {
    const auto isVideo = [](const av::AVStreamPIDEntry& stream) { return av::IsVideoStreamKey(stream.key); };
    const auto hasVideo = [&](const TransportTables::Program& program) {
        // Video of a codec that is refused counts, too: the start names it, so there is nothing to
        // look for later.
        return FindRefusedVideoCodec(program) != 0 || std::ranges::any_of(program.streams, isVideo);
    };
    constexpr int64_t kLeast = 64 << 10;
    const int64_t size = demuxer_.GetFileSize();
    // Halves the distance to the end each time: in a file of 800 MB it reads the tables at 400,
    // 600, 700 MB and so on. It stops when a program has video or when 64 KB or less remain.
    for (int64_t rest = size / 2; rest > kLeast && std::ranges::none_of(tables.programs, hasVideo);
         rest /= 2) {
        for (const TransportTables::Program& later : ReadTablesAt(size - rest).programs) {
            auto program =
                std::ranges::find(tables.programs, later.number, &TransportTables::Program::number);
            // There is a first program to fall back on, as this is called only when the tables
            // have a program with streams.
            if (program == tables.programs.end()) program = tables.programs.begin();  // of another recording
            // Audio that the later tables name isn't taken over, so that of the start stays as it
            // was.
            std::ranges::copy_if(later.streams, std::back_inserter(program->streams), isVideo);
        }
    }
}

void Analyzer::AnalyzeTransportStream() {
    CBigFile& file = *demuxer_.GetFile();
    const auto* packets = dynamic_cast<CTransportStreamFile*>(&file);
    info_.container = packets && packets->HasPrefixes() ? FourCC("m2ts") : FourCC("m2t ");

    TransportTables tables = ReadTransportTables(file);
    const bool isRecording = !tables.recordedStreams.empty();
    // One made-up program, numbered 1 and without a map, takes the place of tables that name no
    // streams. So from here on there is at least one program, and the steps below need no other
    // way for such files.
    if (std::none_of(tables.programs.begin(), tables.programs.end(),
                     [](const auto& program) { return !program.streams.empty(); })) {
        // The recorder knows its streams; else they are found by their data.
        tables.programs = {{1, -1, {}, tables.recordedStreams}};
        discovers_ = !isRecording;
    }
    if (!discovers_ && !isRecording) FollowRadio(tables);
    // With several programs it couldn't be told to which of them a stream without a name belongs.
    if (tables.programs.size() == 1 && !discovers_) AddUnnamedAudio(file, tables.programs[0]);
    const std::vector<bool> clear = FindClearStreams(file, tables);
    for (const TransportTables::Program& program : tables.programs) {
        MPSProgramInfo info{program.number, program.streams, false};
        // Usable is a program with a video of a known codec of which FindClearStreams met an
        // unscrambled packet.
        for (const av::AVStreamPIDEntry& stream : program.streams)
            info.usable |=
                IsVideoCodec(CodecFromAVStreamKind(stream.key)) && clear[size_t(stream.pid) & 0x1FFF];
        // One entry for each program, in the order of the tables, because ChooseProgram uses the
        // same index for both.
        result_.programs.push_back(std::move(info));
    }

    const TransportTables::Program& program = ChooseProgram(tables);
    // Must be set before FindLateAudio, which looks for this number in the tables farther on.
    info_.titleOrProgram = program.number;
    info_.pmtPID = program.pmtPID;
    AddTransportStreams(program);
    // Where no table names the streams, further ones may turn up, so it reads 8 MB at least
    // instead of one.
    Describe(discovers_ ? kWithoutTable : kMegabyte);
    FindLateVideo(program);
    const TransportTables::Program lateProgram = FindLateAudio();
    // Streams in lateProgram mean that the audio was taken from a table farther on. What the first
    // table awaited is out of date then.
    if (lateProgram.streams.empty()) FindFurtherAudio(program);
    TakeDescriptions();
    if (info_.video.codec == 0) result_.refusedVideoCodec = FindRefusedVideoCodec(program);
    NoteRefusedAudio(program);
    ReadTransportLanguages(program);
    // Comes second, so that where both tables name a language for a stream, the later one holds.
    if (!lateProgram.streams.empty()) ReadTransportLanguages(lateProgram);
    MeasureTime();

    TFSSpec folder;
    const bool isClip = location_.TryGetParentFSRef(folder) && folder.GetNameBytes() == "STREAM";
    const auto name = tables.names.find(program.number);
    // The service's name is left out for what a recorder listed, for a clip in a folder named
    // STREAM, for a multiplexer's default, and where files of the recording are found.
    if (name != tables.names.end() && !isRecording && !isClip && !IsDefaultName(name->second) &&
        !FindRecordingFiles(location_))
        result_.name = name->second;
}

const TransportTables::Program& Analyzer::ChooseProgram(const TransportTables& tables) {
    size_t usable = 0;
    // Counts down, so that of several usable programs the first remains: with 1 and 3 usable, 1.
    // The number that was asked for wins at once, usable or not. With none usable it is the first
    // program. The answer refers into the tables, which must outlive it.
    for (size_t i = tables.programs.size(); i-- > 0;) {
        if (tables.programs[i].number == info_.titleOrProgram) return tables.programs[i];
        if (result_.programs[i].usable) usable = i;
    }
    return tables.programs[usable];
}

void Analyzer::AddTransportStreams(const TransportTables::Program& program) {
    std::vector<int32_t> ids;
    for (const av::AVStreamPIDEntry& stream : program.streams) {
        const OSType codec = CodecFromAVStreamKind(stream.key);
        const bool isUnknown = stream.key == av::kStreamUnspecified;  // its data may show that it is audio
        // Captions lie within the pictures and have no packets of their own, so they get no
        // describer; TakeDescriptions adds them with the video. A stream that has a describer
        // keeps it, which lets the searches call this again.
        if ((codec == 0 && !isUnknown) || codec == FourCC("c608") || FindDescriber(stream.pid)) continue;
        const Kind kind = IsVideoCodec(codec)      ? Kind::kVideo
                          : IsSubtitleCodec(codec) ? Kind::kSubtitle
                                                   : Kind::kAudio;
        AddDescriber(stream.pid, kind, codec);
        ids.push_back(stream.pid);
    }
    // The list has the streams added by this call, not those that had a describer before. Without
    // tables nothing is selected, as streams that nobody named must still come through.
    if (!discovers_) demuxer_.SelectStreams(ids);
}

// Needs three bytes. "ENG" becomes "eng", 0x656E67. With a blank or 0 at the end, as in "de ", the
// two letters before it are looked up for their code of three.
int32_t ReadLanguageLetters(std::span<const uint8_t> letters) {
    uint32_t code = 0;
    for (size_t i = 0; i < 3; ++i) code = code << 8 | uint32_t(std::tolower(letters[i]));
    const bool hasTwoLetters = (code & 0xFF) == ' ' || (code & 0xFF) == 0;
    return int32_t((hasTwoLetters ? ISO639TwoToThreeLetter(code >> 8) : code) & 0xFFFFFF);
}

/// What a descriptor of the program map says a stream is for; 0 for an ordinary one.
uint8_t ReadStreamKind(const av::DescriptorView& descriptor) {
    constexpr uint8_t kLanguage = 0x0A, kSubtitling = 0x59, kExtension = 0x7F, kSupplementaryAudio = 0x06;
    ByteReader in(descriptor.data);
    if (descriptor.tag == kLanguage) {
        // Three letters of the language come first, then the type. Just the first entry of the
        // descriptor is read.
        in.Skip(3);
        constexpr uint8_t kAudioTypes[] = {0, kAudioWithoutSpeech, kAudioForHardOfHearing, kAudioDescription};
        const uint8_t type = in.U8();
        // Type 3 gives kAudioDescription; 4 and above lie outside the table and count as ordinary.
        return type < std::size(kAudioTypes) ? kAudioTypes[type] : 0;
    }
    if (descriptor.tag == kSubtitling) {
        in.Skip(3);
        const uint8_t type = in.U8();
        return type >= 0x20 && type <= 0x26 ? kSubtitlesForDeaf : 0;
    }
    // Reading the byte here moves on to the next one, which holds the classification.
    if (descriptor.tag == kExtension && in.U8() == kSupplementaryAudio) {
        constexpr uint8_t kClassifications[] = {0, kAudioDescription, kAudioForHardOfHearing,
                                                kAudioDescription};
        // The classification is the five bits above the lowest two. 0x85 shifted by 2 is 33, and
        // the mask leaves 1, kAudioDescription; without it the top bit would spoil the number.
        const uint8_t classification = in.U8() >> 2 & 31;
        return classification < std::size(kClassifications) ? kClassifications[classification] : 0;
    }
    return 0;
}

/// Languages as the program map has them; for recordings without one as the recorder listed them, for clips
/// as the disc's tables do.
void Analyzer::ReadTransportLanguages(const TransportTables::Program& program) {
    const auto forStream = [this](int32_t pid, auto change) {
        for (MPSAudioInfo& audio : info_.audio)
            if (audio.streamID == pid) change(audio);
        // Captions have the ID of their video, so what the tables say of the video must not be
        // written to them.
        for (MPSSubtitleInfo& subtitle : info_.subtitles)
            if (subtitle.streamID == pid && subtitle.codec != FourCC("c608")) change(subtitle);
    };
    const auto setLanguage = [&](int32_t pid, int32_t language) {
        // A language that isn't known, 0, doesn't wipe out one that an earlier source gave.
        if (language != 0) forStream(pid, [&](auto& stream) { stream.language = language; });
    };
    // Later sources replace earlier ones: first the clip's, then the streams as listed, last the
    // descriptors of the program map.
    for (const auto& [pid, language] : FindClipInformation(location_).languages) setLanguage(pid, language);
    for (const av::AVStreamPIDEntry& stream : program.streams) {
        const uint32_t code = uint32_t(stream.language);
        const uint8_t letters[] = {uint8_t(code >> 16), uint8_t(code >> 8), uint8_t(code)};
        if (code != 0) setLanguage(stream.pid, ReadLanguageLetters(letters));
        for (MPSSubtitleInfo& subtitle : info_.subtitles)
            if (subtitle.streamID == stream.pid) subtitle.dataComponent = stream.dataComponent;
    }
    constexpr uint8_t kLanguage = 0x0A, kSubtitling = 0x59;
    for (const av::PMTView::Stream& stream : av::PMTView(program.pmt).streams) {
        for (const av::DescriptorView& descriptor : stream.descriptors) {
            const bool hasLanguage = descriptor.tag == kLanguage || descriptor.tag == kSubtitling;
            // Three letters and the byte behind them; a shorter descriptor isn't read for a
            // language.
            if (hasLanguage && descriptor.data.size() >= 4)
                setLanguage(stream.elementaryPID, ReadLanguageLetters(descriptor.data));
            if (const uint8_t kind = ReadStreamKind(descriptor))
                forStream(stream.elementaryPID, [&](auto& entry) { entry.kind = kind; });
        }
    }
}

// Program streams

void Analyzer::AnalyzeProgramStream() {
    uint8_t header[5] = {};
    // Has to be read before Describe moves the demuxer on.
    demuxer_.GetFile()->ReadAtMost(header, sizeof header, demuxer_.GetPosition());
    // Behind the four bytes of the start code an MPEG-2 pack has the bits 01, an MPEG-1 pack 0010.
    // So 0x44 gives 1 and "m2s ", 0x21 gives 0 and "m1s ".
    info_.container = header[4] >> 6 == 1 ? FourCC("m2s ") : FourCC("m1s ");
    discovers_ = true;
    Describe(kWithoutTable);
    // Comes right after Describe, since it reads again up to where the demuxer stands now.
    LeaveOutStandIns();
    FindLateAudio();
    FindLateSubtitles();
    // By then the streams stand in the order in which they were met. Sorted by ID, the tracks and
    // the choice of the film no longer depend on which packet came first.
    std::sort(describers_.begin(), describers_.end(),
              [](const auto& a, const auto& b) { return a->GetStreamID() < b->GetStreamID(); });
    TakeDescriptions();
    ReadTitleSet();
    MeasureTime();
}

/// Where recordings were joined, the pictures and the sound that come first go on with those of the next one.
/// A disc's tables know its tracks.
void Analyzer::LeaveOutStandIns() {
    std::vector<int32_t> ids;
    bool mayGoOn = false;
    for (const Kind kind : {Kind::kVideo, Kind::kAudio}) {
        const auto isOfKind = [kind](const auto& describer) { return describer->GetKind() == kind; };
        const auto first = std::ranges::find_if(describers_, isOfKind);
        if (first != describers_.end()) ids.push_back((*first)->GetStreamID());
        // A stream can stand in for another only where there are two of a kind, so a second
        // reading is spared otherwise.
        mayGoOn |= std::ranges::count_if(describers_, isOfKind) > 1;
    }
    if (!mayGoOn || FindTitleSet()) return;
    // A second demuxer that selects just the first video and the first audio. It takes note itself
    // of the streams that go on for these, so the loop reads the packets and does nothing with
    // them.
    CMPSDemuxer demuxer(demuxer_.GetFile());
    demuxer.SelectStreams(ids);
    demuxer.SetEnd(demuxer_.GetPosition());
    for (MPSPacket packet; demuxer.ReadNextPacket(packet);) continue;
    std::erase_if(describers_,
                  [&](const auto& describer) { return demuxer.WasStandIn(describer->GetStreamID()); });
}

std::optional<DVDTitleSet> Analyzer::FindTitleSet() const {
    // With ranges the first one's file leads to the title set.
    return DVDTitleSet::Read(ranges_.empty() ? location_ : ranges_[0].file);
}

/// In a single file of a DVD the first one may come after minutes, and each takes just a few packets.
void Analyzer::FindLateSubtitles() {
    constexpr uint8_t kNavigation[] = {0, 0, 1, 0xBF};
    uint8_t head[2048] = {};
    demuxer_.GetFile()->ReadAtMost(head, sizeof head, 0);
    const bool isOfDVD = !std::ranges::search(head, kNavigation).empty();
    // The ends of 64 equal parts are read, a megabyte each: in a file of 6400 MB one at every 100
    // MB. A title set names its subtitles itself, so there, as in other files, the last megabyte
    // will do.
    const int64_t places = isOfDVD && !FindTitleSet() ? 64 : 1;
    MPSPacket packet;
    for (int64_t place = 1; place <= places; ++place) {
        const int64_t end = demuxer_.GetFileSize() * place / places;
        if (end <= kWithoutTable) continue;  // was read
        demuxer_.SetEnd(end);
        demuxer_.Seek(end - kMegabyte);
        // These are the 32 IDs of subpictures. It is enough to have met one: the describer is
        // made, but the packet isn't added to it.
        while (demuxer_.ReadNextPacket(packet))
            if (packet.streamID >= 0x120 && packet.streamID <= 0x13F && !FindDescriber(packet.streamID))
                Discover(packet);
    }
}

/// A disc's tables know the languages, the order that its maker gave the streams, and subtitles that begin
/// late.
void Analyzer::ReadTitleSet() {
    const std::optional<DVDTitleSet> set = FindTitleSet();
    if (!set || set->titles.empty()) return;
    const size_t number = size_t(std::max(info_.titleOrProgram, 1));
    // Titles count from 1, and numbers outside are moved to the nearest: of three titles 0 gives
    // the first and 9 the third.
    const DVDTitleSet::Title& title = set->titles[std::min(number, set->titles.size()) - 1];

    info_.subpicturePalette.assign(title.palette.begin(), title.palette.end());

    std::vector<MPSAudioInfo> audio;
    for (const DVDTitleSet::Stream& stream : title.audio) {
        const auto found =
            std::find_if(info_.audio.begin(), info_.audio.end(),
                         [&](const MPSAudioInfo& entry) { return entry.streamID == stream.streamID; });
        // A track that the tables name but of which no audio was found is left out. Subtitles
        // further down are taken over even so.
        if (found == info_.audio.end()) continue;
        audio.push_back(*found);
        audio.back().language = stream.language;
        audio.back().kind = stream.kind;
        // What was matched is taken out, so the rest can be put behind the disc's tracks without
        // doubles.
        info_.audio.erase(found);
    }
    audio.insert(audio.end(), info_.audio.begin(), info_.audio.end());
    info_.audio = std::move(audio);

    std::vector<MPSSubtitleInfo> subtitles;
    for (const DVDTitleSet::Stream& stream : title.subpictures) {
        subtitles.push_back({.codec = FourCC("SPU "),
                             .streamID = stream.streamID,
                             .language = stream.language,
                             .kind = stream.kind});
        // The table's entry replaces the one from the data, which knows neither language nor kind.
        std::erase_if(info_.subtitles,
                      [&](const MPSSubtitleInfo& entry) { return entry.streamID == stream.streamID; });
    }
    subtitles.insert(subtitles.end(), info_.subtitles.begin(), info_.subtitles.end());
    // Cuts from the end, so the subtitles that the tables name are the last to be lost.
    subtitles.resize(std::min(subtitles.size(), MPSFileInfo::kMaxSubtitles));
    info_.subtitles = std::move(subtitles);
}

// Elementary streams

void Analyzer::AnalyzeElementaryStream() {
    discovers_ = true;
    AddDescriber(CMPSDemuxer::kElementaryStreamID, Kind::kVideo, 0);
    // With 0 it stops as soon as the only stream is described, as no other can come.
    Describe(0);
    TakeDescriptions();
    const OSType codec = info_.video.codec;
    if (codec == 0) return;
    // The container is named after its codec, except that MPEG video is told apart as MPEG-1 or
    // MPEG-2.
    info_.container = codec != FourCC("mpv ") ? codec : isMPEG1Video_ ? FourCC("m1v ") : FourCC("m2v ");
    info_.duration = CountDuration(demuxer_.GetFile(), {codec, CMPSDemuxer::kElementaryStreamID});
}

/// After its analysis a film is opened again for its pictures, the preview and the job. The last results are
/// kept for that; they hold while the file stays as it is.
class RecentAnalyses {
public:
    std::optional<MPSAnalysis> Find(const TFSSpec& location, int32_t titleOrProgram,
                                    const platform::FileInfo& file) {
        std::lock_guard lock(mutex_);
        for (const Entry& entry : entries_) {
            // An analysis asked for with 0 that chose program 5 answers to 0 and to 5.
            const bool isAskedFor =
                titleOrProgram == entry.asked || titleOrProgram == entry.analysis.info.titleOrProgram;
            // A file that was replaced or written to since no longer matches, and is analyzed
            // again.
            if (isAskedFor && location == entry.location && file.IsSameItem(entry.file) &&
                file.size == entry.file.size && file.modified == entry.file.modified)
                return entry.analysis;
        }
        return std::nullopt;
    }

    void Add(const TFSSpec& location, int32_t titleOrProgram, const platform::FileInfo& file,
             const MPSAnalysis& analysis) {
        constexpr size_t kMaxEntries = 64;
        std::lock_guard lock(mutex_);
        // Drops the entry that was added first, even if it has been used lately. Two threads may
        // add the same analysis; Find then answers the older.
        if (entries_.size() == kMaxEntries) entries_.pop_front();
        entries_.push_back({location, titleOrProgram, file, analysis});
    }

private:
    struct Entry {
        TFSSpec location;
        int32_t asked;
        platform::FileInfo file;
        MPSAnalysis analysis;
    };
    std::mutex mutex_;
    std::deque<Entry> entries_;
};

}  // namespace

MPSAnalysis AnalyzeMPEGStreams(const TFSSpec& location, int32_t titleOrProgram, const CFileRangeList& ranges,
                               std::shared_ptr<CBigFile> openFile) {
    // Shared by all callers, so its methods lock; the analysis itself runs without the lock, and
    // one film doesn't hold up another.
    static RecentAnalyses recent;
    platform::FileInfo file{};
    // Size and time of the path say nothing about ranges or a file that was handed over open, so
    // those are analyzed each time. They are taken before the reading: if the file changes
    // meanwhile, the entry won't match later.
    const bool isPlainFile =
        !openFile && ranges.empty() && platform::GetFileInfo(location.GetPOSIXPath(), file) == 0;
    try {
        if (isPlainFile) {
            if (std::optional<MPSAnalysis> known = recent.Find(location, titleOrProgram, file)) return *known;
        }
        MPSAnalysis analysis = Analyzer(location, titleOrProgram, ranges).Run(std::move(openFile));
        // Reading that was cancelled may leave a result with streams missing, which must not be
        // given to the next caller.
        if (isPlainFile && analysis && !platform::ReadCancellation::IsCancelled())
            recent.Add(location, titleOrProgram, file, analysis);
        return analysis;
    } catch (const LException& error) {
        // Errors thrown while reading become a status like that of a failed opening, so a caller
        // has one place to look.
        return {.status = error.GetCode()};
    }
}
