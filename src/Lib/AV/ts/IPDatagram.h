// IP in transport streams: the datagrams themselves, and the table that says where they are (EN 301 192).
#pragma once

#include "Lib/AV/ts/FieldReader.h"

namespace av {

void DescribeIPDatagram(std::span<const uint8_t> datagram, TSDebugEntry& entry);
void DescribeIPNotifications(FieldReader& table);

}  // namespace av
