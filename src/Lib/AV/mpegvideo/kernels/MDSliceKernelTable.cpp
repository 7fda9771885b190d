/*
 * Gives the extern table of slice kernels its single definition.
 */
#include "Lib/AV/mpegvideo/kernels/MDSliceKernelTable.h"

const MDSliceKernels MDSliceKernelTable;
