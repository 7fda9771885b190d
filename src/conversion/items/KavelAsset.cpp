#include "conversion/items/KavelAsset.h"

#include "conversion/pictures/PreviewGenerator.h"
#include "core/MediaTime.h"
#include "media/mp4/MP4MetadataAtom.h"
#include "platform/desktop/Desktop.h"

#include <algorithm>
#include <cmath>

namespace {

bool IsOneOf(int32_t code, std::initializer_list<OSType> codes) {
    return std::find(codes.begin(), codes.end(), OSType(code)) != codes.end();
}

/// The preset that decides on the kind of output: of a custom one the built-in preset that it was made from.
int32_t OutputKind(const KavelParams& params) {
    return params.presetKind == kCustomPreset ? params.baseCode : params.presetKind;
}

bool HasAC3(const BasicMovieInfo& info) {
    constexpr OSType kAC3WaveTag = uint32_t('m') << 24 | uint32_t('s') << 16 | 0x2000;
    return std::any_of(info.audio.begin(), info.audio.begin() + info.audioCount,
                       [](const BasicAudioInfo& audio) {
                           return audio.codec == FourCC("ac-3") || audio.codec == kAC3WaveTag;
                       });
}

}  // namespace

KavelSettings SelectDefaultPreset(bool allowVideoSharing) {
    const int32_t preferred = GetPreferredPresetCode(), preferredCustom = GetPreferredCustomPresetCode();
    for (const KavelSettings& preset : GetEncoderPresets()) {
        const bool matches =
            IsCustomPresetNumber(preset.code)
                ? preferred == kCustomPreset && (preferredCustom == 0 || preferredCustom == preset.code)
                : preset.code == preferred;
        if (matches && (allowVideoSharing || !IsVideoSharingPreset(preset))) return preset;
    }
    return GetDefaultPreset();
}

TCFString FormatDuration(double seconds, bool withSeconds) {
    const long s = std::lround(seconds);
    if (!withSeconds) return TCFString::Format("%02d:%02d", s / 3600, s % 3600 / 60);
    return TCFString::Format("%02d:%02d:%02d", s / 3600, s % 3600 / 60, s % 60);
}

KavelAsset::KavelAsset() : settings_(SelectDefaultPreset(true)) {
    SwitchSubtitlesAsPreset();
}

void KavelAsset::SwitchSubtitlesAsPreset() {
    if (areSubtitlesChosen_) return;
    subtitlesOn_ = settings_.params.presetKind == kCustomPreset && settings_.params.subtitleTrack == 1;
}

KavelAsset::~KavelAsset() {
    KavelAssetPreviewGenerator::GetInstance().Remove(this);
}

const platform::Image& KavelAsset::GetSourceIcon() {
    constexpr int kSize = 128;
    if (!icon_) icon_ = platform::GetFileIcon(source_.GetFSRef().GetPOSIXPath(), kSize);
    return icon_;
}

void KavelAsset::RefreshSourceLocation() {
    const uint64_t volume = source_.GetVolumeRefNum();
    if (UpdateVolumeRefNum(volume) == volume && source_.Exists()) return;
    const TFSSpec remembered(sourceIdentity_.path);
    if (remembered.Exists() && FileIdentityEquals(MakeFileIdentity(remembered), sourceIdentity_))
        source_ = remembered;
}

bool KavelAsset::HasSourceChanged() const {
    return !FileIdentityEquals(MakeFileIdentity(source_), sourceIdentity_);
}

TCFString KavelAsset::GetDisplayName(bool* typedByUser) const {
    if (typedByUser) *typedByUser = displayNameTyped_;
    if (!displayName_.IsEmpty()) return displayName_;
    const TCFString show = metadata_.empty() ? TCFString() : MP4MetadataAtom(metadata_).GetTVShow();
    return show.IsEmpty() ? source_.GetName().WithoutExtension() : show;
}

void KavelAsset::SetDisplayName(const TCFString& name, bool typedByUser) {
    displayName_ = name;
    displayNameTyped_ = typedByUser;
    if (!typedByUser) return;
    descriptionEdited_ = true;
    if (IsTVShow()) return;
    MP4MetadataAtom atom(metadata_);
    atom.SetTitle(name);
    atom.SetTVShow(name);
    SetMetadataAtom(atom.GetAtom());
}

bool KavelAsset::IsTVShow() const {
    constexpr int32_t kTVShow = 10;
    const int32_t kind = MP4MetadataAtom(metadata_).GetMediaKind();
    return kind < 0 ? isRecording_ : kind == kTVShow;
}

void KavelAsset::SetMetadataAtom(std::span<const uint8_t> atom) {
    metadata_ = {atom.begin(), atom.end()};
}

bool KavelAsset::IsOutputFolderLocked() const {
    TFSSpec folder = output_;
    return output_.IsValid() && (hasOutputFolder_ || output_.TryGetParentFSRef(folder)) &&
           !folder.IsWritable();
}

TCFString KavelAsset::GetOutputExtension() const {
    const KavelParams& params = settings_.params;
    const std::initializer_list<OSType> television = {FourCC("ApTV"), FourCC("ApTH"), FourCC("ApTJ")};
    const bool withSurround = params.presetKind == kCustomPreset && params.baseCode == kCustomPreset &&
                              params.surroundTrack != -1 && HasAC3(movieInfo_);
    return IsOneOf(params.presetKind, television) || IsOneOf(params.baseCode, television) || withSurround
               ? ".m4v"
               : ".mp4";
}

double KavelAsset::GetEstimatedSize(const KavelParams& params) const {
    return double(GetPresetBitRate(params, GetFirstEncoderDeviceKind(), movieInfo_)) *
           GetEffectiveDuration() / 8;
}

