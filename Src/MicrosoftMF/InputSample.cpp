/*
 * Wraps a compressed access unit in a Media Foundation sample that a transform can take as input.
 * CreateInputSample checks the data, has a sample with one memory buffer made, and lets Fill copy
 * the bytes in, so the result doesn't depend on the access unit's memory afterwards. The out
 * parameter is emptied first and set only once everything has succeeded.
 */
#include "MicrosoftMF/InputSample.h"

#include "MicrosoftMF/CheckResult.h"

#include <MediaFoundation/LockedBuffer.h>
#include <MediaFoundation/Platform.h>

#include <algorithm>
#include <limits>

namespace Wendrix::MFT {

namespace {

HRESULT Fill(IMFSample& sample, std::span<const std::byte> bytes) {
    COM::Ref<IMFMediaBuffer> buffer;
    if (const HRESULT result = sample.GetBufferByIndex(0, buffer.Receive()); FAILED(result))
        return result;
    const MediaFoundation::LockedBuffer locked(buffer);
    if (FAILED(locked.Result()))
        return locked.Result();
    // The bytes must fit the buffer; CreateInputSample sees to that by never asking for less than
    // their size.
    std::ranges::copy(bytes, std::as_writable_bytes(locked.Room()).begin());
    // A new memory buffer has length 0, and a reader would find it empty without this.
    return buffer->SetCurrentLength(uint32_t(bytes.size()));
}

} // namespace

HRESULT CreateIMFSample(COM::Ref<IMFSample>& sample) {
    const HRESULT result = MFCreateSample(sample.Receive());
    CheckResult(result);
    return result;
}

HRESULT CreateIMFSampleWithMediaBuffer(uint32_t size, COM::Ref<IMFSample>& sample) {
    COM::Ref<IMFSample> made;
    COM::Ref<IMFMediaBuffer> buffer;
    sample = {};
    HRESULT result = CreateIMFSample(made);
    if (FAILED(result))
        return result;
    result = MFCreateMemoryBuffer(size, buffer.Receive());
    if (SUCCEEDED(result))
        result = made->AddBuffer(buffer.Get());
    if (CheckResult(result))
        sample = std::move(made);
    return result;
}

void CreateInputSample(const std::shared_ptr<quoncore::allocator::RecycledMemory>& accessUnit,
                       uint32_t leastSize, COM::Ref<IMFSample>& sample) {
    sample = {};
    if (!accessUnit || !accessUnit->Data() || accessUnit->Size() == 0 ||
        accessUnit->Size() > size_t(std::numeric_limits<int32_t>::max())) {
        WENDRIX_TRACE(6, kTransformTrace, "Error : Invalid input parameters for sample creation");
        return;
    }
    // 5000 bytes with a least size of 65536 get a buffer of 65536 and a length of 5000; 100000
    // bytes get 100000.
    const auto size = std::max(uint32_t(accessUnit->Size()), leastSize);
    COM::Ref<IMFSample> made;
    if (FAILED(CreateIMFSampleWithMediaBuffer(size, made)))
        WENDRIX_TRACE(6, kTransformTrace, "Error : Failed to create media buffer for input");
    else if (CheckResult(Fill(*made, {accessUnit->Data(), accessUnit->Size()})))
        sample = std::move(made);
}

} // namespace Wendrix::MFT
