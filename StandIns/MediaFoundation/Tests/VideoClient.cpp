/*
 * Helpers for tests that drive a transform as a player would: create it on a device, accept the
 * type it offers, fetch samples and read their pictures back. Read copies a picture out of its
 * texture into plain bytes, so that it can be compared after the sample is gone. It reaches the
 * texture's memory directly through Direct3D::TextureMemory instead of mapping a staging copy.
 */
#include "VideoClient.h"

#include <FFmpegBridge/Planes.h>

using namespace FFmpegBridge;
using namespace MediaFoundation;

// No sample is passed in, so the transform supplies its own; Adopt then takes over the reference
// left in the buffer.
Output Fetch(IMFTransform& transform) {
    OutputBuffer buffer;
    uint32_t status = 0;
    const HRESULT result = transform.ProcessOutput(0, 1, &buffer, &status);
    return {result, COM::Ref<IMFSample>::Adopt(buffer.sample)};
}

// The manager is given the device before the transform hears of it, and with the token from its
// own creation.
COM::Ref<IMFTransform> CreateOnDevice(const GUID& classId, ID3D11Device* device) {
    COM::Ref<IMFDXGIDeviceManager> manager;
    uint32_t token = 0;
    EXPECT_EQ(MFCreateDXGIDeviceManager(&token, manager.Receive()), S_OK);
    EXPECT_EQ(manager->ResetDevice(device, token), S_OK);
    COM::Ref<IMFTransform> transform = Create<IMFTransform>(classId);
    EXPECT_EQ(transform->ProcessMessage(MFT_MESSAGE_SET_D3D_MANAGER,
                                        reinterpret_cast<uintptr_t>(manager.Get())),
              S_OK);
    return transform;
}

// Takes the first offer, so the input type must be set already. From the video processor that is
// NV12 at the input's size.
HRESULT TakeOfferedType(IMFTransform& transform) {
    COM::Ref<IMFMediaType> type;
    const HRESULT result = transform.GetOutputAvailableType(0, 0, type.Receive());
    return SUCCEEDED(result) ? transform.SetOutputType(0, type.Get(), 0) : result;
}

// The view points into `bytes`, so it is good only while this object lives and isn't resized.
PictureView ReadPicture::View() {
    return LayOutPicture(format, width, height, bytes.data());
}

ReadPicture Read(IMFSample& sample) {
    COM::Ref<IMFMediaBuffer> buffer;
    EXPECT_EQ(sample.GetBufferByIndex(0, buffer.Receive()), S_OK);
    const COM::Ref<IMFDXGIBuffer> inTexture = buffer.Query<IMFDXGIBuffer>();
    void* resource = nullptr;
    ReadPicture read;
    EXPECT_EQ(inTexture->GetSubresourceIndex(&read.slice), S_OK);
    if (inTexture->GetResource(ID3D11Texture2D::kId, &resource) != S_OK)
        return {};
    const auto texture = COM::Ref<ID3D11Texture2D>::Adopt(static_cast<ID3D11Texture2D*>(resource));
    D3D11_TEXTURE2D_DESC description{};
    texture->GetDesc(&description);
    // The picture is one slice of a texture array, which is why the subresource index is needed to
    // find it.
    EXPECT_GT(description.ArraySize, 1u);
    read.format = description.Format == DXGI_FORMAT_P010 ? kP010 : kNV12;
    read.width = int(description.Width);
    read.height = int(description.Height);
    read.bytes.resize(PictureBytes(read.format, read.width, read.height));

    const Direct3D::PictureMemory memory = Direct3D::TextureMemory(texture.Get(), read.slice);
    const PictureTarget target =
        LayOutPicture(read.format, read.width, read.height, read.bytes.data());
    // Demands padding after each row, so that a mix-up of pitch and row width can't go unnoticed.
    EXPECT_GT(ptrdiff_t(memory.rowPitch), target.rowSteps[0]);
    auto* const luma = static_cast<uint8_t*>(memory.address);
    const auto pitch = ptrdiff_t(memory.rowPitch);
    // The chroma plane follows all rows of the luma plane, so its start is counted in
    // `memory.rows` and not in the picture's height. Both planes share one pitch.
    const PictureView source(PictureTarget{.format = read.format,
                                           .width = read.width,
                                           .height = read.height,
                                           .planes = {luma, luma + pitch * memory.rows},
                                           .rowSteps = {pitch, pitch}});
    EXPECT_TRUE(CopyPlanes(source, target));
    return read;
}
