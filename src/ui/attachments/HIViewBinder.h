// Keeps a view placed and sized with its superview.
#pragma once

#include "ui/attachments/Attachment.h"

/// For views that are made in code; those of a layout have anchors, and must not have both.
class HIViewBinder : public HIViewAttachment {
public:
    static constexpr OSType kKey = FourCC("viBi");
    enum Flags : int32_t {
        kVertical = 1,  // to move: the top edge follows the superview's bottom; to size: the bottom edge does
        kHorizontal = 2,  // likewise the left and the right edge
        kCenterHorizontally = 4,
        kCenterVertically = 8,
        kAgainstLeader = 0x10,
        kSameAsMove = -1,
    };

    /// With a leader, the view only moves as that one moves.
    static void Bind(const CHIView& view, int32_t moveFlags, int32_t sizeFlags, const CHIView& leader = {});

    HIViewBinder(const CHIView& view, int32_t moveFlags, int32_t sizeFlags, const CHIView& leader);

private:
    void SetFlags(int32_t moveFlags, int32_t sizeFlags);
    OSStatus HandleBoundsEvent(TCarbonEvent& event);
    void AdjustFrame(const HIRect& previous, const HIRect& current);

    int32_t moveFlags_ = 0, sizeFlags_ = 0;
    bool hasLeader_;
    const platform::View* superview_;  // only compared
    int horizontalRemainder_ = 0, verticalRemainder_ = 0;
    TEventHandler<HIViewBinder> boundsHandler_{this, &HIViewBinder::HandleBoundsEvent};
};
