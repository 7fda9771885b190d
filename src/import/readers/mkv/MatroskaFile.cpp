#include "import/readers/mkv/MatroskaFile.h"

#include "core/ByteReader.h"
#include "core/Refusals.h"
#include "import/readers/mkv/MatroskaCodecs.h"
#include "media/ContentCompression.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <ranges>
#include <tuple>
#include <utility>

namespace {

constexpr int64_t kLeastFileSize = 65;
constexpr int64_t kMaxHeaderLength = 64;
constexpr uint32_t kEBMLHeaderChild = 0x42;  // how the ids of all begin
constexpr int64_t kLeastElement = 12;        // what a walk expects for an element's id, size and first bytes

// Elements above the clusters' own have ids of four bytes.
bool IsTopLevel(uint32_t id) {
    return id > 0xFFFFFF;
}

const EBMLSyntax<MatroskaCluster>* FindClusterChild(uint32_t id) {
    const auto table = MatroskaCluster::GetSyntax();
    const auto row = std::ranges::find(table, id, &EBMLSyntax<MatroskaCluster>::id);
    return row == table.end() ? nullptr : &*row;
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
        int64_t size = element.size == EBMLByteReader::kUnknownSize ? rest : std::min(element.size, rest);
        if (element.id == kSegmentID) {
            const auto readID = [&](int64_t place) { return ByteReader(frames_.Read(place, 4)).BE32(); };
            isEndDamaged_ = element.size > rest;
            // Recorders that were stopped may have left a size of 0, or an earlier one.
            constexpr int64_t kReach = 64 << 20;  // other data may follow, too
            const auto behind = FindClusterOrFile(start + size, start + std::min(size + kReach, rest));
            if (behind && readID(*behind) == kClusterID && readID(start + size) != kSegmentID) size = rest;
            const uint32_t next = readID(start + size);
            isFollowedByFile_ =
                rest - size >= kLeastFileSize && (next == kEBMLHeaderID || next == kSegmentID);
            ReadTopLevel(start, start + size);
            clock_ = MatroskaClock::FromTimecodeScale(info_.TimecodeScale);
            ChooseVideo();
            JoinRecordings();
            DropMistimedClusters();
            std::ranges::sort(cueTimes_);
            if (clusters_.empty()) BuildSampleIndex();
            return noErr;
        }
        position = start + size;
    }
    return Missing("Matroska segment");
}

// The segment's children. Behind what can't be read the walk goes on at the next cluster. A live recording
// has no size: it ends where the next file begins.
void MatroskaFile::ReadTopLevel(int64_t position, int64_t end) {
    bool isBehindHole = false;
    while (position + kLeastElement <= end) {
        const size_t known = clusters_.size();
        const int64_t start = position;
        const bool isWhole = ReadTopLevelElement(position, end);
        if (clusters_.size() > known) clusters_.back().followsHole = std::exchange(isBehindHole, false);
        if (isWhole) continue;
        position = std::max(position, start + 1);
        // A cluster that has lost a piece reaches into later ones.
        const bool isNewHole = !std::exchange(isBehindHole, true) && !clusters_.empty();
        if (isNewHole) position = std::min(position, FindLastChild(clusters_.back(), end) + 1);
        position = FindClusterOrFile(position, end).value_or(end);
        if (isNewHole) {
            MatroskaCluster& last = clusters_.back();
            last.size = std::min(last.size, position - last.position);
        }
    }
    isEndDamaged_ |= isBehindHole;
}

