#include "movies/decode/FrameReader.h"

#include "core/Errors.h"
#include "media/bitstream/H264Numbers.h"
#include "movies/decode/LossJudge.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <deque>
#include <functional>
#include <string_view>
#include <utility>

namespace {

/// Files hold the packets of one moment more or less side by side. When one stream has none for so long, it
/// has a hole or has ended, and the others go on without it.
constexpr size_t kMaxWaitingBytes = size_t(48) << 20;
constexpr int64_t kMaxWait = 10 * kReaderTimeScale;

/// Many sources only guess their length: without a cut at the end they are read as long as something comes.
constexpr int64_t kOpenEnd = kMaxReaderTime;
/// Of raw streams nobody knows the length, and they are said to last for a frame. Cuts may lie anywhere.
constexpr int64_t kOneFrame = kReaderTimeScale / 10, kAnyLength = kReaderTimeScale * 10'000'000;

/// What the cuts leave of the source.
struct Piece {
    ReaderTimeRange range;
    int64_t removed;  // before it
};

std::vector<Piece> MakePieces(const std::vector<ReaderTimeRange>& cuts, int64_t duration) {
    std::vector<Piece> pieces;
    int64_t start = 0, removed = 0;
    for (const ReaderTimeRange& cut : cuts) {
        const int64_t cutStart = std::max(cut.start, start), cutEnd = std::max(cut.end, cutStart);
        if (cutStart > start && start < duration) pieces.push_back({{start, cutStart}, removed});
        removed += cutEnd - cutStart;
        start = cutEnd;
    }
    if (start < duration || cuts.empty()) pieces.push_back({{start, kOpenEnd}, removed});
    return pieces;
}

/// With what stands before the first picture, when that is about one picture's length at most, and with the
/// film's beginning when it's missing.
std::vector<ReaderTimeRange> AddCutBeforePictures(std::vector<ReaderTimeRange> cuts, int64_t start,
                                                  int64_t missingStart) {
    constexpr int64_t kMaxLength = kReaderTimeScale / 10;
    if (start > kMaxLength) start = 0;
    start = std::max(start, missingStart);
    if (start <= 0) return cuts;
    if (cuts.empty() || cuts[0].start > start) cuts.insert(cuts.begin(), {0, start});
    cuts[0].start = 0;
    cuts[0].end = std::max(cuts[0].end, start);
    return cuts;
}

/// Where pictures are renewed piece by piece, none comes out until all pieces were: so long before the first
/// one that is wanted decoding has to begin.
int64_t GetRefreshTime(const SourcePacket& packet, double frameRate) {
    const platform::CodecParameters& codec = packet.segment->adapter->GetParameters();
    if (codec.codec != "h264") return 0;
    H264Numbers headers(codec.extradata);
    headers.Add(packet.packet);
    // B pictures aren't counted, and the decoder may begin to count once more at the next such place.
    constexpr uint32_t kPicturesPerCount = 4, kMaxCount = 1 << 16;
    return std::llround(
        double(kPicturesPerCount * std::min(headers.GetInfo().recovery_frame_cnt, kMaxCount)) /
        (frameRate >= 1 ? frameRate : 25) * double(kReaderTimeScale));
}

/// A stream with the packets that were read while another one was wanted.
struct StreamQueue {
    std::unique_ptr<DecodedStream> decoded;
    std::deque<SourcePacket> waiting;
    bool isRead = false;      // no more packets for this piece
    bool isFinished = false;  // nor anything inside the decoder

    bool IsSubtitle() const { return decoded->GetKind() == StreamKind::Subtitle; }
    /// Subtitles come when they come.
    bool IsAwaited() const { return !IsSubtitle() && !isFinished && !decoded->HasItem(); }
};

}  // namespace

struct FrameReader::Implementation {
    std::unique_ptr<PacketSource> source;
    int64_t sourceDuration;
    int64_t missingStart = 0;  // of what the cuts leave
    std::vector<Piece> pieces;
    size_t nextPiece = 0;
    std::vector<StreamQueue> queues;
    size_t waitingBytes = 0;
    int64_t subtitleEnd = 0;  // of the one that came last
    bool isClosed = false;
    OSStatus status = noErr;
    std::atomic<bool> isCancelled = false;

