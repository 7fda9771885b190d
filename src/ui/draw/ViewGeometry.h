// Places in a view, in its window's content view and on the screen; and a flow layout. Each conversion leaves
// its value alone when the view is in no window.
#pragma once

#include "ui/core/CHIView.h"

[[nodiscard]] HIPoint ConvertViewPointToWindowContent(HIPoint point, const CHIView& view);
[[nodiscard]] HIRect ConvertViewRectToWindowContent(const HIRect& rect, const CHIView& view);
[[nodiscard]] platform::Region ConvertViewRegionToWindowContent(const platform::Region& region,
                                                                const CHIView& view);
[[nodiscard]] HIPoint ConvertWindowContentPointToView(HIPoint point, const CHIView& view);
[[nodiscard]] HIPoint ConvertViewPointToGlobal(HIPoint point, const CHIView& view);
inline constexpr auto& ViewPointToGlobal = ConvertViewPointToGlobal;

// These answer whole points.
[[nodiscard]] HIPoint ConvertWindowPointToView(HIPoint point, const CHIView& view);
[[nodiscard]] HIPoint ConvertGlobalPointToView(HIPoint point, const CHIView& view);
inline constexpr auto& ConvertGlobalHIPointToView = ConvertGlobalPointToView;

/// Sets the visible subviews side by side in the order in which they were added, beginning a new row where
/// one doesn't fit. Answers the lower right corner of the last one.
HISize FlowLayoutSubviews(const CHIView& view);
