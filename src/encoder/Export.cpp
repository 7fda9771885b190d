#include "encoder/Export.h"

#include "core/Errors.h"
#include "encoder/BoundedQueue.h"
#include "encoder/audio/AudioEncoder.h"
#include "encoder/audio/SurroundTrack.h"
#include "encoder/presets/BitRates.h"
#include "encoder/video/EncodingPreview.h"
#include "encoder/video/Thumbnail.h"
#include "encoder/video/VideoEncoder.h"
#include "media/mp4/MP4MetadataAtom.h"
#include "platform/base/FileCalls.h"
#include "platform/base/FileWatch.h"
#include "platform/base/Log.h"
#include "platform/base/ReadCancellation.h"
#include "platform/base/Threads.h"

extern "C" {
#include <libavutil/imgutils.h>
#include <libavutil/mathematics.h>
}

#include <algorithm>
#include <atomic>
#include <thread>
#include <utility>

namespace {

enum Track : size_t { kPictures, kAudio, kSurround, kTrackCount };

/// What the calling thread gets to write.
struct Plan {
    int64_t duration;  // of the whole output, in reader's time
    double frameRate;
};
struct TrackStart {
    Track track;
    MP4TrackInfo info;
};
struct Sample {
    Track track;
    MP4Sample sample;
};
struct TrackEnd {
    Track track;
};
using Message = std::variant<Plan, TrackStart, Sample, TrackEnd>;

/// A source's stream begins at this time of the output, or an item of it follows.
struct SourceStart {
    ReaderStream stream;
    int64_t time;
    bool hasStereo = false;  // of the first source; maybe later on
};
using Task = std::variant<SourceStart, ReaderItem>;

/// Of a picture in a queue: 1 up to 4K, 2 for 8K.
size_t GetWeight(const AVFrame* picture) {
    constexpr int kUnit = 32 << 20;
    if (!picture) return 1;
    const int size =
        av_image_get_buffer_size(AVPixelFormat(picture->format), picture->width, picture->height, 1);
    return 1 + size_t(std::max(size, 0)) / kUnit;
}

/// How large a source's pictures get, as they are shown.
struct SourceShape {
    platform::CodedShape shape;
    int64_t duration;

    double GetWidth() const { return shape.width * (shape.pixelAspect > 0 ? shape.pixelAspect : 1); }
    double GetArea() const { return GetWidth() * shape.height; }
    bool HasShapeOf(const SourceShape& other) const {
        return shape.height == other.shape.height && std::abs(GetWidth() - other.GetWidth()) < 1;
    }
};

SourceShape FindShape(FrameReader& reader, bool isJoined) {
    const ReaderStream* const video = reader.GetVideo();
    if (!video) return {};
    const platform::CodecParameters& codec = video->codec;
    // A card may hold a hundred clips, of which each look reads some megabytes.
    platform::CodedShape shape = reader.FindLaterShape(isJoined ? 2 : 5);
    // The first picture tells it better than the container, but of one source only.
    if (shape.width == 0 && isJoined) shape = {codec.width, codec.height};
    if (video->rotation % 180 != 0) {
        std::swap(shape.width, shape.height);
        if (shape.pixelAspect > 0) shape.pixelAspect = 1 / shape.pixelAspect;
    }
    if (shape.pixelAspect <= 0 && video->displayAspect > 0 && shape.width > 0)
        shape.pixelAspect = video->displayAspect * shape.height / shape.width;
    return {shape, reader.GetDuration()};
}

/// The largest that lasts for a third of the time: a title in front doesn't make joined films small, nor a
/// short clip among them large.
platform::CodedShape ChooseUsualShape(const std::vector<SourceShape>& sources) {
    std::vector<SourceShape> shapes;  // each once, with the time of all sources that have it
    int64_t total = 0, passed = 0;
    for (const SourceShape& source : sources) {
        total += source.duration;
        const auto same =
            std::ranges::find_if(shapes, [&](const SourceShape& each) { return each.HasShapeOf(source); });
        if (same == shapes.end())
            shapes.push_back(source);
        else
            same->duration += source.duration;
    }
    // Upright clips are as large as those that aren't.
    std::ranges::stable_sort(shapes, std::greater(), [](const SourceShape& each) {
        return std::pair(std::llround(each.GetArea()), each.duration);
    });
    const auto usual = std::ranges::find_if(
        shapes, [&](const SourceShape& each) { return (passed += each.duration) >= total / 3; });
    return usual == shapes.end() ? platform::CodedShape() : usual->shape;
}

class Export {
public:
    Export(const ExportOrder& order, KavelExportReport& report)
        : order_(order), report_(report), preview_(order.previewProc), frameProc_(order.frameProc) {}

