// The preview's buttons, menu commands, keys and mouse wheel.
#include "conversion/items/KavelAssetGroup.h"
#include "core/MediaTime.h"
#include "platform/sound/SystemVolume.h"
#include "platform/ui/Application.h"
#include "preview/ItemPreparation.h"
#include "preview/KavelPlayerView.h"
#include "preview/MainLayout.h"
#include "preview/OpenPlayerWindow.h"
#include "preview/clips/TKavelClipTable.h"
#include "preview/clips/TKavelClipTableCell.h"

#include <cmath>

namespace {

constexpr double kVolumeStep = 0.0625;

std::optional<int32_t> GetTrackIndex(OSType command, OSType first) {
    return command >= first && command < first + kMaxTrackCommands ? std::optional(int32_t(command - first))
                                                                   : std::nullopt;
}

bool IsPlayerCommand(OSType command) {
    return command == kCommandLouder || command == kCommandSofter || command == kCommandMute ||
           command == kCommandSubtitlesOff || GetTrackIndex(command, kCommandFirstAudioTrack) ||
           GetTrackIndex(command, kCommandFirstSubtitle);
}

}  // namespace

/// What the view's own controls send.
OSStatus KavelPlayerView::ProcessCommand(const HICommand& command) {
    if (command.menu) return kErrNotHandled;
    switch (command.commandID) {
        case ids::kDoneButton:
            Close();
            return noErr;
        case ids::kCutButton:
            PollPlayer();
            if (timeLine_) timeLine_->AddCutRangeAtPlayhead();
            return noErr;
        case ids::kPlayButton:
            TogglePlaying();
            return noErr;
        case ids::kRemoveButton:
            if (command.view) AskToRemoveClips(int(command.view->GetReference()));
            return noErr;
        case kTableSelectionChanged:
            SwitchToSelectedClip();
            return noErr;
        default:
            return kErrNotHandled;
    }
}

OSStatus KavelPlayerView::HandleWindowEvent(TCarbonEvent& event) {
    const OSType command = event.Get(kParamCommand).commandID;
    // A menu that was opened while the preview slides in keeps the status that it got then.
    if (!IsVisible() && !IsPlayerCommand(command)) return kErrNotHandled;
    const CHIView held = GetView();
    bool isHandled = false;
    switch (event.GetType()) {
        case kEventCommandProcess:
            isHandled = DoCommand(command);
            break;
        case kEventCommandUpdateStatus:
            isHandled = IsCommandEnabled(command);
            if (isHandled) platform::EnableMenuCommand(command);
            if (command == kCommandMute) platform::CheckMenuCommand(command, player_ && player_->IsMuted());
            break;
        case kEventMouseWheel:
            isHandled = HandleWheel(event);
            break;
        default:
            isHandled = !(event.Get(kParamModifiers) & (kCommandKey | kOptionKey)) &&
                        HandleKey(event.Get(kParamCharacter), event.GetType() == kEventRawKeyRepeat);
    }
    return isHandled ? noErr : kErrNotHandled;
}

bool KavelPlayerView::IsCommandEnabled(OSType command) const {
    switch (command) {
        case kCommandSubtitlesOff:
            return player_ && item_->GetSubtitleCount() > 0;
        case kCommandClear:
            return timeLine_ && timeLine_->GetSelectedRange();
        case kCommandRemove:
            return clipList_ && !isIndexing_;
        case kCommandPreviousEdge:
        case kCommandNextEdge:
            return timeLine_ && !isIndexing_;
        case kCommandSelectAll:
            return clipList_ != nullptr;
        case kCommandClose:
        case kCommandQuit:
            return true;
        default:
            return player_ && IsPlayerCommand(command);
    }
}

bool KavelPlayerView::DoCommand(OSType command) {
    switch (command) {
        case kCommandClear:
            if (timeLine_) timeLine_->DeleteSelectedRange();
            return true;
        case kCommandRemove:
            if (clipList_) AskToRemoveClips(clipList_->FirstSelectedRow());
            return true;
        case kCommandPreviousEdge:
        case kCommandNextEdge:
            Pause();
            if (timeLine_) timeLine_->GoToEdge(command == kCommandNextEdge);
            return true;
        case kCommandSelectAll:
            if (clipList_) clipList_->SelectAll(true);
            return true;
        case kCommandQuit:
            PostQuitCommand();
            [[fallthrough]];
        case kCommandClose:
            Close();
            return true;
        default:
            return DoPlayerCommand(command);
    }
}

