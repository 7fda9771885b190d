// The one text field that the program lays over a view to edit a text in its place. Main thread only.
#pragma once

#include "core/text/TCFString.h"
#include "ui/core/CHIView.h"

/// Why an edit ended; all but Escape commit it.
enum InlineEditEnd {
    kEditEnter = -3,  // in a window without a default button
    kEditReturn = -2,
    kEditLeft = -1,  // by a click elsewhere, or the focus moving on
    kEditReplaced = 0,
    kEditCancelled = 1,
};

class TInlineEditTarget {
public:
    /// An edit ends unreported when its target goes, or its window.
    virtual ~TInlineEditTarget();
    virtual void CommitEdit(const TCFString& text) = 0;
    virtual void FinishEdit(InlineEditEnd end, const TCFString& text);
};

/// Commits an edit that is open, then opens a field with the text selected. The rectangle lies in the parent.
/// False when the commit opened another edit, which then stays.
bool BeginInlineEdit(const TCFString& text, const HIRect& rect, const CHIView& parent,
                     TInlineEditTarget& target, const std::optional<platform::FontStyle>& fontStyle = {});
/// Nothing when none is open.
void EndInlineEdit(InlineEditEnd end);
bool IsInlineEditInside(const CHIView& view);
