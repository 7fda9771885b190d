#include "Lib/AV/core/input/AVHeuristicMetaData.h"

#include "Lib/AV/core/input/AVMoviePacketSourceTS.h"
#include "Lib/AV/core/input/AVTimeStampSplicer.h"
#include "Lib/AV/core/parsers/AVParser.h"

namespace av {
namespace {

constexpr int64_t kWindow = 8192, kLargeWindow = 128 * 1024;
/// A stream without a stamp in so many bytes has none.
constexpr int64_t kMaxSearch = 64 << 20;
/// No stream is that thin: a longer duration comes from damaged stamps.
constexpr int64_t kMaxTicksPerByte = kTicksPerSecond / 16;

}  // namespace

void AVHeuristicMetaData::Build() {
    const int64_t duration = std::min(EstimateDuration(), fileSize_ * kMaxTicksPerByte);
    for (int64_t time = 0; time < duration; time += kTicksPerSecond / 2) {
        Append({int64_t(double(fileSize_) * double(time) / double(duration)), time});
    }
    Append({fileSize_, duration});
}

int64_t AVHeuristicMetaData::EstimateDuration() {
    const std::optional<int64_t> first = FindFirstTime();
    if (!first) return 0;
    firstTime_ = *first;
    // Where the stamps begin anew on the way, a part of the file stands for the whole.
    for (int64_t divisor = 1; fileSize_ / divisor >= kWindow; divisor *= 2) {
        const std::optional<int64_t> last = FindTimeBefore(fileSize_ / divisor);
        if (!last) break;
        const int64_t difference =
            *last > firstTime_ ? *last - firstTime_ : GetTimestampStep(firstTime_, *last);
        if (difference > 0)
            return dataSource_.GetDuration().value_or(std::min(divisor * difference, kTimestampRange));
    }
    return 0;
}

std::optional<int64_t> AVHeuristicMetaData::FindFirstTime() {
    for (int64_t start = 0; start < std::min(fileSize_, kMaxSearch); start += kLargeWindow) {
        if (const std::optional<int64_t> time = FindTime(start, kLargeWindow)) return time;
    }
    return std::nullopt;
}

std::optional<int64_t> AVHeuristicMetaData::FindTimeBefore(int64_t end) {
    for (int64_t start = end - kWindow; start >= 0 && end - start <= kMaxSearch; start -= kWindow) {
        if (const std::optional<int64_t> time = FindTime(start, kWindow)) return time;
    }
    return std::nullopt;
}

AVTSMetaData::AVTSMetaData(AVMovieDataSource& dataSource, int32_t pid, bool isGrowing)
    : AVHeuristicMetaData(dataSource, isGrowing), pid_(pid) {
    Build();
}

std::optional<int64_t> AVTSMetaData::FindTime(int64_t position, size_t length) {
    AVTransportPacketFinder finder;
    AVPESRouter router;
    std::vector<uint8_t> bytes;
    for (const TSPacketRef& packet : finder.Read(dataSource_, position, length, bytes).packets) {
        if (packet.GetPID() != pid_ || packet.IsScrambled()) continue;
        AVFeedPacket record;
        if (router.Read(packet, kSlotVideo, record) && record.pts != 0) return record.pts;
    }
    return std::nullopt;
}

AVPSMetaData::AVPSMetaData(AVMovieDataSource& dataSource, bool isGrowing)
    : AVHeuristicMetaData(dataSource, isGrowing), source_(dataSource, nullptr) {
    Build();
}

std::optional<int64_t> AVPSMetaData::FindTime(int64_t position, size_t length) {
    source_.ReadPackets({position, length}, buffer_);
    const bool hasVideo = source_.GetPIDInterface().GetStream(kSlotVideo).pid > 0;
    for (const AVFeedPacket& packet : buffer_.packets) {
        const AVStreamFormatRow* row = AVStreamFormatTable::GetRowOfFormatIndex(packet.kind);
        if (packet.pts != 0 && row && (row->videoIndex != kVideoNone) == hasVideo) return packet.pts;
    }
    return std::nullopt;
}

AVIndexLookup AVPSMetaData::Lookup(int64_t key, AVIndexColumn column, bool precise) {
    if (column == kIndexPTS) {
        const int64_t time = key >= firstTime_ ? key - firstTime_ : GetTimestampStep(firstTime_, key);
        return {1, {-1, time}};
    }
    if (!precise) return AVMovieMetaData::Lookup(key, column, false);
    if (column != kIndexPosition) return {};

    std::lock_guard lock(searchMutex_);
    for (int64_t end = key; end > 0 && key - end < kMaxSearch; end -= kLargeWindow) {
        if (const auto position = FindFrameStart(std::max<int64_t>(end - kLargeWindow, 0), end)) {
            return {0, {*position, AVMovieMetaData::Lookup(*position, column, false).entry.time}};
        }
    }
    return {};
}

std::optional<int64_t> AVPSMetaData::FindFrameStart(int64_t start, int64_t end) {
    struct Finder : AVFeedPacketCallback {
        bool OnFrameParsed() override {
            found = position;
            return true;
        }
        int64_t position = 0;
        std::optional<int64_t> found;
    } finder;

    const AVStreamFormatRow* row =
        AVStreamFormatTable::GetRow(source_.GetPIDInterface().GetStream(kSlotVideo).key);
    if (!row) return std::nullopt;
    AVTimeStampTracker tracker;
    const std::unique_ptr<AVParser> parser = AVParser::Create(*row, {.tracker = &tracker});
    parser->SetFeedCallback(&finder);
    source_.ReadPackets({start, size_t(end - start)}, buffer_);
    for (const AVFeedPacket& packet : buffer_.packets) {
        finder.position = packet.position;
        if (packet.kind == row->formatIndex) parser->Parse({&packet, 1});
    }
    return finder.found;
}

}  // namespace av
