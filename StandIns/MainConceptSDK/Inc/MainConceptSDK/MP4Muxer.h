// Elementary streams into MP4 and 3GP files. One thread at a time for each multiplexer, but streams
// that are written while it works may come from threads of their own.
//
// 0 is success. Finished streams:
//
//     mp4MuxInitFiles, mp4MuxAddFile for each, mp4MuxRun, mp4MuxDone, mp4MuxFree
//
// Streams that are being written:
//
//     mp4MuxInitLive, mp4MuxAddLive for each, their pipes are filled, mp4MuxDone, mp4MuxFree
#pragma once

#include "MainConceptSDK/Bufstreams.h"
#include "MainConceptSDK/SettingsRecords.h"

struct mp4_muxer;

extern "C" {

MAINCONCEPT_API void mp4MuxDefaults(mp4mux_settings* settings, int32_t preset);
MAINCONCEPT_API int32_t mp4MuxChkSettings(const mc_callbacks* callbacks,
                                          const mp4mux_settings* settings, uint32_t reserved0,
                                          uint32_t reserved1);
// Null when the settings can't be used.
MAINCONCEPT_API mp4_muxer* mp4MuxNew(const mc_callbacks* callbacks,
                                     const mc_callbacks* muxCallbacks,
                                     const mp4mux_settings* settings);

// `output` comes from OpenMP4Output and has to outlive mp4MuxDone.
MAINCONCEPT_API int32_t mp4MuxInitFiles(mp4_muxer* muxer, uint32_t reserved, bufstream* output);
// `input` comes from OpenFileReader and has to outlive mp4MuxRun. Without settings it is sound
// that begins with the file.
MAINCONCEPT_API int32_t mp4MuxAddFile(mp4_muxer* muxer, const mp4mux_stream_settings* settings,
                                      bufstream* input);
// Writes the whole file. Non-zero also for a stream that holds nothing, that the container can't
// hold, or that is no such stream.
MAINCONCEPT_API int32_t mp4MuxRun(mp4_muxer* muxer);

MAINCONCEPT_API int32_t mp4MuxInitLive(mp4_muxer* muxer, uint32_t reserved, bufstream* output);
// `input` is the reading side of a pipe, which takes its messages and bytes from then on: whatever
// comes is written to the file on the thread that brings it, in any order of the streams. The pipe
// has to outlive mp4MuxDone.
MAINCONCEPT_API int32_t mp4MuxAddLive(mp4_muxer* muxer, const mp4mux_stream_settings* settings,
                                      bufstream* input);

// Ends the file. Non-zero when it isn't whole, or with `abort`.
MAINCONCEPT_API int32_t mp4MuxDone(mp4_muxer* muxer, int32_t abort);
MAINCONCEPT_API void mp4MuxFree(mp4_muxer* muxer);
}
