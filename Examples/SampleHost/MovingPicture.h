#pragma once

#include "Picture.h"

// One frame of a small film: soft colours that drift, a disc that rolls through them, and a line of
// blocks along the top left. No symmetry, so that a turned or mirrored picture is noticed.
Picture DrawFrame(int frame, int width, int height);
