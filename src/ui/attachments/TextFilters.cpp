/*
 * Checks characters on their way into a text field, and whole texts on request.
 * CEditTextFilterAttachment receives the field's key, command and text events and asks its filter
 * about the characters; what is accepted goes through PassOn, which then hands the resulting text
 * to the filter. No event leads to Validate, so callers have to run it on the finished text; its
 * failures pass through Fail to an alert. HIViewTextChangeAttachment needs no filter: it goes by
 * its own flags and sends a command after a change.
 */
#include "ui/attachments/TextFilters.h"

#include "core/Texts.h"
#include "platform/ui/Application.h"
#include "ui/services/StandardAlerts.h"

#include <utility>

namespace {

bool IsDigit(char32_t character) {
    return character >= '0' && character <= '9';
}

bool IsReturn(char32_t character) {
    return character == kKeyReturn || character == kKeyEnter || character == '\n';
}

// Answering noErr ends the event here, so the field never gets the key or command.
OSStatus Refuse() {
    platform::Beep();
    return noErr;
}

}  // namespace

void CEditTextFilter::SetRequirements(bool required, int32_t maxLength) {
    isRequired_ = required;
    maxLength_ = maxLength;
}

bool CEditTextFilter::Validate(const TCFString& text) {
    if (isRequired_ && text.IsEmpty()) return Fail(::GetText(texts::kTextRequired));
    if (maxLength_ > 0 && text.GetLength() > maxLength_)
        return Fail(::GetText(texts::kTextTooLong, std::to_string(maxLength_)));
    return true;
}

bool CEditTextFilter::Fail(const TCFString& message) const {
    ReportError(message);
    return false;
}

void CEditTextFilter::ReportError(const TCFString& message) const {
    const CHIView view = view_;
    // The view is null until an attachment takes the filter; before that only the alert appears.
    if (view) {
        view.SetFocus();
        view.SelectAllText();
    }
    RunStandardAlert(kAlertWarning, message);
}

bool CIntegerEditTextFilter::AcceptCharacter(char32_t character) {
    if (IsFull()) return false;
    // A range of 0 to 99 refuses the minus, one of -5 to 5 takes it.
    if (character == '-') return !range_ || range_->minimum < 0;
    if (!IsDigit(character)) return false;
    // With a maximum of 255 and "25" in the field, 5 is taken and 6 refused. The minimum can't be
    // tested yet, as 1 may be on its way to 15.
    return !range_ || (GetText() + std::string(1, char(character))).ToLongLong() <= range_->maximum;
}

bool CIntegerEditTextFilter::Validate(const TCFString& text) {
    // Empty text is no error here; the base class decides whether the field may stay empty.
    if (range_ && !text.IsEmpty()) {
        bool isNumber = false;
        const int64_t number = text.ToLongLong(0, &isNumber);
        if (!isNumber) return Fail(::GetText(texts::kNotANumber));
        if (number < range_->minimum || number > range_->maximum)
            return Fail(::GetText(texts::kNumberOutOfRange, std::to_string(range_->minimum),
                                  std::to_string(range_->maximum)));
    }
    return CEditTextFilter::Validate(text);
}

bool CEMailEditTextFilter::AcceptCharacter(char32_t character) {
    constexpr std::string_view kForbidden = R"("#$%&'()*/:;<>?[\]^{|})";
    // The range is tested before the cast, which could otherwise turn a larger code into an
    // allowed letter: U+0141 would become 'A'.
    return character > ' ' && character <= 0x7F && kForbidden.find(char(character)) == kForbidden.npos;
}

bool CEMailEditTextFilter::Validate(const TCFString& text) {
    const std::u16string& address = text.GetUTF16();
    const size_t at = address.find('@');
    const bool isAddress =
        at != address.npos && address.find_first_of(u"@_", at + 1) == address.npos &&
        address.find('.', at) != address.npos &&
        std::ranges::all_of(address, [this](char16_t unit) { return AcceptCharacter(unit); });
    if (isAddress) return CEditTextFilter::Validate(text);
    // Without reportsErrors_ this answers false silently; the base class's checks still show their
    // alerts.
    return reportsErrors_ && Fail(::GetText(texts::kNotAnEMailAddress));
}

