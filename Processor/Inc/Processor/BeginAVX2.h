// Between this file and EndAVX2.h functions are compiled for InstructionSet::AVX2. Include what
// other files share before it: the linker might hand the AVX2 copy to an older processor.
#ifdef __clang__
#pragma clang attribute push(__attribute__((target("avx2,bmi2,popcnt"))), apply_to = function)
#else
#pragma GCC push_options
#pragma GCC target("avx2,bmi2,popcnt")
#endif
