// The picture view. Its title names a skin: one picture at its own size ("title.png"), fitted (".fscaled"),
// stretched (".scaled") or centered (".centered"), or three or nine parts whose middles are tiled. It can
// also show a picture that it is given.
#pragma once

#include "core/text/TCFString.h"
#include "ui/core/TViewPlus.h"
#include "ui/draw/ImageUtilities.h"

/// From a focused picture on Backspace or Delete, with kParamViewPlus.
constexpr OSType kCommandDeletePicture = FourCC("T6Dl");

class T6Picture : public TViewPlus {
    VIEW_CLASS(T6Picture, "com.ostrev.hif.T6Picture", "OsVk", "T6Pi")
    /// Bits of the view's value.
    enum Option { kNeverDarkens = 1, kFlushLeft = 2 };

    explicit T6Picture(platform::View& view);

    void LoadSkinImages();
    /// In place of the skin, until the title changes. Unless scaled it is drawn at its own size.
    void SetImage(const TCGImage& image, bool asScaled, bool aspectFit, bool fillBackground);
    TCGImage GetImage() const;
    HIRect GetImageRect() const;
    double GetImageWidth() const;
    double GetImageHeight() const;

    double GetAlpha() const { return alpha_; }
    void SetAlpha(double alpha) { ChangeLook(alpha_, alpha); }
    bool HasShadow() const { return hasShadow_; }
    void SetShadow(bool hasShadow) { ChangeLook(hasShadow_, hasShadow); }
    /// Beside a fitted or centered picture.
    bool FillsBackground() const { return fillsBackground_; }
    void SetFillsBackground(bool fills) { ChangeLook(fillsBackground_, fills); }
    void SetBackgroundColor(platform::Color color) { ChangeLook(backgroundColor_, color); }
    bool DarkensWhenPressed() const { return darkensWhenPressed_; }
    void SetDarkensWhenPressed(bool darkens) { darkensWhenPressed_ = darkens; }
    double GetRotation() const { return rotation_; }
    void SetRotation(double radians) { ChangeLook(rotation_, radians); }
    HIPoint GetRotationCenter() const;  // the middle of the picture unless one was set
    void SetRotationCenter(double x, double y) { ChangeLook(rotationCenter_, std::optional(HIPoint{x, y})); }
    void SetInsets(double dx, double dy) { ChangeLook(insets_, HIPoint{dx, dy}); }

    /// Drops of pictures and picture files then arrive as kCommandDrop.
    void AcceptImageDrops();
    void SetFocusable(bool focusable);
    bool IsClickable() const { return isClickable_; }
    void SetClickable(bool clickable) { isClickable_ = clickable; }  // else the mouse reaches what is behind

    void FinishInitialize(TCarbonEvent& event) override;
    void TitleChanged() override { LoadSkinImages(); }
    void Draw(const platform::Region& dirty, platform::Canvas& canvas) override;
    Part HitTest(HIPoint point) override;
    OSStatus GetRegion(Part part, platform::Region& region) override;
    OSStatus SetFocusPart(Part desired, Part& taken) override;
    OSStatus TextInput(TCarbonEvent& event) override;
    bool CanAcceptDrag(platform::Drag& drag) override;
    bool DragEnter(platform::Drag& drag) override;
    bool DragLeave(platform::Drag& drag) override;
    platform::Role GetAccessibilityRole() const override;

private:
    struct Skin {
        TCGImage plain, disabled, scaled, centered;
        bool fitsAspect = false;
        NinePartImages parts;  // the center is the horizontal tile
        TCGImage verticalTile;
        ThreeSliceImages disabledRow;
    };

    static Skin LoadSkin(const TCFString& title);
    template <class T>
    void ChangeLook(T& field, const T& value) {
        if (std::exchange(field, value) != value) LookChanged();
    }
    void LookChanged();
    bool LooksDisabled() const { return !IsActive() || !IsEnabled(); }
    HIRect GetInsetBounds() const { return Bounds().Inset(insets_.x, insets_.y); }
    void DrawSkin(platform::Canvas& canvas);
    void DrawSingleImage(platform::Canvas& canvas);
    void DrawRow(platform::Canvas& canvas) const;
    void DrawColumn(platform::Canvas& canvas) const;
    void DrawDecoration(platform::Canvas& canvas) const;

    Skin skin_;
    platform::Image reduced_;  // a large picture with the pixels that it was last drawn with
    double alpha_ = 1, rotation_ = 0;
    std::optional<HIPoint> rotationCenter_;
    HIPoint insets_;
    platform::Color backgroundColor_ = platform::kBlack;
    bool fillsBackground_ = false, hasShadow_ = false, darkensWhenPressed_ = true;
    bool isClickable_ = true, isFocusable_ = false;
};

inline T6Picture* GetT6PictureFromView(const CHIView& view, bool mustExist = true) {
    return T6Picture::FromHIView(view, mustExist);
}
