// SSE2's intrinsics. Other processors do the same with the vector instructions that they have.
#pragma once

#ifdef __SSE2__
#include <emmintrin.h>
#else
#define SIMDE_ENABLE_NATIVE_ALIASES
#include <simde/x86/sse2.h>
#endif
