/*
 * Plays a bundled sound by name or number: 128 becomes 128.wav in Sounds, and PlaySoundResource
 * beeps when that is missing.
 */
#include "app/services/Sounds.h"

#include "core/SystemInfo.h"
#include "import/AudioPlayback.h"
#include "platform/ui/Application.h"

bool PlayBundleSound(const TCFString& name) {
    TFSSpec file;
    if (GetBundleResourceFSSpec(name + ".wav", "Sounds", file) != noErr) return false;
    PlayMovieFile(file, true);
    return true;
}

void PlaySoundResource(int id) {
    if (!PlayBundleSound(TCFString::Format("%d", id))) platform::Beep();
}
