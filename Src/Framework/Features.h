// Beta features that codecs ask the host for themselves. FeatureSwitches.cpp declares them.
#pragma once

namespace Wendrix {

inline constexpr char kFeature_CanonRawOnOpenCL[] = "EnableCanonRAWHardwareDebayerOpenCL";

} // namespace Wendrix
