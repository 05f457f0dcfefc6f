// The card's decoder: numbered surfaces, and a few that programs read.
#pragma once

#include "Deinterlacer.h"
#include "NvidiaVideoSDK/nvcuvid.h"

#include <Calls/Calls.h>
#include <FFmpegBridge/DecodingOrder.h>
#include <FFmpegBridge/Scaler.h>
#include <FFmpegBridge/VideoSettings.h>

#include <vector>

struct CUvideodecoder_st {
public:
    // Null when FFmpeg has no such decoder.
    static std::unique_ptr<CUvideodecoder_st> Open(const CUVIDDECODECREATEINFO& info);

    // False for a surface that isn't there.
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
        std::vector<uint8_t> memory;
        bool isInUse = false;
        uint64_t Address() const { return uint64_t(memory.data()); }
    };

    CUvideodecoder_st(const CUVIDDECODECREATEINFO& info,
                      std::unique_ptr<FFmpegBridge::DecodingOrder> decoder);
    bool IsGood(const FFmpegBridge::DecodedSample& sample) const;
    FFmpegBridge::PictureTarget LayOut(uint8_t* memory) const;

    Calls::Alive mAlive{"video decoder"};
    CUVIDDECODECREATEINFO mInfo;
    uint32_t mPitch;
    std::unique_ptr<FFmpegBridge::DecodingOrder> mDecoder;
    std::vector<Surface> mSurfaces;
    std::vector<MappedSurface> mMapped;
    NvidiaVideoSDK::Deinterlacer mDeinterlacer;
    FFmpegBridge::Scaler mScaler;
};
