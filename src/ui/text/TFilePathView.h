// A path bar: the view's title is a path, shown as an icon and a name for each folder from the volume, the
// user's folder or the desktop down. A click shows the element in the file manager. A title that is no
// absolute path is shown as it is. Properties: 'BORD' (THEM, SIMP or 0), 'NAME' (1: the last element only).
#pragma once

#include "core/text/TCFString.h"
#include "ui/core/TViewPlus.h"

#include <span>

/// Opens the items, or shows each selected in its folder; kErrBadParameter when there are none.
OSStatus RevealItemsInFinder(std::span<const TFSSpec> locations, bool open);
inline OSStatus RevealInFinder(const TFSSpec& location, bool open) {
    return RevealItemsInFinder({&location, 1}, open);
}

struct PathElement {
    TCFString displayName;
    std::string path;      // empty for a title that is no path
    platform::Image icon;  // the desktop's, of a file that exists
    bool isFolder = false;
    double fullWidth = 0;   // of the name
    double drawnWidth = 0;  // 0 shows the icon alone
    bool isVisible = true;
    HIRect hitRect = {};
};

class TFilePathView : public TViewPlus {
    VIEW_CLASS(TFilePathView, "com.ostrev.hif.TFilePathView", "OsVk", "PATH")
    enum BorderStyle : OSType {
        kNoBorder = 0,
        kThemeBorder = FourCC("THEM"),
        kSimpleBorder = FourCC("SIMP")
    };
    static constexpr OSType kCommandReveal = FourCC("REVL");
    static constexpr Part kPartFirstElement = 50;

    explicit TFilePathView(platform::View& view);

    /// Chooses the icon of a last element that doesn't exist.
    void SetIsFolder(bool isFolder) { isFolder_ = isFolder; }
    bool IsFolder() const { return isFolder_; }
    void SetNameOnly(bool isNameOnly) { isNameOnly_ = isNameOnly; }  // from the next title on
    bool IsNameOnly() const { return isNameOnly_; }
    void SetBorderStyle(BorderStyle style);
    BorderStyle GetBorderStyle() const { return borderStyle_; }

    const std::vector<PathElement>& GetElements() const { return elements_; }
    /// Shortens or hides elements from the middle outwards; with `reset` it begins with all of them whole.
    void FitToWidth(bool reset);
    double EstimateWidth() const;
    int FindElementAt(HIPoint point) const;  // -1 for none

    void FinishInitialize(TCarbonEvent& event) override;
    void ApplyNibProperties() override;
    void TitleChanged() override;
    void BoundsChanged(uint32_t attributes, const HIRect& previous, const HIRect& current) override;
    void Draw(const platform::Region& dirty, platform::Canvas& canvas) override;
    Part HitTest(HIPoint point) override;
    OSStatus ControlHit(Part part, Modifiers modifiers) override;
    OSStatus SetFocusPart(Part desired, Part& taken) override;
    /// The arrows choose an element, Space opens it.
    OSStatus TextInput(TCarbonEvent& event) override;
    platform::Ref<platform::Menu> GetContextualMenu() override;
    OSStatus UpdateCommandStatus(const HICommand& command) override;
    OSStatus HandleCommand(const HICommand& command, TCarbonEvent& event) override;
    platform::Role GetAccessibilityRole() const override { return platform::Role::kGroup; }
    TCFString GetAccessibilityTitle() const override { return GetView().GetTitle(); }
    int CountAccessibleChildren() const override { return HasPath() ? int(elements_.size()) : 0; }
    platform::Accessible GetAccessibleChild(int index) override;

private:
    /// What stands in the bar, from left to right.
    struct Piece {
        enum Kind { kElement, kSeparator, kEllipsis } kind;
        size_t element;
        double x, width;
    };

    bool HasPath() const { return !elements_.empty() && !elements_.back().path.empty(); }
    platform::Font GetFont() const;
    std::vector<Piece> ArrangePieces() const;
    void Shorten(PathElement& element);
    void DrawBorder(platform::Canvas& canvas) const;
    void DrawElement(platform::Canvas& canvas, size_t index, double baseline) const;
    void Reveal(size_t index, Modifiers modifiers) const;
    void MoveFocus(int step);

    std::vector<PathElement> elements_;
    size_t focusedElement_ = 0;
    BorderStyle borderStyle_ = kThemeBorder;
    bool isFolder_ = false, isNameOnly_ = false, isCollapsed_ = false;
};
