#include "import/readers/flv/CFLVImporter.h"

#include "core/ByteReader.h"
#include "core/Refusals.h"
#include "import/readers/flv/CAMFObject.h"
#include "media/bitstream/H264AnnexB.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

constexpr int64_t kFileHeader = 13;  // with the size of the tag before the first one
constexpr int64_t kTagHeader = 11;
constexpr int64_t kScanStep = 2000;  // milliseconds
constexpr int64_t kSilence = 250;    // milliseconds
constexpr int32_t kUsualStep = 40;   // milliseconds

enum TagType { kAudio = 8, kVideo = 9, kScript = 18 };

bool IsTagType(uint8_t type) {
    return type == kAudio || type == kVideo || type == kScript;
}

struct TagHeader {
    uint8_t type;
    uint32_t bodySize;
    int32_t timestamp;  // milliseconds; the high byte comes last in the file
    uint32_t streamID;  // always 0, but for some recorders

    explicit TagHeader(ByteReader& in) {
        type = in.U8();
        bodySize = in.BE24();
        const uint32_t low = in.BE24();
        timestamp = int32_t(uint32_t(in.U8()) << 24 | low);
        streamID = in.BE24();
    }
};

/// What to count from: 0, but for clocks that begin before it or may run over, as after 24 days. The other
/// stream may begin a little before the first frame.
uint32_t FindClockStart(int32_t firstTimestamp) {
    constexpr int32_t kLate = 1 << 30, kRoomBefore = 1000;
    const bool isUsual = firstTimestamp >= 0 && firstTimestamp < kLate;
    return isUsual ? 0 : uint32_t(firstTimestamp) - kRoomBefore;
}

bool IsFileHeader(std::span<const uint8_t> bytes) {
    constexpr uint32_t kVersion1 = 0x464C5601, kHeaderSize = 9;
    ByteReader in(bytes);
    if (in.BE32() != kVersion1) return false;
    in.Skip(1);  // flags
    return in.BE32() == kHeaderSize && in.GetLeft() == 4;
}

}  // namespace

bool CFLVImporter::IsFLVFile(const TFSSpec& source) {
    ReadWindow window(OpenSourceFile(source));
    return window.GetFileSize() > kFileHeader && IsFileHeader(window.Read(0, kFileHeader));
}

double CFLVImporter::GetScanProgress() const {
    return IsScanning() ? double(nextTag_) / double(window_->GetFileSize()) : 1.0;
}

OSStatus CFLVImporter::OpenStreams(int32_t scanAmount) {
    window_.emplace(file_, 4096);
    if (window_->GetFileSize() <= kFileHeader) return Missing("room for a Flash header");
    const auto header = window_->Read(0, kFileHeader);
    if (header.size() < kFileHeader) return kErrRead;
    if (!IsFileHeader(header)) return Missing("Flash header");

    nextTag_ = kFileHeader;
    constexpr uint8_t kHasAudio = 4;
    const bool announcesAudio = header[4] & kHasAudio;
    ScanTags(scanAmount < 0 ? INT64_MAX : scanAmount * kScanStep);
    ReadMetadata();
    // It may begin late. Films without any are seldom said to have some.
    while (audio_.empty() && IsScanning() && statesAudio_.value_or(announcesAudio)) ScanStep();
    FindParameterSets();
    if (statedFrameRate_ <= 0) statedFrameRate_ = DetectVideoFormat().frameRate;
    return noErr;
}

