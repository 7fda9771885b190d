// How subtitle files become tracks.
#include "core/MediaTime.h"
#include "core/text/Languages.h"
#include "import/readers/MovieTracks.h"
#include "import/subtitles/SubtitleFiles.h"
#include "import/subtitles/TimedText.h"
#include "media/mp4/SampleDescription.h"
#include "movies/TimeScale.h"
#include "movies/subtitles/TextSubtitles.h"

#include <algorithm>
#include <cmath>
#include <functional>

namespace {

/// Samples that are made here and stay in memory.
struct SampleDataBuffer {
    std::vector<uint8_t> bytes;
    std::vector<SampleReference> references;

    void Append(std::span<const uint8_t> sample, int64_t duration) {
        references.push_back({.offset = int64_t(bytes.size()),
                              .size = int32_t(sample.size()),
                              .duration = int32_t(std::min<int64_t>(duration, INT32_MAX))});
        bytes.insert(bytes.end(), sample.begin(), sample.end());
    }
    /// One that isn't there: whoever reads it notices.
    void AppendLacking(int64_t duration) {
        constexpr int64_t kBehindAllData = int64_t(1) << 40;
        if (duration <= 0) return;
        Append({}, duration);
        references.back().offset = kBehindAllData;
    }
};

Track& AddTrack(Movie& movie, const SampleDataBuffer& samples, OSType mediaType, int32_t timeScale,
                uint32_t language, uint32_t id, int width, int height, std::vector<uint8_t> description,
                int64_t start) {
    Track& track = movie.NewTrack(width, height, 0, id);
    Media& media = track.NewMedia(mediaType, timeScale, DataReference::ForMemory(samples.bytes));
    media.SetLanguage(ISO639ToQuickTimeLanguage(language, true));  // two kinds of Norwegian share a number
    media.SetGraphicsMode(0x100);
    track.SetLayer(-1);
    media.AddSampleReferences(samples.references, Handle(std::move(description)));
    track.InsertMedia(ConvertTime(start, timeScale, movie.GetTimeScale(), Rounding::kDown), 0,
                      media.GetDuration());
    return track;
}

}  // namespace

double GetMovieFrameRate(const Movie& movie) {
    for (size_t i = 0; i < movie.GetTrackCount(); ++i) {
        const Track& track = movie.GetTrack(i);
        if (!track.IsEnabled() || !track.HasMedia() || !track.GetMedia().HasCharacteristic(FourCC("vfrr")))
            continue;
        const Media& media = track.GetMedia();
        const double count = double(std::max<int64_t>(1, media.GetSampleCount()));
        const double seconds = media.GetStatedFrameRate()
                                   ? 1 / *media.GetStatedFrameRate()
                                   : double(media.GetDuration()) / count / media.GetTimeScale();
        if (seconds > 0.005 && seconds < 1) return 1 / seconds;
    }
    return 30;
}

