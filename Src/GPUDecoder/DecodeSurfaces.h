// Who may write into a decoder's surfaces, and who reads them.
#pragma once

#include <NvidiaVideoSDK/nvcuvid.h>

#include <array>
#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>

namespace Wendrix::GPUDecoder {

// Decoders share the numbers: one that begins where another was at work waits, too. One thread
// decodes; any thread may read and stop.
class DecodeSurfaces {
public:
    static constexpr int kCount = 20;

    // Waiting longer than that for a surface is traced, once.
    explicit DecodeSurfaces(std::chrono::milliseconds patience = std::chrono::seconds(5))
        : mPatience(patience) {}

    // A decoded picture, which is read once. Nothing is decoded into its surface while this lives.
    class Reader {
    public:
        Reader(DecodeSurfaces& surfaces, int surface);
        ~Reader();
        Reader(const Reader&) = delete;
        Reader& operator=(const Reader&) = delete;

        // Who has decoded the picture; empty where there is none.
        const std::shared_ptr<CUvideodecoder_st>& GetDecoder() const { return mDecoder; }

    private:
        DecodeSurfaces& mSurfaces;
        const int mSurface;
        std::shared_ptr<CUvideodecoder_st> mDecoder;
    };

    // Waits for the surface's readers. False when there is no such surface, and after Stop.
    bool BeginDecoding(int surface);
    void SetDecoded(int surface, std::shared_ptr<CUvideodecoder_st> decoder);
    // Nobody waits any more.
    void Stop();

private:
    struct Surface {
        std::shared_ptr<CUvideodecoder_st> decoder;
        int readers = 0;
    };

    static bool IsKnown(int surface) { return surface >= 0 && surface < kCount; }

    const std::chrono::milliseconds mPatience;
    std::mutex mMutex;
    std::condition_variable mChanged;
    std::array<Surface, kCount> mSurfaces;
    bool mIsStopped = false;
};

} // namespace Wendrix::GPUDecoder
