/*
 * Decodes one codestream from memory with OpenJPEG. The constructor checks the header and lets the
 * codec read it, after which sizes are known; samples come with the first Decode, which later
 * calls reuse. Strictness and discarded levels therefore have to be set before that.
 */
#include "ImageReader.h"

#include "MainHeader.h"
#include "Reports.h"

namespace kdu_core {

namespace {

constexpr uint64_t DivideUp(uint64_t value, uint64_t divisor) {
    return (value + divisor - 1) / divisor;
}

} // namespace

ImageReader::ImageReader(std::vector<uint8_t> codestream, int threads)
    : mBytes(std::move(codestream)) {
    // Has to come before the codec sees the bytes, since it refuses headers that would make
    // OpenJPEG take too much memory.
    CheckMainHeader(mBytes);
    mStream = ReadFrom(mUnread);
    mCodec.reset(opj_create_decompress(OPJ_CODEC_J2K));
    mErrors.ListenTo(mCodec.get());
    opj_dparameters_t parameters;
    opj_set_default_decoder_parameters(&parameters);
    opj_setup_decoder(mCodec.get(), &parameters);
    opj_decoder_set_strict_mode(mCodec.get(), OPJ_FALSE);
    SetThreads(mCodec.get(), threads, CountPixels(mBytes));

    opj_image_t* image = nullptr;
    const bool works = opj_read_header(mStream.get(), mCodec.get(), &image);
    // Owned before the result is looked at, so that an image is freed even when reading failed.
    mImage.reset(image);
    if (!works || !image)
        mErrors.Report("The codestream's header can't be read");
}

void ImageReader::RefuseCutFrames() {
    opj_decoder_set_strict_mode(mCodec.get(), OPJ_TRUE);
}

void ImageReader::DiscardLevels(int levels) {
    if (!opj_set_decoded_resolution_factor(mCodec.get(), uint32_t(levels)))
        mErrors.Report("The codestream has fewer levels");
    mDiscardedLevels = levels;
}

kdu_dims ImageReader::SizeOf(int component) const {
    const opj_image_comp_t& samples = mImage->comps[component];
    // Both edges are rounded up before they are subtracted, because samples lie on a grid that
    // starts at 0, not at the image. From 1 to 6 with step 1 and one level discarded, that is 3 -
    // 1 = 2 samples.
    const auto size = [this](uint32_t start, uint32_t end, uint32_t step) {
        const uint64_t reduction = uint64_t(1) << mDiscardedLevels;
        return int(DivideUp(DivideUp(end, step), reduction) -
                   DivideUp(DivideUp(start, step), reduction));
    };
    return {size(mImage->x0, mImage->x1, samples.dx), size(mImage->y0, mImage->y1, samples.dy)};
}

const opj_image_t& ImageReader::Decode() {
    if (mIsDecoded)
        return *mImage;
    if (!opj_decode(mCodec.get(), mStream.get(), mImage.get()) ||
        !opj_end_decompress(mCodec.get(), mStream.get()))
        mErrors.Report("The codestream can't be decoded");
    // Without strict mode a cut codestream may pass as decoded, so callers get the image only once
    // each component has samples.
    for (uint32_t i = 0; i < mImage->numcomps; ++i)
        if (const opj_image_comp_t& component = mImage->comps[i];
            !component.data || component.w == 0 || component.h == 0)
            ReportError("The codestream lacks a component");
    mIsDecoded = true;
    return *mImage;
}

} // namespace kdu_core
