// A decompressor of the library under a fuzzer, with buffers that show what it wrote.
#pragma once

#include "Wendrix/CodecFactory.h"

#include <Session/HostSession.h>
#include <Tarvel/KPix.h>

#include <cstring>
#include <memory>

struct DisposePixels {
    void operator()(KPix** pixels) const { Tarvel::DisposeKPixFromVideoFrame(pixels); }
};
using Pixels = std::unique_ptr<KPix*, DisposePixels>;

inline Pixels NewPixels(const quonmediatypes::PixelFormat& format, int width, int height,
                        int fill) {
    Tarvel::VideoFrameRef frame;
    Tarvel::CreateVideoFrame(frame, format, width, height, {}, {}, false, false);
    Pixels pixels(Tarvel::NewKPixFromVideoFrame(frame));
    std::memset(kpixGetPixels(pixels.get()), fill, size_t(4) * size_t(width) * size_t(height));
    return pixels;
}

// Within one host session for the whole run.
inline std::shared_ptr<Wendrix::DecompressorBase> MakeDecompressor(Wendrix::CodecType type) {
    static const Session::HostSession session;
    std::shared_ptr<Wendrix::DecompressorBase> decompressor;
    Wendrix::CodecFactory::MakeDecompressor(type, decompressor, Wendrix::CodecVendor::Software);
    return decompressor;
}
