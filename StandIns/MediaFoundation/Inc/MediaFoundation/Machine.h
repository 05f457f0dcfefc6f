// For hosts and tests: which transforms the machine has.
//
// Every entry and operation can be made to fail by its name: Calls::Fail("MFStartup"),
// Calls::Fail("IMFSample.AddBuffer"), and for each transform apart Calls::Fail(name) with
// "VideoDecoder.ProcessInput", "VideoProcessor.", "RawDecoder." or "RawDebayer.". Alive kinds are
// "COM start", "Media Foundation start", and the interfaces' names.
#pragma once

#include "MediaFoundation/Platform.h"

#include <COM/Ref.h>

#include <functional>
#include <memory>
#include <vector>

namespace MediaFoundation {

struct TransformClass {
    GUID classId;
    GUID category = GUID_NULL; // without one it is found by its class alone
    std::vector<GUID> inputSubtypes;
    std::function<COM::Ref<IMFTransform>()> make; // an empty answer: it can't be activated
};

// Behind those that are there. A class that is installed already is replaced in its place.
MEDIA_FOUNDATION_API void InstallTransform(TransformClass transform);
// As on a machine without any.
MEDIA_FOUNDATION_API void RemoveTransforms();

// --- For those who write transforms --------------------------------------------------------------

// These need no start: transforms live on when Media Foundation has ended.
MEDIA_FOUNDATION_API COM::Ref<IMFAttributes> MakeAttributes();
MEDIA_FOUNDATION_API COM::Ref<IMFMediaType> MakeMediaType();
MEDIA_FOUNDATION_API COM::Ref<IMFSample> MakeSample();

// While somebody holds the answer, the memory of one released buffer of this size waits for the
// next buffer: for large pictures, fresh memory costs more than what is done with it.
MEDIA_FOUNDATION_API std::shared_ptr<void> KeepBufferMemory(uint32_t size);

} // namespace MediaFoundation
