// Tells the person when a password has not reached the keyring.
#pragma once

#include "platform/secrets/Secrets.h"

/// Silent when it has.
void ReportPasswordStore(platform::SecretStore store);
