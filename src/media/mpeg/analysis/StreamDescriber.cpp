#include "media/mpeg/analysis/StreamDescriber.h"

#include "Lib/AV/ts/ARIBCaptionData.h"
#include "core/BitStream.h"
#include "core/ByteReader.h"
#include "core/MediaTime.h"
#include "media/bitstream/AACHeaders.h"
#include "media/bitstream/ClosedCaptions.h"
#include "media/bitstream/DRAHeaders.h"
#include "media/bitstream/DTSHeaders.h"
#include "media/bitstream/LPCMHeaders.h"
#include "media/bitstream/MLPHeaders.h"
#include "media/bitstream/MPEGAudioHeaders.h"
#include "media/mpeg/StreamKinds.h"
#include "media/mpeg/analysis/ContainerDetection.h"
#include "platform/codecs/Decoders.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

namespace {

constexpr int kEnoughPictures = 60;  // film at 24 shown at 25 repeats a field every half second

/// The rate of broadcasting or movie next to a measured one.
double RoundFrameRate(double rate) {
    for (const double usual : {24000 / 1001.0, 24.0, 25.0, 30000 / 1001.0, 30.0, 50.0, 60000 / 1001.0, 60.0})
        if (std::abs(rate - usual) < usual * 0.0005) return usual;
    return std::round(rate * 1000) / 1000;
}

int32_t FindHeardRate(const char* name, const AACFrameInfo& info, std::span<const uint8_t> unit) {
    platform::CodecParameters codec;
    codec.kind = platform::StreamKind::Audio;
    codec.codec = name;
    codec.sampleRate = info.sampleRate;
    codec.channels = info.channels;
    return platform::FindHeardAACRate(codec, platform::Packet(unit));
}

}  // namespace

StreamDescriber::StreamDescriber(int32_t streamID, Kind kind, OSType codec)
    : streamID_(streamID), kind_(kind), codec_(codec), splitter_(AccessUnitSplitter::Create(codec)) {
    video_.streamID = audio_.streamID = subtitle_.streamID = streamID;
    if (kind == Kind::kSubtitle) subtitle_.codec = codec;
    if (kind == Kind::kAudio && !IsLPCMKind(codec)) audioFinder_.emplace(codec);
}

bool StreamDescriber::IsDescribed() const {
    if (kind_ == Kind::kVideo) return video_.codec != 0 && video_.width > 0;
    return kind_ == Kind::kAudio ? audio_.sampleRate > 0 : subtitle_.codec != 0;
}

void StreamDescriber::Add(const MPSPacket& packet) {
    if (firstTimestamp_ == 0) firstTimestamp_ = packet.pts;
    if (isDone_) return;
    if (splitter_) {
        splitter_->Add(packet);
        TakeUnits(*splitter_);
    }
    if (IsDescribed()) return;
    if (kind_ == Kind::kVideo) FindVideoCodec(packet);
    if (audioFinder_) FindAudioCodec(packet);
}

void StreamDescriber::Finish() {
    if (!IsDescribed() && audioFinder_) ChooseAudioCodec();
    if (!IsDescribed() && !beginning_.empty()) TryVideoCodec();
    if (!splitter_ || isDone_) return;
    splitter_->Finish();
    TakeUnits(*splitter_);
}

void StreamDescriber::FindVideoCodec(const MPSPacket& packet) {
    beginning_.insert(beginning_.end(), packet.payload.begin(), packet.payload.end());
    if (beginning_.size() < nextTry_) return;
    nextTry_ = beginning_.size() * 2;
    TryVideoCodec();
}

void StreamDescriber::TryVideoCodec() {
    const OSType codec = DetectVideoCodec(beginning_);
    if (codec == 0 || codec == codec_) return;
    codec_ = codec;
    splitter_ = AccessUnitSplitter::Create(codec_);
    MPSPacket all;
    all.payload = beginning_;
    splitter_->Add(all);
    TakeUnits(*splitter_);
    beginning_ = {};
}

void StreamDescriber::FindAudioCodec(const MPSPacket& packet) {
    constexpr size_t kEnough = 16384;
    audioFinder_->Add(packet);
    if (audioFinder_->GetByteCount() >= kEnough) ChooseAudioCodec();
}