// Of a cluster that is cut off the whole blocks count.
bool MatroskaFile::ReadTopLevelElement(int64_t& position, int64_t end) {
    in_.Seek(position);
    const auto element = in_.ReadElement();
    if (!in_.IsGood() || !(IsTopLevel(element.id) || element.id == kVoidID || element.id == kCRC32ID))
        return false;
    if (element.id == kEBMLHeaderID && !clusters_.empty()) {
        isFollowedByFile_ = true;
        position = end;
        return true;
    }
    const int64_t start = in_.GetPosition();
    const bool hasSize = element.size != EBMLByteReader::kUnknownSize, fits = element.size <= end - start;
    if (element.id == kClusterID) {
        if (!AddCluster({.position = start, .size = fits ? element.size : EBMLByteReader::kUnknownSize}, end))
            return false;
        position = start + clusters_.back().size;
        return fits;
    }
    if (!hasSize || !fits) return false;
    if (element.id == kInfoID) {
        if (!std::exchange(hasInfo_, true))
            EBMLParseMaster(in_, element.size, info_);  // the first one counts
    } else if (element.id == kTracksID) {
        MatroskaTracks tracks;
        EBMLParseMaster(in_, element.size, tracks);
        AddTracks(std::move(tracks));
    } else if (element.id == kCuesID) {
        MatroskaCues cues;
        EBMLParseMaster(in_, element.size, cues);
        for (const MatroskaCuePoint& cue : cues.CuePoint) cueTimes_.push_back(cue.CueTime);
    } else if (element.id == kChaptersID) {
        EBMLParseMaster(in_, element.size, chapters_);
    }
    position = in_.IsGood() ? start + element.size : in_.GetPosition();
    return in_.IsGood();
}

// A cluster is known by its id and by its time, which comes first but for a checksum; a file by its header's
// id and first child.
std::optional<int64_t> MatroskaFile::FindClusterOrFile(int64_t position, int64_t end) {
    constexpr uint8_t kCluster[] = {0x1F, 0x43, 0xB6, 0x75}, kFile[] = {0x1A, 0x45, 0xDF, 0xA3};
    constexpr int64_t kBlock = 4096;
    while (position + kLeastElement <= end) {
        const auto block = frames_.Read(position, std::min(kBlock, end - position));
        if (block.size() < sizeof kCluster) break;
        const auto found =
            std::min(std::ranges::search(block, kCluster).begin(), std::ranges::search(block, kFile).begin());
        if (found == block.end()) {
            position += int64_t(block.size() - sizeof kCluster + 1);
            continue;
        }
        position += found - block.begin();
        in_.Seek(position);
        const bool isFile = in_.ReadElement().id == kEBMLHeaderID;
        auto child = in_.ReadElement();
        if (child.id == kCRC32ID) {
            in_.Skip(child.size);
            child = in_.ReadElement();
        }
        const bool isRight = isFile ? child.id >> 8 == kEBMLHeaderChild : child.id == kTimecodeID;
        if (in_.IsGood() && isRight && child.size >= 1 && child.size <= 8) return position;
        ++position;
    }
    return std::nullopt;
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
        if (element.size < 0 || element.size > end - start || (!hasSize && !FindClusterChild(element.id)))
            break;
        if (hasSize && (element.id == kBlockGroupID || element.id == kSimpleBlockID)) break;
        if (element.id == kTimecodeID && !cluster.Timecode) cluster.Timecode = in_.ReadUInt(element.size);
        if (!in_.IsGood()) return false;
        position = start + element.size;
        // In a damaged file many may begin before the same children.
        if (hasSize && cluster.Timecode) break;
    }
    in_.Seek(position);
    if (!hasSize) cluster.size = position - cluster.position;
    clusters_.push_back(std::move(cluster));
    return true;
}

int64_t MatroskaFile::FindLastChild(const MatroskaCluster& cluster, int64_t segmentEnd) {
    int64_t last = cluster.position, position = last;
    while (position + kLeastElement <= segmentEnd) {
        in_.Seek(position);
        const auto element = in_.ReadElement();
        const int64_t start = in_.GetPosition();
        if (!in_.IsGood() || !FindClusterChild(element.id) || element.size < 0 ||
            element.size > segmentEnd - start)
            break;
        last = std::exchange(position, start + element.size);
    }
    return last;
}

