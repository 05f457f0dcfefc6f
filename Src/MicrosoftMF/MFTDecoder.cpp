#include "MicrosoftMF/MFTDecoder.h"

#include "Framework/Trace.h"

#include <MediaFoundation/ProResRaw.h>
#include <quoncore/timer.h>

namespace Wendrix {

using namespace MediaFoundation::ProResRaw;

namespace {

void TraceResult(HRESULT result) {
    const bool isDamaged = result == MediaFoundation::kBadData;
    if (result == MF_E_TRANSFORM_NEED_MORE_INPUT)
        WENDRIX_TRACE(6, kProResRawTrace,
                      "Decoder is asking more Input..Invalid State for Pro Res Raw ");
    if (FAILED(result))
        Framework::TraceIn(kProResRawTrace, isDamaged ? 6 : 5, "ProcessOutput on Decoder failed ");
    if (isDamaged)
        WENDRIX_TRACE(5, kProResRawTrace,
                      "The frame is damaged, has another size than the clip, or comes from a "
                      "camera that the system's decoder doesn't know");
}

} // namespace

bool MFTDecoder::Init(uint32_t width, uint32_t height, CodecType type) {
    ProResRawTransform::Init(kDecoder, type == CodecType::ProResRAWHQ ? kAprh : kAprn, kBp16, width,
                             height, width, height);
    return Begin();
}

bool MFTDecoder::UpdateOutputMediaResolution(uint32_t width, uint32_t height) {
    if (width == mMFTOutputWidth && height == mMFTOutputHeight)
        return true;
    mMFTOutputWidth = width;
    mMFTOutputHeight = height;
    mIsReducedSize = (mMFTInputWidth + 1) / width > 1; // about half the width, or less
    mOutputSubtype = mIsReducedSize ? kBp64 : kBp16;
    return UpdateTypes();
}

bool MFTDecoder::DecodeSample(const void* data, uint32_t size, uint32_t width, uint32_t height,
                              COM::Ref<IMFSample>& sample) {
    quoncore::utility::Timer timer;
    timer.Start();
    HRESULT result = E_FAIL;
    if (UpdateOutputMediaResolution(width, height)) {
        if (SendInput(data, size))
            result = GetSample(kProResRawTrace, sample);
        TraceResult(result);
    }
    if (FAILED(result))
        ForgetSample();
    timer.Stop();
    WENDRIX_TRACE(10, kProResRawTrace,
                  "Decode Time Taken is " << timer.ElapsedMilliseconds() << " ms");
    return SUCCEEDED(result);
}

void MFTDecoder::EndSession() {
    WENDRIX_TRACE(10, kProResRawTrace, " MFT Invalidate Session ");
    SendEndMessages("InvalidateSession");
}

} // namespace Wendrix
