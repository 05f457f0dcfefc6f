#include "Samples/FuzzInput.h"

#include "Samples/MovingPicture.h"

#include <algorithm>

namespace Samples {

std::optional<FuzzInput> ReadFuzzInput(const uint8_t* data, size_t size) {
    if (size < 3)
        return {};
    FuzzInput input{data[0], data[1], data[2], {}};
    const uint8_t* const end = data + size;
    for (data += 3; end - data > 2;) {
        const ptrdiff_t length = std::min<ptrdiff_t>(data[0] << 8 | data[1], end - data - 2);
        input.samples.emplace_back(data + 2, data + 2 + length);
        data += 2 + length;
    }
    return input;
}

std::string MakeFuzzInput(size_t stream, const Kind& kind) {
    constexpr int kWidth = 64, kHeight = 48;
    std::string input{char(stream), char(kWidth), char(kHeight)};
    for (const Frame& frame : kind.make(DrawFilm(3, kWidth, kHeight)).frames) {
        input += {char(frame.size() >> 8), char(frame.size())};
        input.append(frame.begin(), frame.end());
    }
    return input;
}

} // namespace Samples
