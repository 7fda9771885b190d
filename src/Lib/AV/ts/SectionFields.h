// What the bodies of tables hold.
#pragma once

#include "Lib/AV/ts/FieldReader.h"

namespace av {

struct SectionKind {
    bool hasLongHeader = false;  // table_id_extension through last_section_number
    bool hasCRC = false;
    void (*describe)(FieldReader& body) = nullptr;  // null for unknown tables
};
SectionKind GetSectionKind(uint8_t tableID);

}  // namespace av
