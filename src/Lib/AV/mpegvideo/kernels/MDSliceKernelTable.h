// The slice kernels of both standards.
#pragma once

#include "Lib/AV/mpegvideo/records/MDSliceJob.h"

extern const MDSliceKernels MDSliceKernelTable;
