#pragma once

#include <COM/Ref.h>
#include <MediaFoundation/Samples.h>
#include <quoncore/allocator.h>

#include <cstdint>
#include <memory>

namespace Wendrix::MFT {

HRESULT CreateIMFSample(COM::Ref<IMFSample>& sample);
HRESULT CreateIMFSampleWithMediaBuffer(uint32_t size, COM::Ref<IMFSample>& sample);

// With a copy of the access unit, in a buffer that isn't smaller than the least size. Empty on
// failure.
void CreateInputSample(const std::shared_ptr<quoncore::allocator::RecycledMemory>& accessUnit,
                       uint32_t leastSize, COM::Ref<IMFSample>& sample);

} // namespace Wendrix::MFT
