#include "platform/codecs/Demuxer.h"

#include "platform/base/Files.h"
#include "platform/codecs/FFmpegFrame.h"
#include "platform/codecs/containers/ASFRecordings.h"
#include "platform/codecs/containers/DVFrames.h"
#include "platform/codecs/containers/MXFIndex.h"
#include "platform/codecs/containers/PacketTimes.h"

extern "C" {
#include <libavformat/avformat.h>
#include <libavutil/display.h>
}

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <deque>
#include <optional>
#include <set>
#include <span>
#include <string_view>
#include <utility>

namespace platform {
namespace {

constexpr int kReadBlock = 256 * 1024;

int32_t StatusFromAVError(int error) {
    switch (error) {
        case AVERROR_EOF:
            return kStatusEndOfFile;
        case AVERROR(ENOENT):
            return kStatusNotFound;
        case AVERROR(ENOMEM):
            return kStatusNoMemory;
        case AVERROR(EIO):
            return kStatusReadError;
        default:
            return kStatusNoUsableStream;
    }
}

/// The names of the formats that are whole in one file, as FFmpeg wants such a list.
const std::string& GetOneFileFormats() {
    static const std::string names = [] {
        constexpr std::string_view kLists[] = {
            "concat", "dash",   "hls",      "image2",      "imf",
            "sdp",    "vobsub", "avisynth", "vapoursynth", "webm_dash_manifest"};
        std::string list;
        void* place = nullptr;
        while (const AVInputFormat* format = av_demuxer_iterate(&place)) {
            if (format->flags & AVFMT_NOFILE || std::ranges::count(kLists, format->name)) continue;
            list += (list.empty() ? "" : ",") + std::string(format->name);
        }
        return list;
    }();
    return names;
}

int RefuseToOpen(AVFormatContext*, AVIOContext**, const char*, int, AVDictionary**) {
    return AVERROR(EPERM);
}

std::string GetText(const AVDictionary* dictionary, const char* key) {
    const AVDictionaryEntry* entry = av_dict_get(dictionary, key, nullptr, 0);
    return entry ? entry->value : std::string();
}

int GetRotation(const AVStream& stream) {
    const std::span<const uint8_t> matrix = GetSideData(stream, AV_PKT_DATA_DISPLAYMATRIX);
    if (matrix.size() < 9 * sizeof(int32_t)) return 0;
    double degrees = av_display_rotation_get(reinterpret_cast<const int32_t*>(matrix.data()));
    if (std::isnan(degrees)) return 0;
    return (int(std::lround(-degrees / 90)) * 90 % 360 + 360) % 360;
}

DemuxerStream DescribeStream(AVFormatContext* format, AVStream& source) {
    DemuxerStream stream;
    stream.index = source.index;
    stream.id = source.id;
    stream.codec = FromAVCodecParameters(*source.codecpar);
    stream.codec.timeBase = stream.timeBase = FromAVRational(source.time_base);
    AVRational aspect = av_guess_sample_aspect_ratio(format, &source, nullptr);
    if (aspect.num > 0) stream.codec.pixelAspect = FromAVRational(aspect);
    stream.frameRate = FromAVRational(source.avg_frame_rate);
    // Without an average, the step of the timestamps serves. Either may only be the container's clock.
    constexpr double kMaxFrameRate = 240;
    const bool isClock = stream.frameRate.AsDouble() > kMaxFrameRate &&
                         av_cmp_q(source.avg_frame_rate, av_inv_q(source.time_base)) == 0;
    if ((stream.frameRate.numerator == 0 || isClock) && av_q2d(source.r_frame_rate) <= kMaxFrameRate)
        stream.frameRate = FromAVRational(source.r_frame_rate);
    stream.start = source.start_time;
    stream.duration = source.duration;
    stream.frameCount = source.nb_frames;
    stream.language = GetText(source.metadata, "language");
    stream.title = GetText(source.metadata, "title");
    stream.isDefault = source.disposition & AV_DISPOSITION_DEFAULT;
    stream.isForced = source.disposition & AV_DISPOSITION_FORCED;
    stream.isAttachedPicture = source.disposition & AV_DISPOSITION_ATTACHED_PIC;
    if (stream.isAttachedPicture && source.attached_pic.size > 0) {
        stream.picture = Packet({source.attached_pic.data, size_t(source.attached_pic.size)});
    }
    stream.rotation = GetRotation(source);
    return stream;
}

/// About. There may be packets of a single byte.
size_t GetMemoryOf(const Packet& packet) {
    constexpr size_t kOverhead = 600;
    return packet.Size() + kOverhead;
}

}  // namespace

struct Demuxer::Implementation {
    AVFormatContext* format = nullptr;
    AVIOContext* io = nullptr;
    ByteSource source;
    int64_t position = 0;
    bool hasReadFailed = false;  // some formats take that for their end
    bool endedInPacket = false;

