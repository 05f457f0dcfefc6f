// What AddressSanitizer has to know of libraries that aren't ours. It asks the program itself, so
// this is built into every one.

// OpenCL's compiler has thread storage and signal stacks of its own, over which it stumbles.
extern "C" __attribute__((visibility("default"))) const char* __asan_default_options() {
    return "intercept_tls_get_addr=0:use_sigaltstack=0";
}

extern "C" __attribute__((visibility("default"))) const char* __lsan_default_options() {
    return "print_suppressions=0";
}

// They keep what they have compiled until the process ends.
extern "C" __attribute__((visibility("default"))) const char* __lsan_default_suppressions() {
    return "leak:libpocl\nleak:libLLVM\n";
}
