#include "H26x/Rec2020Frames.h"

#include "Framework/ConvertInPieces.h"

#include <Plexar/Color.h>
#include <Plexar/Convert.h>
#include <quoncore/allocator.h>

using namespace quonmediatypes;

namespace Wendrix::H26x {

namespace {

constexpr int32_t kBytesPerPixel = 4 * sizeof(float);
constexpr int32_t kQuality = 4;

// Some rows of a frame, one below the other.
struct Strip {
    int32_t width;
    int32_t height;
    bool isPQ;

    bool Convert(const FrameRows& from, const FrameRows& to) const {
        if (to.format.Matrix() == StreamMatrix(isPQ)) // the host knows these colours
            return Copy(from, to, to.format);
        if (GetSampleLayout(to.format) == SampleLayout::VUYA32F)
            return ToFloats(from, to);
        const auto floats =
            quoncore::allocator::RecycledMemory::Create(size_t(width) * height * kBytesPerPixel);
        const FrameRows between{floats->Data(), width * kBytesPerPixel, kPixelFormat_VUp7};
        return between.pixels && ToFloats(from, between) && Copy(between, to, to.format);
    }

private:
    bool ToFloats(const FrameRows& from, const FrameRows& to) const {
        if (!Copy(from, to, kPixelFormat_BGrp))
            return false;
        for (int32_t y = 0; y < height; ++y)
            ConvertRow(reinterpret_cast<float*>(static_cast<uint8_t*>(to.pixels) +
                                                ptrdiff_t{to.rowBytes} * y));
        return true;
    }

    void ConvertRow(float* row) const {
        static const Plexar::PQColorSpace pq(true, false);
        static const Plexar::Rec2020ColorSpace rec2020;
        constexpr auto k100Candelas = Plexar::CSMatrix::Scale(100);
        if (isPQ)
            pq.ConvertPixelsFromRec709(row, row, width, false, k100Candelas);
        else
            rec2020.ConvertPixelsFromRec709(row, row, width, true, k100Candelas);
        rec2020.ConvertPixelsFromRGBtoYUV(row, row, width);
    }

    bool Copy(const FrameRows& from, const FrameRows& to, const PixelFormat& format) const {
        return Plexar_Convert(from.pixels, from.rowBytes,
                              Plexar_QUONPixelFormatToPlexarPixelFormat(from.format), to.pixels,
                              to.rowBytes, Plexar_QUONPixelFormatToPlexarPixelFormat(format), width,
                              height, kQuality) == kPlexar_Success;
    }
};

FrameRows RowsFrom(const FrameRows& frame, int32_t y) {
    return {static_cast<uint8_t*>(frame.pixels) + ptrdiff_t{frame.rowBytes} * y, frame.rowBytes,
            frame.format};
}

} // namespace

YCbCrMatrix StreamMatrix(bool isPQ) {
    return isPQ ? YCbCrMatrix::Rec2020PQ : YCbCrMatrix::Rec2020;
}

bool ConvertFrameForHDR(const FrameRows& from, const FrameRows& to, int32_t width, int32_t height,
                        bool isPQ) {
    if (from.format.IsPlanar() || to.format.IsPlanar())
        return Strip{width, height, isPQ}.Convert(from, to);
    return Framework::ConvertInPieces(
        size_t(width) * kBytesPerPixel, height, [&](int first, int rows) {
            return Strip{width, rows, isPQ}.Convert(RowsFrom(from, first), RowsFrom(to, first));
        });
}

} // namespace Wendrix::H26x
