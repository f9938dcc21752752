// Includes the intrinsics of the instruction set for which a source is compiled. Including the intrinsics of all
// instruction sets would add a third of a second to the compilation of each source.
#pragma once

#ifdef __AVX__
#include <immintrin.h>
#else
#include <smmintrin.h>
#endif