void StreamDescriber::ChooseAudioCodec() {
    if (const AudioCodecFinder::Found found = audioFinder_->Choose(); found.codec != 0) {
        codec_ = found.codec;
        TakeAudio(found.unit);
    }
    audioFinder_.reset();
    isDone_ |= !splitter_;
}

void StreamDescriber::TakeUnits(AccessUnitSplitter& splitter) {
    while (splitter.HasUnit() && !isDone_) {
        const AccessUnit unit = splitter.TakeUnit();
        if (kind_ == Kind::kVideo) TakePicture(unit);
        if (kind_ == Kind::kAudio) TakeAudio(unit);
        if (kind_ == Kind::kSubtitle) TakeSubtitle(unit);
    }
}

void StreamDescriber::TakePicture(const AccessUnit& unit) {
    const CodedPictureInfo& picture = unit.picture;
    if (pictures_ == 0) {
        video_.codec = codec_;
        video_.width = picture.width;
        video_.height = picture.height;
        video_.pixelRatio = picture.pixelRatio;
        video_.hasColorDescription = picture.hasColorDescription;
        video_.colorPrimaries = picture.colorPrimaries;
        video_.transferCharacteristics = picture.transferCharacteristics;
        video_.matrixCoefficients = picture.matrixCoefficients;
        video_.topFieldFirst = picture.topFieldFirst;
        constexpr uint8_t kExtension[] = {0, 0, 1, 0xB5};
        isMPEG1_ = codec_ == FourCC("mpv ") &&
                   std::search(unit.bytes.begin(), unit.bytes.end(), std::begin(kExtension),
                               std::end(kExtension)) == unit.bytes.end();
    }
    MeasureFrameRate(unit);
    ++pictures_;
    interlacedPictures_ += picture.isInterlaced;
    shownTime_ += picture.duration;
    plainTime_ += picture.sequenceDuration > 0 ? picture.sequenceDuration : picture.duration;
    hasClosedCaptions_ = hasClosedCaptions_ || !ReadPictureCaptions(unit.bytes).triplets.empty();
    video_.interlaced = interlacedPictures_ * 2 > pictures_ && GetPulldown() == 0;
    isDone_ = pictures_ == kEnoughPictures;
}

/// The sequence says it. The timestamps do where it is silent, or only names a clock that is finer than the
/// frames, or takes frames for fields and so tells half the rate.
void StreamDescriber::MeasureFrameRate(const AccessUnit& unit) {
    const CodedPictureInfo& picture = unit.picture;
    const int64_t timestamp = unit.dts != 0 ? unit.dts : unit.pts;
    if (firstDecodeTimestamp_ == 0) {
        firstDecodeTimestamp_ = lastDecodeTimestamp_ = timestamp;
    } else if (++picturesSinceTimestamp_, timestamp > lastDecodeTimestamp_) {
        const double step = double(timestamp - lastDecodeTimestamp_) /
                            double(picturesSinceTimestamp_ - picturesAtLastTimestamp_);
        steps_.insert(std::ranges::upper_bound(steps_, step), step);
        leastStep_ = leastStep_ > 0 ? std::min(leastStep_, step) : step;
        lastDecodeTimestamp_ = timestamp;
        picturesAtLastTimestamp_ = picturesSinceTimestamp_;
    }
    // Behind a false timestamp that is far ahead.
    if (const int64_t before = std::exchange(timestampBefore_, timestamp); before != 0 && timestamp > before)
        leastStep_ = std::min(leastStep_, double(timestamp - before));
    const bool isClock =
        picture.mayBeClock && leastStep_ > 1.6 * std::max(picture.sequenceDuration, picture.duration);
    constexpr int kEnough = 12, kMostReordered = 16;
    hasEarlierClock_ |= timestamp != 0 &&
                        double(lastDecodeTimestamp_ - timestamp) > kMostReordered * picture.sequenceDuration;
    const double way = double(lastDecodeTimestamp_ - firstDecodeTimestamp_);
    // A few false timestamps can shorten the way, but not most of the steps.
    const double shortStep = 0.7 * picture.sequenceDuration;
    const bool isTooSlow = codec_ == FourCC("h264") && picturesAtLastTimestamp_ >= kEnough &&
                           !hasEarlierClock_ && way < shortStep * double(picturesAtLastTimestamp_) &&
                           steps_[steps_.size() / 2] < shortStep;
    video_.falseDuration = isTooSlow ? picture.sequenceDuration : 0;
    if (picture.sequenceDuration > 0 && !isClock && !isTooSlow) {
        video_.frameRate = kTicksPerSecond / picture.sequenceDuration;
    } else if (leastStep_ > 0) {
        video_.frameRate = RoundFrameRate(double(picturesAtLastTimestamp_) * kTicksPerSecond / way);
    } else if (unit.duration > 0) {
        video_.frameRate = kTicksPerSecond / unit.duration;  // the usual one
    }
}

