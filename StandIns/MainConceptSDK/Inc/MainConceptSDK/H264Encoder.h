// Pictures into an H.264 stream with start codes. One thread at a time for each encoder.
//
// 0 is success. Each access unit is followed by the message kAuxAccessUnit, with both times.
#pragma once

#include "MainConceptSDK/Bufstreams.h"
#include "MainConceptSDK/EncoderOptions.h"
#include "MainConceptSDK/SettingsRecords.h"

struct h264_encoder;

extern "C" {

// Preset 0 is Baseline, 2 Main, 5 High, 8 and 9 the same for discs. 1 when the preset or the size
// isn't known; the record then holds no settings of this preset.
MAINCONCEPT_API int32_t h264OutVideoDefaultSettings(int32_t preset, int32_t width, int32_t height,
                                                    double frameRate, int32_t interlaced,
                                                    const mc_callbacks* callbacks,
                                                    h264_v_settings* settings, int64_t* reserved);

// 0 when the settings can be used as they are, else 1. With `adjust` it makes them usable where it
// can: odd sizes go down to even ones, size and frame rate to what the level allows.
MAINCONCEPT_API int32_t h264OutVideoChkSettings(const mc_callbacks* callbacks,
                                                h264_v_settings* settings, uint32_t adjust,
                                                void* reserved);

// Null when the settings can't be used. It keeps a copy of them.
MAINCONCEPT_API h264_encoder* h264OutVideoNew(const mc_callbacks* callbacks,
                                              const h264_v_settings* settings, uint32_t reserved0,
                                              int32_t reserved1, uint32_t reserved2,
                                              uint32_t reserved3);

// Begins a stream, which goes to `output`.
MAINCONCEPT_API int32_t h264OutVideoInit(h264_encoder* encoder, bufstream* output,
                                         const mc_option* options);

// 1 when the picture can't be read, has another size, or the stream takes no more bytes.
MAINCONCEPT_API int32_t h264OutVideoPutFrame(h264_encoder* encoder, const void* pixels,
                                             int32_t rowBytes, int32_t width, int32_t height,
                                             uint32_t format, uint32_t reserved);

// Writes what the encoder still holds, unless `abort` is set, and ends the stream. Non-zero when
// bytes of it are missing.
MAINCONCEPT_API int32_t h264OutVideoDone(h264_encoder* encoder, int32_t abort);
MAINCONCEPT_API void h264OutVideoFree(h264_encoder* encoder);

// The parameter sets of a stream with these settings, with start codes. `size` is the room before
// the call and their size after it. 1 when the settings can't be used or the room is too small;
// without a buffer only the size is answered.
MAINCONCEPT_API int32_t h264OutVideoGetParSets(const mc_callbacks* callbacks,
                                               const h264_v_settings* settings, uint8_t* buffer,
                                               int32_t* size);
}
