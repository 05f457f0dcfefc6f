#pragma once

#include "Wendrix/CodecTypes.h"
#include "Wendrix/Export.h"

#include <cstdint>
#include <memory>

namespace Wendrix {

struct EncodeSettings;

// A hardware encoder. Statuses are negative on failure. It has no virtual destructor: make a
// std::shared_ptr from the concrete class, which remembers how to destroy it.
//
// The operations stand in the order of their slots: hosts are built against it.
class WENDRIX_API Encoder {
public:
    virtual HwAccCodecType GetCodecType() = 0;
    virtual CodecVendor GetVendor() = 0;
    virtual bool IsAvailable() = 0; // can take a new encode now
    virtual int32_t Reserved3() = 0;

    // The settings of the next encode.
    virtual int32_t PutSettings(std::shared_ptr<EncodeSettings> settings) = 0;
    // Negative row bytes: the rows are stored bottom-up.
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
