#pragma once

#include <COM/Ref.h>
#include <MediaFoundation/Transform.h>
#include <quoncore/allocator.h>

#include <cstdint>
#include <memory>

namespace Wendrix::MFT {

struct TransformParameters {
    GUID inputSubtype{};
    GUID outputSubtype{}; // after the start that of the type which the transform has accepted
    uint32_t width = 0;   // of the input's pictures
    uint32_t height = 0;
    uint32_t outputWidth = 0;
    uint32_t outputHeight = 0;
    uint32_t profile = 0;
    uint32_t level = 0;
    bool isFullRange = true; // black is 0 and white 255, else 16 and 235
};

enum TransformStatus : uint32_t {
    kTransformOk = 0,
    kTransformStreamChangeFailed = 1,
    kTransformStreamChanged = 2, // call again
    kTransformNeedMoreInput = 3,
    kTransformFailed = 5,
    kTransformUnavailable =
        7, // there is no transform that gives samples of its own, or feeds on it
};

// One transform of the platform with a stream each way. SetParameters, Initialize, StartStreaming;
// then samples in and out; InvalidateSession. One thread at a time. Failures are traced.
class MFTransform {
public:
    MFTransform() = default;
    MFTransform(const MFTransform&) = delete;
    MFTransform& operator=(const MFTransform&) = delete;

    void SetParameters(const TransformParameters& parameters) { mParameters = parameters; }
    const GUID& GetOutputSubtype() const { return mParameters.outputSubtype; }

    virtual bool Initialize() = 0; // ends with InitializeSession
    virtual bool StartStreaming();
    virtual void InvalidateSession();
    // One access unit.
    virtual bool ProcessInput(std::shared_ptr<quoncore::allocator::RecycledMemory> sample) = 0;
    virtual TransformStatus ProcessOutput(COM::Ref<IMFSample>& sample) = 0;

protected:
    ~MFTransform() = default; // owners know the whole type

    bool InitializeSession();
    HRESULT DescribeInput(COM::Ref<IMFMediaType>& type) const;

    virtual bool ActivateDecoder() = 0; // fills mTransform
    virtual bool SetInputType();
    // The first offered type that the transform accepts and whose pictures can be copied.
    virtual bool SetOutputType();
    virtual bool SetMediaTypes();
    // Whether the output's size is the transform's to choose.
    virtual bool UsesOutputTypeFrameSize() const { return false; }
    virtual bool GetStreamCount(); // one each way
    virtual bool GetStreamInfo();

    TransformParameters mParameters;
    uint32_t mInputBufferSize = 0; // the least that is allowed; 0: any
    uint32_t mOutputBufferSize = 0;
    COM::Ref<IMFTransform> mTransform;
};

constexpr uint64_t PackFrameSize(uint32_t width, uint32_t height) {
    return uint64_t(width) << 32 | height;
}

} // namespace Wendrix::MFT
