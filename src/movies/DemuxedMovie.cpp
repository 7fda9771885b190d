/*
 * Turns what the platform's demuxer reports about a file into a Movie that holds no packet
 * positions: a stream becomes a track whose media has a sample description and a DemuxedStream
 * with the stream's index, its time factor, start, duration and sample count. OpenDemuxedMovie
 * runs the steps on one demuxer, and several of them move its reading position. So the order
 * counts: IsOnePicture reads from the beginning, FindStreamsWithPackets goes on from there, and
 * CorrectDurations jumps to the end and rewrites the durations before AddTrack uses them. The
 * readers for ASF, RealMedia and Ogg look into the file themselves for what the demuxer doesn't
 * tell.
 */
#include "movies/DemuxedMovie.h"

#include "core/ByteReader.h"
#include "core/Errors.h"
#include "core/MediaTime.h"
#include "core/Refusals.h"
#include "core/files/CBigFile.h"
#include "core/text/Languages.h"
#include "media/discs/ClipTables.h"
#include "media/mp4/Atoms.h"
#include "media/mp4/FragmentedFile.h"
#include "media/mp4/SampleDescription.h"
#include "movies/TimeScale.h"
#include "movies/decode/Components.h"
#include "movies/packets/OggChain.h"
#include "platform/codecs/Demuxer.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <cmath>
#include <map>
#include <set>
#include <tuple>
#include <utility>

