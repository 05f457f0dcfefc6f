// How an exporter drives a session that writes a film with its sound.
#pragma once

#include "Samples/ExportKind.h"

#include <Wendrix/H26xCodec.h>

#include <vector>

namespace Samples {

// Interleaved floats. The buffers that the session gets have the size that its settings name.
using Sound = std::vector<float>;
Sound MakeTone(double seconds, int sampleRate, int channels);

// The session's result: 0 when everything went well. `channels` are those of the sound.
int32_t Export(Wendrix::H26xCodec& session, const Wendrix::H26xSettings& settings,
               const FilmSource& film, const Sound& sound = {}, int channels = 2);

// A frame in the session's own format, as a pixel buffer where it takes those.
int32_t PushFrame(Wendrix::H26xCodec& session, const Picture& frame);

} // namespace Samples
