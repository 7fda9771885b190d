/*
 * Shortens the string in a static text to fit its width while fullText_ keeps the whole. SetText
 * and bounds changes both lead to Retruncate, which starts from fullText_, so widening the view
 * brings letters back. The companion moves last, since its place depends on the shortened text.
 */
#include "ui/text/HIStaticTextTruncationFixer.h"

#include "core/Errors.h"
#include "platform/ui/Theme.h"

using namespace platform;

HIStaticTextTruncationFixer::HIStaticTextTruncationFixer(const CHIView& staticText, CHIView companion)
    : HIViewAttachment(staticText, kKey), companion_(std::move(companion)) {
    if (!staticText->As<StaticText>()) ThrowLException(kErrBadParameter);
    AddEventType(kEventControlBoundsChanged);
    SetText(staticText->GetText());
}

void HIStaticTextTruncationFixer::SetText(const TCFString& text) {
    fullText_ = text;
    Retruncate();
}

OSStatus HIStaticTextTruncationFixer::HandleEvent(TCarbonEvent&) {
    Retruncate();
    return kErrNotHandled;
}

Font HIStaticTextTruncationFixer::GetFont() const {
    return GetView()->GetFontStyle().font.value_or(GetThemeFont(kThemeSystemFont));
}

void HIStaticTextTruncationFixer::Retruncate() {
    // If setting the text below changes the bounds, HandleEvent calls this again; the flag ends
    // that loop.
    if (std::exchange(isBusy_, true)) return;
    StaticText& view = *GetView()->As<StaticText>();
    view.SetText(TruncateText(fullText_.GetUTF8CString(), GetFont(), view.GetBounds().width - 2,
                              view.GetTruncation()));
    isBusy_ = false;
    PositionCompanion();
}

void HIStaticTextTruncationFixer::PositionCompanion() {
    if (!companion_) return;
    // With a right edge of 300, letters 80 wide and a companion ending at 250, textLeft is 220 and
    // the move is -34.
    const double textLeft = GetView().GetFrame().GetRight() - MeasureText(GetView()->GetText(), GetFont());
    companion_.MoveBy(textLeft - 4 - companion_.GetFrame().GetRight(), 0);
}