    Implementation(std::unique_ptr<PacketSource> packets, const ReaderOptions& options)
        : source(std::move(packets)),
          sourceDuration(FindDuration(options.cuts)),
          pieces(MakePieces(
              options.fromFirstPicture
                  ? AddCutBeforePictures(options.cuts, GetPictureStart(), source->GetMissingStart())
                  : options.cuts,
              // What a damaged file has lost is wanted, too: its cuts may lie behind what is left.
              sourceDuration > kOneFrame ? std::max(sourceDuration, source->GetDamage().statedEnd)
                                         : kAnyLength)) {
        for (const PacketSource::Stream& stream : source->GetStreams())
            queues.push_back({DecodedStream::Create(stream, options), {}});
        if (!options.fromFirstPicture) return;
        for (const Piece& piece : MakePieces(options.cuts, kOpenEnd))
            missingStart += std::max<int64_t>(
                std::min(piece.range.end, source->GetMissingStart()) - piece.range.start, 0);
    }

    /// The stated one, unless a cut lies behind it and more follows there.
    int64_t FindDuration(const std::vector<ReaderTimeRange>& cuts) {
        constexpr int64_t kRounding = kReaderTimeScale / 100;  // of lengths that people see
        int64_t duration = std::clamp<int64_t>(source->GetDuration(), 0, kOpenEnd);
        if (duration <= kOneFrame) return duration;
        for (const ReaderTimeRange& cut : cuts)
            if (cut.end > duration + kRounding && cut.end < kAnyLength && source->GoesOnAt(cut.end))
                duration = cut.end + kOneFrame;
        return duration;
    }

    int64_t GetDuration() const {
        int64_t duration = 0;
        for (const Piece& piece : pieces)
            duration += std::min(piece.range.end, sourceDuration) - piece.range.start;
        return duration;
    }

    const ReaderStream* Find(StreamKind kind) const {
        for (const PacketSource::Stream& stream : source->GetStreams())
            if (stream.kind == kind) return &stream.info;
        return nullptr;
    }

    int64_t GetPictureStart() const {
        const ReaderStream* const video = Find(StreamKind::Video);
        return video ? video->start : 0;
    }

    std::optional<ReaderItem> Read() {
        while (!isCancelled) {
            StreamQueue* awaited = FindAwaited();
            StreamQueue* first = FindFirstItem();
            if (first && (!awaited || IsHopeless(*awaited))) {
                if (!AwaitsSubtitle()) return TakeItem(*first);
                ReadPacket();
            } else if (awaited)
                Advance(*awaited);
            else if (nextPiece < pieces.size())
                Begin(nextPiece, pieces[nextPiece].range.start);
            else if (!std::exchange(isClosed, true))
                for (StreamQueue& queue : queues) queue.decoded->Close();
            else
                return std::nullopt;
        }
        return std::nullopt;
    }

    void Begin(size_t piece, int64_t start) {
        const Piece& place = pieces[piece];
        nextPiece = piece + 1;
        StartSource({start, place.range.end});
        const bool followsCut = piece > 0 && pieces[piece - 1].removed < place.removed;
        const bool endsInCut = nextPiece < pieces.size() && place.removed < pieces[nextPiece].removed;
        for (StreamQueue& queue : queues)
            queue.decoded->Begin(
                {{start, place.range.end}, place.removed, place.range.start, followsCut, endsInCut});
        if (const int64_t refreshTime = start > 0 ? FindRefreshTime() : 0)
            StartSource({std::max<int64_t>(start - refreshTime, 0), place.range.end});
    }

    void StartSource(const ReaderTimeRange& range) {
        source->Start(range);
        waitingBytes = 0;
        for (StreamQueue& queue : queues) {
            queue.waiting.clear();
            queue.isRead = queue.isFinished = false;
        }
    }

