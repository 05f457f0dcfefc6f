/*
 * Makes decoder components; the kind fixes codec, longest side and surface format.
 */
#pragma once

#include "ComponentBase.h"

namespace AMFRuntime {

enum class DecoderKind { H264, HEVC, HEVCMain10, MPEG4 };

AMFRef<AMFComponent> MakeDecoderComponent(AMFRef<AMFContext> context, DecoderKind kind);

} // namespace AMFRuntime
