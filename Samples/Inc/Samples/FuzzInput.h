// What the fuzz targets of decoders read: the stream's number in the target's own table, width and
// height in a byte each, then samples with their lengths in two bytes.
#pragma once

#include "Samples/Kind.h"

#include <optional>
#include <string>
#include <vector>

namespace Samples {

struct FuzzInput {
    uint8_t stream = 0;
    int width = 0;
    int height = 0;
    std::vector<Frame> samples; // nothing lies behind each: a sanitizer sees what is read there
};

std::optional<FuzzInput> ReadFuzzInput(const uint8_t* data, size_t size);

// Three small pictures of the kind, as a first input.
std::string MakeFuzzInput(size_t stream, const Kind& kind);

} // namespace Samples