namespace {

/// What the movie goes on behind this time.
int64_t GetRest(const Movie& movie, int64_t time, int32_t timeScale) {
    return std::max<int64_t>(ConvertTime(movie.GetDuration(), movie.GetTimeScale(), timeScale) - time, 0);
}

Track* BuildClosedCaptionTrack(Movie& movie, const SubtitleTrackSource& source, uint32_t id) {
    constexpr int32_t kTimeScale = 1000;
    const auto inMilliseconds = [&](int64_t time) { return time * kTimeScale / source.timeScale; };
    SampleDataBuffer samples;
    const int64_t start = inMilliseconds(source.captions.front().time);
    int64_t time = start;
    for (size_t i = 0; i < source.captions.size(); ++i) {
        const SCCCaption& caption = source.captions[i];
        const bool isLast = i + 1 == source.captions.size();
        const int64_t end =
            isLast ? time + inMilliseconds(caption.duration) : inMilliseconds(source.captions[i + 1].time);
        const int64_t duration = std::max<int64_t>(1, end - time);
        ByteWriter sample;
        AppendAtom(sample, source.codec == FourCC("c708") ? FourCC("ccdp") : FourCC("cdat"), caption.bytes);
        samples.Append(sample.Get(), duration);
        time += duration;
    }
    if (source.cues.damageStart) samples.AppendLacking(GetRest(movie, time, kTimeScale));
    ByteWriter description;
    description.Host<uint32_t>(16).Host(source.codec).Zeros(6).Host<uint16_t>(1);
    const PictureSize size = GetPictureSize(movie);
    return &AddTrack(movie, samples, FourCC("clcp"), kTimeScale, source.language, id, size.width, size.height,
                     description.Take(), start);
}

/// Times in frame numbers become milliseconds.
int32_t GetMediaTimeScale(int32_t timeScale) {
    return timeScale == 1 ? 1000 : timeScale;
}

SampleDataBuffer MakeTextSamples(const Movie& movie, SubtitleCueList& cues, int32_t timeScale,
                                 const std::function<std::vector<uint8_t>(const std::string&)>& encode) {
    const double unit = timeScale == 1 ? 1000 / GetMovieFrameRate(movie) : 1;
    const auto convert = [unit](int64_t time) {
        return std::llround(std::clamp(double(time) * unit, -1e15, 1e15));
    };
    SampleDataBuffer samples;
    int64_t end = 0;
    cues.SetFlushing();
    while (const std::optional<SubtitleCue> sample = cues.NextSample()) {
        end = convert(sample->end);
        const int64_t duration = end - convert(sample->start);
        if (duration <= 0) continue;
        if (sample->IsBlank() && cues.damageStart && sample->start >= *cues.damageStart)
            samples.AppendLacking(duration);
        else
            samples.Append(encode(sample->text), duration);
    }
    if (cues.damageStart) samples.AppendLacking(GetRest(movie, end, GetMediaTimeScale(timeScale)));
    return samples;
}

/// The header of the source stands in an atom of that type.
std::vector<uint8_t> DescribeAsPictures(const Movie& movie, const SubtitleTrackSource& source, OSType codec,
                                        OSType headerType) {
    const PictureSize movieSize = GetPictureSize(movie);
    const bool hasSize = source.width > 0 && source.height > 0;
    std::vector<uint8_t> description =
        MakeImageDescription({.codec = codec,
                              .width = hasSize ? source.width : movieSize.width,
                              .height = hasSize ? source.height : movieSize.height,
                              .depth = 32});
    const auto* const header = reinterpret_cast<const uint8_t*>(source.header.data());
    AddImageDescriptionAtom(description, headerType, {header, source.header.size()});
    return description;
}

Track* BuildTextVideoTrack(Movie& movie, SubtitleTrackSource& source, uint32_t id) {
    const SampleDataBuffer samples = MakeTextSamples(
        movie, source.cues, source.timeScale,
        [](const std::string& text) { return std::vector<uint8_t>(text.begin(), text.end()); });
    const OSType codec = source.codec == FourCC("ASS ") ? FourCC("SSA ") : source.codec;
    const PictureSize size = GetPictureSize(movie);
    return &AddTrack(movie, samples, FourCC("vide"), GetMediaTimeScale(source.timeScale), source.language, id,
                     size.width, size.height, DescribeAsPictures(movie, source, codec, codec), 0);
}

Track* BuildVobSubTrack(Movie& movie, const SubtitleTrackSource& source, uint32_t id) {
    SubtitlePictureList pictures(source.timeScale);
    for (const VobSubEntry& entry : source.pictures) {
        if (entry.time >= 0) pictures.Add(entry.position, entry.size, entry.time, entry.duration);
    }
    if (pictures.GetReferences().empty()) return nullptr;
    std::vector<uint8_t> description = DescribeAsPictures(movie, source, source.codec, FourCC(".IDX"));
    Track& track =
        NewSubtitlePictureTrack(movie, id, source.language, source.timeScale,
                                source.pictureFile.IsValid() ? DataReference::ForFile(source.pictureFile)
                                                             : DataReference::ForMemory({}));
    InsertSubtitlePictures(track, pictures, Handle(std::move(description)));
    return &track;
}

Track* BuildTrack(Movie& movie, SubtitleTrackSource& source, uint32_t id) {
    if (!source.captions.empty()) return BuildClosedCaptionTrack(movie, source, id);
    if (!source.pictures.empty()) return BuildVobSubTrack(movie, source, id);
    if (source.cues.IsEmpty() && !source.cues.damageStart) return nullptr;
    if (source.cues.mode == SubtitleMode::kVideo) return BuildTextVideoTrack(movie, source, id);
    return &NewTimedTextTrack(movie, source.cues, source.timeScale, source.language, id, source.width,
                              source.height);
}

/// Sizes that are meant for a picture of another height become those of the movie's, neither too small to be
/// read nor higher than the text's box.
FontSizes GetFontSizes(int meantHeight, int height) {
    if (meantHeight < 1) return {};
    const int smallest = std::min(int(std::ceil(height / kMaxLinesPerPicture)), 255);
    return {double(height) / meantHeight, smallest, std::clamp(height / 6, smallest, 255)};
}

}  // namespace

