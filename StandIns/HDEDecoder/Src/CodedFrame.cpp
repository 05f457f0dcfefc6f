/*
 * Packs a mosaic into a frame and takes it apart again. EncodeFrame codes the two halves one after
 * the other behind a header of five words. ReadFrame checks that header and returns spans into the
 * caller's data, without a copy, so the data have to outlive the CodedFrame. IsWhole and
 * DecodeHalf work on these spans.
 */
#include "CodedFrame.h"

#include "HDEDecoder/Encoder.h"

#include <RawCamera/MosaicCoder.h>

#include <array>
#include <cstring>

namespace HDEDecoder {

namespace {

using Header = std::array<uint32_t, 5>;
constexpr uint32_t kMark = 0x31455848; // "HXE1"
constexpr size_t kHeaderBytes = sizeof(Header);
constexpr uint32_t kLeastSide = 4, kMostSide = 65535;

} // namespace

int32_t GetBits(uint32_t type) {
    return type == codex_hde_native_13bit ? 13 : 12;
}

std::optional<CodedFrame> ReadFrame(std::span<const uint8_t> data) {
    if (data.size() < kHeaderBytes)
        return std::nullopt;
    Header header;
    std::memcpy(header.data(), data.data(), kHeaderBytes);
    const auto [mark, type, width, height, upperEnd] = header;
    const auto isSide = [](uint32_t side) { return side >= kLeastSide && side <= kMostSide; };
    // The lower bound on upperEnd keeps the subtraction below from wrapping, the upper one keeps
    // both spans inside the data.
    if (mark != kMark || type > codex_hde_native_13bit || !isSide(width) || !isSide(height) ||
        upperEnd < kHeaderBytes || upperEnd > data.size())
        return std::nullopt;
    CodedFrame frame{type,
                     int32_t(width),
                     int32_t(height),
                     {data.subspan(kHeaderBytes, upperEnd - kHeaderBytes), data.subspan(upperEnd)}};
    const int32_t rows[] = {frame.UpperRows(), frame.height - frame.UpperRows()};
    for (int half = 0; half < 2; ++half)
        if (frame.halves[half].size() < RawCamera::LeastCodedBytes(frame.width, rows[half]))
            return std::nullopt;
    return frame;
}

bool IsWhole(const CodedFrame& frame) {
    const int32_t upper = frame.UpperRows(), bits = GetBits(frame.type);
    return RawCamera::IsWholeMosaic(frame.halves[0], bits, frame.width, upper) &&
           RawCamera::IsWholeMosaic(frame.halves[1], bits, frame.width, frame.height - upper);
}

bool DecodeHalf(const CodedFrame& frame, int half, uint16_t* picture) {
    const int32_t upper = frame.UpperRows();
    // Each half writes its own rows only, so two threads can share a picture. With 61 x 37 the
    // upper half has 18 rows and the lower one starts at sample 18 * 61 = 1098.
    uint16_t* const first = half == 0 ? picture : picture + ptrdiff_t(upper) * frame.width;
    return RawCamera::DecodeMosaic(frame.halves[half], GetBits(frame.type), first, frame.width,
                                   frame.width, half == 0 ? upper : frame.height - upper);
}

std::vector<uint8_t> EncodeFrame(const RawCamera::Mosaic& mosaic, codex_hde_native_type type) {
    const int32_t upper = mosaic.height / 2;
    RawCamera::MosaicRows rows = mosaic;
    rows.height = upper;
    std::vector<uint8_t> data(kHeaderBytes);
    RawCamera::EncodeMosaic(rows, GetBits(type), data);
    // Has to come between the two halves: only now is the size of the data the end of the upper
    // half.
    const Header header{kMark, type, uint32_t(mosaic.width), uint32_t(mosaic.height),
                        uint32_t(data.size())};
    std::memcpy(data.data(), header.data(), kHeaderBytes);
    rows.samples += ptrdiff_t(upper) * rows.step;
    rows.height = mosaic.height - upper;
    RawCamera::EncodeMosaic(rows, GetBits(type), data);
    return data;
}

} // namespace HDEDecoder
