#include "ui/services/PasswordAlerts.h"

#include "core/Texts.h"
#include "ui/services/StandardAlerts.h"

void ReportPasswordStore(platform::SecretStore store) {
    if (store == platform::SecretStore::kMemory)
        RunStandardAlert(kAlertInformation, GetText(texts::kNoKeyring), GetText(texts::kNoKeyringAdvice));
    if (store == platform::SecretStore::kRefused)
        RunStandardAlert(kAlertWarning, GetText(texts::kPasswordRefused),
                         GetText(texts::kPasswordRefusedAdvice));
}
