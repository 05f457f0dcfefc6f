// Parameter sets with every part that the records have
#pragma once

#include "HEVCHeaders/Records.h"

Wendrix::MfxHwH265Encode::VPSRecord MakeFullVPS();
Wendrix::MfxHwH265Encode::SPSRecord MakeFullSPS();
Wendrix::MfxHwH265Encode::PPSRecord MakeFullPPS();