// Goes on until a frame lies that many milliseconds behind the file's first one. Recorded live streams may
// begin with many seconds of audio, up to the first key picture.
void CFLVImporter::ScanTags(int64_t milliseconds) {
    int64_t offset = nextTag_;
    bool wasFar = false;  // a single timestamp may be false
    while (true) {
        nextTag_ = 0;
        const auto read = window_->Read(offset, kTagHeader + 5);
        const std::vector<uint8_t> bytes(read.begin(), read.end());
        isEndDamaged_ = !bytes.empty();
        if (bytes.size() < kTagHeader + 5) return;
        ByteReader in(bytes);
        const TagHeader tag(in);
        const int64_t end = offset + kTagHeader + tag.bodySize;
        // Damage can look like a tag.
        const bool isLikely = IsTagType(tag.type) && end <= window_->GetFileSize() &&
                              (tag.streamID == 0 || IsSizeBehind(offset, kTagHeader + tag.bodySize));
        if (!isLikely) {
            if (!video_.empty()) timestampBeforeHole_ = video_.back().timestamp;
            offset = FindTag(offset + 1);
            if (offset < 0) return;
            continue;
        }

        FLVFrame frame = {
            .offset = offset + kTagHeader, .size = int32_t(tag.bodySize), .timestamp = tag.timestamp};
        const bool isFrame = AddTag(tag.type, frame, in.Rest());
        offset = end + 4;  // behind the tag stands its size
        if (isFrame) {
            if (!firstTimestamp_) firstTimestamp_ = frame.timestamp;
            if (const auto before = std::exchange(timestampBeforeHole_, std::nullopt))
                holes_.emplace_back(*before, frame.timestamp);
            if (int64_t(frame.timestamp) - lastTimestamp_ > kSilence)
                silences_.emplace_back(lastTimestamp_, frame.timestamp);
            lastTimestamp_ = std::max(lastTimestamp_, frame.timestamp);
            const bool isFar = int64_t(frame.timestamp) - *firstTimestamp_ >= milliseconds;
            if (std::exchange(wasFar, isFar) && isFar && !video_.empty()) {
                nextTag_ = offset;
                return;
            }
        }
    }
}

bool CFLVImporter::IsSizeBehind(int64_t tag, int64_t size) {
    return ByteReader(window_->Read(tag + size, 4)).BE32() == size;
}

// The first tag behind damaged bytes, known by its size, which stands behind it again; -1 when there is none.
int64_t CFLVImporter::FindTag(int64_t offset) {
    constexpr int64_t kBlock = 1 << 16;
    while (offset < window_->GetFileSize()) {
        const auto read = window_->Read(offset, std::min(kBlock, window_->GetFileSize() - offset));
        const std::vector<uint8_t> block(read.begin(), read.end());
        if (block.size() < size_t(kTagHeader)) return -1;
        for (size_t i = 0; i + kTagHeader <= block.size(); ++i) {
            if (!IsTagType(block[i])) continue;
            ByteReader in = ByteReader(block).At(i);
            const TagHeader tag(in);
            if (tag.streamID != 0) continue;
            if (IsSizeBehind(offset + int64_t(i), kTagHeader + tag.bodySize)) return offset + int64_t(i);
        }
        offset += int64_t(block.size()) - kTagHeader + 1;
    }
    return -1;
}

// In the frames' time; 0 when the file is cut off.
int32_t CFLVImporter::ReadLastTimestamp() {
    const int64_t end = window_->GetFileSize() - 4;
    const int64_t last = end - ByteReader(window_->Read(end, 4)).BE32();
    if (last < nextTag_) return 0;
    ByteReader in(window_->Read(last, kTagHeader));
    const TagHeader tag(in);
    if (!IsTagType(tag.type) || last + kTagHeader + tag.bodySize != end) return 0;
    return int32_t(uint32_t(tag.timestamp) - clockStart_.value_or(0));
}

// Many servers repeat it with each key picture.
void CFLVImporter::AddHeader(std::vector<DecoderHeader>& headers, const FLVFrame& tag, size_t firstFrame) {
    constexpr size_t kMostChanges = 1000;
    constexpr int64_t kLongest = 4096;
    const auto bytes = Read(tag, kLongest);
    // A writer that learns the format from the first frame begins with an empty one.
    if (bytes.empty() || headers.size() == kMostChanges) return;
    if (headers.empty() || !std::ranges::equal(bytes, headers.back().bytes))
        headers.push_back({firstFrame, {bytes.begin(), bytes.end()}});
}

