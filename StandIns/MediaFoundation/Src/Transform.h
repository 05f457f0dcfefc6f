// What all transforms here have in common: one stream each way, a type for each, one sample at a
// time.
#pragma once

#include "VideoType.h"

#include <Calls/Calls.h>
#include <COM/Object.h>

#include <string>

namespace MediaFoundation {

class Transform : public COM::Object<IMFTransform> {
public:
    HRESULT GetStreamCount(uint32_t* inputs, uint32_t* outputs) final;
    HRESULT GetInputStreamInfo(uint32_t stream, InputStreamInfo* info) final;
    HRESULT GetOutputStreamInfo(uint32_t stream, OutputStreamInfo* info) final;
    HRESULT GetAttributes(IMFAttributes** attributes) final;
    HRESULT GetOutputAvailableType(uint32_t stream, uint32_t index, IMFMediaType** type) final;
    HRESULT GetOutputCurrentType(uint32_t stream, IMFMediaType** type) final;
    HRESULT SetInputType(uint32_t stream, IMFMediaType* type, uint32_t flags) final;
    HRESULT SetOutputType(uint32_t stream, IMFMediaType* type, uint32_t flags) final;
    HRESULT ProcessMessage(MFTMessage message, uintptr_t parameter) final;
    HRESULT ProcessInput(uint32_t stream, IMFSample* sample, uint32_t flags) final;
    HRESULT ProcessOutput(uint32_t flags, uint32_t count, OutputBuffer* outputs,
                          uint32_t* status) final;

protected:
    // Operations are counted, and made to fail, as "<name>.ProcessInput".
    explicit Transform(std::string name) : mName(std::move(name)) {}

    const std::optional<VideoType>& InputType() const { return mInputType; }
    const std::optional<VideoType>& OutputType() const { return mOutputType; }

    virtual uint32_t LeastInputBytes() const { return 0; }
    virtual OutputStreamInfo DescribeOutput() const = 0;

    virtual bool TakesInputType(const VideoType& type) const = 0;
    // Behind the last one empty. Both types together; the input's is set.
    virtual std::optional<VideoType> OfferOutputType(uint32_t index) const = 0;
    virtual bool TakesOutputType(const VideoType& type) const = 0;
    // The output's is empty after a new input type.
    virtual void TypesChanged() {}

    virtual HRESULT SetDeviceManager(IMFDXGIDeviceManager*) { return S_OK; }
    virtual void EndStream() {}
    virtual void Flush() = 0;            // forgets the samples that it has
    virtual void ReleaseResources() = 0; // and whatever else can be made again

    // Both types are set. Failures leave the transform ready for the next sample.
    virtual HRESULT TakeSample(COM::Ref<IMFSample> sample) = 0;
    // Fills the caller's sample, or an empty reference.
    virtual HRESULT GiveSample(COM::Ref<IMFSample>& sample) = 0;

private:
    HRESULT Enter(const char* operation, uint32_t stream = 0) const;

    const std::string mName;
    const Calls::Alive mAlive{"IMFTransform"};
    const COM::Ref<IMFAttributes> mAttributes = MakeAttributes();
    std::optional<VideoType> mInputType, mOutputType;
    COM::Ref<IMFMediaType> mWholeOutputType; // with what else the program has set there
};

} // namespace MediaFoundation
