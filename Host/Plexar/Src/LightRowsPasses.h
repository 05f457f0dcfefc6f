// What the forms of LightRows have in common. Besides the instructions of Rec709Curve.h, `Lanes`
// has Load, Store and Transpose.
#pragma once

#include "LightRows.h"
#include "Rec709Curve.h"

#include <cstring>

namespace Plexar {

template<typename Lanes>
struct LightRowsForm {
    using Floats = typename Lanes::Floats;
    static constexpr int kPixels = sizeof(Floats) / sizeof(float);

    // The way to planes of one colour and back is cheaper than a curve for the fourth sample.
    template<bool kEncodes>
    static void ChangeBlock(const float* from, bool keepsFourth, float* to) {
        Floats planes[4];
        for (int i = 0; i < 4; ++i)
            planes[i] = Lanes::Load(from + kPixels * i);
        Lanes::Transpose(planes);
        for (int color = 0; color < 3; ++color)
            planes[color] = kEncodes ? Rec709Curve<Lanes>::Encode(planes[color])
                                     : Rec709Curve<Lanes>::Decode(planes[color]);
        if (!keepsFourth)
            planes[3] = Lanes::Spread(1);
        Lanes::Transpose(planes);
        for (int i = 0; i < 4; ++i)
            Lanes::Store(to + kPixels * i, planes[i]);
    }

    template<bool kEncodes>
    static void Change(const float* from, int width, bool keepsFourth, float* to) {
        for (; width >= kPixels; width -= kPixels, from += 4 * kPixels, to += 4 * kPixels)
            ChangeBlock<kEncodes>(from, keepsFourth, to);
        if (width <= 0)
            return;
        float rest[4 * kPixels] = {};
        const size_t bytes = 4 * sizeof(float) * size_t(width);
        std::memcpy(rest, from, bytes);
        ChangeBlock<kEncodes>(rest, keepsFourth, rest);
        std::memcpy(to, rest, bytes);
    }

    static constexpr LightRows kRows{Change<true>, Change<false>};
};

} // namespace Plexar