CEditTextFilterAttachment::CEditTextFilterAttachment(const CHIView& view,
                                                     std::unique_ptr<CEditTextFilter> filter,
                                                     bool returnSendsCommand)
    : HIViewAttachment(view, kKey), filter_(std::move(filter)), returnSendsCommand_(returnSendsCommand) {
    // The filter must not be null. From here on its GetText and ReportError reach the field.
    filter_->view_ = view.Get();
    for (auto type : {kEventRawKeyDown, kEventRawKeyRepeat, kEventCommandProcess, kEventTextShouldChange})
        AddEventType(type);
}

OSStatus CEditTextFilterAttachment::HandleEvent(TCarbonEvent& event) {
    if (event.GetType() == kEventCommandProcess) return HandleCommandEvent(event);
    if (event.GetType() != kEventTextShouldChange) return HandleKeyEvent(event);
    // Input methods and the middle button come without keys.
    if (isPassingOn_ || AcceptsText(event.Get(kParamText))) return kErrNotHandled;
    platform::Beep();
    return kErrCancelled;
}

bool CEditTextFilterAttachment::AcceptsText(const TCFString& text) const {
    // One refused unit refuses the whole text; empty text passes.
    return std::ranges::all_of(text.GetUTF16(),
                               [this](char16_t unit) { return filter_->AcceptCharacter(unit); });
}

OSStatus CEditTextFilterAttachment::HandleKeyEvent(TCarbonEvent& event) {
    // Shortcuts carry a character too, but it isn't typed into the field.
    if (event.Get(kParamModifiers) & kCommandKey) return kErrNotHandled;
    const char32_t character = event.Get(kParamCharacter);
    // Comes before the filter, which may refuse a return, as the number filter does.
    if (IsReturn(character) && returnSendsCommand_) {
        GetView().SendCommand();
        return noErr;
    }
    if (!event.Get(kParamText).empty() && !filter_->AcceptCharacter(character)) return Refuse();
    return PassOn(event);
}

OSStatus CEditTextFilterAttachment::HandleCommandEvent(TCarbonEvent& event) {
    // Other commands, such as cut, can change the text as well and so must reach TextChanged
    // through PassOn.
    return event.Get(kParamCommand).commandID == kCommandPaste ? Refuse() : PassOn(event);
}

OSStatus CEditTextFilterAttachment::PassOn(TCarbonEvent& event) {
    // The key has been tested already, so the flag lets the text change that it causes pass
    // without a second test. The old value is put back rather than false, so that a nested call
    // doesn't clear the flag for the outer one.
    const bool wasPassingOn = std::exchange(isPassingOn_, true);
    const OSStatus status = event.CallNextHandler();
    isPassingOn_ = wasPassingOn;
    // Only now does the field hold the new text. The call comes even if nothing changed.
    filter_->TextChanged(GetView().GetText());
    return status;
}

HIViewTextChangeAttachment::HIViewTextChangeAttachment(const CHIView& view, OSType command,
                                                       bool rejectsReturn, bool digitsOnly)
    : HIViewAttachment(view, kKey),
      command_(command),
      rejectsReturn_(rejectsReturn),
      digitsOnly_(digitsOnly) {
    AddEventType(kEventTextDidChange);
    AddEventType(kEventTextShouldChange);
    if (rejectsReturn) AddEventType(kEventTextInput);
}

OSStatus HIViewTextChangeAttachment::HandleEvent(TCarbonEvent& event) {
    if (event.GetType() == kEventTextShouldChange)
        return Allows(event.Get(kParamText), event.Get(kParamPosition)) ? kErrNotHandled : kErrCancelled;
    // This type is only registered with rejectsReturn, so the flag needs no test here; noErr
    // swallows the return.
    if (event.GetType() == kEventTextInput)
        return IsReturn(event.Get(kParamCharacter)) ? noErr : kErrNotHandled;
    // The field handles the change first, so whoever gets the command reads the new text.
    const OSStatus status = event.CallNextHandler();
    GetView().SendCommand(command_);
    return status;
}

bool HIViewTextChangeAttachment::Allows(std::string_view text, int position) const {
    // "05" inserted at 0 is refused, while "0" at position 1 is taken.
    if (rejectsLeadingZero_ && position == 0 && text.starts_with('0')) return false;
    // Colon and minus need their permissions only with digitsOnly_; without it everything but a
    // rejected return passes.
    return std::ranges::all_of(text, [this](char character) {
        if (rejectsReturn_ && IsReturn(character)) return false;
        return !digitsOnly_ || IsDigit(character) || (allowsColon_ && character == ':') ||
               (allowsMinus_ && character == '-');
    });
}