// Some recorders write an empty decoder configuration or none: the parameter sets stand in front of the key
// pictures, where the units may have start codes, too.
void CFLVImporter::FindParameterSets() {
    const auto key = std::ranges::find_if(video_, &FLVFrame::IsKeyFrame);
    if (!avcHeaders_.empty() || key == video_.end() || key->GetVideoCodec() != FLVVideoCodec::kAVC) return;
    const auto picture = Read(*key);
    hasStartCodes_ = ByteReader(picture).BE32() == 1;
    const auto record = BuildAVCCFromAnnexB(hasStartCodes_ ? std::vector(picture.begin(), picture.end())
                                                           : ConvertLengthPrefixedNALs(picture, 4));
    if (!record.empty()) avcHeaders_.push_back({0, record});
}

// Puts the tag into its list; true for a frame.
bool CFLVImporter::AddTag(int type, FLVFrame& frame, std::span<const uint8_t> body) {
    const auto skip = [&](int count) { frame.offset += count, frame.size -= count; };
    if (frame.size < 1) return false;
    if (type == kScript && !script_) script_ = frame;
    if (type != kAudio && type != kVideo) return false;

    ByteReader in(body);
    frame.flags = in.U8();
    skip(1);
    constexpr int kHeader = 0, kFrames = 1;
    int packetType = kFrames;
    if (type == kAudio) {
        if (frame.GetAudioFormat() == FLVAudioCodecID::kAAC) {
            packetType = in.U8();
            skip(1);
            if (packetType == kHeader) AddHeader(aacHeaders_, frame, audio_.size());
        }
    } else if (frame.GetVideoCodec() == FLVVideoCodec::kAVC) {
        packetType = in.U8();
        frame.compositionOffset = int32_t(in.BE24() << 8) >> 8;
        skip(4);
        if (packetType == kHeader && frame.size >= kLeastAVCRecord)
            AddHeader(avcHeaders_, frame, video_.size());
    } else if (frame.GetVideoCodec() == FLVVideoCodec::kVP6 ||
               frame.GetVideoCodec() == FLVVideoCodec::kVP6Alpha) {
        skip(1);  // how much of the picture's edge is shown
    }
    if (packetType != kFrames || frame.size < 1) return false;
    if (!clockStart_) clockStart_ = FindClockStart(frame.timestamp);
    if (*clockStart_ != 0 && audio_.size() + video_.size() == 1 && FindClockStart(frame.timestamp) == 0) {
        // It was the first frame's own, and false.
        clockStart_ = 0;
        (audio_.empty() ? video_ : audio_)[0].timestamp = std::max(frame.timestamp - kUsualStep, 0);
    }
    frame.timestamp = int32_t(uint32_t(frame.timestamp) - *clockStart_);
    frame.timestamp = ContinueTimestamp(type == kAudio, frame.timestamp);
    (type == kAudio ? audio_ : video_).push_back(frame);
    return true;
}

