#include "ui/table/InlineEdit.h"

#include "platform/ui/Window.h"

using namespace platform;

namespace {

struct InlineEdit {
    CHIView field, previousFocus;
    TInlineEditTarget* target = nullptr;
    EventHandler inputHandler, fieldHandler;
};

std::optional<InlineEdit> gEdit;

OSStatus EndEditByKey(char32_t key) {
    const WindowRef window = gEdit->field.GetOwner();
    if (!gEdit->field.HasFocus() || !window->IsActive()) return kErrNotHandled;
    if (key == kKeyTab) EndInlineEdit(kEditLeft);  // and the focus moves on
    const bool ends =
        key == kKeyReturn || key == kKeyEscape || (key == kKeyEnter && !window->GetDefaultButton());
    if (!ends) return kErrNotHandled;
    EndInlineEdit(key == kKeyReturn ? kEditReturn : key == kKeyEnter ? kEditEnter : kEditCancelled);
    return noErr;
}

OSStatus InlineEditEventHandler(TCarbonEvent& event) {
    if (event.GetType() != kEventMouseDown) return EndEditByKey(event.Get(kParamCharacter));
    const CHIView& field = gEdit->field;
    const bool isInField = event.Get(kParamWindow) == field.GetOwner() &&
                           field.GetBounds().Contains(field->ConvertFromGlobal(event.Get(kParamGlobalMouse)));
    if (!isInField) EndInlineEdit(kEditLeft);
    return kErrNotHandled;
}

/// Without a word to the target.
void AbandonEdit() {
    const CHIView field = gEdit->field;
    gEdit.reset();
    field.RemoveFromSuperview();
}

OSStatus WatchField(TCarbonEvent& event) {
    const WindowRef window = gEdit->field.GetOwner();
    if (event.GetType() == kEventControlOwningWindowChanged) {
        if (!window) AbandonEdit();  // what was edited may have gone with the window
    } else if (event.Get(kParamPart) == kPartNone && window && window->GetFocus()) {
        EndInlineEdit(kEditLeft);
    }
    return kErrNotHandled;
}

}  // namespace

TInlineEditTarget::~TInlineEditTarget() {
    if (gEdit && gEdit->target == this) AbandonEdit();
}

void TInlineEditTarget::FinishEdit(InlineEditEnd end, const TCFString& text) {
    if (end != kEditCancelled) CommitEdit(text);
}

bool BeginInlineEdit(const TCFString& text, const HIRect& rect, const CHIView& parent,
                     TInlineEditTarget& target, const std::optional<FontStyle>& fontStyle) {
    EndInlineEdit(kEditReplaced);
    if (gEdit) return false;
    const CHIView field = EditText::Create(rect);
    field.SetText(text);
    field->SetAccessibleName(text.GetUTF8CString());
    if (fontStyle) field->SetFontStyle(*fontStyle);
    parent.AddSubview(field);
    const WindowRef window = parent.GetOwner();
    gEdit = {
        field, window ? window->GetFocus() : nullptr, &target,
        EventHandler(GetEventDispatcherTarget(), {kEventMouseDown, kEventRawKeyDown}, InlineEditEventHandler),
        EventHandler(*field, {kEventControlSetFocusPart, kEventControlOwningWindowChanged}, WatchField)};
    field.SetFocus();
    field.SelectAllText();
    return true;
}

void EndInlineEdit(InlineEditEnd end) {
    if (!gEdit) return;
    InlineEdit edit = *std::exchange(gEdit, std::nullopt);
    edit.inputHandler.Remove();
    edit.fieldHandler.Remove();
    const CHIView parent = edit.field.GetSuperview();  // held, since its object is often the target
    if (edit.field.HasFocus() && edit.previousFocus.GetOwner()) edit.previousFocus.SetFocus();
    edit.field.RemoveFromSuperview();
    edit.target->FinishEdit(end, edit.field.GetText());
}

bool IsInlineEditInside(const CHIView& view) {
    return gEdit && view->Contains(gEdit->field.Get());
}