    std::string formatName;
    std::vector<DemuxerStream> streams;
    std::deque<Packet> readAhead;
    int32_t readAheadStatus = kStatusOK;  // what came behind them
    std::deque<Packet> incomplete;        // without their final times
    size_t incompleteBytes = 0;
    int32_t incompleteStatus = kStatusOK;  // what came behind them
    std::unique_ptr<PacketTimes> times;
    std::optional<DVFrames> dvFrames;     // of such files
    bool pretendsAudio = false;           // so that none is lost
    std::optional<MXFPictures> pictures;  // of a file without an index; the library would only guess

    ~Implementation() {
        avformat_close_input(&format);
        if (io) av_freep(&io->buffer);
        avio_context_free(&io);
    }

    static int Read(void* opaque, uint8_t* buffer, int count) {
        auto& own = *static_cast<Implementation*>(opaque);
        int64_t done = own.source.readAt(buffer, size_t(count), own.position);
        own.hasReadFailed |= done < 0;
        if (done < 0) return AVERROR(EIO);
        if (done == 0) return AVERROR_EOF;
        own.position += done;
        return int(done);
    }

    static int64_t Seek(void* opaque, int64_t offset, int whence) {
        auto& own = *static_cast<Implementation*>(opaque);
        if (whence & AVSEEK_SIZE) return own.source.length;
        switch (whence & ~AVSEEK_FORCE) {
            case SEEK_SET:
                break;
            case SEEK_CUR:
                offset += own.position;
                break;
            case SEEK_END:
                offset += own.source.length;
                break;
            default:
                return AVERROR(EINVAL);
        }
        if (offset < 0) return AVERROR(EINVAL);
        return own.position = offset;
    }

    int32_t Open(const std::string& name, const DemuxerOptions& options) {
        format = avformat_alloc_context();
        if (!format) return kStatusNoMemory;
        format->io_open = RefuseToOpen;
        if (!MakeIO()) return kStatusNoMemory;

        AVDictionary* settings = nullptr;
        av_dict_set(&settings, "protocol_whitelist", "none", 0);
        av_dict_set(&settings, "format_whitelist", GetOneFileFormats().c_str(), 0);
        const AVInputFormat* wanted =
            options.format.empty() ? nullptr : av_find_input_format(options.format.c_str());
        // By this ending alone the library would take any bytes, and decode them.
        const char* const hint = av_match_ext(name.c_str(), "h261") ? "" : name.c_str();
        int error = avformat_open_input(&format, hint, wanted, &settings);
        av_dict_free(&settings);
        // Two DV frames tell all. In a hole the library would find another system.
        if (error >= 0 && std::string_view(format->iformat->name) == "dv") format->probesize = 300'000;
        if (error >= 0 && options.findStreamInfo) error = FindStreamInfo();
        if (error < 0) return StatusFromAVError(error);
        formatName = format->iformat->name;
        times = PacketTimes::Make(*format, source);
        if (formatName == "dv") dvFrames.emplace(*format, source);
        if (formatName == "mxf" && !HasMXFIndex(source)) pictures.emplace(source);
        if (options.findStreamInfo) UnwrapStarts();
        CorrectStarts();
        if (dvFrames && options.findStreamInfo) FindLateAudio();
        CorrectDurations();
        DescribeNewStreams();
        return kStatusOK;
    }

