/*
 * Replays caption events into two maps of rows and turns the displayed one into runs to draw.
 * Apply hands an event to the handler of its kind; control codes set the mode, and the mode
 * decides through GetTarget whether characters and erasures reach the displayed or the hidden
 * memory. A carriage return in roll-up mode moves the rows at once and sets stepsLeft_, which
 * GetRuns turns into a lag that StepRollUp takes down to zero.
 */
#include "Lib/AV/captions/eia608/CaptionScreen.h"

#include <algorithm>
#include <span>

namespace av {
namespace {

constexpr size_t kMaxRows = 4;

bool IsMarker(const CaptionCell& cell) {
    return cell.character == CaptionCell::kAttributeSpace;
}

/// The first cell's attributes hold for those behind it.
void SpreadAttributes(std::span<CaptionCell> cells) {
    const CaptionCell marker = cells.front();
    for (CaptionCell& cell : cells) {
        if (IsMarker(cell)) continue;
        cell.color = marker.color;
        cell.underline = marker.underline;
        cell.flash = marker.flash;
        cell.italic = marker.italic;
    }
}

void AppendRuns(std::span<const CaptionCell> cells, double row, double fraction,
                std::vector<CaptionRun>& runs) {
    // Filled cells in columns 3 to 5 and 9 give runs at columns 3 and 9; an attribute space counts
    // as filled.
    for (auto end = cells.begin();;) {
        const auto begin = std::ranges::find_if(end, cells.end(), &CaptionCell::character);
        if (begin == cells.end()) return;
        end = std::ranges::find_if_not(begin, cells.end(), &CaptionCell::character);
        runs.push_back({row, int(begin - cells.begin()) + 1, {begin, end}, fraction});
    }
}

}  // namespace

void CaptionScreen::Apply(const tClosedCaptionEventData& event) {
    if (event.kind == event.kControl) HandleControlCode(event.code);
    if (event.kind == event.kCharacter) HandleCharacter(event.cell);
    if (event.kind == event.kErase) Erase(event.erase);
    if (event.kind == event.kReset) *this = {};
}

std::vector<CaptionRun> CaptionScreen::GetRuns() const {
    // The rows have already moved, so the lag puts them back down: 28 steps left draw them one row
    // lower, 7 left a quarter, with a quarter of the leaving row visible.
    const double lag = double(stepsLeft_) / kRollUpSteps;
    std::vector<CaptionRun> runs;
    if (IsRollingUp()) AppendRuns(rollingOff_, baseRow_ - depth_ + lag, lag, runs);
    for (const auto& [row, cells] : displayed_) AppendRuns(cells, row + lag, 1, runs);
    return runs;
}

void CaptionScreen::StepRollUp() {
    if (IsRollingUp()) --stepsLeft_;
}

void CaptionScreen::HandleControlCode(int32_t code) {
    switch (code) {
        case kResumeCaptionLoading:
            mode_ = Mode::kPopOn;
            break;
        case kRollUp2:
        case kRollUp3:
        case kRollUp4:
            // Text from another mode goes, but a new depth within roll-up keeps the rows that
            // still fit.
            if (mode_ != Mode::kRollUp) EraseDisplay();
            mode_ = Mode::kRollUp;
            SetRollUpDepth(code - kRollUp2 + 2);
            break;
        case kResumeDirectCaptioning:
            mode_ = Mode::kPaintOn;
            break;
        case kEraseDisplayedMemory:
            EraseDisplay();
            break;
        case kCarriageReturn:
            if (mode_ == Mode::kRollUp && !displayed_.empty()) CarriageReturn();
            break;
        case kEraseNonDisplayedMemory:
            nonDisplayed_.clear();
            break;
        case kEndOfCaption:
            if (mode_ == Mode::kPopOn) {
                // Clearing first leaves the hidden memory empty after the swap.
                EraseDisplay();
                displayed_.swap(nonDisplayed_);
            }
            mode_ = Mode::kPopOn;
            break;
    }
}

void CaptionScreen::HandleCharacter(CaptionCell cell) {
    if (mode_ == Mode::kNone || cell.row < 1 || cell.row > kCaptionRows || cell.column < 1 ||
        cell.column > kCaptionColumns)
        return;
    if (mode_ == Mode::kRollUp) {
        StepRollUp();  // fast text hurries the rows
        // Leaves room for the rows above: with depth 4, row 2 becomes 4. The rows on display then
        // move along with the base row.
        cell.row = std::max(cell.row, uint8_t(depth_));
        if (cell.row != baseRow_) MoveRows(cell.row - baseRow_);
        baseRow_ = cell.row;
    }
    CaptionMemory& memory = GetTarget();
    // With four rows in use, a character for a fifth is dropped.
    if (memory.size() == kMaxRows && !memory.contains(cell.row)) return;
    const auto rest = std::span(memory[cell.row]).subspan(cell.column - 1u);
    rest.front() = cell;
    if (IsMarker(cell)) SpreadAttributes(rest);
}

void CaptionScreen::Erase(const CaptionEraseRequest& request) {
    const auto found = GetTarget().find(mode_ == Mode::kRollUp ? baseRow_ : request.row);
    if (found == GetTarget().end() || request.column < 1 || request.column > kCaptionColumns) return;
    Row& row = found->second;
    const auto cell = row.begin() + request.column - 1;
    const bool wasMarker = IsMarker(*cell);
    std::fill(cell, request.toEnd ? row.end() : cell + 1, CaptionCell());
    // When a marker is erased, the nearest one before it takes over: with markers in columns 5 and
    // 10, erasing 10 spreads the attributes of 5 to the end of the row.
    const auto marker = std::find_if(std::make_reverse_iterator(cell), row.rend(), IsMarker);
    if (wasMarker && marker != row.rend()) SpreadAttributes({marker.base() - 1, row.end()});
}

void CaptionScreen::EraseDisplay() {
    displayed_.clear();
    stepsLeft_ = 0;
}

void CaptionScreen::SetRollUpDepth(int depth) {
    if (depth != depth_) stepsLeft_ = 0;
    depth_ = depth;
    // With base row 15 and depth 2, rows up to 13 go while 14 and 15 stay.
    displayed_.erase(displayed_.begin(), displayed_.upper_bound(baseRow_ - depth));
}

void CaptionScreen::CarriageReturn() {
    const auto top = displayed_.extract(baseRow_ - depth_ + 1);
    // If the top row is empty, a blank one must replace the row that rolled off before, or GetRuns
    // would draw that again.
    rollingOff_ = top ? top.mapped() : Row();
    MoveRows(-1);
    stepsLeft_ = kRollUpSteps;
}

void CaptionScreen::MoveRows(int distance) {
    // Built anew, as the keys of a map can't change; rows that would pass above row 1 are dropped.
    CaptionMemory moved;
    for (const auto& [row, cells] : displayed_)
        if (row + distance >= 1) moved[row + distance] = cells;
    displayed_ = std::move(moved);
}

}  // namespace av
