#include "import/MovieInspection.h"

#include "core/Errors.h"
#include "core/Refusals.h"
#include "core/text/Languages.h"
#include "import/DVSource.h"
#include "import/atoms/BuiltDescriptions.h"
#include "media/TrackChoice.h"
#include "media/bitstream/AACHeaders.h"
#include "media/bitstream/DTSHeaders.h"
#include "media/mp4/SampleDescription.h"
#include "movies/TrackKinds.h"
#include "movies/decode/DescribedCodec.h"
#include "platform/codecs/Decoders.h"

#include <algorithm>
#include <cmath>

namespace {

/// What a code of professional formats says by itself.
struct CodecShape {
    OSType codec;
    bool interlaced;
    bool wideScreen;  // else 4:3
};
constexpr CodecShape kCodecShapes[] = {
    {FourCC("dvh2"), false, true}, {FourCC("dvh3"), false, true}, {FourCC("dvhp"), false, true},
    {FourCC("dvhq"), false, true}, {FourCC("hdva"), false, true}, {FourCC("dvh5"), true, true},
    {FourCC("dvh6"), true, true},  {FourCC("hdv1"), false, true}, {FourCC("hdv2"), true, true},
    {FourCC("hdv3"), true, true},  {FourCC("hdv4"), false, true}, {FourCC("hdv5"), false, true},
    {FourCC("hdv6"), false, true}, {FourCC("hdv7"), false, true}, {FourCC("hdv8"), false, true},
    {FourCC("hdv9"), false, true}, {FourCC("xdv1"), false, true}, {FourCC("xdv2"), true, true},
    {FourCC("xdv3"), true, true},  {FourCC("xdv4"), false, true}, {FourCC("xdv5"), false, true},
    {FourCC("xdv6"), false, true}, {FourCC("xdv7"), false, true}, {FourCC("xdv8"), false, true},
    {FourCC("xdv9"), false, true}, {FourCC("xdva"), false, true}, {FourCC("xdvb"), true, true},
    {FourCC("xdvc"), true, true},  {FourCC("xdvd"), false, true}, {FourCC("xdve"), false, true},
    {FourCC("xdvf"), false, true}, {FourCC("mx3n"), true, false}, {FourCC("mx3p"), true, false},
    {FourCC("mx4n"), true, false}, {FourCC("mx4p"), true, false}, {FourCC("mx5n"), true, false},
    {FourCC("mx5p"), true, false}};

constexpr double kWideScreen = 9.0 / 16, kStandard = 3.0 / 4;

struct Size {
    double width = 0, height = 0;
};

Size GetNaturalSize(const Movie& movie) {
    const Rect box = movie.GetMatrix().Inverse().Transform(movie.GetBox());
    return {double(box.GetWidth()), double(box.GetHeight())};
}

double GetMediaFrameRate(const Media& media) {
    if (const auto stated = media.GetStatedFrameRate()) return *stated;
    const int64_t count = media.GetSampleCount(), duration = media.GetDuration();
    return count > 0 && duration > 0 ? double(count) * media.GetTimeScale() / double(duration) : 0;
}

double GetTimecodeStart(const Movie& movie) {
    for (OSType type : {FourCC("tc64"), FourCC("tmcd")}) {
        for (size_t i = 0; i < movie.GetTrackCount(); ++i) {
            const Track& track = movie.GetTrack(i);
            if (!track.HasMedia() || track.GetMedia().GetType() != type) continue;
            int64_t mediaTime = track.TrackTimeToMediaTime(0);
            if (mediaTime < 0)
                mediaTime = std::max<int64_t>(0, track.TrackTimeToMediaTime(track.GetNextSampleTime(0)));
            const auto code = track.GetMedia().GetTimeCode(mediaTime);
            return code ? code->GetSeconds() : 0;
        }
    }
    return 0;
}

/// A matrix that does more than stretch the picture.
bool MovesOrTurns(const MatrixRecord& matrix) {
    const MatrixRecord::Type type = matrix.GetType();
    return type != MatrixRecord::Type::kIdentity && type != MatrixRecord::Type::kScale;
}

bool HasTransformedVideo(const Movie& movie) {
    if (MovesOrTurns(movie.GetMatrix())) return true;
    for (size_t i = 0; i < movie.GetTrackCount(); ++i) {
        const Track& track = movie.GetTrack(i);
        if (track.IsEnabled() && track.HasMedia() && track.GetMedia().HasCharacteristic(FourCC("eyes")) &&
            MovesOrTurns(track.GetMatrix())) {
            return true;
        }
    }
    return false;
}

/// The height of a pixel divided by its width, as the codec, the description or the movie's geometry tell it.
double FindPixelRatio(double spacing, const Movie& movie, const BasicVideoInfo& video) {
    const double shape = double(video.width) / video.height;
    if (spacing >= 0.1) {
        // Rounded ratios of television pictures mean the exact shape.
        return std::abs(shape / spacing - 16.0 / 9) < 0.02  ? shape * kWideScreen
               : std::abs(shape / spacing - 4.0 / 3) < 0.02 ? shape * kStandard
                                                            : spacing;
    }
    const Size natural = GetNaturalSize(movie);
    return natural.width > 0 && natural.height > 0 ? shape / (natural.width / natural.height) : 1;
}

void ReadCodedPictureInfo(std::span<const uint8_t> description, const Movie& movie, BasicVideoInfo& video) {
    const auto setShape = [&](bool interlaced, bool wideScreen) {
        video.interlaced = interlaced;
        video.pixelRatio = double(video.width) / video.height * (wideScreen ? kWideScreen : kStandard);
    };
    const auto* const known = std::find_if(std::begin(kCodecShapes), std::end(kCodecShapes),
                                           [&](const CodecShape& row) { return row.codec == video.codec; });
    const auto frame = IsDVCodecType(video.codec) ? GetDVMovieFrameInfo(movie) : std::nullopt;
    video.interlaced = false;
    if (known != std::end(kCodecShapes)) {
        setShape(known->interlaced, known->wideScreen);
    } else if (frame) {
        setShape(frame->interlaced, frame->wideScreen);
    } else {
        video.pixelRatio = FindPixelRatio(GetPixelAspectFromDescription(description), movie, video);
    }
    if (const auto fields = GetFieldInfo(description)) video.interlaced |= fields->count == 2;
    if (const auto color = GetColorInfo(description)) {
        video.hasColorDescription = true;
        video.colorPrimaries = uint8_t(color->primaries);
        video.transferCharacteristics = uint8_t(color->transferFunction);
        video.matrixCoefficients = uint8_t(color->matrix);
    }
}

/// Cameras may record two views into one file. Alternates show the same pictures once more.
bool HasOtherVideo(const Movie& movie) {
    const Track* const main = FindMainVideoTrack(movie);
    if (!main) return false;
    const std::vector<const Track*> turns = FindTurns(movie, *main);
    const std::set<const Track*> chapters = CollectChapterTracks(movie);
    for (size_t i = 0; i < movie.GetTrackCount(); ++i) {
        const Track& track = movie.GetTrack(i);
        if (std::ranges::count(turns, &track) || !track.HasMedia() || chapters.contains(&track)) continue;
        const Media& media = track.GetMedia();
        const bool isAlternate =
            track.GetAlternateGroup() != 0 && track.GetAlternateGroup() == main->GetAlternateGroup();
        const bool isEmpty = media.GetDemuxedStream() ? !track.IsEnabled() : media.GetSampleCount() <= 1;
        if (media.GetFormat() == main->GetMedia().GetFormat() && !isAlternate && !isEmpty &&
            track.GetDuration() > main->GetDuration() / 2)
            return true;
    }
    return false;
}

/// Some programs halve a high rate until it fits into the description, as these codings tell their own.
int32_t FindSampleRate(const platform::CodecParameters& codec, int32_t timeScale) {
    const int32_t stated = RecoverSampleRate(codec.sampleRate, timeScale);
    if (stated == 0 || timeScale <= 0xFFFF) return stated;
    if (codec.codec == "aac")
        return std::max(stated, ParseAudioSpecificConfig(codec.extradata).samplingFrequency);
    const bool tellsItsOwn = codec.codec == "alac" || codec.codec == "flac" || codec.codec == "vorbis";
    return tellsItsOwn && (timeScale == 2 * stated || timeScale == 4 * stated) ? timeScale : stated;
}

/// MP4 files write two channels for DTS, whatever it holds.
int32_t ReadDTSChannels(const Media& media) try {
    DTSFrameInfo frame;
    DTSSubstreamLBRInfo lbr;
    const bool isFrame = ParseDTSFrameHeader(media.ReadFirstSample(), frame, false, lbr) == noErr;
    return isFrame ? frame.channels : 2;
} catch (const LException&) {
    return 2;
}

BasicAudioInfo ReadAudioEntry(const Track& track) {
    const Media& media = track.GetMedia();
    BasicAudioInfo audio;
    audio.streamID = int32_t(track.GetID());
    audio.language = QuickTimeLanguageToISO639(media.GetLanguage()) & 0xFFFFFF;
    audio.kind = track.GetKind();
    audio.name = TCFString::FromDamagedUTF8(track.GetTitle());
    audio.isDefault = track.IsEnabled();
    if (media.GetType() == FourCC("musi")) {
        audio.codec = FourCC("musi");
        audio.sampleRate = 48000;
        audio.channels = 2;
        audio.bitsPerSample = 16;
        return audio;
    }
    const Handle bytes = media.GetSampleDescription();
    const SampleDescriptionReader description(bytes.GetBytes());
    audio.codec = description.GetFormat();
    const platform::CodecParameters codec = DescribeAudioCodec(bytes.GetBytes());
    if (!platform::HasDecoder(codec.codec)) audio.streamID = kNoTrack;
    audio.sampleRate = FindSampleRate(codec, media.GetTimeScale());
    audio.channels = std::min(codec.channels, 64);
    if (codec.codec == "dts" && audio.channels == 2) audio.channels = ReadDTSChannels(media);
    if (description.Get16(AudioField::kVersion) == 2) {
        audio.bitsPerSample = int32_t(std::min(description.Get32(AudioField::kBitsPerChannel), 64u));
        if (audio.codec == FourCC("lpcm")) {
            audio.codec =
                LPCMFormatFromFlags(audio.bitsPerSample, int(description.Get32(AudioField::kFormatFlags)));
        }
    } else {
        audio.bitsPerSample = description.Get16(AudioField::kSampleSize);
    }
    return audio;
}

BasicSubtitleInfo ReadSubtitleEntry(const Track& track) {
    const Media& media = track.GetMedia();
    const Handle bytes = media.GetSampleDescription();
    const SampleDescriptionReader description(bytes.GetBytes());
    BasicSubtitleInfo subtitle;
    subtitle.codec = description.GetFormat();
    subtitle.streamID = int32_t(track.GetID());
    subtitle.damagedFile = track.GetDamagedFile();
    subtitle.language = QuickTimeLanguageToISO639(media.GetLanguage()) & 0xFFFFFF;
    subtitle.kind = track.GetKind();
    subtitle.name = TCFString::FromDamagedUTF8(track.GetTitle());
    subtitle.isDefault = track.IsEnabled();
    if (subtitle.codec == FourCC("tx3g") &&
        description.Get32(TextField::kDisplayFlags) & TextField::kAllAreForced)
        subtitle.kind = kForcedSubtitles;
    if (media.GetType() == FourCC("vide")) {
        subtitle.width = description.Get16(ImageField::kWidth);
        subtitle.height = description.Get16(ImageField::kHeight);
    } else if (subtitle.codec == FourCC("tx3g") || subtitle.codec == FourCC("text")) {
        const size_t box = subtitle.codec == FourCC("tx3g") ? TextField::kTimedTextBox : TextField::kTextBox;
        subtitle.width = int16_t(description.Get16(box + 6)) - int16_t(description.Get16(box + 2));
        subtitle.height = int16_t(description.Get16(box + 4)) - int16_t(description.Get16(box));
    }
    if (subtitle.width < 1 || subtitle.height < 1) {
        subtitle.width = int32_t(track.GetWidth());
        subtitle.height = int32_t(track.GetHeight());
    }
    return subtitle;
}

/// Looks at the tracks one after the other; the largest picture wins.
class Inspection {
public:
    Inspection(const Movie& movie, BasicMovieInfo& info)
        : movie_(movie),
          info_(info),
          chapters_(CollectChapterTracks(movie)),
          main_(FindMainVideoTrack(movie)) {}

