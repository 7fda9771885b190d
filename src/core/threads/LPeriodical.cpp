// Objects that the main thread serves again and again. MainThread.h has the class.
#include "core/Errors.h"
#include "core/threads/MainThread.h"

#include <algorithm>

namespace {

enum { kFirst, kSecond };

/// The two global lists. Each membership has a number of its own, so that a pass can tell who left and joined
/// again meanwhile.
struct PeriodicalLists {
    // A periodical that leaves as number 3 and joins again as number 7 no longer equals the copy
    // that a running pass holds, and is skipped until the next pass.
    struct Member {
        LPeriodical* periodical;
        uint64_t number;
        bool operator==(const Member&) const = default;
    };

    std::mutex mutex;
    std::vector<Member> members[2];
    uint64_t lastNumber = 0;

    static PeriodicalLists& Get() {
        static PeriodicalLists* lists = new PeriodicalLists;  // periodicals may be static objects
        return *lists;
    }

    void Add(int list, LPeriodical* periodical) {
        const std::lock_guard lock(mutex);
        // Adding twice changes nothing: the member keeps its place and number.
        if (!Contains(list, periodical)) members[list].push_back({periodical, ++lastNumber});
    }
    void Remove(int list, LPeriodical* periodical) {
        const std::lock_guard lock(mutex);
        std::erase_if(members[list], [&](const Member& member) { return member.periodical == periodical; });
    }
    // The caller holds `mutex`, which isn't recursive, so this can't lock it itself.
    bool Contains(int list, const LPeriodical* periodical) const {
        return std::any_of(members[list].begin(), members[list].end(),
                           [&](const Member& member) { return member.periodical == periodical; });
    }
};

// A count, so that suspensions can nest: ticks resume when the last one is gone.
std::atomic<int> suspensions = 0;

}  // namespace

// The flag outlives the object through the copies that TickNow and RemoveFromSecondList take, and
// tells them not to touch it any more.
LPeriodical::~LPeriodical() {
    PeriodicalLists::Get().Remove(kFirst, this);
    PeriodicalLists::Get().Remove(kSecond, this);
    *isAlive_ = false;
}

void LPeriodical::AddToFirstList() {
    PeriodicalLists::Get().Add(kFirst, this);
}

void LPeriodical::RemoveFromFirstList() {
    PeriodicalLists::Get().Remove(kFirst, this);
}

void LPeriodical::AddToSecondList() {
    PeriodicalLists::Get().Add(kSecond, this);
}

void LPeriodical::RemoveFromSecondList() {
    PeriodicalLists::Get().Remove(kSecond, this);
    if (LXThread::IsMain()) {
        if (timer_) timer_->Stop();
    } else {
        // The timer is left to the main thread. The periodical may be destroyed before the call
        // gets there, hence the copied flag, which is looked at before `timer_`.
        platform::CallOnMainLoop([this, isAlive = isAlive_] {
            if (*isAlive && timer_) timer_->Stop();
        });
    }
}

void LPeriodical::StartTimerWithInterval(double seconds) {
    if (!timer_) timer_ = std::make_unique<TimerTask>([this] { TickNow(); });
    timer_->Start(seconds, true);
}

// Being in the first list alone doesn't count as active.
bool LPeriodical::IsActive() const {
    PeriodicalLists& lists = PeriodicalLists::Get();
    const std::lock_guard lock(lists.mutex);
    return lists.Contains(kSecond, this) || (timer_ && timer_->IsScheduled());
}

void LPeriodical::TickFirstList() {
    TickList(kFirst);
}

void LPeriodical::TickSecondList() {
    TickList(kSecond);
}

void LPeriodical::TickList(int list) {
    PeriodicalLists& lists = PeriodicalLists::Get();
    std::unique_lock lock(lists.mutex);
    // The pass walks a copy, as ticks may change the list. Those that join meanwhile wait for the
    // next pass, and those that left are skipped by the look-up below.
    const auto members = lists.members[list];
    for (const auto& member : members) {
        const auto& now = lists.members[list];
        if (std::find(now.begin(), now.end(), member) == now.end()) continue;
        // Tick may add or remove periodicals, which takes this same mutex and would deadlock.
        lock.unlock();
        member.periodical->TickNow();
        lock.lock();
    }
}

void LPeriodical::TickNow() {
    // A Tick that serves the main loop can get here again through its own timer; `isTicking_`
    // turns that call away.
    if (suspensions > 0 || isTicking_) return;
    // Tick may destroy the object, so the flag is held by a local copy and `isTicking_` is written
    // only if the object is still there.
    const auto isAlive = isAlive_;
    isTicking_ = true;
    CatchAndReport("periodical", [&] { Tick(); });
    if (*isAlive) isTicking_ = false;
}

CPeriodicalIdleTimer::CPeriodicalIdleTimer(double period) {
    if (period > 0) StartTimerWithInterval(period);
}

// Reached through TickNow, so during a suspension neither list is walked from here.
void CPeriodicalIdleTimer::Tick() {
    AllowTicksInside();
    TickSecondList();
    TickFirstList();
}

StSuspendPeriodicals::StSuspendPeriodicals() {
    ++suspensions;
}

StSuspendPeriodicals::~StSuspendPeriodicals() {
    --suspensions;
}