    int64_t FindRefreshTime() {
        const auto video = std::ranges::find(
            queues, StreamKind::Video, [](const StreamQueue& queue) { return queue.decoded->GetKind(); });
        if (video == queues.end()) return 0;
        while (video->waiting.empty() && !video->isRead && !IsHopeless(*video)) ReadPacket();
        return video->waiting.empty()
                   ? 0
                   : GetRefreshTime(video->waiting.front(), Find(StreamKind::Video)->frameRate);
    }

    size_t FindPiece(int64_t time) const {
        size_t piece = 0;
        while (piece + 1 < pieces.size() && pieces[piece + 1].range.start - pieces[piece + 1].removed <= time)
            ++piece;
        return piece;
    }

    void Seek(int64_t time) {
        for (StreamQueue& queue : queues) queue.decoded->Reset();
        subtitleEnd = 0;
        if (pieces.empty()) return;
        const size_t piece = FindPiece(time);
        isClosed = false;
        const ReaderTimeRange& range = pieces[piece].range;
        Begin(piece, std::clamp(time + pieces[piece].removed, range.start, range.end));
    }

    /// What lies in one place only may be an advertisement.
    platform::CodedShape FindLaterShape(int places) {
        constexpr std::string_view kCodecs[] = {"h264", "hevc", "mpeg1video", "mpeg2video", "mpeg4",
                                                "vp8",  "vp9",  "av1",        "flv1"};
        const ReaderStream* const video = Find(StreamKind::Video);
        const int64_t duration = GetDuration();
        if (!video || std::ranges::find(kCodecs, video->codec.codec) == std::end(kCodecs) ||
            duration <= kOneFrame)
            return {};
        std::vector<int64_t> times;
        for (int64_t i = 0; i <= places; ++i) {
            const int64_t time = duration / (places + 1) * i;
            times.push_back(time + pieces[FindPiece(time)].removed);
        }
        std::vector<platform::CodedShape> shapes = source->ReadShapes(times);
        if (shapes.size() < 3) return {};
        const auto getPixelAspect = [](const platform::CodedShape& shape) {
            return shape.pixelAspect > 0 ? shape.pixelAspect : 1;
        };
        std::ranges::nth_element(shapes.begin() + 1, shapes.begin() + 2, shapes.end(), std::greater(),
                                 [&](const platform::CodedShape& shape) {
                                     return shape.width * getPixelAspect(shape) * shape.height;
                                 });
        const platform::CodedShape& first = shapes[0];
        platform::CodedShape& later = shapes[2];
        if (video->displayAspect > 0 && first.width > 0) {  // of the first picture; corrects all
            const double aspect = video->rotation % 180 ? 1 / video->displayAspect : video->displayAspect;
            later.pixelAspect =
                getPixelAspect(later) * aspect * first.height / (first.width * getPixelAspect(first));
        }
        return later;
    }

    bool HasStereo() {
        constexpr int kPlaces = 8;
        const ReaderStream* const audio = Find(StreamKind::Audio);
        if (!audio || audio->codec.codec.starts_with("pcm")) return false;  // which is what its header says
        for (int i = 0; i < kPlaces; ++i)
            if (IsStereo(source->ReadNear(double(i) / kPlaces, StreamKind::Audio), audio->format))
                return true;
        return false;
    }

    static bool IsStereo(const std::vector<SourcePacket>& packets, OSType format) {
        if (packets.empty()) return false;
        const SourceSegment& segment = *packets.front().segment;
        const auto decoder = OpenAudioDecoder(*segment.adapter, segment.format ? segment.format : format);
        bool isStereo = false;
        for (auto packet = packets.begin(); decoder && !isStereo && packet != packets.end(); ++packet) {
            for (const platform::Packet& part : segment.adapter->Convert(packet->packet)) decoder->Send(part);
            for (platform::AudioFrame frame; decoder->Receive(frame) == platform::DecodeResult::Done;)
                isStereo |= frame.channels > 1;
        }
        segment.adapter->Flush();
        return isStereo;
    }

