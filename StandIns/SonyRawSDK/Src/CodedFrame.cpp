#include "CodedFrame.h"

#include <RawCamera/MosaicCoder.h>

#include <algorithm>
#include <cstring>

namespace SonyRawSDK {
namespace {

struct TypeSize {
    uint32_t type;
    PictureSize size;
};

constexpr TypeSize kSizes[] = {
    // Streams that tell their type themselves
    {0, {4096, 2160}},
    {1, {4096, 2160}},
    {16, {4096, 2160}},
    {17, {2048, 1080}},
    {32, {4096, 2160}},
    {33, {2048, 1080}},
    {48, {4096, 2160}},
    {49, {2048, 1080}},
    {64, {4096, 2160}},
    {65, {2048, 1080}},
    {80, {4096, 2160}},
    {81, {2048, 1080}},
    {96, {3840, 2160}},
    {112, {4096, 2160}},
    // Cameras with a sensor of 6048 columns
    {97, {3840, 2160}},
    {113, {4096, 2160}},
    {117, {4096, 1716}},
    {129, {4096, 3024}},
    {145, {4096, 3432}},
    {161, {6048, 2534}},
    {177, {6054, 3192}},
    {193, {5674, 3192}},
    {209, {6054, 3272}},
    {241, {6048, 4032}},
    // of 8640
    {257, {5434, 3056}},
    {273, {5792, 3056}},
    {289, {5792, 4854}},
    {305, {7680, 4320}},
    {321, {8192, 4320}},
    {337, {8640, 5760}},
    {353, {5792, 4276}},
    {369, {8192, 3432}},
    {385, {5480, 2296}},
    {401, {8100, 4556}},
    {417, {8640, 4556}},
    // of 8632
    {513, {5760, 3240}},
    {529, {8632, 4856}},
    {545, {5760, 3036}},
    {561, {8632, 4552}},
    {577, {6052, 3192}},
    {593, {4096, 2160}},
    {609, {6052, 3404}},
    {625, {4256, 3192}},
    {626, {3840, 2160}},
    {627, {5828, 4856}},
    {628, {1920, 1080}},
};

constexpr char kMark[] = {'S', 'R', 'f', '1'};

int32_t StripCount(int32_t height) {
    return (height + kStripRows - 1) / kStripRows;
}

void Append(std::vector<uint8_t>& data, uint32_t number) {
    for (int shift = 0; shift < 32; shift += 8)
        data.push_back(uint8_t(number >> shift));
}

uint32_t NumberAt(std::span<const uint8_t> data, size_t place) {
    return uint32_t(data[place]) | uint32_t(data[place + 1]) << 8 |
           uint32_t(data[place + 2]) << 16 | uint32_t(data[place + 3]) << 24;
}

} // namespace

PictureSize SizeOfType(uint32_t bitStreamType) {
    const auto* const found = std::ranges::find(kSizes, bitStreamType, &TypeSize::type);
    return found == std::end(kSizes) ? PictureSize{} : found->size;
}

std::optional<CodedFrame> ReadFrame(std::span<const uint8_t> data) {
    constexpr size_t kEnds = 8;
    if (data.size() < kEnds || std::memcmp(data.data(), kMark, sizeof(kMark)) != 0)
        return std::nullopt;
    CodedFrame frame{NumberAt(data, 4), SizeOfType(NumberAt(data, 4)), {}};
    const size_t count = size_t(StripCount(frame.size.height));
    size_t start = kEnds + 4 * count;
    if (count == 0 || data.size() < start)
        return std::nullopt;
    for (size_t strip = 0; strip < count; ++strip) {
        const size_t end = NumberAt(data, kEnds + 4 * strip);
        const int32_t rows = std::min(kStripRows, frame.size.height - int32_t(strip) * kStripRows);
        if (end < start || end > data.size() ||
            end - start < RawCamera::LeastCodedBytes(frame.size.width, rows))
            return std::nullopt;
        frame.strips.push_back(data.subspan(start, end - start));
        start = end;
    }
    return frame;
}

std::vector<uint8_t> WriteFrame(const RawCamera::MosaicRows& mosaic, uint32_t type) {
    std::vector<uint8_t> data(std::begin(kMark), std::end(kMark));
    Append(data, type);
    const int32_t count = StripCount(mosaic.height);
    std::vector<uint8_t> strips;
    for (int32_t strip = 0; strip < count; ++strip) {
        RawCamera::MosaicRows rows = mosaic;
        rows.samples += mosaic.step * strip * kStripRows;
        rows.height = std::min(kStripRows, mosaic.height - strip * kStripRows);
        RawCamera::EncodeMosaic(rows, kBits, strips);
        Append(data, uint32_t(8 + 4 * count + strips.size()));
    }
    data.insert(data.end(), strips.begin(), strips.end());
    return data;
}

} // namespace SonyRawSDK
