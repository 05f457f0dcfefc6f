#pragma once

#include <Calls/Calls.h>
#include <COM/Object.h>
#include <MediaFoundation/Machine.h>

#include <optional>

// What vendors' decoders do differently from the system's own.
struct DecoderScript {
    uint32_t inputs = 1;
    std::optional<GUID> firstOffer; // before the types that it really has
    uint32_t leastInputBytes = 4096;
    uint32_t outputFlags = MFT_OUTPUT_STREAM_PROVIDES_SAMPLES;
    bool changesForEver = false;
    bool keepsAPicture = false; // gives each one a sample late
};

// The system's H.264 decoder, behaving like that. Inputs and outputs count as "Scripted.Input" and
// "Scripted.Output", each input's buffer as "Scripted.InputBytes" when it is larger than its
// sample.
class ScriptedDecoder final : public COM::Object<IMFTransform> {
public:
    ScriptedDecoder(const DecoderScript& script, COM::Ref<IMFTransform> decoder)
        : mScript(script), mDecoder(std::move(decoder)) {}

    // The first one that a program finds.
    static void Install(const DecoderScript& script);
    // The next video processor that a program makes, with the system's own behind it.
    static void InstallAsProcessor(const DecoderScript& script);

    HRESULT GetStreamCount(uint32_t* inputs, uint32_t* outputs) override {
        const HRESULT result = mDecoder->GetStreamCount(inputs, outputs);
        *inputs = mScript.inputs;
        return result;
    }
    HRESULT GetInputStreamInfo(uint32_t stream, MediaFoundation::InputStreamInfo* info) override {
        const HRESULT result = mDecoder->GetInputStreamInfo(stream, info);
        info->cbSize = mScript.leastInputBytes;
        return result;
    }
    HRESULT GetOutputStreamInfo(uint32_t stream, MediaFoundation::OutputStreamInfo* info) override {
        const HRESULT result = mDecoder->GetOutputStreamInfo(stream, info);
        info->flags = mScript.outputFlags;
        return result;
    }
    HRESULT GetAttributes(IMFAttributes** attributes) override {
        return mDecoder->GetAttributes(attributes);
    }
    HRESULT GetOutputAvailableType(uint32_t stream, uint32_t index, IMFMediaType** type) override;
    HRESULT GetOutputCurrentType(uint32_t stream, IMFMediaType** type) override {
        return mDecoder->GetOutputCurrentType(stream, type);
    }
    HRESULT SetInputType(uint32_t stream, IMFMediaType* type, uint32_t flags) override {
        return mDecoder->SetInputType(stream, type, flags);
    }
    HRESULT SetOutputType(uint32_t stream, IMFMediaType* type, uint32_t flags) override;
    HRESULT ProcessMessage(MFTMessage message, uintptr_t parameter) override {
        return mDecoder->ProcessMessage(message, parameter);
    }
    HRESULT ProcessInput(uint32_t stream, IMFSample* sample, uint32_t flags) override;
    HRESULT ProcessOutput(uint32_t flags, uint32_t count, MediaFoundation::OutputBuffer* outputs,
                          uint32_t* status) override;

private:
    const DecoderScript mScript;
    const COM::Ref<IMFTransform> mDecoder;
    COM::Ref<IMFSample> mKept;
    bool mGivesKept = false; // the picture before the last sample's
};
