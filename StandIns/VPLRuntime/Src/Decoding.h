// The session's decoder: H.264 and HEVC, each picture into a surface of the program's.
#pragma once

#include "Surfaces.h"
#include "SyncPoints.h"
#include "Worker.h"

#include <Calls/Calls.h>
#include <FFmpegBridge/DecodingOrder.h>
#include <vpl/mfxvideo.h>

#include <memory>
#include <span>
#include <vector>

namespace VPLRuntime {

// What a stream's parameter sets say, and these themselves: its samples may come without.
struct StreamStart {
    mfxU32 codec = 0;
    std::vector<uint8_t> parameterSets;
    FFmpegBridge::StreamFormat format;
};

// MFX_ERR_MORE_DATA without whole sets, MFX_ERR_UNSUPPORTED for what the hardware can't decode.
mfxStatus ReadStreamStart(mfxU32 codec, std::span<const uint8_t> bytes, StreamStart& start);
mfxFrameInfo DescribeFrames(const StreamStart& start);
mfxFrameAllocRequest RequestSurfaces(const StreamStart& start, const mfxVideoParam& parameters);

// The surfaces of a program, which the runtime asks for once more: the program's allocator knows
// that they are the same.
class SharedSurfaces {
public:
    explicit SharedSurfaces(const mfxFrameAllocator& allocator) : mAllocator(allocator) {}
    ~SharedSurfaces();
    SharedSurfaces(const SharedSurfaces&) = delete;
    SharedSurfaces& operator=(const SharedSurfaces&) = delete;

    bool Fetch(mfxFrameAllocRequest request);

private:
    const mfxFrameAllocator& mAllocator;
    mfxFrameAllocResponse mResponse{};
};

// Any thread may call. `allocator` and `points` must outlive it.
class Decoding {
public:
    static mfxStatus Open(const StreamStart& start, const mfxVideoParam& parameters, int threads,
                          const mfxFrameAllocator& allocator, SyncPoints& points,
                          std::unique_ptr<Decoding>& decoding);

    // As MFXVideoDECODE_DecodeFrameAsync: the sample is taken unless the answer says busy or asks
    // for another surface; where a picture is due, `point` is its sync point.
    mfxStatus DecodeFrame(mfxBitstream& sample, mfxFrameSurface1& surface, mfxSyncPoint& point);

private:
    // Where a picture goes; nowhere when the sample has none to give.
    struct Target {
        FFmpegBridge::PictureTarget memory; // the whole surface
        SyncPoints::Promise promise;
        SurfaceUse use; // ends first
    };
    struct Sample {
        std::vector<uint8_t> bytes;
        Target target;
    };
    struct Decoded {
        FFmpegBridge::DecodedSample sample;
        Target target;
    };

    Decoding(const StreamStart& start, const mfxFrameAllocator& allocator, SyncPoints& points);
    std::optional<FFmpegBridge::PictureTarget> FindMemory(const mfxFrameSurface1& surface) const;
    void Decode(Sample sample);
    bool IsGood(const FFmpegBridge::DecodedSample& decoded) const;
    void Write(Decoded decoded);

    Calls::Alive mAlive{"VPL decoder"};
    const FFmpegBridge::StreamFormat mFormat;
    const mfxU32 mSurfaceFormat; // a FourCC
    const mfxFrameAllocator& mAllocator;
    SyncPoints& mPoints;
    SharedSurfaces mSurfaces{mAllocator};

    std::mutex mMutex; // over calls; the decoder is its worker's alone
    std::unique_ptr<FFmpegBridge::StreamHeader> mHeader;
    std::unique_ptr<FFmpegBridge::DecodingOrder> mDecoder;

    // Copying takes a tenth of the time of decoding: the next sample needn't wait for it.
    Worker<Decoded> mWriter{[this](Decoded decoded) { Write(std::move(decoded)); }};
    Worker<Sample> mReader{[this](Sample sample) { Decode(std::move(sample)); }};
};

} // namespace VPLRuntime
