/*
 * Draws one run of caption cells as a line of text on a dark background. SetRun places the view on
 * the caption grid in fractions of the picture, so the layout follows the video's size, and asks
 * for drawing only when the content differs. Draw then divides the view's width among the cells.
 */
#include "Lib/AV/captions/overlay/AVCCSingleLineView.h"

#include "core/text/TCFString.h"
#include "platform/graphics/Canvas.h"

#include <cmath>

namespace av {
namespace {

using platform::Color;
using platform::Rect;

// In fractions of the picture. The grid has half a cell of margin at each end.
constexpr double kCellWidth = 0.8 / (kCaptionColumns + 1), kGridLeft = 0.1 - kCellWidth / 2;
constexpr double kRowPitch = 0.053, kRowHeight = 0.056, kGridBottom = 0.9;

constexpr Color kBackground = Color::FromGray(0, 0.85);
constexpr uint32_t kColors[] = {0xFFFFFF, 0x00FF00, 0x0000FF, 0x00FFFF, 0xFF0000, 0xFFFF00, 0xFF00FF};

// The view is one cell wider than its text, half a cell at each side. A run of 32 cells from
// column 1 thus reaches from 0.1 to 0.9 of the width. Row 15 lies between 0.844 and 0.9, and row
// 14 ends at 0.847, so neighbouring rows overlap slightly and leave no gap.
Rect PlaceOnGrid(const CaptionRun& run) {
    return {kGridLeft + (run.column - 0.5) * kCellWidth,
            kGridBottom - (kCaptionRows - run.row) * kRowPitch - kRowHeight,
            double(run.cells.size() + 1) * kCellWidth, kRowHeight};
}

void DrawCell(platform::Canvas& canvas, const CaptionCell& cell, const Rect& box) {
    const platform::Font font = {
        .family = "DejaVu Sans Mono", .size = std::floor(0.75 * box.height), .italic = bool(cell.italic)};
    // A color outside the table becomes white.
    const Color color = Color::FromHex(kColors[size_t(cell.color) < std::size(kColors) ? cell.color : 0]);
    const platform::TextLayout glyph(
        {{TCFString(std::u16string(1, cell.character)).GetUTF8CString(), font, color}});
    const platform::CanvasStateSaver saver(canvas);
    // With the origin in the middle of the cell, the scaling below narrows a full block evenly
    // from both sides.
    canvas.Translate(box.GetCenter().x, box.GetCenter().y);
    if (cell.character == CaptionCell::kFullBlock) canvas.Scale(0.6, 1);
    canvas.DrawText(glyph, -glyph.GetWidth() / 2, -glyph.GetHeight() / 2);
}

}  // namespace

AVCCSingleLineView::AVCCSingleLineView(const std::shared_ptr<AVWindow>& window)
    : AVView(window, "AVCCSingleLineView") {}

void AVCCSingleLineView::SetRun(const CaptionRun& run) {
    const TreeLock lock = LockTree();
    if (run == run_) return;
    // Must come before run_ is overwritten, since it compares the old content with the new.
    if (run.cells != run_.cells || run.visibleFraction != run_.visibleFraction) SetNeedsDisplay();
    run_ = run;
    auto scheme = std::make_unique<TProportionalViewLayoutScheme>(kAnchorAll);
    scheme->SetRelativeRect(PlaceOnGrid(run));
    SetLayoutScheme(std::move(scheme));
    Layout();
}

void AVCCSingleLineView::PrepareContext(platform::Canvas& canvas, const Rect& bounds) {
    canvas.ClearRect(bounds);
}

void AVCCSingleLineView::Draw(platform::Canvas& canvas) {
    const Rect bounds = GetBounds();
    // Shows the lower part of a line that is rolling in: with a fraction of 0.25 the clip moves
    // down by three quarters of the height.
    canvas.Clip(bounds.Offset(0, (1 - run_.visibleFraction) * bounds.height));
    canvas.FillRect(bounds, kBackground);
    const double cellWidth = bounds.width / double(run_.cells.size() + 1);
    Rect box = {cellWidth / 2, 0.05 * bounds.height, cellWidth, 0.9 * bounds.height};
    for (const CaptionCell& cell : run_.cells) {
        // Blanks get the background alone.
        if (cell.character > ' ' && box.height >= 2) DrawCell(canvas, cell, box);
        box.x += cellWidth;
    }
}

}  // namespace av
