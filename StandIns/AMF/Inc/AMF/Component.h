// Decoders, encoders and converters: data go in, and come out later.
#pragma once

#include "AMF/Data.h"
#include "AMF/PropertyStorage.h"

namespace amf {

class AMF_API AMFIOCaps : public AMFInterface {
public:
    // Both bounds belong to the range.
    virtual void GetWidthRange(int32_t* minimum, int32_t* maximum) = 0;
    virtual void GetHeightRange(int32_t* minimum, int32_t* maximum) = 0;

protected:
    ~AMFIOCaps() = default;
};

class AMF_API AMFCaps : public AMFInterface {
public:
    virtual AMFResult GetInputCaps(AMFIOCaps** caps) = 0;
    virtual AMFResult GetOutputCaps(AMFIOCaps** caps) = 0;

protected:
    ~AMFCaps() = default;
};

// SubmitInput and QueryOutput may run on two threads at once.
class AMF_API AMFComponent : public AMFPropertyStorageEx {
public:
    // Of what goes in, for encoders and converters; of what comes out, for decoders.
    virtual AMFResult Init(AMFSurfaceFormat format, int32_t width, int32_t height) = 0;
    virtual AMFResult ReInit(int32_t width, int32_t height) = 0; // drops what is inside
    virtual AMFResult Terminate() = 0;                           // the same; Init begins anew

    // No more input until all output has come, which ends with AMF_END_OF_STREAM.
    virtual AMFResult Drain() = 0;

    // AMF_OK: taken; a decoder has read the sample's bytes, others keep a reference.
    // AMF_INPUT_FULL, AMF_DECODER_NO_FREE_SURFACES: again later.
    // AMF_RESOLUTION_CHANGED: the property "CurrentSize" has the stream's new size for ReInit.
    // AMF_NOT_SUPPORTED: a stream whose pictures this component can't hold.
    virtual AMFResult SubmitInput(AMFData* data) = 0;

    // AMF_OK with data, AMF_REPEAT, or AMF_END_OF_STREAM once after a drain. AMF_FAILED: a sample
    // has no picture; the data are empty but for the sample's stamp.
    virtual AMFResult QueryOutput(AMFData** data) = 0;

    virtual AMFResult GetCaps(AMFCaps** caps) = 0;

protected:
    ~AMFComponent() = default;
};

} // namespace amf
