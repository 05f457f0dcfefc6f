#pragma once

#include "Wendrix/CodecTypes.h"
#include "Wendrix/Export.h"

#include <cstdint>
#include <memory>

namespace Wendrix {

struct EncodeSettings;

// A hardware encoder, which writes an elementary stream to a file. Statuses are negative on
// failure.
//
//     PutSettings, StartEncode, any number of PushSingleFrame, FinishEncode; then the next encode
//
// - The settings' output file exists and is empty; the encoder appends to it.
// - IsAvailable is false from a StartEncode that succeeded to its FinishEncode.
// - FinishEncode after a StartEncode that failed does no harm and leaves the encoder free.
// - After a StartEncode that succeeded, a negative FinishEncode means that bytes of the stream are
//   missing.
//
// It has no virtual destructor: make a std::shared_ptr from the concrete class, which remembers how
// to destroy it.
//
// The operations stand in the order of their slots: hosts are built against it.
class WENDRIX_API Encoder {
public:
    virtual HwAccCodecType GetCodecType() = 0;
    virtual CodecVendor GetVendor() = 0;
    virtual bool IsAvailable() = 0; // can take a new encode now
    virtual int32_t Reserved3() = 0;

    // The settings of the next encode. Those of the other codec are refused with 0x80000000.
    virtual int32_t PutSettings(std::shared_ptr<EncodeSettings> settings) = 0;
    // The address of the top luma row and the bytes from row to row; chroma lies row bytes times
    // height behind it. No pointer is kept. Intel's encoders take an EncodeFrameRef in place of
    // pixels (HwAccEncVideoCodecHelper.h), and negative row bytes for rows that are stored
    // bottom-up.
    virtual int32_t PushSingleFrame(const void* pixels, int32_t rowBytes, int32_t width,
                                    int32_t height) = 0;
    virtual int32_t StartEncode() = 0;
    virtual int32_t FinishEncode() = 0;

    virtual int32_t Initialize();
    virtual int32_t Terminate();

protected:
    ~Encoder() = default;
};

class WENDRIX_API EncoderH264 : public Encoder {
public:
    HwAccCodecType GetCodecType() override;

protected:
    ~EncoderH264() = default;
};

class WENDRIX_API EncoderHEVC : public Encoder {
public:
    HwAccCodecType GetCodecType() override;

protected:
    ~EncoderHEVC() = default;
};

} // namespace Wendrix
