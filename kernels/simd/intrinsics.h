// The processor's own functions. Those of all instruction sets take a third of a second to read, for each source.
#pragma once

#ifdef __AVX__
#include <immintrin.h>
#else
#include <smmintrin.h>
#endif
