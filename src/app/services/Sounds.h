// The program's own sounds, which lie in Resources/Sounds.
#pragma once

#include "core/text/TCFString.h"

constexpr int kRunFinishedSound = 128;

/// Returns at once; false when there is no such sound. Without a sound card nothing is heard.
bool PlayBundleSound(const TCFString& name);
/// Beeps when there is no such sound.
void PlaySoundResource(int id);
