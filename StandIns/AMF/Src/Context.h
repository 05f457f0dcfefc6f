#pragma once

#include "AMF/Context.h"

namespace AMFRuntime {

amf::AMFRef<amf::AMFContext> MakeContext();

} // namespace AMFRuntime