    void UnwrapStarts() {
        for (AVStream* stream : std::span(format->streams, format->nb_streams)) {
            const int64_t start = std::max<int64_t>(times->Unwrap(stream->start_time), 0);
            if (start == std::max<int64_t>(stream->start_time, 0)) continue;
            const int64_t fileStart = av_rescale_q(start, stream->time_base, AV_TIME_BASE_Q);
            const bool isFirst = format->start_time < 0 || fileStart < format->start_time;
            if (isFirst) format->start_time = fileStart;
            stream->start_time = start;
            stream->duration = AV_NOPTS_VALUE;
        }
    }

    /// Of a stream whose start the library doesn't find, it says that it begins with the others, or when its
    /// first picture is decoded. The first packet knows better.
    void CorrectStarts() {
        constexpr size_t kMaxBytes = 16 << 20;
        std::set<int> doubtful;
        for (const AVStream* stream : std::span(format->streams, format->nb_streams)) {
            const bool beginsWithOthers =
                format->start_time > 0 &&
                stream->start_time == av_rescale_q(format->start_time, AV_TIME_BASE_Q, stream->time_base);
            if (IsPlayed(*stream) && stream->codecpar->codec_type == AVMEDIA_TYPE_VIDEO &&
                (beginsWithOthers || times->TellsOnlyDecoding(*stream)))
                doubtful.insert(stream->index);
        }
        for (size_t bytes = 0; !doubtful.empty() && bytes < kMaxBytes;) {
            Packet packet;
            readAheadStatus = ReadNext(packet);
            if (readAheadStatus != kStatusOK) return;
            bytes += GetMemoryOf(packet);
            readAhead.push_back(packet);
            const int64_t time = packet.pts == kNoTime ? packet.dts : packet.pts;
            if (time == kNoTime || packet.discard || !doubtful.erase(packet.stream)) continue;
            AVStream& stream = *format->streams[packet.stream];
            const bool tellsOnlyDecoding = times->TellsOnlyDecoding(stream);
            if (time >= stream.start_time && !tellsOnlyDecoding) continue;
            stream.start_time = std::max<int64_t>(time, 0);
            format->start_time = GetFirstStart();
            if (tellsOnlyDecoding)
                stream.start_time = av_rescale_q(format->start_time, AV_TIME_BASE_Q, stream.time_base);
        }
    }

    /// Not its cover.
    static bool IsPlayed(const AVStream& stream) {
        const AVMediaType kind = stream.codecpar->codec_type;
        return (kind == AVMEDIA_TYPE_VIDEO || kind == AVMEDIA_TYPE_AUDIO) &&
               !(stream.disposition & AV_DISPOSITION_ATTACHED_PIC);
    }

    /// Of pictures and audio, in microseconds.
    int64_t GetFirstStart() const {
        int64_t first = INT64_MAX;
        for (const AVStream* stream : std::span(format->streams, format->nb_streams))
            if (IsPlayed(*stream) && stream->start_time != AV_NOPTS_VALUE)
                first = std::min(first, av_rescale_q(stream->start_time, stream->time_base, AV_TIME_BASE_Q));
        return first;
    }

    /// The first minutes on a tape may have none, and the library announces it when it comes.
    void FindLateAudio() {
        if (format->nb_streams > 1) return;
        const int64_t place = dvFrames->FindAudio();
        if (place < 0 && !dvFrames->MayHideAudio()) return;
        if (place >= 0) ReadPacketAt(place);
        if (format->nb_streams < 2) {
            // Only who reads the whole film knows, and without a stream what he finds would be lost.
            pretendsAudio = true;
            const ByteSource file = source;
            SetSource(dvFrames->PretendAudio());
            ReadPacketAt(0);
            SetSource(file);
        }
        JumpTo(0, 0);
    }