int32_t StreamDescriber::GetPulldown() const {
    if (plainTime_ <= 0) return 0;
    const double ratio = shownTime_ / plainTime_;
    return ratio >= 1.15 ? 1 : ratio >= 1.02 ? 2 : 0;
}

void StreamDescriber::TakeAudio(const AccessUnit& unit) {
    const std::vector<uint8_t>& bytes = unit.bytes;
    const CBitStream in(bytes);
    const auto take = [this](OSType codec, OSType subCode, const auto& info) {
        audio_.codec = codec;
        audio_.subCode = subCode;
        audio_.sampleRate = info.sampleRate;
        audio_.channels = info.channels;
    };
    switch (codec_) {
        case FourCC("mpa "):
            take(codec_, 0, ParseMPEGAudioHeader(in, false));
            break;
        case FourCC("ac-3"):
        case FourCC("ec-3"): {
            const AC3HeaderInfo info = ParseAC3Header(in, false);
            take(info.codec, 0, info);  // only the frame tells which of the two it is
            break;
        }
        case FourCC("aac "): {
            AACFrameInfo info;
            ParseADTSFrameInfo(bytes, info);
            info.sampleRate = FindHeardRate("aac", info, bytes);
            take(codec_, 0, info);
            break;
        }
        case FourCC("loas"): {
            AACFrameInfo info;
            LATMState state;
            if (ParseLOASFrameInfo(bytes, info, state) != noErr) break;
            info.sampleRate = FindHeardRate("aac_latm", info, bytes);
            take(codec_, 0, info);
            break;
        }
        case FourCC("dts "): {
            DTSFrameInfo info;
            DTSSubstreamLBRInfo lbr;
            ParseDTSFrameHeader(bytes, info, true, lbr);
            take(codec_, info.variant, info);
            break;
        }
        case FourCC("mlp "): {
            MLPFrameInfo info;
            MLPSyncState state;
            ParseMLPFrameInfo(bytes, info, state);
            take(codec_, 0, info);
            break;
        }
        case FourCC("dra1"): {
            DRAFrameInfo info;
            ParseDRAFrameHeader(bytes, info);
            take(codec_, 0, info);
            break;
        }
        default: {
            MPEGAudioHeaderInfo info;
            if (codec_ == FourCC("pcms")) info = ParseLPCMHeaderPCMS(in);
            if (codec_ == FourCC("pcmv")) info = ParseLPCMHeaderPCMV(in);
            if (codec_ == FourCC("pcmd")) info = ParseLPCMHeaderPCMD(in);
            if (codec_ == FourCC("pcmh")) info = ParseLPCMHeaderPCMH(in);
            take(FourCC("lpcm"), codec_, info);
            audio_.bitsPerSample = info.bitsPerSample;
        }
    }
    isDone_ = audio_.sampleRate > 0;
}

void StreamDescriber::TakeSubtitle(const AccessUnit& unit) {
    const std::vector<uint8_t>& bytes = unit.bytes;
    if (ByteReader in(bytes); codec_ == FourCC("arib") && in.BE24() == av::kARIBCaptionPacket) {
        const std::string_view language = av::ARIBDataGroup::Read(in.Rest()).GetLanguage();
        for (const char letter : language) subtitle_.language = (subtitle_.language << 8 | letter) & 0xFFFFFF;
        return;
    }
    // The presentation composition segment of a Blu-ray begins with the size of the video.
    constexpr uint8_t kPresentationComposition = 0x16;
    ByteReader in(bytes);
    if (codec_ != FourCC("bdpg") || in.U8() != kPresentationComposition) return;
    in.Skip(2);  // the segment's length
    const int32_t width = in.BE16(), height = in.BE16();
    if (!in.IsGood()) return;
    subtitle_.width = width;
    subtitle_.height = height;
    isDone_ = true;
}
