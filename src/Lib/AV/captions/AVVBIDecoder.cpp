#include "Lib/AV/captions/AVVBIDecoder.h"

#include "Lib/AV/captions/subtitles/AVVBISubtitleClient.h"
#include "Lib/AV/core/input/AVFeedPacket.h"
#include "core/text/Languages.h"
#include "media/bitstream/ClosedCaptions.h"
#include "platform/ui/Event.h"

namespace av {
namespace {

/// Height over width by ETSI EN 300 294; 0 for formats that it doesn't tell. Nothing when the parity is
/// wrong.
std::optional<double> ReadWideScreenAspect(uint8_t lowByte) {
    constexpr double kAspects[] = {3.0 / 4, 9.0 / 14, 9.0 / 14, 9.0 / 16, 9.0 / 16, 0, 0, 9.0 / 16};
    if (std::popcount(lowByte & 0x0Fu) % 2 == 0) return std::nullopt;
    return kAspects[lowByte & 7];
}

}  // namespace

void AVVBIDecoder::RunningTime::Advance(int64_t pts, int64_t reference) {
    constexpr int64_t kMaxStep = 20'000;
    const bool goesOn = hasBegun && reference == lastReference && pts >= lastPTS && pts - lastPTS < kMaxStep;
    time = goesOn ? time + pts - lastPTS : reference;
    if (pts > 0) lastPTS = pts;
    if (reference >= 0) lastReference = reference;
    hasBegun = true;
}

AVVBIDecoder::AVVBIDecoder(AVVBIOutput& output)
    : output_(output), xdsDecoder_([this](const XDSPacket& packet) { PostXDSEvent(packet); }) {}

void AVVBIDecoder::PushPacket(const AVFeedPacket& packet) {
    std::unique_lock lock(mutex_);
    Dispatch(packet);
    const Report report = std::exchange(report_, {});
    lock.unlock();
    if (report.aspect) output_.SetAspect(*report.aspect);
    for (const AVVBITimeHeader& times : report.units) output_.UnitProcessed(times.referenceTime, times.pts);
}

void AVVBIDecoder::Dispatch(const AVFeedPacket& packet) {
    using enum CVBIParser::Input;
    constexpr CVBIParser::Input kSubtitleInputs[] = {kDataField, kDVDSubpicture, kBluRayGraphics, kBluRayText,
                                                     kARIBCaption};
    isFastPlay_ = packet.flags & AVFeedPacket::kFastPlay;
    CVBIParser::Piece piece = {packet.payload, size_t(std::max(packet.remainingPESLength, 0)),
                               bool(packet.flags & AVFeedPacket::kPESStart), packet.pts, packet.indexTime};
    if (packet.kind == kFeedUserData) {
        ReadUserData(packet.payload, packet.indexTime);
    } else if (packet.kind == kFeedVBI) {
        if (piece.pts <= 0) piece.pts = runningTime_.lastPTS;
        runningTime_.Advance(piece.pts, packet.indexTime);
        piece.referenceTime = runningTime_.time;
        vbiParser_.AddData(kDataField, piece);
    } else if (packet.kind >= kFeedDVBSubtitles && packet.kind <= kFeedARIBCaptions) {
        subtitleParser_.AddData(kSubtitleInputs[packet.kind - kFeedDVBSubtitles], piece);
    }
}

void AVVBIDecoder::ReadUserData(std::span<const uint8_t> data, int64_t time) {
    constexpr int64_t kFrameTicks = 3003;
    for (const CaptionPair& pair : ReadCaptionUserData(data))
        RouteCaptionPair(pair.field, CheckCaptionParity(pair.first), CheckCaptionParity(pair.second),
                         time + (pair.fieldsLater * kFrameTicks + 1) / 2);
}

void AVVBIDecoder::OnUnit(const AVVBITimeHeader& times, const VBIUnit& unit) {
    if (unit.type == VBIUnit::kWideScreen) {
        if (const auto aspect = ReadWideScreenAspect(unit.bytes[1])) report_.aspect = aspect;
    } else if (unit.type == VBIUnit::kCaptionPair) {
        RouteCaptionPair(unit.field, unit.bytes[0], unit.bytes[1], times.referenceTime);
    } else if (unit.type >= VBIUnit::kDVBSubtitle) {
        PostSubtitleEvent({generation_,
                           times.referenceTime,
                           times.unitPTS,
                           unit.type,
                           {unit.bytes.begin(), unit.bytes.end()}},
                          subtitleClient_);
    }
    report_.units.push_back(times);
}

void AVVBIDecoder::RouteCaptionPair(int field, uint8_t first, uint8_t second, int64_t time) {
    if (field == 1) xdsDecoder_.InputPair(first, second);
    for (const uint8_t character : {first, second})
        if (field == 0 && character != 0) AppendCharacter(character);
    if (!isFastPlay_ && captionDecoder_ && field == (captionDecoder_->GetChannel() >= kCC3))
        captionDecoder_->InputPair(first, second, time);
}

void AVVBIDecoder::AppendCharacter(uint8_t character) {
    constexpr size_t kMaxCharacters = 95;
    if (service_.captionText.size() == kMaxCharacters) service_.captionText.erase(0, 1);
    service_.captionText += character < ' ' || character == kLostCaptionByte ? '.' : char(character);
}

void AVVBIDecoder::PostXDSEvent(const XDSPacket& packet) const {
    platform::Event event(kEventXDSPacket);
    event.Set(kXDSData, packet.data);
    event.Set(kXDSReference, reference_);
    event.Set(kXDSClass, packet.classIndex);
    event.Set(kXDSType, packet.type);
    platform::PostEvent(std::move(event));
}

void AVVBIDecoder::Reset() {
    const std::lock_guard lock(mutex_);
    runningTime_ = {};
    vbiParser_.Reset();
    subtitleParser_.Reset();
    if (captionDecoder_) captionDecoder_->Reset();
    PostSubtitleEvent({.generation = ++generation_}, subtitleClient_);
}

void AVVBIDecoder::SelectCaptionChannel(int32_t channel) {
    const std::lock_guard lock(mutex_);
    if (captionDecoder_ && captionDecoder_->GetChannel() == channel) return;
    if (channel != kCC1 && channel != kCC2 && channel != kCC3 && channel != kCC4) {
        captionDecoder_.reset();
    } else if (exportTarget_) {
        captionDecoder_ = std::make_unique<USClosedCaptionDecoderQTExport>(channel, exportTarget_);
    } else {
        captionDecoder_ =
            std::make_unique<USClosedCaptionDecoder>(channel, [this](tClosedCaptionEventData event) {
                event.reference = reference_;
                PostCCEvent(event);
            });
    }
}

void AVVBIDecoder::SetCaptionExportTarget(CaptionExportTarget target) {
    const std::lock_guard lock(mutex_);
    exportTarget_ = std::move(target);
}

void AVVBIDecoder::SetEventReference(int32_t reference) {
    const std::lock_guard lock(mutex_);
    reference_ = reference;
}

void AVVBIDecoder::SetSubtitleClient(const AVVBISubtitleClient* client) {
    const std::lock_guard lock(mutex_);
    subtitleClient_ = client ? client->GetIdentity() : 0;
}

void AVVBIDecoder::SetOption(int32_t option) {
    const std::lock_guard lock(mutex_);
    service_.option = option;
}

void AVVBIDecoder::SetLanguage(uint32_t code) {
    if (char(code) == 0 || char(code) == ' ') code >>= 8;
    if (code != 0) code |= FourCC("    ");  // lower case, with blanks above
    const std::lock_guard lock(mutex_);
    service_.language = char(code >> 16) == ' ' ? ISO639TwoToThreeLetter(code) : code;
}

void AVVBIDecoder::SetServiceOptions(const AVNetworkRecord& network) {
    std::unique_lock lock(mutex_);
    const bool isNew = std::exchange(service_.network, network) != network;
    lock.unlock();
    if (isNew) ClearServiceTexts();
}

void AVVBIDecoder::ClearServiceTexts() {
    const std::lock_guard lock(mutex_);
    service_.captionText.clear();
}

AVVBIDecoder::Service AVVBIDecoder::GetService() const {
    const std::lock_guard lock(mutex_);
    return service_;
}

}  // namespace av
