#pragma once

#include "AMF/Context.h"

namespace AMFRuntime {

amf::AMFRef<amf::AMFContext> MakeContext();
bool HasDevice(amf::AMFContext& context); // one of MakeContext's

} // namespace AMFRuntime