    void ReadPacketAt(int64_t place) {
        if (av_seek_frame(format, 0, place, AVSEEK_FLAG_BYTE) < 0) return;
        dvFrames->NoteJump();
        Packet packet;
        ReadNext(packet);
    }

    void SetSource(const ByteSource& other) {
        source = other;
        io->buf_ptr = io->buf_end = io->buffer;  // what was read ahead is the old one's
    }

    void CorrectDurations() {
        // Of some files it is the time at which they end.
        const bool isWTV = std::string_view(format->iformat->name) == "wtv";
        for (AVStream* stream : std::span(format->streams, format->nb_streams)) {
            if (stream->duration == UINT32_MAX)
                stream->duration = format->duration = AV_NOPTS_VALUE;  // unknown
            if (isWTV && stream->start_time > 0 && stream->duration > stream->start_time)
                stream->duration -= stream->start_time;
        }
        const bool isNUT = format->duration_estimation_method == AVFMT_DURATION_FROM_PTS;
        const bool isKnown = format->start_time > 0 && format->duration != AV_NOPTS_VALUE;
        if ((isNUT || isWTV) && isKnown)
            format->duration = std::max<int64_t>(format->duration - format->start_time, 0);
    }

    /// It may decode first pictures, whose size is bounded as in all decoders.
    int FindStreamInfo() {
        std::vector<AVDictionary*> settings(format->nb_streams);
        for (AVDictionary*& each : settings) av_dict_set_int(&each, "max_pixels", kMaxPicturePixels, 0);
        const int error = avformat_find_stream_info(format, settings.data());
        for (AVDictionary*& each : settings) av_dict_free(&each);
        return error;
    }

    bool MakeIO() {
        auto* buffer = static_cast<uint8_t*>(av_malloc(kReadBlock));
        if (!buffer) return false;
        io = avio_alloc_context(buffer, kReadBlock, 0, this, Read, nullptr,
                                source.length >= 0 ? Seek : nullptr);
        if (!io) av_free(buffer);
        format->pb = io;
        return io;
    }

    /// With its final time, which may stand behind it in the file.
    int32_t ReadNext(Packet& packet) {
        constexpr size_t kMaxBytes = 48 << 20;
        while (incomplete.empty() || (times->AwaitsMore(incomplete.front()) && incompleteBytes < kMaxBytes)) {
            Packet next;
            if (incompleteStatus == kStatusOK) incompleteStatus = ReadFromFile(next);
            if (incompleteStatus != kStatusOK) break;
            incompleteBytes += GetMemoryOf(next);
            incomplete.push_back(std::move(next));
        }
        if (incomplete.empty()) return std::exchange(incompleteStatus, kStatusOK);
        packet = std::move(incomplete.front());
        incomplete.pop_front();
        incompleteBytes -= GetMemoryOf(packet);
        times->Complete(packet);
        return kStatusOK;
    }

    int32_t ReadFromFile(Packet& packet) {
        auto native = std::make_shared<NativePacket>();
        if (!native->packet) return kStatusNoMemory;
        int error;
        int64_t before;
        bool isNoFrame, wasCut = false;
        do {  // some formats give up looking for a packet after a while
            before = avio_tell(io);
            error = av_read_frame(format, native->packet);
            isNoFrame = dvFrames && dvFrames->GoesOn(error, *native->packet, before);
            // Of a packet that the file's end cuts, newer versions of the library only say that it is
            // invalid.
            wasCut |= formatName == "rm" && error == AVERROR_INVALIDDATA && io->eof_reached;
            if (isNoFrame) av_packet_unref(native->packet);
        } while (isNoFrame || (error == AVERROR_INVALIDDATA && avio_tell(io) > before && IsSequential()));
        if (error < 0 && hasReadFailed) return kStatusReadError;
        // The library asks for as much memory as a damaged header says.
        endedInPacket = dvFrames ? error < 0 && dvFrames->IsTorn()
                                 : (wasCut && error < 0) || error == AVERROR(EIO) || error == AVERROR(ENOMEM);
        if (endedInPacket) return kStatusEndOfFile;
        if (error < 0) return StatusFromAVError(error);
        times->Correct(*native->packet);
        packet = NativePacket::Share(std::move(native));
        // This format's packets are read without a look at what follows them. But the library may have looked
        // for more of a short film before.
        packet.damaged |= formatName == "nut" && io->eof_reached &&
                          packet.position + int64_t(packet.Size()) >= source.length;
        return kStatusOK;
    }

