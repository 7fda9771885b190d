// What the person has made and chosen: custom presets, the preferred preset, upload destinations. Kept in the
// component's own preferences.
#pragma once

#include "contract/KavelEncoder.h"
#include "core/text/TCFString.h"

/// The built-in presets, then the person's own.
std::vector<KavelSettings> GetAllPresets();
std::vector<KavelSettings> GetCustomPresets();

/// A preset of that name is replaced and keeps its number. Answers the preset as it is listed from now on.
KavelSettings StoreCustomPreset(const TCFString& name, const KavelParams& params);
void RemoveCustomPreset(int32_t number);
int32_t FindCustomPreset(const TCFString& name);  // 0: none

/// 'Cust' or the code of a built-in preset.
int32_t GetPreferredKind();
void SetPreferredKind(int32_t presetKind);
/// Of the preferred custom preset; 0 for any. Codes of built-in presets are taken as 0.
int32_t GetPreferredNumber();
void SetPreferredNumber(int32_t code);

/// Empty for an unknown id.
KavelUploadDestination GetDestination(int32_t id);
/// In place of the one with that id, or else as a new one. Answers its id, from 1.
int32_t StoreDestination(const KavelUploadDestination& destination, int32_t id = 0);
/// The others keep their ids.
void RemoveDestination(int32_t id);
