// Finds the reader for a source: a movie, an MPEG stream, a disc title.
#pragma once

#include "encoder/Export.h"

/// What isn't an MPEG source and comes without a movie is opened as one when its turn comes.
ExportSource MakeExportSource(const KavelEncoderSource& source);
