// Decoders that a host creates itself, since the codec factory doesn't offer them. A codec's folder
// registers those that it has.
#pragma once

#include "Samples/Coding.h"

#include <functional>
#include <string>
#include <vector>

namespace Samples {

struct DirectDecoder {
    std::string name;
    std::function<bool()> isAvailable; // on this machine
    // Makes a stream of the film and decodes it into pictures of the film's format. Throws with the
    // reason.
    std::function<DecodedFilm(const std::vector<Picture>& film)> decode;
};

// A static object of a codec's folder.
struct DirectDecoderRegistrar {
    explicit DirectDecoderRegistrar(DirectDecoder decoder);
};

// Of everything that was linked into the program and is available here.
std::vector<DirectDecoder> DirectDecoders();

} // namespace Samples
