#include "ui/services/PasswordAlerts.h"

#include "core/Texts.h"
#include "ui/services/StandardAlerts.h"

bool KeepPassword(platform::Window& dialog, const std::function<platform::SecretStore()>& store) {
    const platform::SecretStore place = AskKeyring(dialog, store);
    if (place == platform::SecretStore::kMemory)
        RunStandardAlert(kAlertInformation, GetText(texts::kNoKeyring), GetText(texts::kNoKeyringAdvice));
    if (place == platform::SecretStore::kRefused)
        RunStandardAlert(kAlertWarning, GetText(texts::kPasswordRefused),
                         GetText(texts::kPasswordRefusedAdvice));
    return place != platform::SecretStore::kRefused;
}
