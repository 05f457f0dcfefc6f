#include "Kakadu/RegionDecompressor.h"

#include "CodestreamState.h"
#include "Reports.h"

#include <algorithm>
#include <cstring>

namespace kdu_supp {

using namespace kdu_core;

namespace {

constexpr int kMostTableBits = 16;

// What each value of a component becomes. Samples of more than 16 bits lose the lowest ones.
template<typename Sample>
struct SampleTable {
    template<typename Convert>
    SampleTable(const opj_image_comp_t& component, const Convert& convert)
        : shift(std::max(int(component.prec) - kMostTableBits, 0)),
          offset(component.sgnd ? 1 << (int(component.prec) - shift - 1) : 0) {
        const int bits = int(component.prec) - shift;
        values.resize(size_t(1) << bits);
        for (size_t i = 0; i < values.size(); ++i)
            values[i] = convert(uint32_t(i), bits);
    }

    Sample operator[](int32_t sample) const {
        return values[size_t(std::clamp((sample >> shift) + offset, 0, int(values.size()) - 1))];
    }

    int shift;
    int offset;
    std::vector<Sample> values;
};

// Of the component's sample that covers each column or row of a region with another size.
int MapPosition(int position, uint32_t samples, int regionSize) {
    return int(int64_t(position) * samples / regionSize);
}

template<typename Sample>
auto IntegerConversion(int precision, bool keepsWhite) {
    return [=](uint32_t value, int bits) {
        const uint32_t white = (1u << precision) - 1, sourceWhite = (1u << bits) - 1;
        if (keepsWhite)
            return Sample((uint64_t(value) * white + sourceWhite / 2) / sourceWhite);
        if (precision >= bits)
            return Sample(value << (precision - bits));
        const int down = bits - precision;
        return Sample(std::min((value + (1u << (down - 1))) >> down, white));
    };
}

void JoinRow(const int32_t* const planes[4], const int shifts[4], uint32_t kept,
             uint8_t* __restrict to, int count) {
    const int32_t *const first = planes[0], *const second = planes[1], *const third = planes[2],
                         *const fourth = planes[3];
    const int shift0 = shifts[0], shift1 = shifts[1], shift2 = shifts[2], shift3 = shifts[3];
    for (ptrdiff_t x = 0; x < count; ++x) {
        uint32_t pixel;
        std::memcpy(&pixel, to + 4 * x, sizeof(pixel));
        pixel = (pixel & kept) | uint32_t(first[x]) << shift0 | uint32_t(second[x]) << shift1 |
                uint32_t(third[x]) << shift2 | uint32_t(fourth[x]) << shift3;
        std::memcpy(to + 4 * x, &pixel, sizeof(pixel));
    }
}

} // namespace

void kdu_region_decompressor::start(kdu_codestream codestream, const kdu_channel_mapping& mapping,
                                    kdu_thread_env* env) {
    Enter("kdu_region_decompressor::start");
    CountThreads(env);
    for (const int component : mapping.source_components)
        if (component < 0 || component >= codestream.get_num_components())
            ReportError("The codestream has no such component");
    codestream.state()->reader->Decode();
    mCodestream = codestream;
    mComponents = mapping.source_components;
    mKeepsWhite = true;
}

void kdu_region_decompressor::start(kdu_codestream codestream, int component, kdu_thread_env* env) {
    start(codestream, kdu_channel_mapping{{component}}, env);
    mKeepsWhite = false;
}

template<typename Sample, typename Convert>
bool kdu_region_decompressor::Process(Sample* samples, const kdu_pixel_layout& layout,
                                      kdu_dims& region, const Convert& convert) {
    if (!CutRegion(region))
        return false;
    const opj_image_t& image = mCodestream.state()->reader->Decode();
    const kdu_dims whole = mCodestream.get_dims(mComponents.front());
    for (size_t channel = 0; channel < mComponents.size(); ++channel) {
        const opj_image_comp_t& component = image.comps[mComponents[channel]];
        const SampleTable<Sample> table(component, convert);
        const bool hasOwnSize = int(component.w) != whole.width || int(component.h) != whole.height;
        std::vector<int> columns(size_t(hasOwnSize ? region.width : 0));
        for (int x = 0; x < int(columns.size()); ++x)
            columns[size_t(x)] = MapPosition(x, component.w, whole.width);

        Sample* to = samples + layout.channel_offsets[channel];
        for (int y = 0; y < region.height; ++y, to += layout.row_gap) {
            const int row = hasOwnSize ? MapPosition(y, component.h, whole.height) : y;
            const int32_t* const from = component.data + size_t(component.w) * size_t(row);
            const ptrdiff_t gap = layout.pixel_gap;
            if (hasOwnSize)
                for (ptrdiff_t x = 0; x < region.width; ++x)
                    to[x * gap] = table[from[columns[size_t(x)]]];
            else
                for (ptrdiff_t x = 0; x < region.width; ++x)
                    to[x * gap] = table[from[x]];
        }
    }
    region = {};
    return true;
}

bool kdu_region_decompressor::CutRegion(kdu_dims& region) const {
    if (!mCodestream.exists() || region.width <= 0 || region.height <= 0)
        return false;
    const kdu_dims whole = mCodestream.get_dims(mComponents.front());
    region = {std::min(region.width, whole.width), std::min(region.height, whole.height)};
    return true;
}

bool kdu_region_decompressor::HoldsEqualBytes() const {
    if (!mCodestream.exists() || mComponents.size() < 3)
        return false;
    const opj_image_t& image = mCodestream.state()->reader->Decode();
    const opj_image_comp_t& first = image.comps[mComponents.front()];
    return std::ranges::all_of(mComponents, [&](int i) {
        const opj_image_comp_t& component = image.comps[i];
        return component.prec == 8 && !component.sgnd && component.w == first.w &&
               component.h == first.h;
    });
}

// Pixels of four bytes, each written as one word.
bool kdu_region_decompressor::ProcessWords(uint8_t* samples, const kdu_pixel_layout& layout,
                                           kdu_dims& region) {
    if (!CutRegion(region))
        return false;
    const opj_image_t& image = mCodestream.state()->reader->Decode();
    // Three channels leave the fourth byte as it is, and the last one is written twice.
    const int32_t* planes[4];
    int shifts[4];
    uint32_t kept = ~0u;
    for (size_t i = 0; i < 4; ++i) {
        const size_t channel = std::min(i, mComponents.size() - 1);
        planes[i] = image.comps[mComponents[channel]].data;
        shifts[i] = 8 * layout.channel_offsets[channel];
        kept &= ~(0xFFu << shifts[i]);
    }
    const size_t planeWidth = image.comps[mComponents.front()].w;
    for (int y = 0; y < region.height; ++y) {
        JoinRow(planes, shifts, kept, samples + layout.row_gap * y, region.width);
        for (const int32_t*& plane : planes)
            plane += planeWidth;
    }
    region = {};
    return true;
}

bool kdu_region_decompressor::process(uint8_t* samples, const kdu_pixel_layout& layout,
                                      kdu_dims& incomplete_region, int precision_bits) {
    if (layout.pixel_gap == 4 && precision_bits == 8 && HoldsEqualBytes())
        return ProcessWords(samples, layout, incomplete_region);
    return Process(samples, layout, incomplete_region,
                   IntegerConversion<uint8_t>(precision_bits, mKeepsWhite));
}

bool kdu_region_decompressor::process(uint16_t* samples, const kdu_pixel_layout& layout,
                                      kdu_dims& incomplete_region, int precision_bits) {
    return Process(samples, layout, incomplete_region,
                   IntegerConversion<uint16_t>(precision_bits, mKeepsWhite));
}

bool kdu_region_decompressor::process(float* samples, const kdu_pixel_layout& layout,
                                      kdu_dims& incomplete_region, bool is_signed) {
    return Process(samples, layout, incomplete_region, [=](uint32_t value, int bits) {
        const float middle = is_signed ? float(1 << (bits - 1)) : 0;
        return (float(value) - middle) / float((1 << bits) - 1);
    });
}

void kdu_region_decompressor::finish() {
    mCodestream = {};
    mComponents.clear();
}

} // namespace kdu_supp