    void Look(const Track& track) {
        const Media& media = track.GetMedia();
        const OSType type = media.GetType();
        const bool isSubtitle = IsSubtitleTrack(track, chapters_);
        if (!track.IsEnabled() && type != FourCC("soun") && !isSubtitle) return;
        if (media.GetSampleDescriptionCount() == 0) return;
        if (isSubtitle) return AddSubtitle(track);
        if (media.HasCharacteristic(FourCC("eyes")) && !chapters_.count(&track)) {
            // A single picture is a movie only where there is no other.
            if (media.GetSampleCount() <= 1 && videoTracks_ > 0) return;
            ++videoTracks_;
            LookAtVideo(track);
        } else if (media.HasCharacteristic(FourCC("ears"))) {
            AddAudio(track);
        }
    }

    bool HasVideo() const { return videoTracks_ > 0; }

    void Finish() {
        for (size_t i = 0; i < starts_.size(); ++i)
            info_.audio[i].beginsLate = BeginsLate(starts_[i], std::ranges::min(starts_));
        const Size natural = GetNaturalSize(movie_);
        if (natural.width < 1 || natural.height < 1) return;
        if (sizesDisagree_ || HasTransformedVideo(movie_)) {
            info_.video.width = int32_t(natural.width);
            info_.video.height = int32_t(natural.height);
            info_.video.pixelRatio = 1;
        } else if (geometryChanged_) {
            const Rect box = movie_.GetBox();
            if (!box.IsEmpty()) {
                info_.video.pixelRatio =
                    double(info_.video.width) / info_.video.height * box.GetHeight() / box.GetWidth();
            }
        }
    }

private:
    void LookAtVideo(const Track& track) {
        BasicVideoInfo& video = info_.video;
        const Media& media = track.GetMedia();
        geometryChanged_ |= track.GetMatrix().GetType() != MatrixRecord::Type::kIdentity ||
                            movie_.GetMatrix().GetType() != MatrixRecord::Type::kIdentity;
        if (video.frameRate < 1 || &track == main_) {
            const double rate = GetMediaFrameRate(media);
            video.frameRate = rate >= 1 ? rate : 30;
        }
        const Handle bytes = media.GetSampleDescription();
        const SampleDescriptionReader description(bytes.GetBytes());
        const int width = description.Get16(ImageField::kWidth),
                  height = description.Get16(ImageField::kHeight);
        if (media.GetType() != FourCC("vide") || description.GetFormat() == 0 || width == 0 || height == 0) {
            if (largestWidth_ == 0)
                video.codec = description.GetFormat() ? description.GetFormat() : media.GetType();
            return;
        }
        const bool wider = width > largestWidth_, taller = height > largestHeight_;
        if (largestWidth_ > 0 && (wider || taller) && (width < largestWidth_ || height < largestHeight_))
            sizesDisagree_ = true;
        largestWidth_ = std::max(largestWidth_, width);
        largestHeight_ = std::max(largestHeight_, height);
        if (&track != main_) return;
        video.codec = description.GetFormat();
        video.streamID = int32_t(track.GetID());
        video.width = width;
        video.height = height;
        ReadCodedPictureInfo(bytes.GetBytes(), movie_, video);
    }