    ReaderLoss GetLoss() const {
        std::vector<DecodedStream*> streams;
        for (const StreamQueue& queue : queues) streams.push_back(queue.decoded.get());
        const int64_t end = pieces.empty() ? 0 : pieces.back().range.end;
        ReaderLoss loss = JudgeLoss(source->GetDamage(), streams, end);
        for (StreamLoss* stream : {&loss.video, &loss.audio}) {
            if (stream->statedTime == 0) continue;
            stream->statedTime += missingStart;
            stream->lostTime += missingStart;
        }
        return loss;
    }

private:
    StreamQueue* FindAwaited() {
        const auto queue = std::ranges::find_if(queues, &StreamQueue::IsAwaited);
        return queue == queues.end() || nextPiece == 0 ? nullptr : &*queue;
    }

    /// Movies in fragments have them behind the pictures that they lie on.
    bool AwaitsSubtitle() const {
        constexpr int64_t kMostBehind = 2 * kReaderTimeScale;
        const auto queue = std::ranges::find_if(queues, &StreamQueue::IsSubtitle);
        return queue != queues.end() && !queue->isRead && !queue->decoded->HasItem() &&
               !IsHopeless(*queue, kMostBehind);
    }

    StreamQueue* FindFirstItem() {
        const bool awaitsPicture = !isClosed && std::ranges::any_of(queues, [](const StreamQueue& queue) {
            return queue.decoded->GetKind() == StreamKind::Video && !queue.decoded->HasItem();
        });
        StreamQueue* first = nullptr;
        for (StreamQueue& queue : queues) {
            if (!queue.decoded->HasItem()) continue;
            if (queue.IsSubtitle() && awaitsPicture) continue;  // it may lie on that one
            // Of one moment subtitles come first, so that the picture can show them.
            const bool earlier = !first || queue.decoded->GetItemTime() < first->decoded->GetItemTime();
            const bool goesFirst =
                first && queue.IsSubtitle() && queue.decoded->GetItemTime() == first->decoded->GetItemTime();
            if (earlier || goesFirst) first = &queue;
        }
        return first;
    }

    ReaderItem TakeItem(StreamQueue& queue) {
        if (queue.decoded->GetKind() == StreamKind::Video) {
            SplitWhereSubtitlesChange(queue);
            // Files have 32 bits for the length of a picture, which some clocks fill in half a day.
            constexpr int64_t kLongest = 3600 * kReaderTimeScale;
            const int64_t start = queue.decoded->GetItemTime(), end = queue.decoded->GetItemEnd();
            if (end - start > kLongest) queue.decoded->SplitItem(start + kLongest, end);
        }
        ReaderItem item = queue.decoded->TakeItem();
        if (queue.IsSubtitle()) subtitleEnd = item.time + item.duration;
        return item;
    }

    /// Players hold the last picture while there is audio.
    int64_t GetHeldUntil(const StreamQueue& video) const {
        const int64_t end = video.decoded->GetItemEnd();
        if (!video.isFinished || !video.decoded->HasOneItem() || nextPiece < pieces.size()) return end;
        const Piece& last = pieces.back();
        return std::max(end, std::min(sourceDuration, last.range.end) - last.removed);
    }

    /// Subtitles are drawn on pictures, and many may come and go under one that is shown for long.
    void SplitWhereSubtitlesChange(const StreamQueue& video) {
        constexpr int64_t kShortest = kReaderTimeScale / 10;
        const auto subtitles = std::ranges::find_if(queues, &StreamQueue::IsSubtitle);
        DecodedStream& pictures = *video.decoded;
        const int64_t start = pictures.GetItemTime(), heldUntil = GetHeldUntil(video);
        if (subtitles == queues.end() || heldUntil - start < 2 * kShortest) return;
        const DecodedStream& next = *subtitles->decoded;
        while (!next.HasItem() && !subtitles->isRead && !IsHopeless(*subtitles)) ReadPacket();
        int64_t change = next.HasItem()      ? next.GetItemTime()
                         : subtitles->isRead ? heldUntil
                                             : start + kMaxWait / 2;
        if (subtitleEnd > start) change = std::min(change, subtitleEnd);
        change = std::max(change, start + kShortest);
        if (change <= heldUntil - kShortest)
            pictures.SplitItem(change, std::max(pictures.GetItemEnd(), change + kShortest));
    }

