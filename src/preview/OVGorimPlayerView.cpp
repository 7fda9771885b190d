#include "preview/OVGorimPlayerView.h"

#include "preview/ItemPreparation.h"

void OVGorimPlayerView::SetKavelAsset(KavelAsset& item) {
    player_.reset();
    player_ = MakePlayer(item, OpenForPlayer(item));
    if (!player_) return;
    player_->ResetAudio();
    player_->SetPort(GetView());
    player_->SetVisible(true);
    DoForceRedraw();
    player_->Seek(player_->GetTimes().start);
    player_->SetPaused(false);
}

void OVGorimPlayerView::DoForceRedraw() {
    if (!player_) return;
    player_->SetVideoRect(Bounds());
    player_->UpdateDisplayList();
    Invalidate();
}

OVCocoaPlayerDebugWindowController::OVCocoaPlayerDebugWindowController(HISize size)
    : window_(platform::Window::Create(platform::WindowClass::kDocument, size, platform::Appearance::kDark)),
      playerView_(OVGorimPlayerView::Create(HIRect::At({}, size), window_.get())) {
    playerView_->SetAnchors(platform::kAnchorAll);
    window_->ChangeAttributes(platform::kWindowResizable, 0);
    window_->Show();
}
