#pragma once

#include <COM/Ref.h>
#include <MediaFoundation/Transform.h>

namespace Wendrix::MFT {

// From a transform that gives samples of its own.
inline HRESULT FetchSample(IMFTransform& transform, COM::Ref<IMFSample>& sample) {
    MediaFoundation::OutputBuffer output;
    uint32_t status = 0;
    const HRESULT result = transform.ProcessOutput(0, 1, &output, &status);
    sample = COM::Ref<IMFSample>::Adopt(output.sample);
    COM::Ref<IUnknown>::Adopt(output.events);
    return result;
}

} // namespace Wendrix::MFT
