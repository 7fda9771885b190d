// The two caption memories of EIA-608 and the display modes that fill them: pop-on, roll-up and paint-on.
#pragma once

#include "Lib/AV/captions/eia608/CaptionEvents.h"

#include <array>
#include <map>
#include <vector>

namespace av {

/// Neighbouring characters of one row.
struct CaptionRun {
    double row = 0;  // from 1; between two rows while it rolls up
    int column = 0;
    std::vector<CaptionCell> cells;
    double visibleFraction = 1;  // of its height, from below: the row that rolls off shrinks

    bool operator==(const CaptionRun&) const = default;
};

class CaptionScreen {
public:
    static constexpr int kRollUpSteps = 28;

    void Apply(const tClosedCaptionEventData& event);
    /// From top to bottom.
    std::vector<CaptionRun> GetRuns() const;

    bool IsRollingUp() const { return stepsLeft_ > 0; }
    void StepRollUp();

private:
    enum class Mode { kNone, kPaintOn, kRollUp, kPopOn };
    using Row = std::array<CaptionCell, kCaptionColumns>;
    using CaptionMemory = std::map<int, Row>;  // four rows at most

    void HandleControlCode(int32_t code);
    void HandleCharacter(CaptionCell cell);
    void Erase(const CaptionEraseRequest& request);
    void EraseDisplay();
    void SetRollUpDepth(int depth);
    void CarriageReturn();
    void MoveRows(int distance);
    CaptionMemory& GetTarget() { return mode_ == Mode::kPopOn ? nonDisplayed_ : displayed_; }

    Mode mode_ = Mode::kNone;
    CaptionMemory displayed_, nonDisplayed_;
    int depth_ = 2, baseRow_ = kCaptionRows;
    int stepsLeft_ = 0;
    Row rollingOff_ = {};
};

}  // namespace av