Track& NewTimedTextTrack(Movie& movie, SubtitleCueList& cues, int32_t timeScale, uint32_t language,
                         uint32_t id, int ownWidth, int ownHeight) {
    // The text stands centred above the lowest twelfth of the picture.
    const PictureSize size = GetPictureSize(movie);
    const bool isText = cues.mode == SubtitleMode::kText, hasSize = isText && ownWidth > 0 && ownHeight > 0;
    const int width = hasSize ? ownWidth : 10 * size.width / 12,
              height = hasSize ? ownHeight : size.height / 6;
    const int fontSize = size.height / 18;
    TimedTextStyle standard;
    standard.size = uint8_t(std::clamp(fontSize, 0, 255));
    const FontSizes sizes = GetFontSizes(cues.pictureHeight, size.height);

    const SampleDataBuffer samples = MakeTextSamples(movie, cues, timeScale, [&](const std::string& text) {
        return BuildTimedTextSample(text, standard, sizes);
    });
    Track& track =
        AddTrack(movie, samples, isText ? FourCC("text") : FourCC("sbtl"), GetMediaTimeScale(timeScale),
                 language, id, width, height, MakeTimedTextDescription(width, height, fontSize), 0);
    track.SetMatrix(MatrixRecord::Translation((size.width - width) / 2, 11 * size.height / 12 - height));
    return track;
}

std::unique_ptr<Movie> OpenSubtitleFile(const TFSSpec& film, const MPSFileInfo& info, int32_t id) {
    std::vector<SubtitleTrackSource> files = SubtitleFileImporter::Import(film);
    const auto index = size_t(id - kFirstSubtitleFileID);
    if (index >= files.size()) return nullptr;
    files[index].CheckEnd(double(info.duration) / kTicksPerSecond, info.video.frameRate);
    auto movie = std::make_unique<Movie>();
    Track& pictures = movie->NewTrack(info.video.width, info.video.height, 0);
    pictures.NewMedia(FourCC("vide"), kTicksPerSecond, DataReference::ForMemory({}))
        .SetStatedFrameRate(info.video.frameRate);
    pictures.InsertEmptySegment(0, ConvertTime(info.duration, kTicksPerSecond, movie->GetTimeScale()));
    return BuildSubtitleTrack(*movie, std::move(files[index]), uint32_t(id)) ? std::move(movie) : nullptr;
}

Track* BuildSubtitleTrack(Movie& movie, SubtitleTrackSource source, uint32_t id) {
    Track* const track = BuildTrack(movie, source, id);
    if (!track) return nullptr;
    track->SetKind(source.kind);
    track->SetTitle(source.name.GetUTF8CString());
    track->SetDamagedFile(source.GetDamagedFile());
    return track;
}
