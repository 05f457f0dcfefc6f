#include "Framework/ConvertInPieces.h"

#include "Framework/ParallelFor.h"

#include <algorithm>
#include <atomic>
#include <new>

namespace Wendrix::Framework {

bool ConvertInPieces(size_t rowBytes, int height, const std::function<bool(int, int)>& convert) {
    constexpr size_t kPieceBytes = 128 * 1024;
    const int pieceRows = int(std::max<size_t>(kPieceBytes / std::max<size_t>(rowBytes, 1), 1));
    std::atomic<bool> works = true;
    ParallelFor((size_t(height) + size_t(pieceRows) - 1) / size_t(pieceRows), [&](size_t piece) {
        const int first = int(piece) * pieceRows;
        try {
            if (!convert(first, std::min(pieceRows, height - first)))
                works = false;
        } catch (const std::bad_alloc&) { // threads have no caller to tell
            works = false;
        }
    });
    return works;
}

} // namespace Wendrix::Framework
