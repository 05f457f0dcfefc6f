// Decoders and processors: samples in, samples out.
#pragma once

#include "MediaFoundation/Samples.h"

enum MFTMessage : uint32_t {
    MFT_MESSAGE_COMMAND_FLUSH = 0,
    MFT_MESSAGE_SET_D3D_MANAGER = 0x1000, // the parameter: an IMFDXGIDeviceManager, or 0
    MFT_MESSAGE_NOTIFY_END_OF_STREAM = 0x10000002,
    MFT_MESSAGE_NOTIFY_START_OF_STREAM = 0x10000003,
    MFT_MESSAGE_NOTIFY_BEGIN_STREAMING = 0x10001000,
    MFT_MESSAGE_NOTIFY_RELEASE_RESOURCES = 0x10001001,
};

constexpr uint32_t MFT_OUTPUT_STREAM_PROVIDES_SAMPLES = 0x100;
constexpr uint32_t MFT_OUTPUT_STREAM_CAN_PROVIDE_SAMPLES = 0x200;

namespace MediaFoundation {

struct InputStreamInfo {
    uint32_t cbSize = 0; // the least that a buffer has; 0 for any
    uint32_t cbAlignment = 0;
};

struct OutputStreamInfo {
    uint32_t flags = 0;
    uint32_t cbSize = 0;
    uint32_t cbAlignment = 0;
};

struct OutputBuffer {
    uint32_t stream = 0;
    IMFSample* sample =
        nullptr; // the caller's; null where the transform gives one, with a reference
    uint32_t status = 0;
    IUnknown* events = nullptr;
};

} // namespace MediaFoundation

// One thread at a time.
struct IMFTransform : IUnknown {
    using Parent = IUnknown;
    static constexpr GUID kId = COM::ParseGuid("BF94C121-5B05-4E6F-8000-BA598961414D");

    virtual HRESULT GetStreamCount(uint32_t* inputs, uint32_t* outputs) = 0;
    virtual HRESULT GetInputStreamInfo(uint32_t stream, MediaFoundation::InputStreamInfo* info) = 0;
    virtual HRESULT GetOutputStreamInfo(uint32_t stream,
                                        MediaFoundation::OutputStreamInfo* info) = 0;
    virtual HRESULT GetAttributes(IMFAttributes** attributes) = 0;
    // A type of the caller's own, to change and to set. kNoMoreTypes behind the last one.
    virtual HRESULT GetOutputAvailableType(uint32_t stream, uint32_t index,
                                           IMFMediaType** type) = 0;
    virtual HRESULT GetOutputCurrentType(uint32_t stream, IMFMediaType** type) = 0; // a copy
    virtual HRESULT SetInputType(uint32_t stream, IMFMediaType* type, uint32_t flags) = 0;
    virtual HRESULT SetOutputType(uint32_t stream, IMFMediaType* type, uint32_t flags) = 0;
    virtual HRESULT ProcessMessage(MFTMessage message, uintptr_t parameter) = 0;
    virtual HRESULT ProcessInput(uint32_t stream, IMFSample* sample, uint32_t flags) = 0;
    virtual HRESULT ProcessOutput(uint32_t flags, uint32_t count,
                                  MediaFoundation::OutputBuffer* outputs, uint32_t* status) = 0;
};