namespace {

using platform::CodecParameters;
using platform::DemuxerStream;
using platform::StreamKind;

/// Fine enough for the starts of all streams.
constexpr int32_t kMovieTimeScale = kTicksPerSecond;

struct CodecFormat {
    const char* codec;
    OSType format;
};
/// Codings that have a code of their own in movies, whatever their container called them.
constexpr CodecFormat kFormats[] = {
    {"h264", FourCC("avc1")},         {"mpeg4", FourCC("mp4v")},
    {"mpeg1video", FourCC("mp1v")},   {"mpeg2video", FourCC("mp2v")},
    {"mjpeg", FourCC("jpeg")},        {"png", FourCC("png ")},
    {"gif", FourCC("gif ")},          {"dvvideo", FourCC("dvc ")},
    {"aac", FourCC("mp4a")},          {"mp3", FourCC(".mp3")},
    {"mp2", FourCC(".mp2")},          {"ac3", FourCC("ac-3")},
    {"eac3", FourCC("ec-3")},         {"vorbis", FourCC("XiVs")},
    {"flac", FourCC("XiFL")},         {"theora", FourCC("XiTh")},
    {"mov_text", FourCC("tx3g")},     {"dvd_subtitle", FourCC("SPU ")},
    {"dvb_subtitle", FourCC("dvbs")}, {"hdmv_pgs_subtitle", FourCC("bdpg")},
    {"xsub", FourCC("XSUB")},         {"aac_latm", FourCC("loas")},
    {"dnxhd", FourCC("AVdn")},
};

// The demuxer's tags have their first character in the lowest byte, an OSType has it in the
// highest: 0x31637661 becomes 0x61766331, 'avc1'.
constexpr uint32_t ReverseBytes(uint32_t code) {
    return code >> 24 | (code >> 8 & 0xFF00) | (code << 8 & 0xFF0000) | code << 24;
}

/// So that a coding without a code can be named when the person is told that it isn't decoded.
OSType MakeCodeOfName(const std::string& name) {
    // Short names are filled up with spaces and long ones cut: "vp9" gives 'VP9 ', "cinepak" gives
    // 'CINE'.
    OSType code = 0;
    for (size_t i = 0; i < 4; ++i) code = code << 8 | uint8_t(i < name.size() ? std::toupper(name[i]) : ' ');
    return code;
}

// Goes from the surest answer to the weakest: the table, the container's own tag, an installed
// decoder's subtype, and at last a code made of the name. Zero tells AddTrack to leave the stream
// out.
OSType FormatOf(const CodecParameters& codec) {
    // Has to come before the table, which knows one code for DV whatever its height; 576 lines are
    // PAL.
    if (codec.codec == "dvvideo" && codec.height == 576) return FourCC("dvcp");
    for (const CodecFormat& row : kFormats)
        if (codec.codec == row.codec) return row.format;
    const bool video = codec.kind == StreamKind::Video;
    const OSType tag = ReverseBytes(codec.tag);
    // The tag is kept if the platform's tables lead from it to the same codec; a container's
    // mistaken tag would otherwise name a wrong decoder.
    if (codec.tag && video &&
        (platform::FindRIFFVideoCodec(tag) == codec.codec ||
         platform::FindQuickTimeVideoCodec(tag) == codec.codec))
        return tag;
    if (codec.tag && !video && platform::FindQuickTimeAudioCodec(tag) == codec.codec) return tag;
    // A tag of 16 bits is a WAVE format number and goes into the lower half of the code: 0x11
    // gives 0x6D730011. The sample size is asked for too, because one number, such as that of PCM,
    // covers several codecs.
    if (codec.tag && !video && codec.tag <= 0xFFFF &&
        platform::FindRIFFAudioCodec(codec.tag, codec.bitsPerSample) == codec.codec)
        return FourCC("ms\0\0") | codec.tag;
    // Starts from null and goes on from the last component found, until one decodes this codec or
    // none is left.
    for (Component component = nullptr;
         (component = FindNextComponent(component, {video ? FourCC("imdc") : FourCC("sdec")}));)
        if (component->codec == codec.codec) return component->description.subtype;
    // Leaves before a code is made of the name, so a subtitle coding without a code gets no track,
    // whereas video and audio get one that can be named.
    if (codec.kind == StreamKind::Subtitle) return 0;
    return codec.codec.empty() || codec.codec == "none" ? FourCC("????") : MakeCodeOfName(codec.codec);
}

/// Private data in the atom that the format has for it; what has none is kept as a Windows header is.
void AddPrivateData(std::vector<uint8_t>& description, const CodecParameters& codec, OSType format) {
    const std::span<const uint8_t> data(codec.extradata);
    if (data.empty()) return;
    // An avcC record begins with its version, 1. H.264 data that begins with a start code has 0
    // there and goes into the Windows header below.
    if (format == FourCC("avc1") && data[0] == 1)
        return AddImageDescriptionAtom(description, FourCC("avcC"), data);
    const auto esds = [&](uint8_t objectType) {
        return MakeElementaryStreamDescriptor({objectType, data}, 0);
    };
    if (format == FourCC("mp4v"))
        return AddImageDescriptionAtom(description, FourCC("esds"),
                                       esds(ElementaryStreamDescriptor::kVisual));
    if (format == FourCC("mp4a"))
        return AddSoundDescriptionAtom(description, FourCC("esds"), esds(ElementaryStreamDescriptor::kAudio));

    ByteWriter header;
    if (codec.kind == StreamKind::Video) {  // BITMAPINFOHEADER
        // The size field counts the 40 bytes of the header and the private data behind them: 10
        // bytes of data give 50.
        header.LE32(uint32_t(40 + data.size()))
            .LE32(uint32_t(codec.width))
            .LE32(uint32_t(codec.height))
            .LE16(1)
            .LE16(24);
        // The tag ends the first 20 bytes; the 20 zeros stand for image size, resolution and
        // palette counts and fill the header up to 40.
        header.LE32(codec.tag).Zeros(20).Bytes(data);
        return AddImageDescriptionAtom(description, FourCC("strf"), header.Get());
    }
    // The format number has 16 bits here, so just the tag's lower half is kept.
    header.LE16(codec.tag & 0xFFFF)
        .LE16(uint32_t(codec.channels))
        .LE32(uint32_t(codec.sampleRate));  // WAVEFORMATEX
    // The rate field counts bytes per second, hence the division of the bit rate by 8.
    header.LE32(uint32_t(codec.bitRate / 8))
        .LE16(uint32_t(codec.blockAlign))
        .LE16(uint32_t(codec.bitsPerSample));
    // The data's size closes the header of 18 bytes, and the data follows directly.
    header.LE16(uint32_t(data.size())).Bytes(data);
    AddSoundDescriptionAtom(description, FourCC("strf"), header.Get());
}

std::vector<uint8_t> DescribeStream(const DemuxerStream& stream, OSType format) {
    const CodecParameters& codec = stream.codec;
    std::vector<uint8_t> description;
    // The older sound description keeps the rate as a 16.16 fixed-point number, which ends below
    // 65536. 48000 fits, 96000 needs the second form.
    if (codec.kind == StreamKind::Audio && codec.sampleRate > UINT16_MAX) {
        description = MakeSoundDescription2(
            {.format = format, .channels = codec.channels, .sampleRate = codec.sampleRate});
    } else if (codec.kind == StreamKind::Audio) {
        // Compressed codings often state no sample size; 16 is what descriptions customarily say
        // for them.
        description = MakeSoundDescription({.format = format,
                                            .channels = codec.channels,
                                            .sampleSize = codec.bitsPerSample ? codec.bitsPerSample : 16,
                                            .sampleRate = codec.sampleRate,
                                            .samplesPerPacket = codec.samplesPerFrame});
    } else if (format == FourCC("tx3g")) {
        // The text's size follows the picture's height: 1080 lines give 60, and a height of 0
        // still gives 12. Returning here also keeps private data out of this description.
        return MakeTimedTextDescription(codec.width, codec.height, std::max(codec.height / 18, 12));
    } else {
        description = MakeImageDescription({.codec = format, .width = codec.width, .height = codec.height});
        // A ratio with a zero or negative part is unknown; without the atom the pixels count as
        // square.
        if (const platform::Rational aspect = codec.pixelAspect;
            aspect.numerator > 0 && aspect.denominator > 0)
            AddImageDescriptionAtom(
                description, FourCC("pasp"),
                ByteWriter().BE32(uint32_t(aspect.numerator)).BE32(uint32_t(aspect.denominator)).Get());
    }
    AddPrivateData(description, codec, format);
    return description;
}

// Packs the letters as a code of three characters, "eng" as 0x656E67. A name of another length is
// packed as well, but its code isn't used.
uint16_t ToMediaLanguage(const std::string& language) {
    uint32_t code = 0;
    for (const char letter : language) code = code << 8 | uint8_t(letter);
    return language.size() == 3 ? ISO639ToQuickTimeLanguage(code) : kQuickTimeLanguageUnspecified;
}

/// Null for a stream that no track can stand for.
Track* AddTrack(Movie& movie, const DemuxerStream& stream, const DataReference& source, double fileStart,
                double fileLength, uint32_t id = 0) {
    const CodecParameters& codec = stream.codec;
    const OSType format = FormatOf(codec);
    // The media counts in the time base's denominator, and the numerator goes along as timeFactor.
    // With a time base of 1001/30000, tick 5 is media time 5005 at a scale of 30000.
    const int32_t timeScale = stream.timeBase.denominator;
    // Refused before NewTrack, so that the movie isn't left with an empty track.
    if (!format || timeScale < 1 || stream.timeBase.numerator < 1 || stream.isAttachedPicture) return nullptr;

    // A missing ratio counts as square. The limits keep an absurd one from making the track
    // endlessly wide or narrow.
    const double pixelAspect =
        codec.pixelAspect.numerator > 0
            ? std::clamp(codec.pixelAspect.AsDouble(), 1 / kMaxPixelRatio, kMaxPixelRatio)
            : 1;
    // Just the width takes up the pixel's shape: 720 columns at 16/15 are shown 768 wide, and the
    // height stays as coded.
    const double width = std::round(codec.width * pixelAspect), height = codec.height;
    const bool audio = codec.kind == StreamKind::Audio;
    Track& track = movie.NewTrack(width, height, audio ? 1 : 0, id);
    track.SetMatrix(MatrixRecord::Turn(stream.rotation, false, width, height));
    track.SetName(stream.title);
    track.SetTitle(stream.title);
    const bool text = format == FourCC("tx3g");
    // Subtitles made of pictures, such as 'SPU ', fall to the last case and become video media;
    // text has a media type of its own.
    Media& media = track.NewMedia(audio  ? FourCC("soun")
                                  : text ? FourCC("sbtl")
                                         : FourCC("vide"),
                                  timeScale, source);
    media.SetLanguage(ToMediaLanguage(stream.language));
    // The table gets a description but no samples: the packets are found by the demuxer through
    // the DemuxedStream set below.
    auto samples = std::make_shared<SampleTable>();
    samples->AddSampleDescription(Handle(DescribeStream(stream, format)));
    media.SetSamples(std::move(samples));

    // What lies before 0 only helps the decoders to begin.
    DemuxedStream demuxed{
        .index = stream.index, .timeFactor = stream.timeBase.numerator, .mayBeEmpty = stream.mayBeEmpty};
    // In media units. A stream that doesn't state its start is taken to begin with the file.
    const int64_t start = stream.start == platform::kNoTime
                              ? std::llround(fileStart * timeScale)
                              : MultiplyDivide(stream.start, demuxed.timeFactor, 1);
    constexpr int64_t kMaxSeconds = 100'000'000;
    // The upper limit keeps start and duration far from overflow: at the largest 32-bit scale it
    // is about 2.1e17. A negative start becomes 0.
    demuxed.startTime = std::clamp<int64_t>(start, 0, kMaxSeconds * timeScale);
    // The movie's time 0 is the file's start, so a stream that starts at 1 s in a file that starts
    // at 0.5 s is placed at 0.5 s. One that starts before the file is placed at 0.
    const double trackStart = std::max(double(demuxed.startTime) / timeScale - fileStart, 0.0);
    // Without a duration of its own, the stream is taken to last from its place in the movie to
    // the file's end.
    demuxed.duration = stream.duration > 0 ? MultiplyDivide(stream.duration, demuxed.timeFactor, 1)
                                           : std::llround(std::max(fileLength - trackStart, 0.0) * timeScale);
    // The rate gives the least duration, one frame: at scale 90000 and 25 frames per second that
    // is 3600 units. A rate below 1, or none, gives a whole second, so the duration is never 0.
    const double rate = stream.frameRate.AsDouble();
    // Nobody knows how long a raw stream is; it is read to its end all the same.
    demuxed.duration = std::max<int64_t>(demuxed.duration, std::llround(timeScale / std::max(rate, 1.0)));
    demuxed.duration = std::min(demuxed.duration, kMaxSeconds * timeScale);
    // Without a count in the container this is an estimate: 10 s of audio at 48000 Hz give 480000
    // samples, and pictures are counted by duration times rate, which is 0 when the rate is
    // unknown.
    demuxed.sampleCount = stream.frameCount > 0 ? stream.frameCount
                          : audio ? MultiplyDivide(demuxed.duration, codec.sampleRate, timeScale)
                                  : std::llround(double(demuxed.duration) / timeScale * rate);
    media.SetDemuxedStream(demuxed);
    if (rate > 0) media.SetStatedFrameRate(rate);
    // Place in the movie's scale, then start and length in the media's scale. A late stream thus
    // leaves a gap at the track's beginning.
    track.InsertMedia(std::llround(trackStart * movie.GetTimeScale()), demuxed.startTime, demuxed.duration);
    return &track;
}

// A stream without packets would otherwise make FindStreamsWithPackets read the whole file, as it
// stops early once every stream was seen.
constexpr int kMaxPacketsLookedAt = 5000;

/// Files for several bit rates name all their streams, and may hold just one.
std::set<int> FindStreamsWithPackets(platform::Demuxer& demuxer) {
    std::set<int> found;
    platform::Packet packet;
    // Reads on from where the demuxer stands, and leaves it behind the packets looked at.
    for (int i = 0; i < kMaxPacketsLookedAt && found.size() < demuxer.GetStreams().size(); ++i) {
        if (demuxer.Read(packet) != noErr) break;
        found.insert(packet.stream);
    }
    return found;
}

struct LastPackets {
    std::map<int, int64_t> ends;  // of the streams that were seen, in their time bases
    double seconds = 0;           // the latest of them
    // The furthest byte behind a packet that was read; CorrectDurations compares it with where the
    // ASF data should end.
    int64_t position = 0;
};

// Asks for a time beyond any file's end, so that the demuxer goes to its last key frame, and reads
// from there until a read fails. The result is empty when the jump fails, and the durations then
// stay as they were.
LastPackets ReadLastPackets(platform::Demuxer& demuxer, int leadingStream) {
    constexpr double kMaxReordering = 10;
    LastPackets last;
    if (demuxer.Seek(leadingStream, INT64_MAX / 4) != noErr) return last;
    for (platform::Packet packet; demuxer.Read(packet) == noErr;) {
        const int64_t time = std::max(packet.pts, packet.dts);
        // Negative times lie before the beginning or are missing. Leaving out enormous ones lets
        // the duration be added without overflow.
        if (time < 0 || time > INT64_MAX / 4) continue;
        int64_t& end = last.ends[packet.stream];
        const int64_t packetEnd = time + std::clamp<int64_t>(packet.duration, 0, INT32_MAX);
        const double tick = demuxer.GetStreams()[size_t(packet.stream)].timeBase.AsDouble();
        // Frames come in another order than they are shown in; a time far behind what follows it is false.
        const bool wasFalse = double(end - packetEnd) * tick > kMaxReordering;
        // With ticks of 1/1000 s, an end of 500000 followed by a packet that ends at 60000 is 440
        // s ahead and gives way to 60000. An end of 60040 before the same packet is mere
        // reordering and stays.
        end = wasFalse ? packetEnd : std::max(end, packetEnd);
        last.position = std::max(last.position, packet.position + int64_t(packet.Size()));
    }
    // The ends are compared in seconds, because the streams count in different ticks.
    for (const auto& [stream, end] : last.ends)
        last.seconds =
            std::max(last.seconds, double(end) * demuxer.GetStreams()[size_t(stream)].timeBase.AsDouble());
    return last;
}

/// Up to where the file's tables name samples. Without a stated length a movie in fragments is said to end
/// there.
double GetIndexedSeconds(const platform::Demuxer& demuxer) {
    // Index entries tell where samples start, not where they end, so this falls short by the last
    // sample; the caller's tolerance of a second allows for it.
    double seconds = 0;
    for (const DemuxerStream& stream : demuxer.GetStreams())
        for (const platform::IndexEntry& entry : demuxer.GetIndex(stream.index))
            seconds = std::max(seconds, double(entry.time) * stream.timeBase.AsDouble());
    return seconds;
}

/// Where an object of an ASF file ends by its own word.
int64_t ReadEndOfObject(CBigFile& file, int64_t start) {
    // An object begins with an id of 16 bytes and its whole size in 8. At the file's end the bytes
    // stay zero and the answer is the start itself. The cap lets two sizes be added one after the
    // other without overflow.
    std::vector<uint8_t> bytes(24);
    file.ReadAtMost(bytes.data(), bytes.size(), start);
    ByteReader in(bytes);
    in.Skip(16);  // object id
    return start + int64_t(std::min<uint64_t>(in.LE64(), INT64_MAX / 4));
}

/// What the File Properties Object of an ASF file says; zeros when it doesn't know, as while recording.
struct ASFProperties {
    int64_t fileSize = 0;
    int64_t dataEnd = 0;  // an index follows, which may be long
    double seconds = 0;
};

// Finds the object by the first 8 bytes of its id within the file's first 64 KB. When it isn't
// there, the search ends behind the last byte, the reads fail, and IsGood leads to zeros.
ASFProperties ReadASFProperties(const TFSSpec& location) {
    constexpr uint8_t kFileProperties[] = {0xA1, 0xDC, 0xAB, 0x8C, 0x47, 0xA9, 0xCF, 0x11};
    constexpr uint32_t kBroadcast = 1;
    CBigFile file(location);
    file.OpenDataFork();
    std::vector<uint8_t> head(1 << 16);
    // Cut to what was read, so that a short file isn't followed by zeros that would pass for
    // fields.
    head.resize(file.ReadAtMost(head.data(), head.size(), 0));
    ByteReader in(head);
    in.Seek(uint64_t(std::ranges::search(head, kFileProperties).begin() - head.begin()));
    in.Skip(40);  // object id, object size, file id
    const auto fileSize = int64_t(in.LE64());
    in.Skip(16);  // creation date, data packets count
    // Counts 100 ns units, while the preroll below counts milliseconds. The play duration includes
    // the preroll: 605,000,000 and 3000 give 60.5 - 3 = 57.5 s.
    const double playDuration = double(in.LE64()) / 1e7;
    in.Skip(8);  // send duration
    const double preroll = double(in.LE64()) / 1e3;
    // With the broadcast flag the sizes and durations in this object aren't valid.
    const bool isKnown = !(in.LE32() & kBroadcast) && in.IsGood();
    if (!isKnown) return {};
    // The header object starts at 0 and the data object right behind it. A header of 5000 bytes
    // and data of 1,000,000 put the data's end at 1,005,000.
    return {fileSize, ReadEndOfObject(file, ReadEndOfObject(file, 0)), playDuration - preroll};
}

/// Where the packets of a RealMedia file end by the word of its headers; 0 when they don't know, as while
/// recording.
int64_t GetStatedEndOfRealMedia(const TFSSpec& location) {
    constexpr int64_t kInaccuracy = 64;  // some writers count a header twice
    // Id, size, version, packet count and the next chunk's place. A DATA chunk that is no larger
    // states no packets.
    constexpr int64_t kChunkHeader = 18;
    constexpr std::string_view kProperties = "PROP";
    CBigFile file(location);
    file.OpenDataFork();
    const auto read = [&](int64_t offset, size_t size) {
        std::vector<uint8_t> bytes(size);
        bytes.resize(file.ReadAtMost(bytes.data(), size, offset));
        return bytes;
    };
    // 64 bytes just suffice: a file header of 18, then the 46 of PROP up to and including the
    // place of the packets.
    const std::vector<uint8_t> head = read(0, 64);
    ByteReader in(head);
    in.Seek(uint64_t(std::ranges::search(head, kProperties).begin() - head.begin()));
    in.Skip(42);  // up to the place of the packets
    const int64_t start = in.BE32();
    const std::vector<uint8_t> chunk = read(start, 8);
    ByteReader packets(chunk);
    const bool isThere = packets.BE32() == FourCC("DATA");
    const int64_t size = packets.BE32();
    // A chunk of 50000 bytes at 1000 gives 50936. If no DATA chunk is at the stated place, the
    // header's word doesn't count.
    return isThere && size > kChunkHeader ? start + size - kInaccuracy : 0;
}

/// Where the length is only the header's word, the last packets correct it. Answers the length that was
/// claimed if the file's end is missing, else 0.
double CorrectDurations(const CFragmentedFile& file, platform::Demuxer& demuxer,
                        std::vector<DemuxerStream>& streams) {
    constexpr double kTolerance = 1;
    const std::string& format = demuxer.GetFormatName();
    const bool isMP4 = format.starts_with("mov"), isASF = format == "asf", isNUT = format == "nut";
    const auto video = std::ranges::find_if(streams, [](const DemuxerStream& stream) {
        return stream.codec.kind == StreamKind::Video && !stream.isAttachedPicture;
    });
    // The way to the last packets leads over a video key frame; without video, or in another
    // container, the stated durations are kept.
    if (video == streams.end() || !(isMP4 || isASF || isNUT || format == "rm")) return 0;
    // Leaves the demuxer at the file's end: whatever needs the first packets has to be done
    // before.
    const LastPackets last = ReadLastPackets(demuxer, video->index);
    double claimed = 0;
    for (DemuxerStream& stream : streams) {
        const double tick = stream.timeBase.AsDouble();
        if (last.ends.empty() || tick <= 0) continue;
        const auto seen = last.ends.find(stream.index);
        // A stream without packets near the end, such as sparse subtitles, is given the latest end
        // of the others in its own ticks. The limit of 1e18 keeps the conversion to an integer in
        // range.
        const int64_t end =
            seen != last.ends.end() ? seen->second : int64_t(std::min(last.seconds / tick, 1e18));
        const int64_t measured = std::max<int64_t>(end - std::max<int64_t>(stream.start, 0), 1);
        const double stated = double(std::max<int64_t>(stream.duration, 0)) * tick;
        // A stated length within a second of the measured one stays; it may be the more exact of
        // the two.
        if (stated > 0 && std::abs(stated - double(measured) * tick) <= kTolerance) continue;
        if (stream.duration != UINT32_MAX) claimed = std::max(claimed, stated);  // all ones mean "unknown"
        stream.duration = measured;
    }
    // From here on the durations are settled, and the question is just whether the old claim
    // points to a missing end. An MP4 file that doesn't break off claims nothing, though its
    // durations may have been corrected.
    if (isMP4 && !file.BreaksOff()) return 0;
    // The claim has to go more than a second beyond what the tables name, since the demuxer may
    // have derived it from those tables.
    if (isMP4 && file.IsFragmented()) return claimed > GetIndexedSeconds(demuxer) + kTolerance ? claimed : 0;
    if (isMP4) return claimed;
    if (isNUT) return 0;  // without an index it only guesses
    if (!isASF) return GetStatedEndOfRealMedia(file.GetLocation()) > 0 ? claimed : 0;
    const auto [statedSize, dataEnd, seconds] = ReadASFProperties(file.GetLocation());
    // Slack for the last packets, which needn't reach the data's end exactly: blocks of 3200 bytes
    // allow 8192 + 6400 = 14592 bytes.
    const int64_t padding = 8192 + 2 * demuxer.GetBlockSize();
    const bool isCut = statedSize > file.GetLocation().GetForkSize() || last.position + padding < dataEnd;
    // The clock of a recorded broadcast may count from anywhere.
    const double start = double(std::max<int64_t>(demuxer.GetStartMicroseconds(), 0)) / 1e6;
    // The start is taken off if it fits into the length: 100 s with a start of 40 gives 60, but
    // with a start of 5000 it stays 100.
    return isCut ? seconds - (seconds > start ? start : 0) : 0;
}

/// Cameras with P2 cards write each channel into a file of its own. The first one is heard, or else the next
/// that can be read.
void AddSeparateAudio(Movie& movie, const TFSSpec& clip) {
    SeparateAudio audio = FindSeparateAudio(clip);
    bool isFirst = true;
    for (const TFSSpec& file : audio.files) {
        const auto demuxer = platform::Demuxer::Open(file.GetPOSIXPath());
        // A file that doesn't open counts as one without streams, so the loop goes on with the
        // next.
        for (const DemuxerStream& stream : demuxer ? demuxer->GetStreams() : std::vector<DemuxerStream>()) {
            if (stream.codec.kind != StreamKind::Audio) continue;
            Track* const track = AddTrack(movie, stream, DataReference::ForFile(file), 0, movie.GetSeconds());
            if (track) track->SetEnabled(std::exchange(isFirst, false));
        }
        // As long as no track was made, the first file that failed is named as missing, unless
        // FindSeparateAudio named one already.
        if (isFirst && audio.missingFile.IsEmpty()) audio.missingFile = file.GetName();
    }
    // Taken from the movie and put back, to keep the damage that was noted before.
    Movie::Damage damage = movie.GetDamage();
    damage.missingAudioFile = audio.missingFile;
    movie.SetDamage(damage);
}

/// Whether any page tells when it ends. Without that nearly all frames would be taken for late, and left out.
bool HasOggTimes(CBigFile& file) {
    // Goes through the file window by window and stops at the first page with a time; a file
    // without any is looked through to its end.
    const auto isTimed = [](const OggPageHeader& page) { return page.end > 0; };
    for (int64_t position = 0; position < file.GetLength(); position += kOggWindow)
        if (std::ranges::any_of(ReadOggPageHeaders(file, position), isTimed)) return true;
    return false;
}

/// A photo that is named like a movie.
bool IsOnePicture(platform::Demuxer& demuxer) {
    // Single images are read by demuxers whose names end in "_pipe". For these few formats up to
    // two packets are used up, and a failure at either means that there is no second picture.
    const std::string& format = demuxer.GetFormatName();
    platform::Packet packet;
    return (format.ends_with("_pipe") || format == "mjpeg" || format == "gif") &&
           (demuxer.Read(packet) != noErr || demuxer.Read(packet) != noErr);
}

}  // namespace

