// Frames that stay as they were recorded until somebody wants their pixels.
#pragma once

#include "Dravik/Device.h"
#include "Dravik/Swizzle.h"
#include "Tarvel/GPUFrames.h"
#include "Tarvel/VideoFrameTemplate.h"

#include <any>
#include <cstdint>
#include <memory>
#include <string_view>

namespace Tarvel {

class QUON_API IHardwareResidentVideoFrame : public virtual quoncore::classref::Unknown {
public:
    static constexpr std::string_view kInterfaceName = "Tarvel::IHardwareResidentVideoFrame";

    // A std::shared_ptr to the record that the frame's codec asks for.
    virtual int32_t SetDecodeParams(std::any params) = 0;
    virtual int64_t GetSampleSize() const = 0;
    virtual int32_t GetReserved() const = 0;
    // Of a decoder that lends its own surfaces.
    virtual void* GetProviderHandle() const = 0;
    virtual int32_t GetMaxProviderResourceCount() const = 0;
    virtual int32_t GetAvailableProviderResourceCount() const = 0;
};

class QUON_API IHardwareResidentInterOpMemoryAccess : public virtual quoncore::classref::Unknown {
public:
    static constexpr std::string_view kInterfaceName =
        "Tarvel::IHardwareResidentInterOpMemoryAccess";

    virtual std::shared_ptr<Dravik::Device> GetInterOpDevice() const = 0;
    virtual int32_t MapInterOpMemory() = 0;
};

class QUON_API IHardwareResidentCPUFrameConversion : public virtual quoncore::classref::Unknown {
public:
    static constexpr std::string_view kInterfaceName =
        "Tarvel::IHardwareResidentCPUFrameConversion";

    // Into a host frame of any size. Returns when its pixels are there.
    virtual int32_t ConvertToCPUVideoFrame(const VideoFrameRef& target) = 0;
    virtual int32_t ConvertToCPUVideoFrameImpl(const VideoFrameRef& target) = 0; // the codec's part
    virtual int32_t ConvertFromCPUVideoFrame(const VideoFrameRef& source) = 0;
};

class QUON_API IHardwareResidentFrameConversion : public virtual quoncore::classref::Unknown {
public:
    static constexpr std::string_view kInterfaceName = "Tarvel::IHardwareResidentFrameConversion";

    virtual int32_t ConvertToHardwareResidentFrame(const VideoFrameRef& target) = 0;
};

class QUON_API IHardwareResidentGPUFrameConversion : public virtual quoncore::classref::Unknown {
public:
    static constexpr std::string_view kInterfaceName =
        "Tarvel::IHardwareResidentGPUFrameConversion";

    // Into a GPU frame, whose event says when its pixels are there. The quality may be ignored;
    // parameters and renderer may be empty.
    virtual int32_t
    ConvertToGPUVideoFrame(const VideoFrameRef& target, quonmediatypes::RenderQuality quality,
                           const std::shared_ptr<Dravik::ColorConvertParams>& params,
                           const quoncore::utility::Guid& renderer) = 0;
    virtual int32_t ConvertFromGPUVideoFrame(const VideoFrameRef& source) = 0;
};

class HardwareResidentVideoFrameBase : public Pelmora::IVideoFrame,
                                       public IHardwareResidentVideoFrame,
                                       public IHostVideoFrame,
                                       public IHardwareResidentInterOpMemoryAccess,
                                       public IVideoFrameMemoryAccess,
                                       public IVideoFrame2DPixelMemoryAccess,
                                       public IHardwareResidentCPUFrameConversion,
                                       public IHardwareResidentFrameConversion,
                                       public IHardwareResidentGPUFrameConversion {};

// What such frames have in common. A codec's frame derives from it and adds SetDecodeParams,
// GetSampleSize, CloneFrame, both ...Impl functions, and its own name to QueryInterface.
//
// It has neither host memory nor memory that others may share, so these interfaces can't be found
// unless a frame answers otherwise to the questions below.
class QUON_API HardwareResidentVideoFrame
    : public VideoFrameWithRows<HardwareResidentVideoFrameBase> {
public:
    virtual int32_t
    ConvertToGPUVideoFrameImpl(const VideoFrameRef& target, quonmediatypes::RenderQuality quality,
                               const std::shared_ptr<Dravik::ColorConvertParams>& params,
                               const quoncore::utility::Guid& renderer) = 0;
    virtual bool OffersHostFrame() const { return false; }
    virtual bool OffersInterOpMemory() const { return false; }
    virtual bool OffersGPUFrameConversion() const { return true; }
    virtual bool OffersCPUFrameConversion() const { return true; }

    void* QueryInterface(std::string_view name) override;

    int32_t GetReserved() const override { return 0; }
    void* GetProviderHandle() const override { return nullptr; }
    int32_t GetMaxProviderResourceCount() const override { return 0; }
    int32_t GetAvailableProviderResourceCount() const override { return 0; }

    int32_t Lock() override { return kResult_Success; }
    int32_t Unlock() override { return kResult_Unsupported; }
    bool HasMemory() const override { return false; }

    std::shared_ptr<Dravik::Device> GetInterOpDevice() const override { return mDevice; }
    int32_t MapInterOpMemory() override { return kResult_Unsupported; }

    void* GetAddress() override { return nullptr; }
    size_t GetSize() const override { return 0; }
    size_t GetAllocatedSize() const override { return 0; }

    int32_t ConvertToCPUVideoFrame(const VideoFrameRef& target) override;
    int32_t ConvertFromCPUVideoFrame(const VideoFrameRef&) override { return kResult_Unsupported; }
    int32_t ConvertToHardwareResidentFrame(const VideoFrameRef&) override {
        return kResult_Unsupported;
    }
    int32_t ConvertToGPUVideoFrame(const VideoFrameRef& target,
                                   quonmediatypes::RenderQuality quality,
                                   const std::shared_ptr<Dravik::ColorConvertParams>& params,
                                   const quoncore::utility::Guid& renderer) override;
    int32_t ConvertFromGPUVideoFrame(const VideoFrameRef&) override { return kResult_Unsupported; }

protected:
    // The device may be empty.
    HardwareResidentVideoFrame(const quonmediatypes::PixelFormat& format, int32_t width,
                               int32_t height, const quonmediatypes::PixelAspectRatio& ratio,
                               const quonmediatypes::color::ColorSpace& colorSpace,
                               std::shared_ptr<Dravik::Device> device);

    // For ConvertToCPUVideoFrameImpl: ConvertToGPUVideoFrameImpl into a frame of this format on the
    // frame's own device, which is this thread's alone under the name, and from there into the
    // target. The target is untouched when the answer is negative.
    int32_t ConvertThroughGPUFrame(const VideoFrameRef& target,
                                   const quonmediatypes::PixelFormat& gpuFormat,
                                   std::string_view accessName);

    const std::shared_ptr<Dravik::Device>& GetGPUDevice() const { return mDevice; }

private:
    const std::shared_ptr<Dravik::Device> mDevice;
};

} // namespace Tarvel
