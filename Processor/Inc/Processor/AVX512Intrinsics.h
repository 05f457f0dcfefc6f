// <immintrin.h> for files with forms for AVX-512.
#pragma once

#ifndef __clang__
// GCC 12 takes the undefined vectors in its own header for a fault.
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"
#pragma GCC diagnostic ignored "-Wuninitialized"
#endif
#include <immintrin.h>