std::unique_ptr<Movie> OpenDemuxedMovie(const TFSSpec& location, const DataReference& source) {
    // Shared, because the demuxer reads through this file while CorrectDurations asks it whether
    // it is fragmented or breaks off.
    const auto file = std::make_shared<CFragmentedFile>(location);
    file->OpenDataFork();
    if (!HasRoomForItsSamples(*file)) ThrowLException(Missing("room for the samples that moov counts"));
    OSStatus status = noErr;
    const auto demuxer = platform::Demuxer::Open(MakeByteSource(file), location.GetPOSIXPath(), {}, &status);
    if (!demuxer) ThrowLException(Missing("known container", status ? status : kErrNoUsableStream));
    if (IsOnePicture(*demuxer)) ThrowLException(Missing("second picture"));

    auto movie = std::make_unique<Movie>(kMovieTimeScale);
    const auto seconds = [](int64_t microseconds) {
        return microseconds == platform::kNoTime ? 0 : double(microseconds) / 1e6;
    };
    const bool isOgg = demuxer->GetFormatName() == "ogg";
    // For an Ogg file with a chain, the chain's streams replace the demuxer's and the movie starts
    // at 0.
    const std::unique_ptr<OggChain> chain = isOgg ? OggChain::Open(location) : nullptr;
    if (isOgg && demuxer->GetDurationMicroseconds() == platform::kNoTime && !HasOggTimes(*file))
        ThrowLException(Missing("times in Ogg"));
    const double start = chain ? 0 : std::max(seconds(demuxer->GetStartMicroseconds()), 0.0),
                 length = seconds(demuxer->GetDurationMicroseconds());
    std::vector<DemuxerStream> streams = chain ? chain->GetStreams() : demuxer->GetStreams();
    const auto kindOf = [](const DemuxerStream& stream) { return stream.codec.kind; };
    // Looking for packets costs time and serves to choose between streams of one kind. Without a
    // choice the set stays empty, and nothing below is switched off for lack of packets.
    const bool hasChoice = std::ranges::count(streams, StreamKind::Video, kindOf) > 1 ||
                           std::ranges::count(streams, StreamKind::Audio, kindOf) > 1;
    const std::set<int> withPackets =
        hasChoice && !chain ? FindStreamsWithPackets(*demuxer) : std::set<int>();
    // Comes after the search for packets, because it jumps to the end, and before the tracks are
    // made, because it changes the durations in streams.
    movie->SetDamage({.statedSeconds = CorrectDurations(*file, *demuxer, streams),
                      .breaksOff = file->IsFragmented() && file->BreaksOff()});
    // Other audio may be silent, or a commentary.
    const auto mainAudio = std::ranges::max_element(streams, {}, [&](const DemuxerStream& stream) {
        // Compared in this order: being audio, having packets, being the default. An audio stream
        // with packets thus wins over a default one without, and among equals the first is taken.
        return std::tuple(stream.codec.kind == StreamKind::Audio, withPackets.contains(stream.index),
                          stream.isDefault);
    });
    // Files for several bit rates hold the same pictures several times.
    const bool holdsVersions = demuxer->GetFormatName() == "asf" || demuxer->GetFormatName() == "rm";
    // The later versions become alternates of this track, so they form one group.
    Track* firstVideo = nullptr;
    for (const DemuxerStream& stream : streams) {
        const StreamKind kind = stream.codec.kind;
        if (kind != StreamKind::Video && kind != StreamKind::Audio && kind != StreamKind::Subtitle) continue;
        Track* const track = AddTrack(*movie, stream, source, start, length);
        const auto isBetter = [&](const DemuxerStream& other) {
            return other.codec.kind == kind && !other.isAttachedPicture && withPackets.contains(other.index);
        };
        // Audio is switched off unless it is the main one. Video is switched off if it had no
        // packets while another video that isn't a cover picture had some.
        const bool isBeside = kind == StreamKind::Audio ? &stream != &*mainAudio
                                                        : kind == StreamKind::Video && !isBetter(stream) &&
                                                              std::ranges::any_of(streams, isBetter);
        if (track && isBeside) track->SetEnabled(false);
        if (!track || kind != StreamKind::Video || !holdsVersions) continue;
        if (firstVideo)
            track->MakeAlternateOf(*firstVideo);
        else
            firstVideo = track;
    }
    if (std::ranges::count(streams, StreamKind::Audio, kindOf) == 0) AddSeparateAudio(*movie, location);
    if (chain) movie->SetDamage(chain->GetDamage());
    if (!movie->GetTrackCount()) ThrowLException(Missing("track with pictures or sound"));
    return movie;
}

