/*
 * Carries the components of a codestream into the host's rows and finishes them there. Prepare
 * comes first, as it keeps the size and makes the buffer that Word formats need; Write then
 * follows for each field, and Finish once all rows are there. Bytes and floats go straight into
 * the host's rows, words into the buffer, from which Finish packs them. Write also notes whether
 * alpha was missing, and Finish fills it in before floats change their colours.
 */
#include "Kakadu/PictureTarget.h"

#include <Plexar/Convert.h>

#include <algorithm>

namespace Wendrix::Kakadu {

using kdu_core::kdu_dims;
using quoncore::allocator::RecycledMemory;

namespace {

// Words have no fourth sample in the buffer; bytes and floats do even where the format has no
// alpha, so this is both the gap between pixels and the bound of an offset.
constexpr int SamplesOfPixel(const FrameFormat& format) {
    return format.sample == SampleKind::Word ? 3 : 4;
}

// All channels of a pixel, or one component.
template<typename Source, typename Sample, typename... Form>
void Deliver(const FieldRows& field, const Source& source, kdu_dims size, Sample* top,
             ptrdiff_t rowGap, const int* offsets, int pixelGap, Form... form) {
    kdu_supp::kdu_region_decompressor region;
    region.start(field.codestream, source, field.threads);
    // The gap is in samples, not bytes, and a field skips the rows of the other one: with a rowGap
    // of 240, a distance of 2 and firstRow 1 the rows begin at 240, 720, 1200.
    const kdu_supp::kdu_pixel_layout layout{offsets, pixelGap, rowGap * field.distance};
    while (size.width > 0 && region.process(top + rowGap * field.firstRow, layout, size, form...)) {
    }
    region.finish();
}

} // namespace

std::optional<ChannelOffsets> FindChannelOffsets(const FrameFormat& format, uint32_t order) {
    ChannelOffsets offsets{};
    const int channels = format.HasAlpha() ? 4 : 3;
    for (int i = 0; i < channels; ++i) {
        // Lowest byte first: 0x03000102 gives the offsets 2, 1, 0 and 3. Without alpha the highest
        // byte is not looked at and its offset stays 0.
        offsets[size_t(i)] = int(order >> 8 * i & 0xFF);
        // An offset beyond the pixel would write into the next one. YCbCr formats have fixed
        // offsets, so theirs pass unchecked.
        if (!format.IsYCbCr() && offsets[size_t(i)] >= SamplesOfPixel(format))
            return std::nullopt;
    }
    return offsets;
}

int PictureTarget::PlaneColumns(int component) const {
    return component == 0 ? mSize.width : ChromaColumns(mSize.width);
}

uint16_t* PictureTarget::Plane(int component) const {
    auto* plane = reinterpret_cast<uint16_t*>(mWords->Data());
    // The planes lie one behind the other without gaps: 60 columns, 30 of chroma and 42 rows put
    // the second at 2520 and the third at 3780 samples.
    for (int before = 0; before < component; ++before)
        plane += size_t(PlaneColumns(before)) * size_t(mSize.height);
    return plane;
}

bool PictureTarget::Prepare(const kdu_dims& size) {
    mSize = size;
    if (mFormat.sample != SampleKind::Word)
        return true;
    const size_t columns = size_t(size.width) + 2 * size_t(ChromaColumns(size.width));
    const size_t samples = mFormat.IsYCbCr() ? columns : 3 * size_t(size.width);
    mWords = RecycledMemory::Create(sizeof(uint16_t) * samples * size_t(size.height));
    return mWords && mWords->Data();
}

void PictureTarget::Write(const FieldRows& field) {
    if (mFormat.IsYCbCr())
        WriteYCbCr(field);
    else
        WriteColors(field);
}

void PictureTarget::WriteColors(const FieldRows& field) {
    const int components = field.codestream.get_num_components();
    kdu_supp::kdu_channel_mapping channels{{0, 1, 2}};
    if (components < 3)
        channels.source_components = {0, 0, 0}; // grey
    mLacksAlpha = mFormat.HasAlpha() && components < 4;
    if (mFormat.HasAlpha() && !mLacksAlpha)
        channels.source_components.push_back(3);

    const int* const offsets = mOffsets.data();
    const int samples = SamplesOfPixel(mFormat);
    switch (mFormat.sample) {
    case SampleKind::Byte:
        return Deliver(field, channels, field.size, mRows.top, mRows.step, offsets, samples, 8);
    case SampleKind::Word:
        return Deliver(field, channels, field.size, Plane(0), samples * mSize.width, offsets,
                       samples, 16);
    case SampleKind::Float:
        // The step is in bytes and may be negative; with the unsigned sizeof the division would
        // turn it into a huge positive gap.
        return Deliver(field, channels, field.size, reinterpret_cast<float*>(mRows.top),
                       mRows.step / ptrdiff_t(sizeof(float)), offsets, samples, false);
    }
}

void PictureTarget::WriteYCbCr(const FieldRows& field) {
    constexpr int kNoOffset = 0;
    for (int i = 0; i < 3; ++i) {
        const kdu_dims size{i == 0 ? field.size.width : ChromaColumns(field.size.width),
                            field.size.height};
        // One component at a time, as chroma may have fewer columns. The start already points at
        // the component's first sample, hence the offset of 0 within the pixel.
        const int offset = kYCbCrOffsets[i], gap = kYCbCrGaps[i];
        switch (mFormat.sample) {
        case SampleKind::Byte:
            Deliver(field, i, size, mRows.top + offset, mRows.step, &kNoOffset, gap, 8);
            break;
        case SampleKind::Word:
            Deliver(field, i, size, Plane(i), PlaneColumns(i), &kNoOffset, 1, 10);
            break;
        case SampleKind::Float: // chroma around 0
            Deliver(field, i, size, reinterpret_cast<float*>(mRows.top) + offset,
                    mRows.step / ptrdiff_t(sizeof(float)), &kNoOffset, gap, i > 0);
            break;
        }
    }
}

void PictureTarget::Finish(const ColorSettings& colors) {
    if (mFormat.sample == SampleKind::Word)
        return PackWords();
    if (mLacksAlpha && mFormat.sample == SampleKind::Byte)
        MakeOpaque(uint8_t(255));
    else if (mLacksAlpha)
        MakeOpaque(1.0f);
    if (mFormat.sample == SampleKind::Float && !mFormat.IsYCbCr())
        ConvertColors(colors);
}

// The sample of each pixel that no colour has taken.
template<typename Sample>
void PictureTarget::MakeOpaque(Sample white) const {
    const auto colorsEnd = mOffsets.begin() + 3;
    int alpha = 3;
    // Three colours can't take four places, so this ends at 0 at the latest: colours at 1, 2 and 3
    // leave 0, those at 2, 1 and 0 leave 3.
    while (std::find(mOffsets.begin(), colorsEnd, alpha) != colorsEnd)
        --alpha;
    for (int y = 0; y < mSize.height; ++y) {
        auto* const row = reinterpret_cast<Sample*>(mRows.Row(y)) + alpha;
        for (ptrdiff_t x = 0; x < mSize.width; ++x)
            row[4 * x] = white;
    }
}

void PictureTarget::ConvertColors(const ColorSettings& colors) const {
    if (colors.isXYZ)
        Plexar_Convert_j2k_ZYXx_32f_To_BGRX_32f_In_Place(mRows.top, int32_t(mRows.step),
                                                         mSize.width, mSize.height);
    if (!colors.convertsFromPQ)
        return;
    const Plexar::PQColorSpace colorSpace = colors.primaries
                                                ? Plexar::PQColorSpace(*colors.primaries, false)
                                                : Plexar::PQColorSpace(true, false);
    for (int y = 0; y < mSize.height; ++y) {
        auto* const row = reinterpret_cast<float*>(mRows.Row(y));
        colorSpace.ConvertPixelsToRec709(row, row, mSize.width, false,
                                         Plexar::CSMatrix::Scale(0.01f));
    }
}

void PictureTarget::PackWords() const {
    if (!mFormat.IsYCbCr()) {
        Plexar_Convert_j2k_BGR16u_To_RGB_444_10u(Plane(0), 6 * mSize.width, mRows.top,
                                                 int32_t(mRows.step), mSize.width, mSize.height);
        return;
    }
    const void* const planes[3] = {Plane(0), Plane(1), Plane(2)};
    // Two bytes a sample: 60 columns give 120 bytes for Y.
    const int32_t rowBytes[3] = {2 * PlaneColumns(0), 2 * PlaneColumns(1), 2 * PlaneColumns(2)};
    Plexar_ConvertW210toV210(planes, rowBytes, mSize.width, mSize.height, mRows.top,
                             int32_t(mRows.step), 5);
}

} // namespace Wendrix::Kakadu
