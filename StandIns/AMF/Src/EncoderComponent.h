/*
 * Creates encoders for a codec behind AMFComponent, so that callers never see the implementing
 * class.
 */
#pragma once

#include "Object.h"

#include "AMF/Component.h"
#include "AMF/Context.h"

#include <FFmpegBridge/VideoSettings.h>

namespace AMFRuntime {

AMFRef<AMFComponent> MakeEncoderComponent(AMFRef<AMFContext> context,
                                          FFmpegBridge::VideoCodec codec);

} // namespace AMFRuntime
