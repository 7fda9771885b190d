// What people read about a conversion: why a film wasn't converted, and what a result lacks.
#pragma once

#include "contract/KavelEncoder.h"
#include "conversion/items/KavelAsset.h"

/// What to tell the person of a failure or a loss.
struct ConversionErrorText {
    TCFString message, explanation;
    bool isHint = false;  // the result lacks nothing, and shows no damage
};
constexpr bool kIsHint = true;

/// Something that the person should know. Each text names its film.
struct ConversionReport {
    enum Kind { kNotConverted, kLoss, kNotUploaded };
    Kind kind;
    TFSSpec file;  // the source, or the result that lacks something or wasn't uploaded
    ConversionErrorText text;
};

ConversionErrorText DescribeConversionError(OSStatus code, const TCFString& film);
/// `output` is where the result would be; invalid as long as nobody has chosen a place.
ConversionErrorText DescribeFailure(const KavelAsset& item, OSStatus status, const TFSSpec& output);
/// What a result lacks, and hints. It was made of these items, and should have got `wantedName`.
std::vector<ConversionReport> ListLosses(const KavelExportReport& result,
                                         const std::vector<const KavelAsset*>& items, const TFSSpec& output,
                                         const TCFString& wantedName);
