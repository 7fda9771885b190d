#include "import/readers/mkv/MatroskaFile.h"

#include "import/readers/mkv/MatroskaCodecs.h"
#include "media/ContentCompression.h"

#include <algorithm>
#include <numeric>

namespace {

constexpr int64_t kLeastFileSize = 65;
constexpr int64_t kMaxHeaderLength = 64;
constexpr int64_t kLeastElement = 12;  // what a walk expects for an element's id, size and first bytes

// Elements above the clusters' own have ids of four bytes.
bool EndsCluster(uint32_t id) {
    return id > 0xFFFFFF;
}

}  // namespace

MatroskaClock MatroskaClock::FromTimecodeScale(uint64_t nanoseconds) {
    constexpr int64_t kSecond = 1'000'000'000;
    if (nanoseconds == 0 || nanoseconds > uint64_t(kSecond) * 1000) return {};
    const int64_t divisor = std::gcd(kSecond, int64_t(nanoseconds));
    return {kSecond / divisor, int64_t(nanoseconds) / divisor};
}

MatroskaFile::MatroskaFile(SourceFile file) : in_(file), frames_(std::move(file)) {}

OSStatus MatroskaFile::ReadHeader() {
    if (in_.GetFileSize() < kLeastFileSize) return kErrNoUsableStream;
    const auto element = in_.ReadElement();
    if (in_.GetStatus() == kErrEndOfFile) return kErrRead;
    headerEnd_ = in_.GetPosition() + element.size;
    if (!in_.IsGood() || element.id != kEBMLHeaderID || element.size < 0 || headerEnd_ > kMaxHeaderLength) {
        return kErrNoUsableStream;
    }
    MatroskaEBMLHeader header;
    EBMLParseMaster(in_, element.size, header);
    const bool known = in_.IsGood() && header.EBMLVersion <= 2 && header.EBMLMaxIDLength <= 4 &&
                       header.EBMLMaxSizeLength <= 8 &&
                       (header.DocType == "matroska" || header.DocType == "webm");
    return known ? noErr : kErrNoUsableStream;
}

OSStatus MatroskaFile::ReadSegment() {
    int64_t position = headerEnd_;
    while (position + kLeastElement <= in_.GetFileSize()) {
        in_.Seek(position);
        const auto element = in_.ReadElement();
        if (!in_.IsGood()) return kErrNoUsableStream;
        const int64_t start = in_.GetPosition(), rest = in_.GetFileSize() - start;
        const int64_t size =
            element.size == EBMLByteReader::kUnknownSize ? rest : std::min(element.size, rest);
        if (element.id == kSegmentID) {
            isEndDamaged_ = !ReadTopLevel(start, start + size) || element.size > rest;
            clock_ = MatroskaClock::FromTimecodeScale(info_.TimecodeScale);
            std::ranges::sort(cueTimes_);
            if (clusters_.empty()) BuildSampleIndex();
            return noErr;
        }
        position = start + size;
    }
    return kErrNoUsableStream;
}

// The segment's children. What can't be read ends the walk; of a cluster that is cut off the whole blocks
// count.
bool MatroskaFile::ReadTopLevel(int64_t position, int64_t end) {
    bool hasInfo = false;
    while (position + kLeastElement <= end) {
        in_.Seek(position);
        const auto element = in_.ReadElement();
        if (!in_.IsGood()) return false;
        const int64_t start = in_.GetPosition();
        const bool hasSize = element.size != EBMLByteReader::kUnknownSize;
        if (hasSize && element.size > end - start) {
            if (element.id == kClusterID)
                AddCluster({.position = start, .size = EBMLByteReader::kUnknownSize}, end);
            return false;
        }
        if (!hasSize && element.id != kClusterID) return false;
        position = start + element.size;
        switch (element.id) {
            case kInfoID:
                if (!hasInfo) EBMLParseMaster(in_, element.size, info_);  // the first one counts
                hasInfo = true;
                break;
            case kTracksID: {
                MatroskaTracks tracks;
                EBMLParseMaster(in_, element.size, tracks);
                AddTracks(std::move(tracks));
                break;
            }
            case kCuesID: {
                MatroskaCues cues;
                EBMLParseMaster(in_, element.size, cues);
                for (const MatroskaCuePoint& cue : cues.CuePoint) cueTimes_.push_back(cue.CueTime);
                break;
            }
            case kClusterID:
                if (!AddCluster({.position = start, .size = element.size}, end)) return false;
                position = start + clusters_.back().size;
                break;
            default:
                break;
        }
        if (!in_.IsGood()) return false;
    }
    return true;
}

