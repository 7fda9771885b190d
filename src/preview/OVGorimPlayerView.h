// A view that does nothing but play an item, and a window around one: the players without the preview, for
// those who work on them.
#pragma once

#include "platform/ui/Window.h"
#include "preview/players/CKavelPlayer.h"
#include "ui/core/TViewPlus.h"

class OVGorimPlayerView : public TViewPlus {
    VIEW_CLASS(OVGorimPlayerView, "com.ostrev.gorim.PlayerView", "Gorv", "PlVw")
    explicit OVGorimPlayerView(platform::View& view) : TViewPlus(view) {}

    /// Plays it in the place of the one before, over the whole view. The item outlives the view.
    void SetKavelAsset(KavelAsset& item);
    CKavelPlayer* GetPlayer() const { return player_.get(); }
    void DoForceRedraw();

    void BoundsChanged(uint32_t, const HIRect&, const HIRect&) override { DoForceRedraw(); }
    void Draw(const platform::Region&, platform::Canvas& canvas) override {
        canvas.FillRect(Bounds(), platform::kBlack);
    }

private:
    std::unique_ptr<CKavelPlayer> player_;
};

/// Shows its window at once.
class OVCocoaPlayerDebugWindowController {
public:
    explicit OVCocoaPlayerDebugWindowController(HISize size);
    ~OVCocoaPlayerDebugWindowController() { window_->Dispose(); }

    platform::Window& GetWindow() const { return *window_; }
    OVGorimPlayerView& GetPlayerView() const { return *OVGorimPlayerView::FromHIView(playerView_); }

private:
    const platform::Ref<platform::Window> window_;
    const CHIView playerView_;
};
