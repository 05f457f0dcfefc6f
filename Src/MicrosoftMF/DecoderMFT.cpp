/*
 * Finds a decoder of the platform for the input subtype and tells it what the stream is.
 * Initialize makes the context and then hands over to InitializeSession of the base class, of
 * which ActivateDecoder and SetInputType override steps. The context has to come first, since
 * PrepareDecoder gives its device manager to each decoder that is tried.
 */
#include "MicrosoftMF/DecoderMFT.h"

#include "MicrosoftMF/CheckResult.h"

#include <span>

namespace Wendrix::MFT {

namespace {

// What MFTEnumEx gives.
class Activates {
public:
    explicit Activates(const GUID& inputSubtype) {
        const MediaFoundation::TypeInfo input{MFMediaType_Video, inputSubtype};
        mResult = MFTEnumEx(MFT_CATEGORY_VIDEO_DECODER, MFT_ENUM_FLAG_ALL, &input, nullptr,
                            &mObjects, &mCount);
    }
    // MFTEnumEx leaves both to the caller: a reference to each object, and the array that holds
    // them. A copy of this class would release them a second time.
    ~Activates() {
        for (IMFActivate* const object : All())
            object->Release();
        CoTaskMemFree(mObjects);
    }
    Activates(const Activates&) = delete;
    Activates& operator=(const Activates&) = delete;

    HRESULT Result() const { return mResult; }
    // Without an array this is empty, whatever the count says.
    std::span<IMFActivate* const> All() const { return {mObjects, mObjects ? mCount : 0}; }

private:
    IMFActivate** mObjects = nullptr;
    uint32_t mCount = 0;
    HRESULT mResult;
};

} // namespace

bool DecoderMFT::Initialize() {
    if (InitializeMFContext())
        return InitializeSession();
    WENDRIX_TRACE(6, kTransformTrace, "Error : Failed to initialize MF context");
    return false;
}

bool DecoderMFT::InitializeMFContext() {
    mMFContext = std::make_unique<MFContext>();
    return mMFContext->IsValid();
}

// Tries the candidates in the platform's order and keeps the first that PrepareDecoder accepts. If
// the first of three doesn't activate and the second refuses the device manager, the third becomes
// mTransform.
bool DecoderMFT::ActivateDecoder() {
    const Activates activates(mParameters.inputSubtype);
    const auto all = activates.All();
    if (FAILED(activates.Result()) || all.empty()) {
        WENDRIX_TRACE(6, kTransformTrace, activates.Result());
        return false;
    }
    WENDRIX_TRACE(7, kTransformTrace, all.size());
    for (size_t number = 1; number <= all.size(); ++number) {
        void* decoder = nullptr;
        mTransform = {};
        if (!CheckResult(all[number - 1]->ActivateObject(IMFTransform::kId, &decoder), 10))
            continue;
        mTransform = COM::Ref<IMFTransform>::Adopt(static_cast<IMFTransform*>(decoder));
        // A number that is traced twice is that of a decoder that was activated but refused its
        // settings.
        WENDRIX_TRACE(10, kTransformTrace, number);
        if (SUCCEEDED(PrepareDecoder(*mTransform)))
            return true;
        WENDRIX_TRACE(10, kTransformTrace, number);
    }
    WENDRIX_TRACE(7, kTransformTrace, "No decoder could be activated.");
    return false;
}

// Each picture has to come out right behind its sample, in a texture.
HRESULT DecoderMFT::PrepareDecoder(IMFTransform& decoder) const {
    IMFDXGIDeviceManager* const manager = mMFContext->GetDeviceManager();
    COM::Ref<IMFAttributes> attributes;
    // A decoder that can't take the device manager fails here, and the next one gets its turn.
    HRESULT result =
        decoder.ProcessMessage(MFT_MESSAGE_SET_D3D_MANAGER, reinterpret_cast<uintptr_t>(manager));
    if (SUCCEEDED(result))
        result = decoder.GetAttributes(attributes.Receive());
    if (SUCCEEDED(result))
        result = attributes->SetUINT32(MF_LOW_LATENCY, 1);
    if (SUCCEEDED(result))
        result = attributes->SetUnknown(MF_SA_D3D11_AWARE, manager);
    return result;
}

// Stops at the first step that fails. Profile and level go to the decoder's own attributes, not
// into the type.
bool DecoderMFT::SetInputType() {
    COM::Ref<IMFMediaType> type;
    COM::Ref<IMFAttributes> attributes;
    return CheckResult(DescribeInput(type)) &&
           CheckResult(type->SetUINT32(MF_MT_VIDEO_NO_FRAME_ORDERING, 1)) &&
           CheckResult(mTransform->SetInputType(0, type.Get(), 0)) &&
           CheckResult(mTransform->GetAttributes(attributes.Receive())) &&
           CheckResult(attributes->SetUINT32(MF_MT_MPEG2_PROFILE, mParameters.profile)) &&
           CheckResult(attributes->SetUINT32(MF_MT_MPEG2_LEVEL, mParameters.level));
}

} // namespace Wendrix::MFT
