// Fades a view in or out.
#pragma once

#include "ui/attachments/Attachment.h"

/// A snapshot takes the place of the hidden view while the fade runs.
class HIViewFadeAttachment : public HIViewAttachment {
public:
    static constexpr OSType kKey = FourCC("FdAt");
    enum Direction : int32_t { kFadeIn = 1, kFadeOut = -1 };

    /// The view sends the command when the fade has ended, or at once when there is nothing to fade.
    static void FadeView(const CHIView& view, int32_t direction, double seconds, OSType command = 0,
                         double delay = 0);

    explicit HIViewFadeAttachment(const CHIView& view) : HIViewAttachment(view, kKey) {}
    ~HIViewFadeAttachment() override { RemoveSnapshot(); }

private:
    void Start(int32_t direction, double seconds, double delay);
    void FadeTimerProc();
    void Finish();
    void RemoveSnapshot();

    platform::Ref<platform::ImageView> snapshot_;  // while a fade runs
    int32_t direction_ = 0;
    double start_ = 0, duration_ = 0;
    OSType command_ = 0;
    TTimerTask<HIViewFadeAttachment> timer_{this, &HIViewFadeAttachment::FadeTimerProc};
};
