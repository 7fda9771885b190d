// Asks the person to update an encoder device.
#pragma once

/// While a device waits for its firmware: returns when the person answers, or no device needs it any more.
void ShowFirmwareUpdateSheetIfNeeded();
