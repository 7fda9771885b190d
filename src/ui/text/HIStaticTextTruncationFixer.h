// Keeps the whole text of a static text that shows it shortened, and a companion view just left of the
// letters of such a text when it is right-aligned.
#pragma once

#include "core/text/TCFString.h"
#include "ui/attachments/Attachment.h"

class HIStaticTextTruncationFixer : public HIViewAttachment, public CStaticTextKeeper {
public:
    /// kErrBadParameter thrown when the view is no static text.
    explicit HIStaticTextTruncationFixer(const CHIView& staticText, CHIView companion = {});

    TCFString GetText() const override { return fullText_; }
    void SetText(const TCFString& text) override;
    void Retruncate();
    void PositionCompanion();

private:
    OSStatus HandleEvent(TCarbonEvent& event) override;
    platform::Font GetFont() const;

    TCFString fullText_;
    CHIView companion_;
    bool isBusy_ = false;
};
