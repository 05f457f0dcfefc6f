#pragma once

#include "Wendrix/DecompressorBase.h"
#include "Wendrix/SonyRaw.h"

#include <Dravik/Device.h>
#include <quoncore/guid.h>
#include <SonyRawSDK/SonyRawDev.h>

#include <memory>
#include <span>

struct _cl_context;
struct _cl_device_id;

namespace Wendrix {

// Decodes on the processors or, for a device, on a GPU that the SDK accepts. The SDK is started
// again only when size, type or mode of the pictures change.
class SonyRAWDecoder : public DecompressorBase {
public:
    explicit SonyRAWDecoder(std::shared_ptr<Dravik::Device> device = {});
    ~SonyRAWDecoder() override;

    // Reads "SonyRawCameraType", "ImageWidth" and "ImageHeight", the size of the recorded image.
    CodecErrorType
    BeginDecompression(int width, int height, quonmediatypes::PixelFormat format,
                       const CodecParameters& parameters,
                       const quoncore::proplist::PropList& decoderParameters) override;
    // 'Bgrx' alone, at the recorded size, a half, a quarter, an eighth or a sixteenth of it. The
    // settings are a SonyRawFrameSettings.
    CodecErrorType DecompressPixels(const void* data, size_t size, int width, int height,
                                    quonmediatypes::PixelFormat format, KPixHand& output,
                                    PerFrameSettings settings) override;

    // The same for the frame of the parameters, which have a sample, into memory that the SDK's
    // device can reach.
    CodecErrorType DecodeIntoBuffer(const SonyRawDecodeParams& params, int width, int height,
                                    const sony_raw_dev::Output& output);

    bool QueryGPUDecodeSupport(const quoncore::utility::Guid& renderer);

    bool HasSDK() const { return mSDK != nullptr; } // else every decode fails

private:
    using Frame = std::span<const std::byte>;

    void InitRawDevControl();
    void UseOpenCLOf(const Dravik::Device& device);
    _cl_device_id* FindCompatibleGPU();
    bool IsSupported(_cl_device_id* device);

    CodecErrorType Decode(const Frame& frame, int width, int height, bool usesOtherMode,
                          const sony_raw_dev::Output& output);
    CodecErrorType StartSDK(int width, int height, uint32_t bitStreamType);
    uint32_t GetBitStreamType(const void* data, size_t size);
    int32_t GetNativeWidth(uint32_t bitStreamType) const;
    void SetDecodeScale(int32_t width, uint32_t bitStreamType);
    bool IsSetUpFor(int width, int height);
    CodecErrorType FailWithSDKText(CodecErrorType answer, const char* text);

    struct Destroy {
        void operator()(sony_raw_dev::RawDev* decoder) const { destroySonyRawDev(decoder); }
    };

    const std::shared_ptr<Dravik::Device> mDevice;
    std::shared_ptr<_cl_context> mContext; // outlives the SDK's decoder
    sony_raw_dev::RawDevControl5 mControl;
    bool mUsesOtherMode = false; // as the clip's last settings said
    std::unique_ptr<sony_raw_dev::RawDev, Destroy> mSDK;
    uint32_t mCameraType = 0;
    uint32_t mImageWidth = 0;
    uint32_t mImageHeight = 0;
};

} // namespace Wendrix