void KavelAsset::SetSettings(const KavelSettings& settings, bool revalidate) {
    settings_ = settings;
    if (revalidate) RevalidatePreset();
}

void KavelAsset::SelectPreset(int32_t code, bool force, bool revalidate) {
    if (code == settings_.code && !force) return;
    const std::vector<KavelSettings> presets = GetEncoderPresets();
    const auto preset =
        std::find_if(presets.begin(), presets.end(), [code](const auto& each) { return each.code == code; });
    if (preset != presets.end()) SetSettings(*preset, revalidate);
}

void KavelAsset::BeginWithPreset(int32_t code) {
    SelectPreset(code);
    SwitchSubtitlesAsPreset();
}

void KavelAsset::LetSubtitlesPass() {
    settings_.params.subtitleTrack = 0;
}

void KavelAsset::RevalidatePreset(bool mayAskPerson) {
    if (!IsVideoSharingPreset(settings_) || HasYouTubeParameters()) return;
    if (mayAskPerson) GetYouTubeParameters();
    if (!HasYouTubeParameters()) SetSettings(SelectDefaultPreset(false));
}

bool KavelAsset::HasYouTubeParameters() const {
    const YouTubeParameters& upload = GetUploadParameters();
    return IsVideoSharingPreset(settings_) && !upload.accountName.IsEmpty() && !upload.password.IsEmpty() &&
           !upload.category.IsEmpty() && !upload.title.IsEmpty();
}

bool KavelAsset::IsWithinYouTubeLimits() const {
    constexpr double kMaxLength = 900, kMaxValue = 2147483648.0;
    return GetEffectiveDuration() < kMaxLength && GetEstimatedSize() <= kMaxValue;
}

bool KavelAsset::IsPSPPreset() const {
    return OutputKind(settings_.params) == int32_t(FourCC("PspH"));
}

// ---- Cuts and durations ----

void KavelAsset::SetCutRanges(const GorimMarkers& ranges) {
    cutRanges_ = ranges;
    RebuildCutByteRanges();
}

double KavelAsset::GetEffectiveDuration() const {
    double duration = movieInfo_.duration;
    for (const GorimMarker& cut : cutRanges_.GetRanges()) {  // they may reach beyond the end
        duration -= std::max(0.0, std::min(double(cut.end) / kTicksPerSecond, movieInfo_.duration) -
                                      std::max(double(cut.start) / kTicksPerSecond, 0.0));
    }
    return std::max(0.0, duration);
}

int64_t KavelAsset::GetDuration90k() const {
    return IsMPEGAnalysed() && mpegInfo_.duration > 0 ? mpegInfo_.duration
                                                      : int64_t(movieInfo_.duration * kTicksPerSecond);
}

int64_t KavelAsset::GetStartTime() const {
    return mpegInfo_.startTime > 0 ? mpegInfo_.startTime : int64_t(movieInfo_.secondTime * kTicksPerSecond);
}

MPEGStreamInfo& KavelAsset::GetStreamInfo() {
    if (streamIndex_) return *streamIndex_;
    streamIndex_ = std::make_unique<MPEGStreamInfo>();
    const TCFString name = source_.GetName();
    if (isRecording_ && !source_.IsFolder() && (name.EndsWithNoCase(".mpg") || name.EndsWithNoCase(".ts"))) {
        const TFSSpec indexFile = source_.SetName(name.WithoutExtension() + ".gorimi");
        if (indexFile.Exists()) {
            streamIndex_->SetFile(indexFile);
            streamIndex_->Load();
        }
    }
    return *streamIndex_;
}

void KavelAsset::SetStreamInfo(std::unique_ptr<MPEGStreamInfo> index) {
    streamIndex_ = std::move(index);
    if (!streamIndex_ || streamIndex_->GetEntryCount() == 0) return;
    mpegInfo_.duration = streamIndex_->GetDuration();
    movieInfo_.duration = double(mpegInfo_.duration) / kTicksPerSecond;
}

void KavelAsset::RebuildCutByteRanges() {
    if (!streamIndex_ || mpegInfo_.byteSize <= 0 || mpegInfo_.duration <= 0) return;
    cutByteRanges_ = {};
    const std::vector<MPEGStreamInfoEntry>& entries = streamIndex_->GetEntries();
    if (entries.empty()) return;
    // Cuts count from the item's start, the index's times as the stream has them.
    const int64_t base = entries.front().time;
    const auto entryAt = [&](int64_t time, size_t from) -> std::optional<size_t> {
        for (size_t i = from; i + 1 < entries.size(); ++i) {
            if (entries[i].time - base <= time && time < entries[i + 1].time - base) return i;
        }
        return std::nullopt;
    };
    // The index counts in packets of 188 bytes, the file may have prefixes.
    const auto inFile = [this](int64_t offset) {
        return mpegInfo_.container == FourCC("m2ts") ? offset / 188 * 192 : offset;
    };
    size_t from = 0;
    for (const GorimMarker& cut : cutRanges_.GetRanges()) {
        const auto first = entryAt(cut.start, from);
        if (!first || entries[*first].byteOffset < 0) return;
        const auto last = entryAt(cut.end, *first);
        int64_t end = last && entries[*last].byteOffset >= 0 ? inFile(entries[*last].byteOffset) : -1;
        const bool isLastCut = &cut == &cutRanges_.GetRanges().back();
        if (!last && isLastCut && entries.back().time - base <= cut.end) end = mpegInfo_.byteSize;
        from = last.value_or(entries.size() - 1);
        const int64_t start = inFile(entries[*first].byteOffset);
        if (end >= start) cutByteRanges_.Add({start, end});
    }
}
