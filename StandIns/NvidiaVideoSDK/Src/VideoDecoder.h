// The card's decoder: numbered surfaces, and a few that programs read.
#pragma once

#include "ContextLock.h"
#include "Deinterlacer.h"
#include "NvidiaVideoSDK/nvcuvid.h"

#include <Calls/Calls.h>
#include <FFmpegBridge/DecodingOrder.h>
#include <FFmpegBridge/Scaler.h>
#include <FFmpegBridge/VideoSettings.h>

#include <mutex>
#include <vector>

struct CUvideodecoder_st {
public:
    // Null when FFmpeg has no such decoder.
    static std::unique_ptr<CUvideodecoder_st> Open(const CUVIDDECODECREATEINFO& info);

    CUvideoctxlock Lock() const { return mInfo.vidLock; }

    // False for a surface that isn't there, and for samples of another depth.
    bool Decode(const CUVIDPICPARAMS& picture);
    std::optional<cuvidDecodeStatus> Status(int surface) const;

    // 0 when the surface holds no picture yet, or too many are mapped.
    uint64_t Map(int surface, bool isProgressive, uint32_t& pitch);
    bool Unmap(uint64_t address);

private:
    struct Surface {
        bool isDecoded = false;
        FFmpegBridge::DecodedSample sample; // shares the decoder's own memory
    };
    struct MappedSurface {
        std::vector<uint8_t> memory; // from the first use on
        bool isInUse = false;
        uint64_t Address() const { return uint64_t(memory.data()); }
    };

    CUvideodecoder_st(const CUVIDDECODECREATEINFO& info,
                      std::unique_ptr<FFmpegBridge::DecodingOrder> decoder);
    bool IsGood(const FFmpegBridge::DecodedSample& sample) const;
    bool Read(const FFmpegBridge::PictureView& picture, bool isProgressive, uint8_t* memory);
    FFmpegBridge::PictureTarget LayOut(uint8_t* memory) const;

    Calls::Alive mAlive{"video decoder"};
    CUVIDDECODECREATEINFO mInfo;
    uint32_t mPitch;
    std::unique_ptr<FFmpegBridge::DecodingOrder> mDecoder;
    uint64_t mStream = 0;      // of the last picture
    mutable std::mutex mMutex; // of the surfaces
    std::vector<Surface> mSurfaces;
    std::vector<MappedSurface> mMapped;
    size_t mMappedBytes;
    NvidiaVideoSDK::Deinterlacer mDeinterlacer;
    FFmpegBridge::Scaler mScaler;
};
