// Decides which pictures are not decoded when decoding falls behind the clock, and which are too late to
// show.
#pragma once

#include "Lib/AV/core/clock/AVSynchronizer.h"
#include "Lib/AV/core/frames/AVFrameSource.h"

#include <array>

namespace av {

class AVVideoLogic;

class AVDropFineTuneDelegate {
public:
    virtual ~AVDropFineTuneDelegate() = default;
    /// How long the frame will take to decode, from what its like has taken; in microseconds.
    virtual double FineTune(const AVFrameVideo& frame, double mean, double deviation) const = 0;
};

/// Any thread. A period runs from one sequence header to the next.
class AVFrameDropper : public AVFrameGate {
public:
    AVFrameDropper(TCounted<CTimeBase> clock, TCounted<AVSynchronizer> synchronizer);
    ~AVFrameDropper() override;

    void SetVideoLogic(TCounted<AVVideoLogic> logic);
    /// Nothing is dropped while a bit is set, but for what refers to pictures that were.
    void SetInhibit(int32_t bits) { inhibit_ |= bits; }
    void ClearInhibit(int32_t bits) { inhibit_ &= ~bits; }
    /// Without one, decoding is expected to take no time.
    void SetFineTuneDelegate(const AVDropFineTuneDelegate* delegate);
    void Reset();

    // Before decoding.
    bool UpdateLevel(const AVFrameVideo& frame) override;
    bool ShouldSkip(const AVFrameVideo& frame) override;
    // After it.
    void RecordDecodeTime(const AVFrameVideo& frame);
    bool ShouldDropLate(const AVFrameVideo& frame);

    int32_t CountRecentDrops(int64_t microseconds) const;
    int32_t GetDropsLastSecond() const { return CountRecentDrops(1'000'000); }

private:
    enum Level { kLateB = 1, kAllButI, kLateI, kSparseI };

    /// The last values, in no order; 0 where there is none yet.
    template <size_t kSize>
    struct Ring {
        std::array<int64_t, kSize> values = {};
        size_t added = 0;
        void Add(int64_t value) { values[added++ % kSize] = value; }
    };
    struct Period {
        int32_t late = 0, i = 0, p = 0, b = 0;
    };
    struct History {
        Level level = kLateB;
        Period period;
        Ring<16> periodLengths;
        std::array<Ring<16>, 4> decodeTimes;  // by picture type
        int64_t lastKeptCTS = -1;
        std::optional<int64_t> lateSince;  // all pictures have been late since then, by the clock
        bool hasSkippedReference = false;
        std::optional<int64_t> cleanFromPTS;
    };

    void BeginPeriod();
    bool MayDrop(const AVFrameVideo& frame) const;
    bool IsTooMuch(const AVFrameVideo& frame);
    bool LacksReference(const AVFrameVideo& frame) const;
    void NoteReference(const AVFrameVideo& frame, bool isSkipped);
    int64_t GetExpectedDecodeTime(const AVFrameVideo& frame) const;
    bool IsLate(const AVFrameVideo& frame) const;
    bool IsFallingBehind() const;
    bool IsSkippedAtLevel(const AVFrameVideo& frame, bool isLate, double rate) const;

    const TCounted<CTimeBase> clock_;
    const TCounted<AVSynchronizer> synchronizer_;
    std::atomic<int32_t> inhibit_ = 0;

    mutable std::mutex mutex_;
    TCounted<AVVideoLogic> logic_;
    const AVDropFineTuneDelegate* delegate_ = nullptr;
    History history_;
    int32_t periodLength_ = 1;
    Ring<128> dropTimes_;
};

}  // namespace av
