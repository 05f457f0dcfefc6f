// Everything behind an mfxSession.
#pragma once

#include "Decoding.h"
#include "Encoding.h"
#include "FrameQueue.h"
#include "SyncPoints.h"
#include "VideoProcessing.h"

#include <COM/Ref.h>
#include <Direct3D11/D3D11.h>

#include <memory>
#include <optional>

struct _mfxSession {
    explicit _mfxSession(int threadCount) : threads(threadCount) {}

    Calls::Alive alive{"VPL session"};
    const int threads; // for slices side by side
    COM::Ref<ID3D11Device> device;
    mfxFrameAllocator allocator{}; // the program's; without functions until it sets one
    VPLRuntime::SyncPoints syncPoints;

    std::optional<VPLRuntime::StreamStart> stream; // as its header was read last
    std::unique_ptr<VPLRuntime::Decoding> decoding;

    std::optional<VPLRuntime::FrameQueue> frames; // from the first start of one of these on
    std::unique_ptr<VPLRuntime::Encoding> encoding;
    std::unique_ptr<VPLRuntime::VideoProcessing> processing;
};
