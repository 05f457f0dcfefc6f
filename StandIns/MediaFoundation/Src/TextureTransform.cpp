/*
 * Connects a transform to the program's Direct3D device and makes its output samples there. The
 * pool is made with the first picture and dropped when device or types change, so it always fits
 * both.
 */
#include "TextureTransform.h"

namespace MediaFoundation {

HRESULT TextureTransform::SetDeviceManager(IMFDXGIDeviceManager* manager) {
    mPool.reset();
    mDevice = {};
    if (!manager)
        return S_OK;
    void* device = nullptr;
    const HRESULT result = manager->GetDevice(ID3D11Device::kId, &device);
    // GetDevice has already added a reference for the caller; adopting takes that one over instead
    // of adding another.
    if (SUCCEEDED(result))
        mDevice = COM::Ref<ID3D11Device>::Adopt(static_cast<ID3D11Device*>(device));
    return result;
}

HRESULT TextureTransform::MakePicture(PictureWriter writer, std::optional<int64_t> time,
                                      COM::Ref<IMFSample>& sample) {
    if (!mDevice)
        return kNoDevice;
    if (!mPool)
        mPool.emplace(mDevice, *OutputType());
    COM::Ref<IMFSample> made;
    HRESULT result = mPool->MakeSample(std::move(writer), made);
    if (SUCCEEDED(result) && time)
        result = made->SetTime(*time);
    // The caller's reference is touched only when the time, too, is set.
    if (SUCCEEDED(result))
        sample = std::move(made);
    return result;
}

std::optional<int64_t> TimeOf(IMFSample& sample) {
    int64_t time = 0;
    return SUCCEEDED(sample.GetTime(&time)) ? std::optional(time) : std::nullopt;
}

} // namespace MediaFoundation
