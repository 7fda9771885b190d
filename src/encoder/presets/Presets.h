// The presets that come with the component.
#pragma once

#include "contract/KavelEncoder.h"

/// In the order of the menus.
const std::vector<KavelSettings>& GetBuiltInPresets();
/// What a new item gets before the person has chosen anything: the source's size up to 1080 lines.
const KavelSettings& GetStandardPreset();
