// Includes the intrinsics of the instruction set for which the file is compiled. Headers with the intrinsics of all
// instruction sets would add a third of a second to each compilation.
#pragma once

#ifdef __AVX__
#include <immintrin.h>
#else
#include <smmintrin.h>
#endif
