#pragma once

#include "Samples/Picture.h"

#include <vector>

namespace Samples {

// One frame of a small film in 'bgra': soft colours that drift, a disc that rolls through them, and
// a line of blocks along the top left. No symmetry, so that a turned or mirrored picture is
// noticed.
Picture DrawFrame(int frame, int width, int height);

std::vector<Picture> DrawFilm(int frames, int width, int height);

} // namespace Samples
