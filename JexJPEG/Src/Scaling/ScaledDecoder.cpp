#include "Scaling/ScaledDecoder.h"

#include "Core/Exceptions.h"

#include <algorithm>

namespace JexJPEG::Impl {

namespace {

constexpr uint32_t kStripeRows = 8;

uint32_t PlaneCount(const JexJPEGImageInfo& info) {
    switch (info.colorType) {
    case eJexJPEGColorGrey:
        return 1;
    case eJexJPEGColorFourComponents:
    case eJexJPEGColorARGB:
        return 4;
    case eJexJPEGColorNative:
        return info.componentCount;
    default:
        return 3;
    }
}

} // namespace

JPEGScaledDecoder::JPEGScaledDecoder(const JexJPEGReader& source,
                                     const JexJPEGDecoderOptions& options, bool strict,
                                     const JexJPEGWarningHandler* warningHandler, bool buffered)
    : mInner(source, options, strict, warningHandler, buffered) {}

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
    return {static_cast<uint16_t>(mNextRow), 0,
            static_cast<uint16_t>(std::min(info.outputHeight - mNextRow, kStripeRows)),
            info.outputWidth};
}

void JPEGScaledDecoder::Decode(uint32_t colorType, const JexJPEGTiledContentWriter& writer) {
    SetColorType(colorType);
    JexJPEGStripe stripe = GetStripeInfo();
    if (mNextRow != 0)
        ThrowError(eJexJPEGErrorNoScanData);
    const ContentWriter content(writer);
    const FinishOnExit finish(content);
    content.Start(stripe.rowCount, stripe.columnCount, false);
    for (; stripe.rowCount > 0; stripe = GetStripeInfo()) {
        JexJPEGPlaneLayout layout = {};
        content.Tile(stripe, layout);
        DecodeNextStripe(layout);
        content.TileDone(stripe, layout);
    }
}

void JPEGScaledDecoder::DecodeNextStripe(const JexJPEGPlaneLayout& layout) {
    const JexJPEGStripe stripe = GetStripeInfo();
    const JexJPEGImageInfo info = OutputInfo();
    const uint32_t planeCount = PlaneCount(info);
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
    JexJPEGPlaneLayout layout = {{}, 1, rowStep, 4};
    std::copy(planes, planes + 4, layout.planes);
    mDecoder.DecodeNextStripe(layout);
}

} // namespace JexJPEG::Impl