    OSStatus Run();

private:
    /// Makes a reader known for as long as it is read, so that it can be cancelled.
    class ReaderInUse {
    public:
        ReaderInUse(Export& owner, FrameReader& reader) : owner_(owner) { Set(&reader); }
        ~ReaderInUse() { Set(nullptr); }
        ReaderInUse(const ReaderInUse&) = delete;

    private:
        void Set(FrameReader* reader) {
            std::lock_guard lock(owner_.mutex_);
            owner_.reader_ = reader;
        }
        Export& owner_;
    };

    void Start(void (Export::*work)());
    void Fail(OSStatus status);
    void CancelReading();

    // Each on a thread of its own.
    void ReadSources();
    void PreparePictures();
    void EncodePictures();
    void EncodeAudio();

    std::unique_ptr<FrameReader> MakePlan();
    int64_t ReadSource(FrameReader& reader, int64_t start, size_t pieces);
    void EndFrameProc();
    bool Deliver(ReaderItem item);
    void EndTrack(Track track);

    // On the calling thread.
    void WriteOutput();
    bool WaitForCover(std::chrono::milliseconds time) const;
    void Write(Plan& plan);
    void Write(TrackStart& start);
    void Write(Sample& sample);
    void Write(TrackEnd& end) { writer_->EndTrack(end.track); }
    OSStatus Report(MovieProgressMessage message);

    const ExportOrder& order_;
    KavelExportReport& report_;  // what it says of the sources is the reading thread's
    EncodingPreview preview_;
    KavelFrameProc frameProc_;           // until it has had enough
    std::vector<ExportSource> sources_;  // known before the first frame

    // A few pictures are enough to keep everybody busy; many would take more memory than the encoder itself.
    BoundedQueue<Task> decodedPictures_{3};
    BoundedQueue<Task> decodedAudio_{64};
    struct Prepared {
        FramePtr picture;
        PictureFormat format;
    };
    BoundedQueue<Prepared> preparedPictures_{12};  // now and then the encoder takes none for 0.1 s
    BoundedQueue<Message> messages_{256};
    std::atomic<int> openTracks_ = kTrackCount;

    std::vector<std::thread> threads_;
    std::atomic<OSStatus> status_ = noErr;
    std::atomic<bool> finishEarly_ = false, hasFailed_ = false;
    std::mutex mutex_;
    FrameReader* reader_ = nullptr;    // see ReaderInUse; guarded by the mutex
    bool found_[kTrackCount] = {};     // what the sources have
    platform::CodedShape usualShape_;  // of their pictures; known before the first one
    SurroundTrack surround_;
    std::optional<uint32_t> audioLanguage_;  // of the first source that has audio

