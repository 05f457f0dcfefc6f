#pragma once

#include "ArriImageSDK/Platform.h"

#include <functional>

namespace ArriImageSdk::Platform {

// Lets the stream of a CUDA queue do the work in its turn. The future holds the work, and with it
// all it uses, until it is done. Empty when the stream refuses.
SharedPtr<ITaskFuture> StartOnStream(const ICudaCommandQueueProvider& queue,
                                     std::function<void()> work);

} // namespace ArriImageSdk::Platform