// A damaged time would leave a hole of hours. Those of healthy clusters may go back a little, from a picture
// to audio that was ready later.
void MatroskaFile::DropMistimedClusters() {
    // Of a slide show each picture has a cluster, and they come in the order of coding.
    std::vector<int64_t> steps{0};
    for (size_t i = 1; i < clusters_.size(); ++i)
        steps.push_back(std::abs(clusters_[i].GetTime() - clusters_[i - 1].GetTime()));
    std::ranges::nth_element(steps, steps.begin() + ptrdiff_t(steps.size() / 2));
    const auto usual = int64_t(5 / clock_.GetSeconds(1)), step = steps[steps.size() / 2];
    const int64_t slack = step > usual ? 4 * step : usual;
    // Encoders hold slides back, which then come minutes behind their audio, in clusters of their own.
    const auto isHeldBack = [&](const MatroskaCluster& cluster) {
        return !audio_.empty() && IsWholeWithoutAudio(cluster);
    };
    std::vector<MatroskaCluster> kept;
    bool isBehindHole = false;
    for (size_t i = 0; i < clusters_.size(); ++i) {
        const int64_t time = clusters_[i].GetTime(), before = kept.empty() ? 0 : kept.back().GetTime();
        size_t next = i + 1;
        while (next < clusters_.size() && time > clusters_[next].GetTime() + slack &&
               isHeldBack(clusters_[next]))
            ++next;
        const bool isLast = next == clusters_.size();
        const int64_t behind = isLast ? int64_t(MatroskaCluster::kLatestTime) : clusters_[next].GetTime();
        const bool isTooLate = isLast ? !kept.empty() &&
                                            info_.Duration > double(before - kept.front().GetTime()) &&
                                            double(time - before) > info_.Duration
                                      : time > behind + slack;
        const bool isMistimed = before <= behind + slack && (time < before - slack || isTooLate);
        if (isMistimed && !isHeldBack(clusters_[i])) {
            isBehindHole = true;
            continue;
        }
        kept.push_back(std::move(clusters_[i]));
        kept.back().followsHole |= std::exchange(isBehindHole, false);
    }
    isEndDamaged_ |= isBehindHole;
    clusters_ = std::move(kept);
}