    /// Gives what comes from the last key picture on; false when there is none. If the first picture is
    /// known, it has to be that one.
    bool ReadUpTo(int stream, int64_t time, const MXFPictures::Picture* first = nullptr) {
        constexpr size_t kMaxBytes = 256 << 20;
        size_t bytes = 0;
        bool hasKey = false;
        for (bool isThere = false; !isThere && readAheadStatus == kStatusOK;) {
            Packet packet;
            readAheadStatus = ReadNext(packet);
            if (readAheadStatus != kStatusOK) break;
            const int64_t shown = packet.pts == kNoTime ? packet.dts : packet.pts;
            const bool isPicture = packet.stream == stream;
            if (isPicture && first &&
                (packet.position != first->position || int64_t(packet.Size()) != first->size))
                return false;
            if (isPicture) first = nullptr;
            isThere = isPicture && shown > time;
            const bool isKey = isPicture && packet.key && !isThere;
            hasKey |= isKey;
            if (isKey || bytes > kMaxBytes) {
                readAhead.clear();
                bytes = 0;
            }
            bytes += GetMemoryOf(packet);
            readAhead.push_back(std::move(packet));
        }
        return hasKey;
    }

    /// Looks for the key picture ever earlier, and at last reads all from the start.
    int32_t JumpWithoutIndex(int stream, int64_t time) {
        constexpr int64_t kUsualGroup = 16;
        const std::optional<MXFPictures::Picture> last = pictures->Find(time);
        for (int64_t earlier = kUsualGroup; last && earlier < last->number; earlier *= 4) {
            const std::optional<MXFPictures::Picture> from = pictures->Find(last->number - earlier);
            if (!from || av_seek_frame(format, stream, from->position, AVSEEK_FLAG_BYTE) < 0) break;
            ForgetPackets();
            times->NoteJumpTo(from->number, *format->streams[stream]);
            if (ReadUpTo(stream, time, &*from)) return kStatusOK;
        }
        const int32_t status = JumpTo(stream, 0);
        if (status == kStatusOK) ReadUpTo(stream, time);
        return status;
    }

    void ForgetPackets() {
        readAhead.clear();
        readAheadStatus = kStatusOK;
        incomplete.clear();
        incompleteBytes = 0;
        incompleteStatus = kStatusOK;
    }

    int32_t JumpTo(int stream, int64_t time) {
        if (pictures && time > 0) return JumpWithoutIndex(stream, time);
        times->NoteJump();
        if (dvFrames) dvFrames->NoteJump();
        ForgetPackets();
        time = times->Wrap(time);
        if (av_seek_frame(format, stream, time, AVSEEK_FLAG_BACKWARD) >= 0) return kStatusOK;
        const int error = avformat_seek_file(format, stream, INT64_MIN, time, INT64_MAX, 0);
        return error < 0 ? StatusFromAVError(error) : kStatusOK;
    }

    bool IsSequential() const {
        const std::string_view name = format->iformat->name;
        return !name.starts_with("mov") && name != "avi";
    }

