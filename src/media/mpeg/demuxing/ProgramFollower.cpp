#include "media/mpeg/demuxing/ProgramFollower.h"

#include "Lib/AV/ts/PMTStreams.h"
#include "Lib/AV/ts/TSSection.h"
#include "core/ByteReader.h"

#include <algorithm>
#include <utility>

namespace {

constexpr int kPATPID = 0, kNoPID = -1;
constexpr uint8_t kPATTable = 0, kPMTTable = 2;

const av::AVStreamPIDEntry* Find(std::span<const av::AVStreamPIDEntry> streams, int32_t pid) {
    const auto found = std::ranges::find(streams, pid, &av::AVStreamPIDEntry::pid);
    return found == streams.end() ? nullptr : &*found;
}

/// One may take the other's place: of what codec audio and video are, their data tell.
bool AreAlike(int32_t key, int32_t other) {
    return key == other || (av::IsAudioStreamKey(key) && av::IsAudioStreamKey(other)) ||
           (av::IsVideoStreamKey(key) && av::IsVideoStreamKey(other));
}

/// Whether a stream may go on under its PID. Not every map tells what is audio.
bool MayBe(const av::AVStreamPIDEntry* home, const av::AVStreamPIDEntry& entry) {
    if (!home || AreAlike(home->key, entry.key)) return true;
    return (home->key == av::kStreamUnspecified && !av::IsVideoStreamKey(entry.key)) ||
           (entry.key == av::kStreamUnspecified && !av::IsVideoStreamKey(home->key));
}

/// The language counts most, then the codec.
const av::AVStreamPIDEntry* FindSubstitute(const av::AVStreamPIDEntry* home,
                                           std::span<const av::AVStreamPIDEntry> streams) {
    if (!home) return nullptr;
    std::vector<int32_t> keys;
    for (const av::AVStreamPIDEntry& entry : streams)
        if (AreAlike(entry.key, home->key)) keys.push_back(entry.key);
    const int match = av::SelectPreferredStream(streams, {0, home->key, home->language}, keys);
    return match >= 0 ? &streams[size_t(match)] : nullptr;
}

/// Transport streams' H.265 isn't decoded. But whoever reads them must learn that pictures are missing.
int FindUnreadablePictures(std::span<const uint8_t> section) {
    constexpr uint8_t kH265 = 0x24;
    const av::PMTView map(section);
    const auto found = std::ranges::find(map.streams, kH265, &av::PMTView::Stream::streamType);
    return found != map.streams.end() ? int(found->elementaryPID) : kNoPID;
}

}  // namespace

void ProgramFollower::Choose(std::span<const int32_t> streamIDs) {
    streams_.clear();
    lastMap_.clear();
    home_ = nullptr;
    for (const int32_t id : streamIDs)
        if (id >= 0 && size_t(id) < isTable_.size()) streams_.push_back({.id = id, .pid = id});
}

ProgramFollower ProgramFollower::Fork() {
    std::map<int, av::SectionCollector> collectors = std::exchange(collectors_, {});
    ProgramFollower fork = *this;
    collectors_ = std::move(collectors);
    return fork;
}

bool ProgramFollower::GoHome() {
    bool hasChanged = false;
    for (Stream& stream : streams_) {
        hasChanged |= std::exchange(stream.pid, stream.id) != stream.id;
        hasChanged |= std::exchange(stream.newKey, av::kStreamNone) != av::kStreamNone;
        stream.isOfUnknownKind = false;
    }
    lastMap_.clear();
    return hasChanged;
}

int ProgramFollower::GetClockPID() const {
    return lastMap_.empty() ? kNoPID : ByteReader(lastMap_).At(8).BE16() & 0x1FFF;
}

/// They come several times a second, so hardly any more is read than they need.
bool ProgramFollower::Recall(CBigFile& stream, int64_t position, const FirstPrograms& readFirst) {
    constexpr int64_t kNear = 512 * av::kTSPacketSize, kFarthest = 16 * kNear;
    const std::vector<Stream> streams = streams_;
    const std::vector<uint8_t> map = std::exchange(lastMap_, {});
    std::vector<uint8_t> bytes;  // up to the position
    bool isStart = false;
    for (int64_t reach = kNear; reach <= kFarthest && lastMap_.empty() && !isStart; reach *= 2) {
        const int64_t end = position - int64_t(bytes.size());
        std::vector<uint8_t> earlier(size_t(std::min(end, reach - int64_t(bytes.size()))));
        stream.ReadAtMost(earlier.data(), earlier.size(), end - int64_t(earlier.size()));
        bytes.insert(bytes.begin(), earlier.begin(), earlier.end());
        isStart = end == int64_t(earlier.size());
        if (isStart) GoHome();
        bool isListed = false;  // a map before that may be another recording's
        for (size_t at = bytes.size() % av::kTSPacketSize; at < bytes.size(); at += av::kTSPacketSize) {
            const av::TSPacketRef packet{&bytes[at]};
            if (bytes[at] != av::kTSSyncByte || packet.HasTransportError()) continue;
            isListed |= packet.GetPID() == kPATPID;
            if (isListed && IsTable(packet.GetPID())) Add(packet, readFirst);
        }
    }
    if (lastMap_.empty() && !isStart) lastMap_ = map;
    return streams_ != streams || lastMap_ != map;
}