    Thumbnail thumbnail_;
    std::unique_ptr<MP4Writer> writer_;
    double duration_ = 0;  // of the whole output, in seconds
    double written_ = 0;
    int32_t timeScales_[kTrackCount] = {};
    int32_t framesEncoded_ = 0;
};

OSStatus Export::Run() {
    if (const OSStatus answer = Report(movieProgressOpen)) return answer;
    const OSStatus status = CatchStatus("export", [&] {
        Start(&Export::ReadSources);
        Start(&Export::PreparePictures);
        Start(&Export::EncodePictures);
        Start(&Export::EncodeAudio);
        WriteOutput();
    });
    if (status != noErr) Fail(status);
    if (status_ != noErr) writer_ = nullptr;  // a dead disk may hold the reading thread for ever
    for (std::thread& thread : threads_) thread.join();
    if (status_ != noErr) return status_;
    if (report_.output.IsValid()) thumbnail_.WriteBeside(report_.output);
    Report(movieProgressClose);
    return finishEarly_ ? kErrEndOfFile : noErr;
}

void Export::Start(void (Export::*work)()) {
    threads_.emplace_back(
        [this, work, film = platform::LogSubject::Get(), calls = platform::FileCalls::Get()] {
            const platform::LogSubject subject(film);
            const platform::FileCalls::Scope scope(calls);
            if (const OSStatus status = CatchStatus("export", [&] { (this->*work)(); })) Fail(status);
        });
}

/// The first failure counts; all threads end as soon as they can.
void Export::Fail(OSStatus status) {
    OSStatus none = noErr;
    status_.compare_exchange_strong(none, status);
    hasFailed_ = true;
    CancelReading();
    decodedPictures_.Stop();
    decodedAudio_.Stop();
    preparedPictures_.Stop();
    messages_.Stop();
}

void Export::CancelReading() {
    std::lock_guard lock(mutex_);
    if (reader_) reader_->Cancel();
}

// ---- Reading ----

void Export::ReadSources() {
    // The decoders' threads inherit it, and use what the encoder leaves idle: it is the one that ends last.
    platform::SetThreadPriority(platform::ThreadPriority::kLow);
    const platform::ReadCancellation cancellation(hasFailed_);  // opening may mean indexing a whole file
    const platform::FileWatch watch;
    sources_ = order_.findSources();
    std::unique_ptr<FrameReader> reader = MakePlan();
    // Nobody waits for what no source has.
    if (!found_[kPictures]) decodedPictures_.Close();
    if (!found_[kAudio]) decodedAudio_.Close();
    if (!found_[kSurround]) EndTrack(kSurround);
    int64_t time = 0;
    AudioEnd audioEnd;
    for (const ExportSource& source : sources_) {
        if (finishEarly_ || status_ != noErr) break;
        ReaderOptions options = source.options;
        options.audioBefore = std::move(audioEnd);
        if (!reader) reader = source.open(options);
        time = ReadSource(*reader, time, source.pieces);
        audioEnd = reader->GetAudioEnd();
        reader.reset();
        EndFrameProc();
    }
    for (const std::string& path : watch.GetChangedFiles()) report_.changedFiles.emplace_back(path);
    for (const std::string& path : watch.GetUnreadableFiles()) report_.unreadableFiles.emplace_back(path);
    EndFrameProc();
    decodedPictures_.Close();
    decodedAudio_.Close();
    if (found_[kSurround]) EndTrack(kSurround);
}

/// Opens every source once, so that one that can't be read is found out before hours of work. The first one's
/// reader is kept.
std::unique_ptr<FrameReader> Export::MakePlan() {
    std::unique_ptr<FrameReader> first;
    Plan plan{};
    std::vector<SourceShape> shapes;
    for (const ExportSource& source : sources_) {
        std::unique_ptr<FrameReader> reader = source.open(source.options);
        plan.duration += reader->GetDuration();
        shapes.push_back(FindShape(*reader, sources_.size() > 1));
        const ReaderStream* audio = reader->GetAudio();
        found_[kPictures] |= reader->GetVideo() != nullptr;
        found_[kAudio] |= audio != nullptr;
        found_[kSurround] |= audio && source.options.audioPackets && SurroundTrack::Takes(*audio);
        if (first) continue;
        first = std::move(reader);
        if (const ReaderStream* video = first->GetVideo()) plan.frameRate = video->frameRate;
    }
    usualShape_ = ChooseUsualShape(shapes);
    messages_.Push(plan);
    return first;
}

/// Answers when the source ends in the output.
int64_t Export::ReadSource(FrameReader& reader, int64_t start, size_t pieces) {
    const ReaderInUse use(*this, reader);
    if (const ReaderStream* video = reader.GetVideo()) decodedPictures_.Push(SourceStart{*video, start});
    if (const ReaderStream* audio = reader.GetAudio()) {
        if (!audioLanguage_) audioLanguage_ = audio->language;
        decodedAudio_.Push(SourceStart{*audio, start, start == 0 && reader.HasStereo()});
    }
    int64_t end = start;
    bool hasFrames = false, isHeard = false, hasSubtitles = false;
    while (!finishEarly_) {
        std::optional<ReaderItem> item = reader.Read();
        if (!item) break;
        if (frameProc_ && !frameProc_(reader.GetVideo(), &*item)) frameProc_ = nullptr;
        item->time += start;
        hasFrames |= item->kind == ReaderItem::Kind::kPicture;
        isHeard |= item->kind == ReaderItem::Kind::kAudio;
        hasSubtitles |= item->subtitle != nullptr;
        if (item->kind != ReaderItem::Kind::kSubtitle) end = std::max(end, item->time + item->duration);
        if (!Deliver(std::move(*item))) break;
    }
    if (finishEarly_ || status_ != noErr) return end;
    if (reader.GetStatus() != noErr) ThrowLException(reader.GetStatus());
    if (reader.GetVideo() && !hasFrames && reader.GetDuration() > 0) ThrowLException(kErrNoUsableStream);
    const ReaderLoss loss = reader.GetLoss();
    // A picture from before a hole, which is held, is no film.
    if (loss.video.statedTime > 0 && loss.video.lostTime >= loss.video.statedTime)
        ThrowLException(kErrNoUsableStream);
    const bool isLongEnough = reader.GetDuration() > kReaderTimeScale;  // to miss its sound
    const auto seconds = [](int64_t time) { return double(time) / kReaderTimeScale; };
    platform::Log("lost ", seconds(loss.video.lostTime), " of ", seconds(loss.video.statedTime),
                  " s of video, spoiled ", seconds(loss.video.spoiledTime), " s, lost ",
                  seconds(loss.audio.lostTime), " of ", seconds(loss.audio.statedTime), " s of audio");
    report_.sources.push_back(
        {.pieces = pieces,
         .video = {seconds(loss.video.statedTime), seconds(loss.video.lostTime),
                   seconds(loss.video.spoiledTime)},
         .audio = {seconds(loss.audio.statedTime), seconds(loss.audio.lostTime)},
         .breakSeconds = seconds(loss.breakTime),
         .gapSeconds = seconds(loss.gapTime),
         .pauseSeconds = seconds(loss.pauseTime),
         .hasAudio = reader.GetAudio() && !loss.isAudioUndecodable,
         .hidesAudio = reader.GetAudio() && !loss.isAudioUndecodable && !isHeard && isLongEnough,
         .lacksSubtitles = loss.lacksSubtitles,
         .hidesSubtitles = reader.GetSubtitle() && !hasSubtitles});
    return end;
}

void Export::EndFrameProc() {
    if (frameProc_) std::exchange(frameProc_, nullptr)(nullptr, nullptr);
}

/// False when nobody wants more.
bool Export::Deliver(ReaderItem item) {
    if (item.kind == ReaderItem::Kind::kAudio) return decodedAudio_.Push(std::move(item));
    if (item.kind != ReaderItem::Kind::kAudioPacket) {
        const size_t weight = GetWeight(platform::GetAVFrame(item.picture));
        return decodedPictures_.Push(std::move(item), weight);
    }
    if (!found_[kSurround]) return true;
    if (!surround_.IsStarted()) {
        std::optional<MP4TrackInfo> info = surround_.Start(item.packet, audioLanguage_.value_or(0));
        if (!info) return true;
        messages_.Push(TrackStart{kSurround, std::move(*info)});
    }
    std::optional<MP4Sample> sample = surround_.Place(item);
    return !sample || messages_.Push(Sample{kSurround, std::move(*sample)});
}

// ---- Pictures and audio ----

void Export::PreparePictures() {
    VideoFilterPipeline pipeline(order_.params, [this](FramePtr picture, const PictureFormat& format) {
        const size_t weight = GetWeight(picture.get());
        preparedPictures_.Push({std::move(picture), format}, weight);
    });
    int64_t start = 0;  // of a joined source that has shown no picture yet
    while (std::optional<Task> task = decodedPictures_.Pop()) {
        if (const SourceStart* source = std::get_if<SourceStart>(&*task)) {
            pipeline.BeginSource(source->stream, usualShape_);
            start = source->time;
            continue;
        }
        ReaderItem& item = std::get<ReaderItem>(*task);
        if (start > 0 && item.kind == ReaderItem::Kind::kPicture) {
            // Its sound may begin before its pictures, and isn't heard over the source before.
            item.duration += item.time - start;
            item.time = std::exchange(start, 0);
        }
        pipeline.Add(item);
    }
    pipeline.Finish();
    preparedPictures_.Close();
}

void Export::EncodePictures() {
    const bool wantsThumbnail = order_.params.baseCode == int32_t(FourCC("PspH"));
    std::unique_ptr<VideoEncoder> encoder;
    while (std::optional<Prepared> next = preparedPictures_.Pop()) {
        if (!encoder) {
            const PictureFormat& format = next->format;
            const PictureShape shape{.width = format.width, .height = format.height};
            const VideoQuality quality{.choice = order_.encoderChoice,
                                       .profile = order_.params.profile,
                                       .bitRate = GetVideoBitRate(order_.params, shape, format.frameRate),
                                       .buffer = order_.params.videoBuffer * 1000LL};
            encoder = std::make_unique<VideoEncoder>(format, quality, [this](MP4Sample sample) {
                messages_.Push(Sample{kPictures, std::move(sample)});
            });
            messages_.Push(TrackStart{kPictures, encoder->GetTrack()});
        }
        preview_.Offer(*next->picture);
        if (wantsThumbnail)
            thumbnail_.Offer(*next->picture, double(next->picture->pts) / next->format.timeScale);
        encoder->Encode(std::move(next->picture));
    }
    if (status_ != noErr) return;
    if (encoder) encoder->Finish();
    EndTrack(kPictures);
}

void Export::EncodeAudio() {
    std::unique_ptr<AudioEncoder> encoder;
    int64_t start = 0;
    SourceStart first;
    const auto fill = [&] {
        encoder->FillUpTo(av_rescale(start, encoder->GetSampleRate(), kReaderTimeScale));
    };
    while (std::optional<Task> task = decodedAudio_.Pop()) {
        if (const SourceStart* source = std::get_if<SourceStart>(&*task)) {
            start = source->time;
            if (!encoder) first = *source;
            if (encoder) fill();
            continue;
        }
        const platform::AudioFrame& samples = std::get<ReaderItem>(*task).audioFrame;
        if (!encoder) {
            const bool joins = sources_.size() > 1;  // whatever comes later fits into two channels
            const int channels = joins || first.hasStereo ? 2 : samples.channels;
            encoder = std::make_unique<AudioEncoder>(joins ? 48000 : samples.sampleRate, channels,
                                                     GetAudioBitRate(order_.params, channels),
                                                     [this](MP4Sample sample) {
                                                         messages_.Push(Sample{kAudio, std::move(sample)});
                                                     });
            messages_.Push(TrackStart{kAudio, encoder->GetTrack(first.stream.language)});
            fill();
        }
        encoder->Encode(samples);
    }
    if (status_ != noErr) return;
    if (encoder) encoder->Finish();
    EndTrack(kAudio);
}

void Export::EndTrack(Track track) {
    messages_.Push(TrackEnd{track});
    if (--openTracks_ == 0) messages_.Close();
}

// ---- The calling thread ----

bool Export::WaitForCover(std::chrono::milliseconds time) const {
    return writer_ || !order_.coverArt.valid() || order_.coverArt.wait_for(time) == std::future_status::ready;
}

void Export::WriteOutput() {
    constexpr auto kMaxSilence = std::chrono::milliseconds(50);
    // The room for the header depends on the cover; the other threads don't wait for it.
    std::vector<Message> held;
    while (status_ == noErr) {
        std::optional<Message> message = messages_.PopWithin(kMaxSilence);
        const bool isAtEnd = !message && messages_.IsAtEnd();
        if (message) held.push_back(std::move(*message));
        if (WaitForCover(isAtEnd ? kMaxSilence : std::chrono::milliseconds(0))) {
            for (Message& each : held) std::visit([this](auto& content) { Write(content); }, each);
            held.clear();
            if (isAtEnd) break;
        }
        const OSStatus answer = Report(movieProgressUpdatePercent);
        if (answer == noErr) continue;
        if (answer != kErrEndOfFile) return Fail(answer);
        if (!finishEarly_.exchange(true)) CancelReading();
    }
    if (status_ != noErr) return;
    // An earlier result may be all that is left of what this one lacks.
    if (written_ == 0) {
        if (!finishEarly_) Fail(kErrNoUsableStream);
        return;
    }
    const bool replaces = order_.replaces && report_.IsWhole();
    report_.output = writer_->Finish(replaces);
    report_.couldNotReplace = replaces && report_.output.GetName() != order_.output.GetName();
}

void Export::Write(Plan& plan) {
    duration_ = double(plan.duration) / kReaderTimeScale;
    std::vector<uint8_t> metadata = order_.metadata;
    if (order_.coverArt.valid() && !order_.coverArt.get().empty()) {
        MP4MetadataAtom atom(metadata);
        atom.SetCoverArt(order_.coverArt.get());
        metadata.assign(atom.GetAtom().begin(), atom.GetAtom().end());
    }
    writer_ = std::make_unique<MP4Writer>(order_.output, kTrackCount, std::move(metadata), duration_,
                                          GetOutputFrameRate(order_.params, plan.frameRate));
    if (order_.creationTime > 0) writer_->SetCreationTime(order_.creationTime);
}

void Export::Write(TrackStart& start) {
    timeScales_[start.track] = start.info.timeScale;
    writer_->SetTrack(start.track, std::move(start.info));
}

void Export::Write(Sample& sample) {
    const double time =
        double(sample.sample.displayTime + sample.sample.duration) / timeScales_[sample.track];
    writer_->Write(sample.track, std::move(sample.sample));
    if (sample.track == kPictures) preview_.Report(++framesEncoded_);
    if (sample.track == kPictures || !timeScales_[kPictures]) written_ = std::max(written_, time);
}

OSStatus Export::Report(MovieProgressMessage message) {
    if (!order_.progressProc) return noErr;
    double done = duration_ > 0 ? std::clamp(written_ / duration_, 0.0, 1.0) : 0;
    if (message == movieProgressClose) done = 1;
    return order_.progressProc(order_.movie.get(), message, 0, int32_t(done * kMovieProgressDone),
                               order_.progressRefCon);
}

}  // namespace

OSStatus RunExport(const ExportOrder& order, KavelExportReport& report) {
    return Export(order, report).Run();
}
