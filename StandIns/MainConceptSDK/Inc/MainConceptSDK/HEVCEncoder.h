// Pictures into an HEVC stream with start codes, by a module that hosts install on demand.
//
// Programs reach its functions through Fennick::HEVCModuleLoader. They work like those of
// H264Encoder.h, with these differences:
// - hevcOutVideoDefaults knows the presets 0, Main, and 1, Main 10.
// - hevcOutVideoPerformance takes a quality from 1, fast, to 30, slow and better.
// - hevcOutVideoChkSettings changes nothing.
// - One encoder makes both passes: with kOptionStatistics the first hevcOutVideoInit begins the
//   first, the next one the second.
#pragma once

#include "MainConceptSDK/Bufstreams.h"
#include "MainConceptSDK/EncoderOptions.h"
#include "MainConceptSDK/SettingsRecords.h"

namespace MainConceptSDK {

// Makes the module known to the process, for hosts and tests.
MAINCONCEPT_API void InstallHEVCModule();

} // namespace MainConceptSDK
