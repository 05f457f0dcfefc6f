#pragma once

#include <cstddef>
#include <functional>

namespace Wendrix::Framework {

// Converts a picture on the calling thread and on the host's processors that are free, in pieces
// that are still in a processor's cache when their samples are read again. `rowBytes` is what a row
// takes on the larger side; convert(first, rows) converts the rows from `first` on. False when one
// of them has answered so or has run out of memory.
bool ConvertInPieces(size_t rowBytes, int height, const std::function<bool(int, int)>& convert);

} // namespace Wendrix::Framework