    /// What is or may be empty isn't offered. A conversion takes it when it comes.
    void AddAudio(const Track& track) {
        const std::optional<DemuxedStream>& demuxed = track.GetMedia().GetDemuxedStream();
        if (demuxed ? demuxed->mayBeEmpty : track.GetMedia().GetSampleCount() == 0) return;
        if (info_.audioCount >= int32_t(info_.audio.size()) || heard_.contains(&track)) return;
        for (const Track* turn : FindTurns(movie_, track)) heard_.insert(turn);
        info_.audio[size_t(info_.audioCount)] = ReadAudioEntry(track);
        const std::vector<Edit>& edits = track.GetEdits();
        const bool isDelayed = !edits.empty() && edits.front().IsEmpty();
        starts_.push_back(isDelayed ? double(edits.front().duration) / movie_.GetTimeScale() : 0);
        ++info_.audioCount;
    }

    void AddSubtitle(const Track& track) {
        if (info_.subtitleCount >= int32_t(info_.subtitles.size())) return;
        info_.subtitles[size_t(info_.subtitleCount)] = ReadSubtitleEntry(track);
        ++info_.subtitleCount;
    }

    const Movie& movie_;
    BasicMovieInfo& info_;
    const std::set<const Track*> chapters_;
    const Track* const main_;
    int videoTracks_ = 0, largestWidth_ = 0, largestHeight_ = 0;
    bool sizesDisagree_ = false, geometryChanged_ = false;
    std::set<const Track*> heard_;  // with one of those that were listed
    std::vector<double> starts_;    // of the audio, in seconds
};

}  // namespace

OSStatus InspectMovie(const Movie& movie, BasicMovieInfo& info, bool videoRequired) {
    info = {};
    info.duration = movie.GetSeconds();
    info.secondTime = GetTimecodeStart(movie);
    info.container = FourCC("qt  ");
    info.missingAudioFile = movie.GetDamage().missingAudioFile;
    info.video.colorPrimaries = info.video.transferCharacteristics = info.video.matrixCoefficients = 1;
    Inspection inspection(movie, info);
    for (size_t i = 0; i < movie.GetTrackCount(); ++i) {
        const Track& track = movie.GetTrack(i);
        if (!track.HasMedia()) continue;
        if (track.GetMedia().GetType() == FourCC("strm")) return Missing("samples but those of a server");
        inspection.Look(track);
    }
    if (!inspection.HasVideo()) return videoRequired ? Missing("track with pictures") : noErr;
    inspection.Finish();
    info.hasOtherVideo = HasOtherVideo(movie);
    return noErr;
}
