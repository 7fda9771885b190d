// Where a conversion's result goes and what it is called.
#pragma once

#include "conversion/KavelAssetGroup.h"

/// What the person chose in the preferences.
struct OutputPreferences {
    OSType destination;  // as GetEncoderDestination has it
    TFSSpec customFolder;

    static OutputPreferences Load();
};

/// The place of the row's result. Nothing that exists is there, unless the item replaces its output; and
/// never a folder or one of the sources.
TFSSpec ChooseOutput(const KavelAsset& item, const std::vector<TFSSpec>& sources,
                     const OutputPreferences& preferences);