// The clock of a recorded live stream starts again when the sender does, or jumps by days. Audio and video go
// on together. A single false timestamp among good ones moves none but its own frame.
int32_t CFLVImporter::ContinueTimestamp(bool isAudio, int32_t timestamp) {
    constexpr int64_t kMaxStep = 1000, kMaxGap = 3'600'000;
    std::vector<FLVFrame>& frames = isAudio ? audio_ : video_;
    Clock& clock = isAudio ? audioClock_ : videoClock_;
    const int64_t shiftBefore = std::exchange(clock.shiftBefore, clock.shift);
    const auto place = [](int64_t time) { return int32_t(std::clamp<int64_t>(time, INT32_MIN, INT32_MAX)); };
    // Some recorders write the first frame before they know the sender's clock.
    if (frames.size() == 1 &&
        (timestamp > frames[0].timestamp + kMaxGap || timestamp < frames[0].timestamp - kMaxStep))
        frames[0].timestamp = std::max(place(int64_t(timestamp) - kUsualStep), std::min(timestamp, 0));
    // Others give audio and video a clock each.
    const std::vector<FLVFrame>& others = isAudio ? video_ : audio_;
    if (frames.size() == 1 && others.size() > 1 &&
        std::abs(int64_t(timestamp) - others.back().timestamp) > kMaxGap) {
        frames[0].timestamp = others.back().timestamp;
        clock.shift = int64_t(frames[0].timestamp) + kUsualStep - timestamp;
    }
    if (frames.size() < 2) return place(timestamp + clock.shift);

    const auto follows = [](int64_t time, int64_t last) { return time >= last && time - last <= kMaxStep; };
    const int64_t last = frames.back().timestamp, secondLast = frames[frames.size() - 2].timestamp;
    if (follows(timestamp + shiftBefore, last)) clock.shift = shiftBefore;  // the last one was too early
    if (timestamp + clock.shift < last - kMaxStep || timestamp + clock.shift > last + kMaxGap) {
        if (follows(timestamp + clock.shift, secondLast)) {  // the last one was too late
            frames.back().timestamp = place((secondLast + timestamp + clock.shift) / 2);
        } else {
            const int64_t other = (isAudio ? videoClock_ : audioClock_).shift;
            const int64_t step = std::clamp<int64_t>(last - secondLast, 1, kMaxStep);
            clock.shift = std::abs(timestamp + other - last) <= kMaxStep ? other : last + step - timestamp;
        }
    }
    return place(timestamp + clock.shift);
}

std::span<const uint8_t> CFLVImporter::Read(const FLVFrame& frame, int64_t most) {
    return window_->Read(frame.offset, std::min<int64_t>(frame.size, most));
}

void CFLVImporter::ReadMetadata() {
    if (!script_) return;
    const auto script = Read(*script_);
    const auto name = CAMFObject::Parse(script);
    if (!name || name->GetString() != "onMetaData") return;
    const auto values = CAMFObject::Parse(script.subspan(name->GetEncodedSize()));
    if (!values) return;
    const auto find = [&](const char* key) {
        const CAMFObject* value = values->Find(key);
        return value && value->GetType() == CAMFObject::kNumber ? value->GetNumber() : 0;
    };
    const auto pixels = [&](const char* key) {
        const double number = find(key);
        return number >= kLeastFLVSize && number <= UINT16_MAX ? int32_t(std::lround(number)) : 0;
    };
    // Many file headers announce audio in any case. The metadata name the codecs of what is there.
    if (const CAMFObject* const hasAudio = values->Find("hasAudio"))
        statesAudio_ = hasAudio->GetNumber() != 0;
    else if (values->Find("audiocodecid") || values->Find("videocodecid"))
        statesAudio_ = values->Find("audiocodecid") != nullptr;
    statedSeconds_ = find("duration");
    statedSize_ = find("filesize");
    statedFrameRate_ = find("framerate");
    statedWidth_ = pixels("width");
    statedHeight_ = pixels("height");
}

ImporterMovieInfo CFLVImporter::DescribeStreams() {
    const FLVAudioFormat audio = DetectAudioFormat();
    const TimestampScale scale = GetTimestampScale(audio);
    ImporterMovieInfo info;
    info.duration = GetDuration(scale);
    info.video = DetectVideoFormat();
    info.video.frameRate = GetFrameRate(scale);
    if (audio.codec != 0 || !audio_.empty()) info.audio.push_back(audio);
    return info;
}

ReaderKeyFrame CFLVImporter::FindKeyFrame(int64_t time) {
    for (size_t i = 0;; ++i) {
        while (i >= video_.size() && IsScanning()) ScanStep();
        if (i >= video_.size()) return {};
        const FLVFrame& frame = video_[i];
        const int64_t frameTime = int64_t(frame.timestamp) * 90;
        if ((i > 0 && !frame.IsKeyFrame()) || frameTime < time) continue;
        const Handle description = MakeFLVImageDescription(DetectVideoFormat(i));
        if (!description) return {};
        return {Read(frame), description, frameTime};
    }
}
