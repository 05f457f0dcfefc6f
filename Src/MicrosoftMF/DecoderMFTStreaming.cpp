/*
 * Takes compressed samples in and gives the picture of the last one out. ProcessInput numbers the
 * samples and sends each number along as the sample's time; FetchPicture reads it back from what
 * comes out and passes over pictures with a lower one. A stream change shows up in ProcessOutput,
 * which has the types set anew and expects to be called again.
 */
#include "MicrosoftMF/CheckResult.h"
#include "MicrosoftMF/DecoderMFT.h"
#include "MicrosoftMF/FetchSample.h"
#include "MicrosoftMF/InputSample.h"

namespace Wendrix::MFT {

using quoncore::allocator::RecycledMemory;

bool DecoderMFT::ProcessInput(std::shared_ptr<RecycledMemory> accessUnit) {
    if (!accessUnit) {
        WENDRIX_TRACE(6, kTransformTrace, "Error : Invalid input parameters");
        return false;
    }
    COM::Ref<IMFSample> sample;
    CreateInputSample(accessUnit, mInputBufferSize, sample);
    if (!sample) {
        WENDRIX_TRACE(6, kTransformTrace, "Error : Sample creation failed");
        return false;
    }
    if (!mTransform) {
        WENDRIX_TRACE(6, kTransformTrace, "Error : Invalid MFTransform");
        return false;
    }
    // The number is used up even if a later step fails, so what is still inside by then counts as
    // earlier.
    if (!CheckResult(sample->SetTime(++mSampleNumber)))
        return false;
    HRESULT result = mTransform->ProcessInput(0, sample.Get(), 0);
    if (result == MF_E_NOTACCEPTING) { // a failure has left a picture inside
        // mSampleNumber already stands for the new sample, so FetchPicture throws away the
        // numbered pictures that are still inside.
        DropWaitingPicture();
        result = mTransform->ProcessInput(0, sample.Get(), 0);
    }
    return CheckResult(result);
}

void DecoderMFT::DropWaitingPicture() {
    COM::Ref<IMFSample> picture;
    // Five calls at most: four stream changes, and one more for what comes behind them.
    for (int tries = 0; tries <= kMostStreamChanges; ++tries)
        if (ProcessOutput(picture) != kTransformStreamChanged)
            return;
}

bool DecoderMFT::IsOfEarlierSample(IMFSample* picture) const {
    int64_t number = 0;
    // With 7 as the last number, a picture of time 6 is earlier and one of time 7 is not. No
    // picture, or one without a time, doesn't count as earlier, which ends the loop in
    // FetchPicture.
    return picture && SUCCEEDED(picture->GetTime(&number)) && number < mSampleNumber;
}

// Of the last sample: what a transform has kept of earlier ones would go into the wrong frame.
HRESULT DecoderMFT::FetchPicture(IMFTransform& transform, COM::Ref<IMFSample>& picture) const {
    HRESULT result = S_OK;
    do
        result = FetchSample(transform, picture);
    while (SUCCEEDED(result) && IsOfEarlierSample(picture.Get()));
    return result;
}

TransformStatus DecoderMFT::ProcessOutput(COM::Ref<IMFSample>& sample) {
    MediaFoundation::OutputStreamInfo info;
    // Unknown flags count as none, and the decoder is refused below: FetchSample needs one that
    // brings samples of its own.
    if (FAILED(mTransform->GetOutputStreamInfo(0, &info)))
        info.flags = 0;
    if (!(info.flags &
          (MFT_OUTPUT_STREAM_PROVIDES_SAMPLES | MFT_OUTPUT_STREAM_CAN_PROVIDE_SAMPLES))) {
        sample = {};
        return kTransformUnavailable;
    }

    COM::Ref<IMFSample> picture;
    const HRESULT result = FetchPicture(*mTransform, picture);
    if (result == MF_E_TRANSFORM_NEED_MORE_INPUT) {
        WENDRIX_TRACE(10, kTransformTrace, "Condition met: MF_E_TRANSFORM_NEED_MORE_INPUT");
        return kTransformNeedMoreInput;
    }
    if (result == MF_E_TRANSFORM_STREAM_CHANGE) {
        WENDRIX_TRACE(10, kTransformTrace, "Condition met: MF_E_TRANSFORM_STREAM_CHANGE");
        // There is no picture yet. After kTransformStreamChanged the caller has to ask again.
        return FollowStreamChange();
    }
    if (FAILED(result)) {
        WENDRIX_TRACE(10, kTransformTrace, "Condition met: FAILED");
        return kTransformFailed;
    }
    WENDRIX_TRACE(10, kTransformTrace, "Condition met: SUCCEEDED");
    sample = {};
    if (NeedsConverter())
        return ConvertSample(picture, sample);
    sample = std::move(picture);
    return kTransformOk;
}

TransformStatus DecoderMFT::FollowStreamChange() {
    // The decoder's type comes first, because ConfigureConverter derives both types of the
    // converter from it.
    if (!SetOutputType()) {
        WENDRIX_TRACE(6, kTransformTrace,
                      "Error : Failed to set output media type after stream change.");
        return kTransformStreamChangeFailed;
    }
    if (!ConfigureConverter(mConverterOutputWidth, mConverterOutputHeight,
                            mConverterOutputSubtype)) {
        WENDRIX_TRACE(6, kTransformTrace,
                      "Error : Failed to configure video processor after stream change.");
        return kTransformStreamChangeFailed;
    }
    return kTransformStreamChanged;
}

bool DecoderMFT::Flush() {
    if (FAILED(mTransform->ProcessMessage(MFT_MESSAGE_COMMAND_FLUSH, 0))) {
        WENDRIX_TRACE(6, kTransformTrace, "Error: Unable to Flush decoder.");
        return false;
    }
    // The numbering goes on across a flush, so that a picture from before it would still count as
    // earlier.
    if (FAILED(mTransform->ProcessMessage(MFT_MESSAGE_NOTIFY_START_OF_STREAM, 0))) {
        WENDRIX_TRACE(6, kTransformTrace, "Error: Unable to notify start of stream");
        return false;
    }
    return true;
}

} // namespace Wendrix::MFT