bool KavelPlayerView::DoPlayerCommand(OSType command) {
    if (!player_ || !IsPlayerCommand(command)) return IsPlayerCommand(command);
    if (command == kCommandLouder) {
        player_->SetMuted(false);
        if (player_->GetVolume() == 1) platform::PostSystemVolumeUpKey();
        player_->SetVolume(player_->GetVolume() + kVolumeStep);
    } else if (command == kCommandSofter) {
        player_->SetVolume(player_->GetVolume() - kVolumeStep);
    } else if (command == kCommandMute) {
        player_->SetMuted(!player_->IsMuted());
    } else if (const std::optional<int32_t> track = GetTrackIndex(command, kCommandFirstAudioTrack)) {
        player_->SelectAudioTrack(*track);
        group_->ShareTracks(*item_);
        if (platform::Menu* menu = platform::GetMenuBar().FindMenu(kAudioMenuID))
            player_->UpdateAudioMenuMarks(*menu);
    } else {
        player_->SelectSubtitle(GetTrackIndex(command, kCommandFirstSubtitle).value_or(-1));
        group_->ShareTracks(*item_);
        if (platform::Menu* menu = platform::GetMenuBar().FindMenu(kSubtitleMenuID))
            player_->UpdateSubtitleMenuMarks(*menu);
    }
    return true;
}

bool KavelPlayerView::HandleKey(char32_t key, bool isHeld) {
    if (isIndexing_) return false;
    switch (key) {
        case kKeyEnter:
        case kKeyReturn:
        case kKeyEscape:
            if (!isHeld) Close();
            return true;
        case kKeyBackspace:
        case kKeyDelete:
            DeleteByKey(isHeld);
            return true;
        case kKeyLeft:
        case kKeyRight: {
            // Somebody else may have had the key when it went down.
            constexpr double kLongestRepeatDelay = 2;
            const double now = platform::GetCurrentEventTime(), before = std::exchange(lastArrow_, now);
            const bool goesOn = isHeld && now - before < kLongestRepeatDelay;
            goesOn ? StepWithHeldKey(key == kKeyRight) : Step(key == kKeyRight);
            return true;
        }
        case ' ': {
            // A button that Tab has reached is pressed by it.
            platform::View* const focus = GetOwner()->GetFocus();
            if (focus && GetOwner()->ShowsFocus() && focus->Describe().role == platform::Role::kButton)
                return false;
            if (!isHeld) TogglePlaying();
            return true;
        }
        default:
            return false;
    }
}

/// The selected cut, else the clips that are selected in a list with the focus. The focus goes where the cut
/// was, so that one more press takes no clip away.
void KavelPlayerView::DeleteByKey(bool isHeld) {
    if (IsCommandEnabled(kCommandClear)) {
        DoCommand(kCommandClear);
        timeLine_->SetFocus();
    } else if (!isHeld && clipList_ && clipList_->GetView().HasFocus()) {
        DoCommand(kCommandRemove);
    }
}

bool KavelPlayerView::HandleWheel(const TCarbonEvent& event) {
    const auto isOver = [&](const CHIView& view) {
        return view.GetBounds().Contains(view->ConvertFromGlobal(event.Get(kParamGlobalMouse)));
    };
    if (!player_ || !player_->IsPaused() || isIndexing_ ||
        !(isOver(Find(ids::kStage)) || isOver(Find(ids::kPlayerFooter))))
        return false;
    constexpr double kPointsPerStep = 20;  // a touch pad sends many small moves
    wheelRest_ += event.Get(kParamWheelLines).y + event.Get(kParamWheelPoints).y / kPointsPerStep;
    if (std::abs(wheelRest_) >= 1) Step(std::exchange(wheelRest_, 0) < 0);
    return true;
}

void KavelPlayerView::TogglePlaying() {
    if (!player_) return;
    const bool wasPaused = player_->IsPaused();
    const PlayerTimes times = player_->GetTimes();
    const int64_t nearEnd = std::max<int64_t>(1000, times.frameDuration + 1);
    if (wasPaused && times.end - times.current < nearEnd) player_->Seek(times.start);
    player_->SetPaused(!wasPaused);
    lastProgress_.reset();
    PollPlayer();
    UpdatePlayButton();
}

void KavelPlayerView::Pause() {
    if (player_) player_->SetPaused(true);
    PollPlayer();
    UpdatePlayButton();
}

void KavelPlayerView::Step(bool forward) {
    if (!player_) return;
    firstStep_ = lastStep_ = platform::GetCurrentEventTime();
    Pause();
    if (const std::optional<int64_t> time = player_->GetStepTime(forward)) timeLine_->MovePlayhead(*time);
}

/// Twice as fast as the film plays, and faster with every second, until the whole film would take 20 of them.
void KavelPlayerView::StepWithHeldKey(bool forward) {
    if (!player_) return;
    constexpr double kShortestPass = 20;
    const double now = platform::GetCurrentEventTime(), held = now - firstStep_;
    const PlayerTimes times = player_->GetTimes();
    const double length = double(times.end - times.start) / kTicksPerSecond;
    const double speed = 2 + std::min(held * held, length / kShortestPass);
    const auto distance = int64_t((now - lastStep_) * speed * kTicksPerSecond);
    const int64_t position = times.current - times.start + (forward ? distance : -distance);
    const int64_t time = std::min(GetFrameTime(std::max<int64_t>(position, 0)), times.end);
    if (forward ? time <= times.current : time >= times.current) return;  // the next frame is further away
    lastStep_ = now;
    timeLine_->MovePlayhead(time);
}
