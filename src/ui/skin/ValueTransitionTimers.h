// Timers that move one number of their owner to a target, easing in and out. Main thread only.
#pragma once

#include "core/threads/LXTime.h"
#include "core/threads/MainThread.h"

#include <functional>

/// How much of the change is covered after that time.
constexpr float EaseInOutQuadratic(float elapsed, float duration, float change) {
    if (elapsed >= duration) return change;
    if (elapsed <= 0) return 0;
    const bool isFirstHalf = elapsed < duration / 2;
    const float fromEnd = 2 * (isFirstHalf ? elapsed : duration - elapsed) / duration;
    const float covered = 0.5f * change * fromEnd * fromEnd;
    return isFirstHalf ? covered : change - covered;
}

/// The same curve over eased time: gentler at the ends, steeper in the middle.
constexpr float EaseInOutBiquadratic(float elapsed, float duration, float change) {
    return elapsed >= duration
               ? change
               : EaseInOutQuadratic(EaseInOutQuadratic(elapsed, duration, duration), duration, change);
}

/// A member of the object whose property it moves, or of one that outlives neither.
template <class Value, float (*kEase)(float, float, float)>
class TValueTransitionTimer : public LPeriodical {
public:
    template <class Owner>
    TValueTransitionTimer(Owner* owner, Value (Owner::*get)() const, void (Owner::*set)(Value))
        : get_(std::bind_front(get, owner)), set_(std::bind_front(set, owner)) {}

    /// From the property's present value, also in the middle of a transition.
    void Start(Value target, double duration) {
        start_ = get_();
        target_ = target;
        duration_ = duration;
        startTime_ = GetCurrentAbsoluteTime();
        if (!IsActive()) StartTimerWithInterval(kTickInterval);
    }

    void Stop() { RemoveFromSecondList(); }
    Value GetTarget() const { return target_; }

    void Tick() override {
        const double elapsed = GetCurrentAbsoluteTime() - startTime_;
        const bool isOver = elapsed >= duration_ || start_ == target_;
        if (isOver) Stop();
        set_(isOver
                 ? target_
                 : Value(float(start_) + kEase(float(elapsed), float(duration_), float(target_ - start_))));
    }

private:
    static constexpr double kTickInterval = 0.04;

    std::function<Value()> get_;
    std::function<void(Value)> set_;
    Value start_{}, target_{};
    double duration_ = 0, startTime_ = 0;
};

using TQuadraticValueTransitionTimer = TValueTransitionTimer<int32_t, EaseInOutQuadratic>;
using TBiquadraticValueTransitionTimer = TValueTransitionTimer<float, EaseInOutBiquadratic>;
