#include "GPUDecoder/DecodeSurfaces.h"

#include "Framework/Trace.h"

#include <utility>

namespace Wendrix::GPUDecoder {

DecodeSurfaces::Reader::Reader(DecodeSurfaces& surfaces, int surface)
    : mSurfaces(surfaces), mSurface(surface) {
    if (!IsKnown(surface))
        return;
    const std::scoped_lock lock(surfaces.mMutex);
    Surface& read = surfaces.mSurfaces[size_t(surface)];
    mDecoder = std::exchange(read.decoder, nullptr);
    ++read.readers;
}

DecodeSurfaces::Reader::~Reader() {
    if (!IsKnown(mSurface))
        return;
    const std::scoped_lock lock(mSurfaces.mMutex);
    --mSurfaces.mSurfaces[size_t(mSurface)].readers;
    mSurfaces.mChanged.notify_all();
}

bool DecodeSurfaces::BeginDecoding(int surface) {
    if (!IsKnown(surface))
        return false;
    std::shared_ptr<CUvideodecoder_st> former; // may go with it: after the lock
    std::unique_lock lock(mMutex);
    Surface& written = mSurfaces[size_t(surface)];
    const auto isOver = [&] { return written.readers == 0 || mIsStopped; };
    if (!mChanged.wait_for(lock, mPatience, isOver)) {
        WENDRIX_TRACE(4, "GPU264Decode", "DecoderCUDA - Timeout waiting for surface");
        mChanged.wait(lock, isOver);
    }
    if (mIsStopped)
        return false;
    former = std::exchange(written.decoder, nullptr);
    lock.unlock();
    return true;
}

void DecodeSurfaces::SetDecoded(int surface, std::shared_ptr<CUvideodecoder_st> decoder) {
    const std::scoped_lock lock(mMutex);
    mSurfaces[size_t(surface)].decoder = std::move(decoder);
}

void DecodeSurfaces::Stop() {
    const std::scoped_lock lock(mMutex);
    mIsStopped = true;
    mChanged.notify_all();
}

} // namespace Wendrix::GPUDecoder