// Reads the cluster's time. A cluster of unknown size, as live streams have them, is walked to its end.
bool MatroskaFile::AddCluster(MatroskaCluster cluster, int64_t segmentEnd) {
    const bool hasSize = cluster.size != EBMLByteReader::kUnknownSize;
    const int64_t end = hasSize ? cluster.position + cluster.size : segmentEnd;
    int64_t position = cluster.position;
    while (position + kLeastElement <= end) {
        in_.Seek(position);
        const auto element = in_.ReadElement();
        if (!in_.IsGood()) {
            if (hasSize) return false;
            break;
        }
        const int64_t start = in_.GetPosition();
        if (element.size < 0 || element.size > end - start || (!hasSize && EndsCluster(element.id))) break;
        if (hasSize && (element.id == kBlockGroupID || element.id == kSimpleBlockID)) break;
        if (element.id == kTimecodeID) cluster.Timecode = in_.ReadUInt(element.size);
        if (!in_.IsGood()) return false;
        position = start + element.size;
    }
    in_.Seek(position);
    if (!hasSize) cluster.size = position - cluster.position;
    clusters_.push_back(std::move(cluster));
    return true;
}

void MatroskaFile::AddTracks(MatroskaTracks tracks) {
    for (MatroskaTrackEntry& entry : tracks.TrackEntry) {
        const OSType codec = MatroskaCodecOfTrack(entry);
        switch (entry.TrackType) {
            case MatroskaTrackEntry::kVideo:
                if (!video_) video_ = {std::move(entry), codec};
                break;
            case MatroskaTrackEntry::kAudio:
                if (audio_.size() < ImporterMovieInfo::kMaxAudio) audio_.push_back({std::move(entry), codec});
                break;
            case MatroskaTrackEntry::kSubtitle:
                if (subtitles_.size() < ImporterMovieInfo::kMaxSubtitles) {
                    subtitles_.push_back({std::move(entry), codec});
                }
                break;
            default:
                break;
        }
    }
}

MatroskaStream* MatroskaFile::FindStream(uint64_t trackNumber) {
    const auto isIt = [&](const MatroskaStream& stream) { return stream.entry.TrackNumber == trackNumber; };
    if (video_ && isIt(*video_)) return &*video_;
    for (auto* streams : {&audio_, &subtitles_}) {
        const auto found = std::ranges::find_if(*streams, isIt);
        if (found != streams->end()) return &*found;
    }
    return nullptr;
}

void MatroskaFile::ParseCluster(size_t index) {
    MatroskaCluster& cluster = clusters_[index];
    if (cluster.isParsed) return;
    in_.Seek(cluster.position);
    EBMLParseMaster(in_, cluster.size, cluster);  // up to the first damaged block
    if (!in_.IsGood() && index + 1 < clusters_.size()) {
        const int64_t last =
            cluster.blocks.empty() ? cluster.GetTime() : cluster.GetTime(cluster.blocks.back());
        holeTime_ += std::clamp<int64_t>(clusters_[index + 1].GetTime() - last, 0, UINT16_MAX);
    } else if (!in_.IsGood()) {
        isEndDamaged_ = true;
    }
    std::erase_if(cluster.blocks, [&](const MatroskaBlock& block) { return !FindStream(block.trackNumber); });
    cluster.blocks.shrink_to_fit();
    if (video_) {
        usesReferences_ |= std::ranges::any_of(cluster.blocks, [&](const MatroskaBlock& block) {
            return block.hasReferences && block.trackNumber == video_->entry.TrackNumber;
        });
    }
    cluster.isParsed = true;
    ++parsedClusters_;
    while (nextCluster_ < clusters_.size() && clusters_[nextCluster_].isParsed) ++nextCluster_;
    if (parsedClusters_ == clusters_.size()) BuildSampleIndex();
}

Movie::Damage MatroskaFile::GetDamage() const {
    return {isEndDamaged_ ? clock_.GetSeconds(info_.Duration) : 0, clock_.GetSeconds(double(holeTime_))};
}

void MatroskaFile::ParseNextCluster() {
    if (nextCluster_ < clusters_.size()) ParseCluster(nextCluster_);
}

bool MatroskaFile::IsKeyBlock(const MatroskaBlock& block, int64_t time) const {
    if (block.isSimple) return block.flags & MatroskaBlock::kKeyFrame;
    if (block.hasReferences) return false;
    // Without any references in the file, only its index tells.
    return usesReferences_ || time == 0 || std::ranges::binary_search(cueTimes_, uint64_t(time));
}

std::span<const uint8_t> MatroskaFile::ReadFrame(const MatroskaStream& stream, int64_t position,
                                                 int64_t size) {
    const auto bytes = frames_.Read(position, size);
    const MatroskaCompression* compression = stream.entry.GetCompression();
    if (!compression || bytes.empty()) return bytes;
    auto whole = UnpackFrame(compression->GetPacking(), bytes, kMaxUnpackedHeaderSize);
    if (!whole) return bytes;
    unpacked_ = std::move(*whole);
    return unpacked_;
}