    bool IsHopeless(const StreamQueue& awaited, int64_t maxWait = kMaxWait) const {
        if (!awaited.waiting.empty() || awaited.isRead) return false;
        if (waitingBytes > kMaxWaitingBytes) return true;
        return std::ranges::any_of(queues, [maxWait](const StreamQueue& queue) {
            if (queue.waiting.empty() || queue.waiting.front().packet.dts == platform::kNoTime) return false;
            return queue.waiting.back().packet.dts > queue.waiting.front().packet.dts + maxWait;
        });
    }

    /// One step towards the queue's next item.
    void Advance(StreamQueue& queue) {
        if (!queue.waiting.empty()) {
            const SourcePacket packet = std::move(queue.waiting.front());
            queue.waiting.pop_front();
            waitingBytes -= packet.packet.Size();
            queue.decoded->Decode(packet);
        } else if (queue.isRead) {
            queue.decoded->Finish();
            queue.isFinished = true;
        } else {
            ReadPacket();
        }
    }

    void ReadPacket() {
        SourcePacket packet;
        if (!source->Read(packet)) {
            for (StreamQueue& queue : queues) queue.isRead = true;
            return;
        }
        StreamQueue& queue = queues[packet.stream];
        if (packet.isEnd) {
            queue.isRead = true;
            if (packet.packet.pts != platform::kNoTime) queue.decoded->SetNext(packet.packet.pts);
        } else if (queue.IsSubtitle()) {
            queue.decoded->Decode(packet);
        } else {
            waitingBytes += packet.packet.Size();
            queue.waiting.push_back(std::move(packet));
        }
    }
};

FrameReader::FrameReader(std::unique_ptr<Implementation> implementation)
    : implementation_(std::move(implementation)) {}
FrameReader::~FrameReader() = default;

std::unique_ptr<FrameReader> FrameReader::Open(const Movie& movie, const ReaderOptions& options) {
    return std::unique_ptr<FrameReader>(
        new FrameReader(std::make_unique<Implementation>(MakeMovieSource(movie, options), options)));
}

std::unique_ptr<FrameReader> FrameReader::Open(const MPEGSource& source, const ReaderOptions& options) {
    return std::unique_ptr<FrameReader>(
        new FrameReader(std::make_unique<Implementation>(MakeMPEGSource(source, options), options)));
}

const ReaderStream* FrameReader::GetVideo() const {
    return implementation_->Find(StreamKind::Video);
}
const ReaderStream* FrameReader::GetAudio() const {
    return implementation_->Find(StreamKind::Audio);
}
const ReaderStream* FrameReader::GetSubtitle() const {
    return implementation_->Find(StreamKind::Subtitle);
}

int64_t FrameReader::GetDuration() const {
    return implementation_->GetDuration();
}

platform::CodedShape FrameReader::FindLaterShape(int places) try {
    return implementation_->FindLaterShape(places);
} catch (const LException&) {
    return {};  // reading will tell
}

bool FrameReader::HasStereo() try { return implementation_->HasStereo(); } catch (const LException&) {
    return false;
}

std::optional<ReaderItem> FrameReader::Read() try {
    if (implementation_->status) return std::nullopt;
    return implementation_->Read();
} catch (const LException& error) {
    implementation_->status = error.GetCode();
    return std::nullopt;
} catch (const std::bad_alloc&) {
    implementation_->status = kErrNoMemory;
    return std::nullopt;
}

void FrameReader::Seek(int64_t time) try { implementation_->Seek(time); } catch (const LException& error) {
    implementation_->status = error.GetCode();
}

ReaderLoss FrameReader::GetLoss() const {
    return implementation_->GetLoss();
}

AudioEnd FrameReader::GetAudioEnd() const {
    for (const StreamQueue& queue : implementation_->queues)
        if (queue.decoded->GetKind() == StreamKind::Audio) return queue.decoded->GetAudioEnd();
    return {};
}

OSStatus FrameReader::GetStatus() const {
    return implementation_->isCancelled ? kErrCancelled : implementation_->status;
}

void FrameReader::Cancel() {
    implementation_->isCancelled = true;
}
