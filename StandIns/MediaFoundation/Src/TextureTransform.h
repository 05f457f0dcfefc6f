#pragma once

#include "TexturePool.h"
#include "Transform.h"

namespace MediaFoundation {

// Transforms whose pictures lie in textures, on the device of the program's manager.
class TextureTransform : public Transform {
protected:
    using Transform::Transform;

    OutputStreamInfo DescribeOutput() const final {
        return {.flags = MFT_OUTPUT_STREAM_PROVIDES_SAMPLES};
    }
    HRESULT SetDeviceManager(IMFDXGIDeviceManager* manager) final;
    void TypesChanged() override { mPool.reset(); }
    void ReleaseResources() override { mPool.reset(); }

    // Of the output type. The time is that of its source, if that has any.
    HRESULT MakePicture(PictureWriter writer, std::optional<int64_t> time,
                        COM::Ref<IMFSample>& sample);

private:
    COM::Ref<ID3D11Device> mDevice;
    std::optional<TexturePool> mPool;
};

std::optional<int64_t> TimeOf(IMFSample& sample);

} // namespace MediaFoundation
