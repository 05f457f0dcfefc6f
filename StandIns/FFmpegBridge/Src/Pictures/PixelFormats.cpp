/*
 * Translates between FFmpeg's pixel format descriptors and our picture records. Describe reads a
 * descriptor's depth, flags and component positions and gives an empty record as soon as something
 * doesn't fit. FindPixelFormat has no table of its own: it runs Describe over FFmpeg's list until
 * a record is equal, so both directions agree by construction.
 */
#include "Pictures/PixelFormats.h"

#include "Pictures/PackedOrder.h"
#include "Pictures/Sampling.h"

extern "C" {
#include <libavutil/pixdesc.h>
}

#include <algorithm>
#include <string_view>

namespace FFmpegBridge {
namespace {

constexpr uint64_t kForeign = AV_PIX_FMT_FLAG_PAL | AV_PIX_FMT_FLAG_BITSTREAM |
                              AV_PIX_FMT_FLAG_HWACCEL | AV_PIX_FMT_FLAG_BAYER |
                              AV_PIX_FMT_FLAG_FLOAT;

ChromaSampling SamplingOf(const AVPixFmtDescriptor& description) {
    if (description.nb_components < 3)
        return ChromaSampling::None;
    // FFmpeg gives chroma sampling as two powers of two: 1 and 1 is 4:2:0, 1 and 0 is 4:2:2.
    // Sampling that isn't listed ends as None, which Describe then refuses for a format with more
    // than one component.
    for (const ChromaSampling chroma :
         {ChromaSampling::Full444, ChromaSampling::Half422, ChromaSampling::Quarter420,
          ChromaSampling::Quarter411, ChromaSampling::Half440}) {
        const SampleShifts shifts = ShiftsOf(chroma);
        if (shifts.columns == description.log2_chroma_w && shifts.rows == description.log2_chroma_h)
            return chroma;
    }
    return ChromaSampling::None;
}

// Every component has one depth, and each word one sample.
bool HasEvenComponents(const AVPixFmtDescriptor& description) {
    const AVComponentDescriptor& first = description.comp[0];
    // RGB565 fails here, for its green has 6 bits and its red and blue 5.
    return std::all_of(description.comp, description.comp + description.nb_components,
                       [&](const AVComponentDescriptor& component) {
                           return component.depth == first.depth && component.shift == first.shift;
                       });
}

bool IsPlanar(const AVPixFmtDescriptor& description, int wordBytes) {
    bool seen[kComponents] = {};
    for (int index = 0; index < description.nb_components; ++index) {
        const AVComponentDescriptor& component = description.comp[index];
        // Samples must lie word to word from the start of the plane, and no two components may
        // share one.
        if (component.step != wordBytes || component.offset != 0 || seen[component.plane])
            return false;
        seen[component.plane] = true;
    }
    return true;
}

bool IsBiPlanar(const AVPixFmtDescriptor& description, int wordBytes) {
    const AVComponentDescriptor &luma = description.comp[0], &cb = description.comp[1],
                                &cr = description.comp[2];
    // Cb has to come first: NV12 passes with Cr one word behind, while NV21 has the pair the other
    // way round and is refused. In P010, with words of two bytes, Cr has offset 2 and step 4.
    return description.nb_components == 3 && luma.plane == 0 && luma.step == wordBytes &&
           cb.plane == 1 && cr.plane == 1 && cb.offset == 0 && cr.offset == wordBytes &&
           cr.step == 2 * wordBytes;
}

bool IsPackedAs(const PackedOrder& order, const AVPixFmtDescriptor& description, int wordBytes) {
    if (order.secondAlpha >= 0) // no such format there
        return false;
    const int components = order.places[kAlpha] < 0 ? 3 : 4;
    if (description.nb_components != components)
        return false;
    for (int index = 0; index < components; ++index) {
        const AVComponentDescriptor& component = description.comp[index];
        // Where a group holds two pixels, luma occurs twice in it and its step is half the group.
        // In YUYV, four samples of a byte each, luma steps by 2 and chroma by 4.
        const int samples = index == 0 && order.pixels == 2 ? order.samples / 2 : order.samples;
        if (component.plane != 0 || component.offset != order.places[size_t(index)] * wordBytes ||
            component.step != samples * wordBytes)
            return false;
    }
    return true;
}

SampleOrder OrderOf(const AVPixFmtDescriptor& description, int wordBytes) {
    if (IsPlanar(description, wordBytes))
        return SampleOrder::Planar;
    if (IsBiPlanar(description, wordBytes))
        return SampleOrder::BiPlanar;
    const bool isRGB = description.flags & AV_PIX_FMT_FLAG_RGB;
    // Positions alone can't tell an RGB order from a Y'CbCr order with the same places, so the
    // flag has to agree as well.
    for (const PackedOrder& order : kPackedOrders)
        if (IsRGBOrder(order.order) == isRGB && IsPackedAs(order, description, wordBytes))
            return order.order;
    return SampleOrder::Unknown;
}

} // namespace

PictureFormat Describe(AVPixelFormat pixelFormat) {
    const AVPixFmtDescriptor* const description = av_pix_fmt_desc_get(pixelFormat);
    // The descriptor is null for values that FFmpeg doesn't know, so that is tested before its
    // flags are read.
    if (!description || description->flags & kForeign || !HasEvenComponents(*description))
        return {};
    const AVComponentDescriptor& first = description->comp[0];
    const bool isBigEndian = description->flags & AV_PIX_FMT_FLAG_BE;
    if (first.depth < 8 || first.depth > 16 || isBigEndian)
        return {};
    PictureFormat format;
    format.bits = uint8_t(first.depth);
    format.isRGB = description->flags & AV_PIX_FMT_FLAG_RGB;
    format.chroma = SamplingOf(*description);
    format.hasAlpha = description->flags & AV_PIX_FMT_FLAG_ALPHA;
    format.isHighEnd = first.shift > 0;
    // The word size is taken from the record, so the depth must be filled in before this call.
    format.order = OrderOf(*description, WordBytes(format));
    const bool isGray = description->nb_components == 1;
    // Gray and missing chroma must go together. This turns away gray with alpha, which has two
    // components, and colour whose sampling SamplingOf didn't find. Samples that don't start at
    // the lowest bit must be shifted by just what WordShift expects, as 10 bits in P010 are by 6.
    if (format.order == SampleOrder::Unknown || isGray != (format.chroma == ChromaSampling::None) ||
        (format.isHighEnd && first.shift != WordShift(format)))
        return {};
    return format;
}

AVPixelFormat FindPixelFormat(const PictureFormat& format) {
    for (const AVPixFmtDescriptor* description = av_pix_fmt_desc_next(nullptr); description;
         description = av_pix_fmt_desc_next(description)) {
        const AVPixelFormat pixelFormat = av_pix_fmt_desc_get_id(description);
        const bool namesRange = std::string_view(description->name).starts_with("yuvj");
        // An Unknown order is ruled out because the empty record would equal what Describe returns
        // for a palette format. The "yuvj" names describe the same record as their "yuv" twins, so
        // they are passed over.
        if (format.order != SampleOrder::Unknown && !namesRange && Describe(pixelFormat) == format)
            return pixelFormat;
    }
    return AV_PIX_FMT_NONE;
}

std::array<int, 4> PlaneNumbers(const PictureFormat& format) {
    // Our R, G, B are planes 0, 1, 2; FFmpeg keeps them in planes 2, 0, 1. Packed RGB has a single
    // plane and needs no exchange.
    if (format.isRGB && format.order == SampleOrder::Planar)
        return {2, 0, 1, 3};
    return {0, 1, 2, 3};
}

} // namespace FFmpegBridge
