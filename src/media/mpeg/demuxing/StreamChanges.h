// Where a source becomes another one on the way, ascending: places in the stream as it is presented.
#pragma once

#include <cstdint>
#include <vector>

struct StreamChanges {
    std::vector<int64_t> ids;     // behind these packets streams go on under other PIDs or as something else
    std::vector<int64_t> joints;  // other recordings begin there
};
