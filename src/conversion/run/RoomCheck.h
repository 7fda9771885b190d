// Whether the disks have room for the results of a run.
#pragma once

#include "conversion/run/OutputLocation.h"

struct ConversionErrorText;
struct ConversionWorld;

struct PlannedResult {
    const KavelAsset* item;  // the first
    double size;             // bytes at most
};

/// What the person should know before the run begins; nothing when there is enough. The presets' bit rates
/// tell how much the films can need, and calm ones take a fraction of it: so the person decides. A file that
/// is replaced gives up its room only when the new one is complete.
std::vector<ConversionErrorText> FindLackOfRoom(const std::vector<PlannedResult>& results,
                                                const ConversionWorld& world);