    // Some formats announce their streams only when packets of them come.
    void DescribeNewStreams() {
        for (size_t i = streams.size(); i < format->nb_streams; i++) {
            streams.push_back(DescribeStream(format, *format->streams[i]));
            streams.back().mayBeEmpty = pretendsAudio && streams.back().codec.kind == StreamKind::Audio;
        }
    }
};

Demuxer::Demuxer() : implementation_(std::make_unique<Implementation>()) {}
Demuxer::~Demuxer() = default;

std::unique_ptr<Demuxer> Demuxer::Open(const std::string& path, const DemuxerOptions& options,
                                       int32_t* status) {
    const auto file = std::make_shared<InputFile>();
    if (const int error = file->Open(path)) {
        if (status) *status = error == ENOENT ? kStatusNotFound : kStatusReadError;
        return nullptr;
    }
    const auto readAt = [file](void* buffer, size_t count, int64_t position) -> int64_t {
        size_t read = 0;
        return file->ReadAt(buffer, count, position, read) ? int64_t(kStatusReadError) : int64_t(read);
    };
    return Open(ByteSource{readAt, file->GetLength()}, path, options, status);
}

std::unique_ptr<Demuxer> Demuxer::Open(ByteSource source, const std::string& name,
                                       const DemuxerOptions& options, int32_t* status) {
    std::unique_ptr<Demuxer> demuxer(new Demuxer);
    demuxer->implementation_->source = JoinASFRecordings(std::move(source));
    int32_t result = demuxer->implementation_->Open(name, options);
    if (status) *status = result;
    return result == kStatusOK ? std::move(demuxer) : nullptr;
}

const std::string& Demuxer::GetFormatName() const {
    return implementation_->formatName;
}
const std::vector<DemuxerStream>& Demuxer::GetStreams() const {
    return implementation_->streams;
}
int64_t Demuxer::GetDurationMicroseconds() const {
    return implementation_->format->duration;
}
bool Demuxer::IsDurationGuessed() const {
    return implementation_->format->duration_estimation_method != AVFMT_DURATION_FROM_STREAM;
}
bool Demuxer::IsSequential() const {
    return implementation_->IsSequential();
}
int64_t Demuxer::GetBlockSize() const {
    constexpr int64_t kSectorSize = 4096;  // of Windows' television recordings
    return GetFormatName() == "wtv" ? kSectorSize : implementation_->format->packet_size;
}
int64_t Demuxer::GetStartMicroseconds() const {
    return implementation_->format->start_time;
}

void Demuxer::SelectStreams(const std::vector<int>& streams) {
    AVFormatContext& format = *implementation_->format;
    for (unsigned i = 0; i < format.nb_streams; i++) {
        bool wanted = std::ranges::find(streams, int(i)) != streams.end();
        format.streams[i]->discard = wanted ? AVDISCARD_DEFAULT : AVDISCARD_ALL;
    }
}

int32_t Demuxer::Read(Packet& packet) {
    Implementation& own = *implementation_;
    while (!own.readAhead.empty()) {
        packet = std::move(own.readAhead.front());
        own.readAhead.pop_front();
        if (own.format->streams[packet.stream]->discard != AVDISCARD_ALL) return kStatusOK;
    }
    if (own.readAheadStatus != kStatusOK) return std::exchange(own.readAheadStatus, kStatusOK);
    const int32_t status = own.ReadNext(packet);
    if (status != kStatusOK) return status;
    own.DescribeNewStreams();
    if (own.dvFrames)  // each frame has its own
        own.streams[size_t(packet.stream)].codec.sampleRate =
            own.format->streams[packet.stream]->codecpar->sample_rate;
    return status;
}

bool Demuxer::EndedInPacket() const {
    return implementation_->endedInPacket;
}

int32_t Demuxer::Seek(int stream, int64_t time) {
    return implementation_->JumpTo(stream, time);
}

std::vector<IndexEntry> Demuxer::GetIndex(int stream) const {
    std::vector<IndexEntry> index;
    if (stream < 0 || unsigned(stream) >= implementation_->format->nb_streams) return index;
    AVStream* source = implementation_->format->streams[stream];
    int count = avformat_index_get_entries_count(source);
    index.reserve(size_t(std::max(count, 0)));
    for (int i = 0; i < count; i++) {
        const AVIndexEntry* entry = avformat_index_get_entry(source, i);
        if (entry->flags & AVINDEX_DISCARD_FRAME) continue;
        index.push_back({entry->pos, entry->timestamp, entry->size, (entry->flags & AVINDEX_KEYFRAME) != 0});
    }
    return index;
}

}  // namespace platform
