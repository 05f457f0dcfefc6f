#pragma once

#include "PropertyTable.h"

#include <AMF/Data.h>
#include <FFmpegBridge/VideoSettings.h>

#include <optional>

namespace AMFRuntime {

// The properties of this codec's encoder.
std::vector<PropertyDescription> DescribeEncoder(FFmpegBridge::VideoCodec codec);

struct StreamPlan {
    FFmpegBridge::VideoSettings settings; // but for the size
    int headerSpacing = 0; // parameter sets with each n-th picture; 0: with the first one only

    amf::AMFSurfaceFormat Input() const {
        return settings.bits > 8 ? amf::AMF_SURFACE_P010 : amf::AMF_SURFACE_NV12;
    }
};

// Nothing for properties that contradict each other.
std::optional<StreamPlan> PlanStream(FFmpegBridge::VideoCodec codec,
                                     const PropertyTable& properties);

} // namespace AMFRuntime
