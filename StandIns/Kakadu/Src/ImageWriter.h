// An image that OpenJPEG codes.
#pragma once

#include "Kakadu/Codestream.h"
#include "OpenJPEG.h"

namespace kdu_core {

ImageOwner CreateImage(const siz_params& parameters);

// The samples of the image are gone afterwards.
std::vector<uint8_t> EncodeImage(opj_image_t& image, const siz_params& parameters,
                                 int64_t maximumBytes, int threads);

} // namespace kdu_core
