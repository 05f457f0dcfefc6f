#pragma once

#include "MicrosoftMF/MFContext.h"
#include "MicrosoftMF/MFTransform.h"

namespace Wendrix::MFT {

// That a decoder may announce for one sample. One that announces more never comes to an end.
constexpr int kMostStreamChanges = 4;

// H.264 or HEVC on a decoder of the platform, with a Direct3D device of its own; its pictures pass
// a video processor, the converter, where another size or depth is wanted.
class DecoderMFT final : public MFTransform {
public:
    bool Initialize() override;

    // After StartStreaming. Size and subtype of the pictures that are wanted: a size of 0 stands
    // for the decoder's own, and so does GUID_NULL.
    bool InitializeConverter(uint32_t width, uint32_t height, const GUID& subtype);
    // The same, at any later time. After a failure there is no size until the next success.
    bool ConfigureConverter(uint32_t width, uint32_t height, const GUID& subtype);
    uint32_t ConverterOutputWidth() const { return mConverterOutputWidth; }
    uint32_t ConverterOutputHeight() const { return mConverterOutputHeight; }
    const GUID& ConverterOutputSubtype() const { return mConverterOutputSubtype; }

    bool ProcessInput(std::shared_ptr<quoncore::allocator::RecycledMemory> sample) override;
    // The picture of the last sample, never one of those before.
    TransformStatus ProcessOutput(COM::Ref<IMFSample>& sample) override;

    bool Flush(); // forgets all pictures

private:
    bool InitializeMFContext();
    bool ActivateDecoder() override;
    HRESULT PrepareDecoder(IMFTransform& decoder) const;
    bool SetInputType() override;
    bool UsesOutputTypeFrameSize() const override { return true; }

    void DropWaitingPicture();
    TransformStatus FollowStreamChange();
    bool IsOfEarlierSample(IMFSample* picture) const;
    HRESULT FetchPicture(IMFTransform& transform, COM::Ref<IMFSample>& picture) const;

    bool CreateConverter();
    HRESULT SetConverterTypes(uint32_t width, uint32_t height, const GUID& subtype);
    bool ReconfigureConverterOutput(const GUID& subtype);
    bool NeedsConverter() const;
    HRESULT FeedConverter(IMFSample& sample);
    TransformStatus ConvertSample(const COM::Ref<IMFSample>& input, COM::Ref<IMFSample>& output);

    std::unique_ptr<MFContext> mMFContext;
    uint32_t mConverterOutputWidth = 0;
    uint32_t mConverterOutputHeight = 0;
    GUID mConverterOutputSubtype{};
    COM::Ref<IMFTransform> mConverter;
    int64_t mSampleNumber = 0; // of the last one; travels as its time
};

} // namespace Wendrix::MFT
