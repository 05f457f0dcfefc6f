#pragma once

#include "ImageReader.h"
#include "Kakadu/Codestream.h"

#include <Calls/Calls.h>

#include <memory>

namespace kdu_core {

// Either written, and has a target, or read.
struct kdu_codestream::State {
    Calls::Alive alive{"Kakadu codestream"};
    siz_params parameters;
    kdu_compressed_target* target = nullptr;
    int64_t maximumBytes = 0; // 0: no limit
    bool mayRestart = false;
    std::unique_ptr<ImageReader> reader;
};

// How many threads may work. Fails on a thread that doesn't own the group.
int CountThreads(const kdu_thread_env* env);

} // namespace kdu_core
