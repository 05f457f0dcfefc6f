#include "Scaling/ScaledDecoder.h"

#include "Core/Exceptions.h"

#include <algorithm>

namespace JexJPEG::Impl {

namespace {

constexpr uint32_t kStripeRows = 8;

} // namespace

JPEGScaledDecoder::JPEGScaledDecoder(const JexJPEGReader& source,
                                     const JexJPEGDecoderOptions& options, bool strict,
                                     const JexJPEGWarningHandler* warningHandler, bool buffered)
    : mInner(source, options, strict, warningHandler, buffered) {
    mInner.UseShortStripes();
}

void JPEGScaledDecoder::ReadHeader(const JexJPEGMetaDataHandler* handler, JexJPEGImageInfo& info,
                                   JexJPEGTables* tables) {
    mMetaDataHandler = handler;
    mInner.ReadHeader(handler, info, tables);
}

void JPEGScaledDecoder::SetColorType(uint32_t colorType) {
    mInner.SetColorType(colorType);
    mColorType = colorType;
}

JexJPEGImageInfo JPEGScaledDecoder::OutputInfo() {
    JexJPEGImageInfo info;
    mInner.ReadHeader(mMetaDataHandler, info, nullptr);
    return info;
}

JexJPEGStripe JPEGScaledDecoder::GetStripeInfo() {
    const JexJPEGImageInfo info = OutputInfo();
    return {uint16_t(mNextRow), 0, uint16_t(std::min(info.outputHeight - mNextRow, kStripeRows)),
            info.outputWidth};
}

void JPEGScaledDecoder::Decode(uint32_t colorType, const JexJPEGTiledContentWriter& writer) {
    SetColorType(colorType);
    JexJPEGStripe stripe = GetStripeInfo();
    if (mNextRow != 0)
        ThrowError(eJexJPEGErrorNoScanData);
    const ContentWriter content(writer);
    content.Start(stripe.rowCount, stripe.columnCount, false);
    JexJPEGPlaneLayout layout = {};
    for (; stripe.rowCount > 0; stripe = GetStripeInfo()) {
        content.Tile(stripe, layout);
        DecodeNextStripe(layout);
        content.TileDone(stripe, layout);
    }
    content.Finish();
}

void JPEGScaledDecoder::DecodeNextStripe(const JexJPEGPlaneLayout& layout) {
    const JexJPEGStripe stripe = GetStripeInfo();
    const JexJPEGImageInfo info = OutputInfo();
    const uint32_t planeCount = PlaneCount(info.colorType, info.componentCount);
    if (std::find(layout.planes, layout.planes + planeCount, nullptr) != layout.planes + planeCount)
        ThrowInvalidArgument();
    if (!mResampler) {
        const FrameHeader& frame = mInner.GetFrameHeader();
        mResampler = std::make_unique<ImageResampler>(
            ResamplerSizes{frame.width, frame.height, info.outputWidth, info.outputHeight},
            planeCount, mRows, mInner.GetOptions());
    }
    mResampler->ResampleRows(layout, stripe.rowCount);
    mNextRow += stripe.rowCount;
}

void JPEGScaledDecoder::InnerRows::WriteRows(uint8_t* const (&planes)[4], int64_t rowStep) {
    mDecoder.DecodeRows(planes, NextRowCount(), rowStep, false);
}

} // namespace JexJPEG::Impl
