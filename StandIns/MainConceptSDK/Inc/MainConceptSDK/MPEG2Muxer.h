// Elementary streams into an MPEG-2 transport stream.
#pragma once

#include "MainConceptSDK/Bufstreams.h"
#include "MainConceptSDK/SettingsRecords.h"

extern "C" {

// The presets differ in fields that mean nothing here.
MAINCONCEPT_API void mp2MuxDefaults(mp2muxer_set_struct* settings, int32_t preset);

// The whole file at once; 0 is success. Each input comes from OpenFileReader and may be null, but
// not both; `output` from OpenFileWriter. The caller closes all of them.
MAINCONCEPT_API int32_t mp2MuxFiles(const mp2muxer_set_struct* settings,
                                    const mp4mux_stream_settings* videoSettings, bufstream* video,
                                    bufstream* audio, bufstream* output);
}