int64_t GetStatedSize(const platform::Demuxer& demuxer, const TFSSpec& location) {
    const std::string format = demuxer.GetFormatName();
    int64_t stated = 0;
    if (format == "asf") stated = ReadASFProperties(location).fileSize;
    if (format == "rm") stated = GetStatedEndOfRealMedia(location);
    // The file has to reach at least the furthest packet that the index names.
    if (format == "nut")
        for (const platform::DemuxerStream& stream : demuxer.GetStreams())
            for (const platform::IndexEntry& entry : demuxer.GetIndex(stream.index))
                stated = std::max(stated, entry.position);
    return stated;
}

Track* AddDemuxedAudioTrack(Movie& movie, const TFSSpec& location, OSType format, int ordinal, uint32_t id) {
    const auto demuxer = platform::Demuxer::Open(location.GetPOSIXPath());
    if (!demuxer) return nullptr;
    for (const DemuxerStream& stream : demuxer->GetStreams()) {
        // The order of the conditions matters: ordinal counts down just for audio streams of the
        // wanted format. With ordinal 1 the first match is passed over and the second taken.
        if (stream.codec.kind != StreamKind::Audio || FormatOf(stream.codec) != format || ordinal-- > 0)
            continue;
        return AddTrack(movie, stream, DataReference::ForFile(location), 0, movie.GetSeconds(), id);
    }
    return nullptr;
}

platform::ByteSource MakeByteSource(std::shared_ptr<CBigFile> file, int64_t offset, int64_t length) {
    // Worked out before the file is moved into the function below. It is the length at this
    // moment, whereas the function keeps the full limit, so bytes that are added later can be read
    // as well.
    const int64_t lengthNow = std::min(file->GetLength() - offset, length);
    const auto readAt = [file = std::move(file), offset, length](void* buffer, size_t count,
                                                                 int64_t position) -> int64_t {
        // Positions count from the part's beginning; at or behind its limit nothing is left and 0
        // bytes are answered.
        const auto left = size_t(std::max<int64_t>(length - position, 0));
        // The demuxer expects a result, not an exception, so a failed read is handed over as a
        // status.
        try {
            return left ? int64_t(file->ReadAtMost(buffer, std::min(count, left), offset + position)) : 0;
        } catch (const LException&) {
            return platform::kStatusReadError;
        }
    };
    return {readAt, lengthNow};
}
