/*
 * Compares the time codes inside DV frames with the times at which they are shown, and reports a
 * gap once later frames confirm it. The free functions find and decode packs within a single
 * frame. AddFrame holds what outlasts a frame: the last reading, the run of even steps and a gap
 * that waits for confirmation. Frames must come in the order in which they are shown, since each
 * is measured against an earlier one.
 */
#include "media/bitstream/DVTimeCodes.h"

#include <cmath>
#include <cstdlib>
#include <optional>
#include <utility>

namespace {

constexpr size_t kBlockSize = 80, kSequenceBlocks = 150, kPackSize = 5;

/// Where a sequence has its packs: in some blocks, and there at even distances.
struct Section {
    size_t firstBlock, endBlock, firstPack, distance;
};
constexpr Section kSubcode{1, 3, 6, 8}, kVAUX{3, 6, 3, kPackSize};

enum PackType : uint8_t { kTimeCode = 0x13, kVAUXSourceControl = 0x61, kVAUXRecordingTime = 0x63 };

/// The first one of this type. Each sequence has them anew.
std::span<const uint8_t> FindPack(std::span<const uint8_t> frame, const Section& section, PackType type) {
    // Looks at places 6, 14 … 70 of the subcode blocks, or 3, 8 … 73 of the VAUX blocks. A frame
    // that is cut short ends the search with an empty span.
    for (size_t sequence = 0; sequence < frame.size(); sequence += kSequenceBlocks * kBlockSize)
        for (size_t block = section.firstBlock; block < section.endBlock; ++block)
            for (size_t at = section.firstPack; at + kPackSize < kBlockSize; at += section.distance) {
                const size_t place = sequence + block * kBlockSize + at;
                if (place + kPackSize > frame.size()) return {};
                if (frame[place] == type) return frame.subspan(place, kPackSize);
            }
    return {};
}

int ReadBCD(uint8_t byte, int tens) {
    // The mask takes off flag bits above the tens: 0xD9 with 7 gives 5 * 10 + 9 = 59.
    return (byte >> 4 & tens) * 10 + (byte & 15);
}

/// Since midnight.
std::optional<int> ReadSeconds(std::span<const uint8_t> pack) {
    if (pack.empty()) return std::nullopt;
    const int seconds = ReadBCD(pack[2], 7), minutes = ReadBCD(pack[3], 7), hours = ReadBCD(pack[4], 3);
    // Also turns away a pack filled with 0xFF, whose seconds would read as 7 * 10 + 15 = 85.
    if (seconds >= 60 || minutes >= 60 || hours >= 24) return std::nullopt;
    return (hours * 60 + minutes) * 60 + seconds;
}

std::optional<double> ReadTimeCode(std::span<const uint8_t> frame) {
    const std::span<const uint8_t> pack = FindPack(frame, kSubcode, kTimeCode);
    const std::optional<int> seconds = ReadSeconds(pack);
    // Must come before pack[1], since the pack is empty when none was found.
    if (!seconds) return std::nullopt;
    // With 525 lines, 0:59 frame 29 is number 1799, and 1:00 frame 2 is 1800 + 2 - 2 = 1800, the
    // very next one.
    const int frames = ReadBCD(pack[1], 3), minutes = *seconds / 60;
    const bool has625Lines = frame[3] & 0x80;  // DSF
    if (has625Lines) return *seconds + frames / 25.0;
    // Minutes begin with frame 2, but for every tenth. Where they don't, the code only seems to step back.
    return (*seconds * 30 + frames - 2 * (minutes - minutes / 10)) * 1001 / 30000.0;
}

bool BeginsRecording(std::span<const uint8_t> frame) {
    const std::span<const uint8_t> pack = FindPack(frame, kVAUX, kVAUXSourceControl);
    return !pack.empty() && !(pack[2] & 0x80);  // REC ST
}

}  // namespace

double DVTimeCodes::AddFrame(std::span<const uint8_t> frame, double time) {
    constexpr double kLessThanAFrame = 0.03, kLongestLoss = 1;
    constexpr int kEnoughSteps = 3;
    const std::optional<double> timeCode = ReadTimeCode(frame);
    // last_ stays as it is, so the next readable frame is measured over the longer distance in
    // both code and time.
    if (!timeCode) return 0;
    // Two frames without a clock are equal at -10 and don't rule out a loss; one without and one
    // with are at least 10 apart and do.
    const int clock = ReadSeconds(FindPack(frame, kVAUX, kVAUXRecordingTime)).value_or(-10);
    const auto last = std::exchange(last_, {*timeCode, time, clock});
    // If the code moves on by 0.2 s while 0.04 s are shown, the leap is 0.16 s.
    const double leap = *timeCode - last.timeCode - (time - last.time);
    // The gap is handed out exactly once, at the third even step. If the code was merely damaged,
    // the next frame leaps back and clears it.
    if (std::abs(leap) < kLessThanAFrame)
        return ++evenSteps_ == kEnoughSteps ? std::exchange(missing_, 0) : 0;
    // The first frame is compared with zeros, but evenSteps_ is still 0 then, so it can't count as
    // a loss.
    const bool isLoss = evenSteps_ >= kEnoughSteps && leap > 0 && leap < kLongestLoss &&
                        std::abs(clock - last.clock) <= 1 && !BeginsRecording(frame);
    missing_ = isLoss ? leap : 0;
    evenSteps_ = 0;
    return 0;
}
