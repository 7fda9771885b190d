// A picture that moves from one rectangle to another in half a second, in front of everything in a window.
#pragma once

#include "ui/core/CHIView.h"

class OVZoomingTransitionThumbnail;
/// A transition keeps itself while it moves. Its picture goes at the end when it closes itself, else with
/// CloseZoomTransition or the last handle.
using Transition = std::shared_ptr<OVZoomingTransitionThumbnail>;

enum class TransitionPhase { kEnded, kStarted };
using TransitionCallback = std::function<void(TransitionPhase)>;

// Both take global rectangles, and return at once.
/// The picture is fitted into the rectangle, on a dark ground.
Transition StartZoomTransition(WindowRef window, const TCGImage& image, const HIRect& start,
                               const HIRect& end, TransitionCallback callback = {}, bool closesItself = true);
/// The picture keeps its size, and slides with the edge that moves.
Transition StartRevealTransition(WindowRef window, const TCGImage& image, const HIRect& start,
                                 const HIRect& end, TransitionCallback callback, bool closesItself,
                                 platform::Color background);

struct ViewZoomRequest {
    CHIView view;
    HIRect start, end;  // in its superview
    TransitionCallback callback = {};
    bool closesItself = true;
    platform::Color background = platform::kTransparent;
};
/// Reveals or covers a snapshot of the view, which is hidden meanwhile, and stays so when it shrinks to
/// nothing.
Transition StartViewZoomTransition(const ViewZoomRequest& request);

/// Serves the main loop meanwhile.
void WaitForTransitionWindowAnimation(const Transition& transition);
void CloseZoomTransition(const Transition& transition);
