// Progress drawn from the skin's pictures: in progress bars, and on the program's icon in the launcher.
#pragma once

#include "core/text/TCFString.h"
#include "platform/ui/Window.h"
#include "ui/skin/CustomDrawAttachments.h"

/// Where the fill lies in a bar.
HIRect GetProgressFillRect(const HIRect& bar);
/// An indeterminate one moves on by a point each time that it is drawn, at most 40 times a second.
void DrawSkinnedProgressBar(platform::Canvas& canvas, const HIRect& rect, int32_t minimum, int32_t value,
                            int32_t maximum, bool isIndeterminate);

/// Makes the view at least as high as the skin's bar.
class HIProgressbarCustomDrawAttachment : public HIViewCustomDrawAttachment {
public:
    static constexpr OSType kKey = FourCC("PBAt");
    explicit HIProgressbarCustomDrawAttachment(const CHIView& view, OSType key = kKey);
    void Draw(const platform::Region& dirty, platform::Canvas& canvas) override;
};

/// Tells the launcher a fraction from 0 to 1, a negative one being indeterminate, and draws it as a bar on
/// the base image, which becomes the program's icon.
class DockProgressBar {
public:
    explicit DockProgressBar(const TCFString& baseImageName = {});
    virtual ~DockProgressBar() = default;

    void Begin(double fraction);
    void SetProgress(double fraction);  // at most every 0.4 s
    void End();
    /// Launchers show the title of the main window: until End, the text stands before that.
    void SetMenuText(const TCFString& text);
    void SetBaseImage(const TCGImage& image) { baseImage_ = image; }  // shows with the next progress

protected:
    virtual void DrawBar(platform::Canvas& canvas, const HIRect& rect, double fraction);

private:
    TCGImage baseImage_;
    double lastDrawingTime_ = 0, lastFraction_ = 0;
    platform::Ref<platform::Window> titledWindow_;
    std::string plainTitle_;
};

class CustomDockProgressBar : public DockProgressBar {
public:
    using DockProgressBar::DockProgressBar;

protected:
    void DrawBar(platform::Canvas& canvas, const HIRect& rect, double fraction) override;
};