bool ProgramFollower::Add(const av::TSPacketRef& packet, const FirstPrograms& readFirst) {
    if (streams_.empty()) return false;
    const int pid = packet.GetPID();
    bool hasChanged = false;
    collectors_[pid].Add(packet, [&](std::span<const uint8_t> section) {
        constexpr size_t kSmallestTable = 12;
        if (section.size() < kSmallestTable || !(section[5] & 1)) return;  // that of later
        if (pid == kPATPID && section[0] == kPATTable) hasChanged |= TakePAT(section, readFirst);
        if (pid != kPATPID && section[0] == kPMTTable) hasChanged |= TakePMT(section, readFirst);
    });
    return hasChanged;
}

bool ProgramFollower::TakePAT(std::span<const uint8_t> section, const FirstPrograms& readFirst) {
    const uint8_t number = section[6], last = section[7];
    if (number == 0) listing_.clear();
    for (const auto& [program, pid] : av::ReadPAT(section)) {
        if (program == 0) continue;  // the network's own table
        listing_.push_back(program);
        isTable_.set(size_t(pid & 0x1FFF));
    }
    if (number != last) return false;
    listed_ = listing_;
    const std::vector<uint8_t> map = std::exchange(unlistedMap_, {});
    const bool hasChanged = !map.empty() && TakePMT(map, readFirst);
    unlistedMap_.clear();
    return hasChanged;
}

const TransportTables::Program& ProgramFollower::GetHome(const FirstPrograms& readFirst) {
    if (home_) return *home_;
    if (!firstPrograms_)
        firstPrograms_ = std::make_shared<const std::vector<TransportTables::Program>>(readFirst());
    static const TransportTables::Program kNone;
    home_ = &kNone;
    // Programs may share streams, and some streams come only later.
    ptrdiff_t most = 0;
    for (const TransportTables::Program& program : *firstPrograms_) {
        const ptrdiff_t count =
            std::ranges::count_if(streams_, [&](const Stream& s) { return Find(program.streams, s.id); });
        if (count > most) home_ = &program;
        most = std::max(most, count);
    }
    return *home_;
}

/// Recordings of several channels may have been joined, and some receivers store the table of the whole
/// multiplex. Another program takes over where the table no longer lists the one that is followed. Its
/// map may come before that table; or it is never listed, and only shares the PID of the map that is.
bool ProgramFollower::Follows(int32_t program, int32_t home) {
    const auto isListed = [this](int32_t number) { return std::ranges::count(listed_, number) > 0; };
    if (isListed(home)) followed_ = home;
    const bool takesOver = isListed(program) && !isListed(followed_);
    if (program == home || takesOver) followed_ = program;
    return program == followed_;
}

bool ProgramFollower::TakePMT(std::span<const uint8_t> section, const FirstPrograms& readFirst) {
    if (std::ranges::equal(lastMap_, section)) return false;
    const TransportTables::Program& home = GetHome(readFirst);
    const std::vector<av::AVStreamPIDEntry> map = av::BuildPMTStreamList(section);
    const bool isFollowed = Follows(ByteReader(section).At(3).BE16(), home.number);
    for (const av::AVStreamPIDEntry& entry : map)
        isOfOtherProgram_.set(size_t(entry.pid & 0x1FFF), !isFollowed);
    if (!isFollowed) {
        unlistedMap_.assign(section.begin(), section.end());
        return false;
    }
    lastMap_.assign(section.begin(), section.end());

    std::vector<av::AVStreamPIDEntry> free = map;
    const std::vector<Stream> before = streams_;
    const auto take = [&](Stream& stream, const av::AVStreamPIDEntry* entry) {
        stream.pid = entry->pid;
        stream.isNamed = true;
        const av::AVStreamPIDEntry* const first = Find(home.streams, stream.id);
        stream.newKey = first && first->key != entry->key ? entry->key : av::kStreamNone;
        stream.isOfUnknownKind =
            first && entry->key == av::kStreamUnspecified && !std::ranges::equal(home.pmt, section);
        free.erase(free.begin() + (entry - free.data()));
    };
    for (Stream& stream : streams_) {
        stream.pid = kNoPID;
        stream.isNamed = false;
    }
    // Those that can keep a PID come first, and the others choose among what is left.
    for (const auto pid : {&Stream::id, &Stream::pid}) {
        for (size_t i = 0; i < streams_.size(); ++i) {
            const av::AVStreamPIDEntry* entry = Find(free, before[i].*pid);
            if (streams_[i].pid == kNoPID && entry && MayBe(Find(home.streams, before[i].id), *entry))
                take(streams_[i], entry);
        }
    }
    for (size_t i = 0; i < streams_.size(); ++i) {
        Stream& stream = streams_[i];
        if (stream.pid != kNoPID) continue;
        const av::AVStreamPIDEntry* const first = Find(home.streams, stream.id);
        const bool isVideo = first && av::IsVideoStreamKey(first->key);
        if (const auto* entry = FindSubstitute(first, free))
            take(stream, entry);
        else if (const int pid = isVideo ? FindUnreadablePictures(section) : kNoPID; pid != kNoPID)
            stream.pid = pid;
        else if (const auto* same = Find(map, before[i].pid); !same || same->key == av::kStreamUnspecified)
            stream.pid = before[i].pid;  // may go on unnamed
    }
    isOtherAudio_.reset();
    for (const av::AVStreamPIDEntry& entry : free)
        if (av::IsAudioStreamKey(entry.key)) isOtherAudio_.set(size_t(entry.pid & 0x1FFF));
    return streams_ != before || std::ranges::any_of(streams_, &Stream::isOfUnknownKind);
}
