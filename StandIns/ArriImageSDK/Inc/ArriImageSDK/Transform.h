// Samples, and what changes them. A factory is told about its input and gives an abstraction, which
// makes instances for platforms; an instance takes samples.
#pragma once

#include "ArriImageSDK/Metadata.h"
#include "ArriImageSDK/Platform.h"

namespace ArriImageSdk::Transform {

using Metadata::IMetaElement;
using Platform::ICommandQueueProvider;
using Platform::IMemoryAllocator;
using Platform::IMemoryBlock;
using Platform::ITaskFuture;
using Types::UUID;

class IAsyncSample : public IInterfaceObject {
public:
    virtual int64_t index() const = 0;
    virtual Types::Rational time() const = 0;
    virtual SharedPtr<const IMetaElement> metadata() const = 0;
    virtual SharedPtr<IMemoryBlock> memory() const = 0;
    // Until it is complete the memory isn't; empty when it always was.
    virtual SharedPtr<ITaskFuture> future() const = 0;
};

ARRI_IMAGE_API Result makeSample(int64_t index, const Types::Rational& time,
                                 const SharedPtr<const IMetaElement>& metadata,
                                 const SharedPtr<IMemoryBlock>& memory,
                                 SharedPtr<IAsyncSample>& sample);
ARRI_IMAGE_API Result makeAsyncSample(int64_t index, const Types::Rational& time,
                                      const SharedPtr<const IMetaElement>& metadata,
                                      const SharedPtr<IMemoryBlock>& memory,
                                      const SharedPtr<ITaskFuture>& future,
                                      SharedPtr<IAsyncSample>& sample);

class ITransformInstance : public IInterfaceObject {
public:
    virtual UUID inputPlatform() const = 0;
    virtual UUID outputPlatform() const = 0; // of the memory that push answers
    virtual UUID processingPlatform() const = 0;
    virtual int32_t operation6() const { return 1; }
    virtual int32_t operation7() const { return 1; }
    virtual int32_t operation8() const { return 1; }
    virtual Result operation9() { return Result::success(); }
    virtual int32_t operation10() const { return 1; }
    virtual int32_t operation11() const { return 0; }
    virtual int32_t operation12() const { return 0; }
    virtual bool operation13() const { return false; }
    // The output's memory comes from the first allocator, what the work needs besides from the
    // second. It may go on when this returns; the output holds what it uses.
    virtual Result push(const SharedPtr<IAsyncSample>& input,
                        const SharedPtr<ICommandQueueProvider>& queue,
                        const SharedPtr<IMemoryAllocator>& outputAllocator,
                        const SharedPtr<IMemoryAllocator>& allocator,
                        SharedPtr<IAsyncSample>& output) = 0;
    virtual int32_t operation15() const { return 0; }
    virtual int32_t operation16() const { return 0; }
    virtual Result operation17() { return Result::success(); }
    virtual Result operation18() { return Result::success(); }
    virtual Result precharge(SharedPtr<ITaskFuture> future) = 0;
};

class ITransformAbstraction : public IInterfaceObject {
public:
    virtual UUID transformId() const = 0;
    virtual int32_t operation4() const { return 0; }
    virtual bool operation5() const { return false; }
    virtual size_t platformCount() const = 0;
    virtual UUID platform(size_t index) const = 0;
    virtual bool supportsPlatform(const UUID& platform) const = 0;
    virtual bool supportsTransfer(const UUID& from, const UUID& to) const = 0; // of memory
    virtual int32_t operation10() const { return 5; }
    // The last pointer gets the instance; what stands before it has no effect.
    virtual Result makeInstance(const UUID& input, const UUID& processing, const UUID& output,
                                int32_t, SharedPtr<ITransformInstance>& instance) = 0;
    virtual Result makeInstance(const UUID& input, const UUID& processing, const UUID& output,
                                int32_t, int32_t, SharedPtr<ITransformInstance>& instance) = 0;
};

class ITransformFactory : public IInterfaceObject {
public:
    virtual const IMetaElement* inputMetadata() const = 0; // null before it is set
    virtual int32_t operation4() const { return 0; }
    virtual Result setInputMetadata(const SharedPtr<const IMetaElement>& metadata) = 0;
    virtual int32_t operation6() const { return 0; }
    virtual int32_t operation7() const { return 0; }
    virtual Result setParameters(const SharedPtr<const IMetaElement>& parameters) = 0;
    virtual Result validate() const = 0;
    virtual size_t outputConfigurationCount() const = 0;
    virtual Result outputMetadata(size_t configuration,
                                  SharedPtr<const IMetaElement>& metadata) const = 0;
    virtual Result makeAbstraction(const SharedPtr<const IMetaElement>& outputMetadata,
                                   SharedPtr<ITransformAbstraction>& abstraction) = 0;
    virtual Result operation13() { return Result::success(); }
};

// From 16-bit words with 12 or 13 bits of a sensor's samples to a picture of 32-bit floats: R, G
// and B, or one channel for cameras without a colour filter. Rows have no gaps, the top one comes
// first. Colours stay the camera's.
namespace ArriRawDecoder {

ARRI_IMAGE_API SharedPtr<ITransformFactory> makeFactory();

namespace Elements {
ARRI_IMAGE_NAME(arriRawDecoderParameters)
ARRI_IMAGE_NAME(outputScaling)
ARRI_IMAGE_NAME(inputCrop)
ARRI_IMAGE_NAME(textureGen1Override)
} // namespace Elements

namespace Properties {
ARRI_IMAGE_NAME(targetWidth) // 0 is the recorded size, here and below
ARRI_IMAGE_NAME(targetHeight)
ARRI_IMAGE_NAME(displayWidthOverride)
ARRI_IMAGE_NAME(displayHeightOverride)
ARRI_IMAGE_NAME(noiseReductionModeOverride)
// In place of what was recorded.
ARRI_IMAGE_NAME(colorTemperatureOverride)
ARRI_IMAGE_NAME(tintOverride)
ARRI_IMAGE_NAME(exposureIndexOverride)
ARRI_IMAGE_NAME(applyFlip) // upside down
ARRI_IMAGE_NAME(applyFlop) // left to right
} // namespace Properties

} // namespace ArriRawDecoder

// Its parameters are a colorSpace element, one of those that its output configurations name. Before
// it has any, there is a configuration for each.
namespace ColorSpaceConverter {

ARRI_IMAGE_API SharedPtr<ITransformFactory> makeFactory();

} // namespace ColorSpaceConverter

} // namespace ArriImageSdk::Transform
