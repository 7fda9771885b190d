// Text fields that take only certain input.
#pragma once

#include "core/text/TCFString.h"
#include "ui/attachments/Attachment.h"

/// Takes every character. A failed validation says why in an alert, and leaves the field focused and
/// selected.
class CEditTextFilter {
public:
    virtual ~CEditTextFilter() = default;
    virtual bool AcceptCharacter(char32_t) { return true; }
    virtual void TextChanged(const TCFString&) {}
    virtual bool Validate(const TCFString& text);
    void SetRequirements(bool required, int32_t maxLength);  // 0: any length

protected:
    TCFString GetText() const { return CHIView(view_).GetText(); }
    bool IsFull() const { return maxLength_ > 0 && GetText().GetLength() >= maxLength_; }
    void ReportError(const TCFString& message) const;
    bool Fail(const TCFString& message) const;  // reports it and answers false

private:
    friend class CEditTextFilterAttachment;

    platform::View* view_ = nullptr;  // which owns the filter
    int32_t maxLength_ = 0;
    bool isRequired_ = false;
};

class CIntegerEditTextFilter : public CEditTextFilter {
public:
    void SetRange(int64_t minimum, int64_t maximum) { range_ = {minimum, maximum}; }
    bool AcceptCharacter(char32_t character) override;
    bool Validate(const TCFString& text) override;

private:
    struct Range {
        int64_t minimum, maximum;
    };
    std::optional<Range> range_;
};

class CEMailEditTextFilter : public CEditTextFilter {
public:
    explicit CEMailEditTextFilter(bool reportsErrors = true) : reportsErrors_(reportsErrors) {}
    bool AcceptCharacter(char32_t character) override;
    bool Validate(const TCFString& text) override;

private:
    bool reportsErrors_;
};

/// Beeps at characters that the filter refuses, and at pasting.
class CEditTextFilterAttachment : public HIViewAttachment {
public:
    static constexpr OSType kKey = FourCC("etFV");

    CEditTextFilterAttachment(const CHIView& view, std::unique_ptr<CEditTextFilter> filter,
                              bool returnSendsCommand = false);

private:
    OSStatus HandleEvent(TCarbonEvent& event) override;
    OSStatus HandleKeyEvent(TCarbonEvent& event);
    OSStatus HandleCommandEvent(TCarbonEvent& event);
    bool AcceptsText(const TCFString& text) const;
    OSStatus PassOn(TCarbonEvent& event);

    std::unique_ptr<CEditTextFilter> filter_;
    bool returnSendsCommand_, isPassingOn_ = false;
};

/// Has the field send a command after every change, and refuses some changes.
class HIViewTextChangeAttachment : public HIViewAttachment {
public:
    static constexpr OSType kKey = FourCC("vwTc");

    HIViewTextChangeAttachment(const CHIView& view, OSType command, bool rejectsReturn, bool digitsOnly);
    void SetAllowsColon(bool allows) { allowsColon_ = allows; }
    void SetAllowsMinus(bool allows) { allowsMinus_ = allows; }
    void SetRejectsLeadingZero(bool rejects) { rejectsLeadingZero_ = rejects; }

private:
    OSStatus HandleEvent(TCarbonEvent& event) override;
    bool Allows(std::string_view text, int position) const;

    OSType command_;
    bool rejectsReturn_, digitsOnly_;
    bool allowsColon_ = false, allowsMinus_ = false, rejectsLeadingZero_ = false;
};
