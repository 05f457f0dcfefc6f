/*
 * Holds one input sample at a time and turns it into the content of a buffer that the caller
 * brings. TakeSample only stores the sample; the work happens in GiveSample, through the derived
 * class's Process. Workers and kept memory are made at first use and dropped with the other
 * resources.
 */
#include "RawTransform.h"

#include <quoncore/utility.h>

#include <utility>

namespace MediaFoundation {

void RawTransform::TypesChanged() {
    // Its size came from the output type, which may be another now.
    mKeptMemory.reset();
}

void RawTransform::ReleaseResources() {
    mInput = {};
    mKeptMemory.reset();
    mWorkers.reset();
}

RawCamera::WorkerTeam& RawTransform::Workers() {
    if (!mWorkers)
        mWorkers.emplace(int32_t(quoncore::utility::CPUCount()));
    return *mWorkers;
}

HRESULT RawTransform::TakeSample(COM::Ref<IMFSample> sample) {
    if (mInput)
        return MF_E_NOTACCEPTING;
    mInput = std::move(sample);
    return S_OK;
}

HRESULT RawTransform::GiveSample(COM::Ref<IMFSample>& sample) {
    if (!mInput)
        return MF_E_TRANSFORM_NEED_MORE_INPUT;
    COM::Ref<IMFMediaBuffer> buffer;
    if (!sample || FAILED(sample->GetBufferByIndex(0, buffer.Receive())))
        return E_INVALIDARG;
    const auto size = uint32_t(BytesOf(*OutputType()));
    if (!mKeptMemory)
        mKeptMemory = KeepBufferMemory(size);
    // Taken out before the work, so that a sample that fails isn't tried again and the next one is
    // accepted.
    const COM::Ref<IMFSample> input = std::exchange(mInput, {});
    HRESULT result = S_OK;
    {
        const LockedBuffer locked(buffer);
        if (FAILED(locked.Result()))
            return locked.Result();
        if (locked.Room().size() < size)
            return E_INVALIDARG;
        result = Process(*input, locked.Room().first(size), *sample);
    }
    // Set only after the block above has ended and the buffer is unlocked.
    return SUCCEEDED(result) ? buffer->SetCurrentLength(size) : result;
}

} // namespace MediaFoundation
