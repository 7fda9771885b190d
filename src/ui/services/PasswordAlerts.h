// Waiting for the keyring, and telling the person when a password doesn't stay there.
#pragma once

#include "core/threads/BackgroundWork.h"
#include "platform/secrets/Secrets.h"
#include "platform/ui/Window.h"

#include <functional>

/// The dialog takes no input meanwhile. One that isn't up yet is shown first: it would cover the keyring's
/// question.
template <class Function>
auto AskKeyring(platform::Window& dialog, Function function) {
    dialog.GetContentView().SetEnabled(false);
    dialog.Show();
    const auto answer = RunInBackground(std::move(function));
    dialog.GetContentView().SetEnabled(true);
    return answer;
}

/// False when the person didn't let the keyring take it; then the dialog must keep what was typed.
bool KeepPassword(platform::Window& dialog, const std::function<platform::SecretStore()>& store);
