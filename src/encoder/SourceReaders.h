// Finds the reader for a source: a movie, an MPEG stream, a disc title.
#pragma once

#include "encoder/Export.h"

/// Pieces of one recording, wherever it was split, become one source: read alone each would begin with its
/// first key picture. What isn't an MPEG source and comes without a movie is opened as one when its turn
/// comes. The sources have to outlive the result.
std::vector<ExportSource> MakeExportSources(std::span<const KavelEncoderSource> sources);