void MatroskaFile::AddTracks(MatroskaTracks tracks) {
    for (MatroskaTrackEntry& entry : tracks.TrackEntry) {
        const OSType codec = MatroskaCodecOfTrack(entry);
        switch (entry.TrackType) {
            case MatroskaTrackEntry::kVideo:
                videos_.push_back({std::move(entry), codec});
                break;
            case MatroskaTrackEntry::kAudio:
                if (audio_.size() < ImporterMovieInfo::kMaxAudio) audio_.push_back({std::move(entry), codec});
                break;
            case MatroskaTrackEntry::kSubtitle:
                // Subtitles of an unknown kind could be chosen, but never shown.
                if (codec != 0 && subtitles_.size() < ImporterMovieInfo::kMaxSubtitles) {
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

// False when some can't be read. Behind a damaged one that has its place the others follow.
bool MatroskaFile::ReadBlocks(MatroskaCluster& cluster) {
    const int64_t end = cluster.position + cluster.size;
    bool isWhole = true;
    for (int64_t position = cluster.position; position < end;) {
        in_.Seek(position);
        const auto element = in_.ReadElement();
        position = in_.GetPosition() + element.size;
        const auto* child = FindClusterChild(element.id);
        if (!in_.IsGood() || !child || element.size < 0 || position > end) return false;
        child->read(in_, element.size, cluster);
        isWhole &= in_.IsGood();
    }
    return isWhole;
}

// With the blocks that can be read.
MatroskaCluster MatroskaFile::ReadContent(const MatroskaCluster& cluster) {
    MatroskaCluster content{.position = cluster.position, .size = cluster.size, .Timecode = cluster.Timecode};
    ReadBlocks(content);
    return content;
}

bool MatroskaFile::IsWholeWithoutAudio(const MatroskaCluster& cluster) {
    MatroskaCluster content{.position = cluster.position, .size = cluster.size};
    const auto isAudio = [&](const MatroskaBlock& block) {
        return std::ranges::any_of(audio_, [&](const MatroskaStream& stream) {
            return stream.entry.TrackNumber == block.trackNumber;
        });
    };
    return ReadBlocks(content) && !content.blocks.empty() && std::ranges::none_of(content.blocks, isAudio);
}

std::set<uint64_t> MatroskaFile::FindTracksInMiddle() {
    constexpr size_t kEnoughClusters = 3;
    std::set<uint64_t> found;
    if (clusters_.empty()) return found;
    const double middle = std::max(info_.Duration, double(clusters_.back().GetTime())) / 2;
    const auto later = std::ranges::find_if(
        clusters_, [&](const MatroskaCluster& cluster) { return double(cluster.GetTime()) > middle; });
    const size_t first = size_t(std::max<ptrdiff_t>(later - clusters_.begin() - 1, 0));
    for (const MatroskaCluster& cluster :
         clusters_ | std::views::drop(first) | std::views::take(kEnoughClusters))
        for (const MatroskaBlock& block : ReadContent(cluster).blocks)
            if (double(cluster.GetTime(block)) > middle) found.insert(block.trackNumber);
    return found;
}

// A cover, a trailer or a clip for the menu has ended by the middle of the film. Of several films one that
// can be read counts, then the file's own choice, then the size.
void MatroskaFile::ChooseVideo() {
    if (videos_.empty()) return;
    const std::set<uint64_t> lasting = videos_.size() > 1 ? FindTracksInMiddle() : std::set<uint64_t>();
    const auto film = std::ranges::max_element(videos_, {}, [&](const MatroskaStream& stream) {
        const MatroskaTrackEntry& entry = stream.entry;
        return std::tuple(lasting.contains(entry.TrackNumber), stream.codec != 0, entry.FlagDefault != 0,
                          entry.Video.PixelWidth * entry.Video.PixelHeight);
    });
    hasOtherVideo_ = std::ranges::any_of(videos_, [&](const MatroskaStream& stream) {
        return &stream != &*film && (stream.codec == film->codec || stream.codec == 0) &&
               lasting.contains(stream.entry.TrackNumber);
    });
    video_ = std::move(*film);
    videos_.clear();
}

// Of a damaged cluster: blocks lie before the next one's time, but for some that come early.
void MatroskaFile::DropMistimedBlocks(size_t index) {
    const auto second = int64_t(1 / clock_.GetSeconds(1));
    const double end = index + 1 < clusters_.size() ? double(clusters_[index + 1].GetTime()) : info_.Duration;
    if (!(end > 0)) return;
    MatroskaCluster& cluster = clusters_[index];
    std::erase_if(cluster.blocks, [&](const MatroskaBlock& block) {
        return block.relativeTime < -second || double(cluster.GetTime(block)) > end + double(second);
    });
}

// Tracks may have a clock of their own.
void MatroskaFile::SetTimesOfTracks(MatroskaCluster& cluster) {
    constexpr uint64_t kLongestDelay = 1'000'000'000;
    for (MatroskaBlock& block : cluster.blocks) {
        const MatroskaTrackEntry& track = FindStream(block.trackNumber)->entry;
        const double scale = track.TrackTimestampScale > 0 ? track.TrackTimestampScale : 1,
                     delay = track.CodecDelay <= kLongestDelay ? double(track.CodecDelay) / 1e9 : 0,
                     time = std::round(block.relativeTime * scale - delay / clock_.GetSeconds(1));
        block.relativeTime = int16_t(std::clamp<double>(time, INT16_MIN, INT16_MAX));
    }
}

void MatroskaFile::ParseCluster(size_t index) {
    MatroskaCluster& cluster = clusters_[index];
    if (cluster.isParsed) return;
    const bool isWhole = ReadBlocks(cluster);
    if (!isWhole) DropMistimedBlocks(index);
    if (index == 0 && cluster.followsHole) holes_.emplace_back(0, cluster.GetTime());
    if (index + 1 == clusters_.size()) {
        isEndDamaged_ |= !isWhole;
    } else if (const MatroskaCluster& next = clusters_[index + 1]; !isWhole || next.followsHole) {
        holes_.emplace_back(cluster.GetTime(), next.GetTime());
    }
    std::erase_if(cluster.blocks, [&](const MatroskaBlock& block) { return !FindStream(block.trackNumber); });
    cluster.blocks.shrink_to_fit();
    SetTimesOfTracks(cluster);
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
    Movie::Damage damage;
    if (isEndDamaged_)
        damage = {.statedSeconds = clock_.GetSeconds(info_.Duration), .breaksOff = !(info_.Duration > 0)};
    damage.breaksOff |= isFollowedByFile_;
    for (const auto& [before, behind] : holes_)
        damage.holes.push_back({clock_.GetSeconds(double(before)), clock_.GetSeconds(double(behind))});
    return damage;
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
