/*
 * Converts single pixels between gamma-coded RGBA and the bytes of any host format, slowly and
 * plainly, to compare faster code with. Set takes a pixel through linear light, the luma and
 * chroma matrix and premultiplication, and Get undoes these steps in reverse. Both ask Find where
 * the four samples of a pixel lie, then leave range, depth and byte order to SetSample and
 * GetSample. Samples travel in the order V, U, Y, A or B, G, R, A, so index 2 is luma or red and
 * index 3 is alpha; all four functions depend on that.
 */
#include "TestSupport/ReferencePicture.h"

#include <cmath>
#include <cstring>

using namespace quonmediatypes;
using enum SampleLayout;

namespace {

// Marks a sample that the layout does not store. Only alpha is ever missing.
constexpr size_t kNowhere = size_t(-1);

int GetBits(SampleLayout layout) {
    switch (layout) {
    case RGB10:
    case YUYV10:
    case V210:
    case P010:
        return 10;
    case BGRA15:
    case ARGB15:
        // Stored in 16 bits, but white is 32768 and not a power of two less one.
        return 15;
    case BGRA16:
    case VUYA16:
    case AYUV16:
    case P216:
        return 16;
    case BGRA32F:
    case VUYA32F:
    case UYVY32F:
        return 32;
    default:
        return 8;
    }
}

struct Weights {
    double red, blue;
};

// Green is what remains to 1. The table is indexed by the value of the matrix enumeration, so its
// order matters.
Weights GetWeights(const PixelFormat& format) {
    constexpr Weights kWeights[] = {
        {0.299, 0.114}, {0.2126, 0.0722}, {0.2627, 0.0593}, {0.2627, 0.0593}};
    return kWeights[int(format.Matrix())];
}

double Decode709(double value) {
    // Undoes Encode709. The branches meet where 0.018 * 4.5 = 0.081; a coded 0.5 gives about 0.26
    // of light.
    return value < 0.081 ? value / 4.5 : std::pow((value + 0.099) / 1.099, 1 / 0.45);
}
double Encode709(double light) {
    return light < 0.018 ? light * 4.5 : 1.099 * std::pow(light, 0.45) - 0.099;
}

} // namespace

double GetStep(const PixelFormat& format) {
    const int bits = GetBits(GetSampleLayout(format));
    // Video range spreads 0 to 1 over fewer codes, 219 of 256 for 8-bit luma. The factor 0.85 lies
    // just below that ratio, so the step comes out slightly too large rather than too small:
    // 0.0046 against 0.0039 for full range.
    return bits == 32 ? 1e-5 : 1 / (std::exp2(bits) * (format.IsVideoRange() ? 0.85 : 1));
}

ReferencePicture::ReferencePicture(const PixelFormat& format, int width, int height)
    : mFormat(format), mLayout(GetSampleLayout(format)), mHeight(height),
      mRowBytes(UncompressedPixelFormatRowBytes(format, width)),
      mMemory(PixelFormatSize(format, width, height)) {}

std::array<ReferencePicture::Place, 4> ReferencePicture::Find(int x, int y) const {
    const size_t row = size_t(mFormat.IsBottomRowFirst() ? mHeight - 1 - y : y) * size_t(mRowBytes);
    // Whole bytes for a sample: 1 for 8 bits, 2 for 10, 15 and 16, 4 for floats. The layouts with
    // three samples in a word do not use it.
    const size_t size = size_t(GetBits(mLayout) + 7) / 8;
    const size_t column = size_t(x);
    const size_t pair = column / 2;
    // The order tells, for each of the four channels, which sample of the group holds it.
    const auto packed = [&](size_t start, std::array<size_t, 4> order) {
        std::array<Place, 4> places;
        for (size_t i = 0; i < 4; ++i)
            places[i] = {order[i] == kNowhere ? kNowhere : start + order[i] * size};
        return places;
    };
    const bool interlaced = (mFormat.properties >> 15 & 15) == 13;
    const size_t half = size_t(std::min(interlaced ? y / 4 * 2 + y % 2 : y / 2, (mHeight - 1) / 2));
    const size_t chroma = size_t(mRowBytes) * size_t(mHeight);
    switch (mLayout) {
    case ARGB8:
    case ARGB15:
    case AYUV16:
        return packed(row + column * 4 * size, {3, 2, 1, 0});
    case RGB10:
        return {
            {{row + column * 4, 2}, {row + column * 4, 12}, {row + column * 4, 22}, {kNowhere}}};
    case UYVY8:
    case UYVY32F:
        // Two pixels share U and V and have a luma sample each. For x = 3 the pair is 1 and luma
        // is sample 3 of its group.
        return packed(row + pair * 4 * size, {2, 0, 1 + 2 * (column % 2), kNowhere});
    case YUYV8:
    case YUYV10:
        return packed(row + pair * 4 * size, {3, 1, 2 * (column % 2), kNowhere});
    case V210: {
        // The samples of six pixels in a row: U Y V Y U Y V Y U Y V Y.
        const auto place = [&](size_t index) {
            // Three samples to a word of 4 bytes, lowest bits first, and 16 bytes for six pixels.
            return Place{row + column / 6 * 16 + index / 3 * 4, int(index % 3) * 10};
        };
        // Each pair takes four samples. For x = 3 this is 4, so U is sample 4, V is 6 and luma is
        // 7, which lies in word 2 at bit 10.
        const size_t first = column % 6 / 2 * 4;
        return {{place(first + 2), place(first), place(first + 1 + column % 2 * 2), {kNowhere}}};
    }
    case NV12:
    case P010:
    case P216: {
        // P216 has a chroma row for each line, the other two share one between lines. U comes
        // before V.
        const size_t uv = chroma + (mLayout == P216 ? size_t(y) : half) * size_t(mRowBytes);
        return {{{uv + (pair * 2 + 1) * size},
                 {uv + pair * 2 * size},
                 {row + column * size},
                 {kNowhere}}};
    }
    case YV12: {
        // The V plane comes first and U follows. Their rows are half as long as those of luma, and
        // an odd height rounds up: 5 lines have 3 chroma rows.
        const size_t v = chroma + half * size_t(mRowBytes / 2) + pair;
        const size_t plane = size_t(mHeight + 1) / 2 * size_t(mRowBytes / 2);
        return {{{v}, {v + plane}, {row + column}, {kNowhere}}};
    }
    default:
        return packed(row + column * 4 * size, {0, 1, 2, 3});
    }
}

double ReferencePicture::GetSample(const Place& place, int channel) const {
    // A format without alpha is opaque.
    if (place.offset == kNowhere)
        return 1;
    const uint8_t* at = &mMemory[place.offset];
    const int bits = GetBits(mLayout);
    double value = at[0];
    if (mLayout == RGB10)
        value = (uint32_t(at[0]) << 24 | at[1] << 16 | at[2] << 8 | at[3]) >> place.shift & 1023;
    else if (mLayout == V210)
        value = (uint32_t(at[3]) << 24 | at[2] << 16 | at[1] << 8 | at[0]) >> place.shift & 1023;
    else if (bits == 32) {
        float sample;
        std::memcpy(&sample, at, 4);
        // Floats hold the value itself, with chroma around 0, so range and white do not apply.
        return sample;
    } else if (bits > 8)
        value = (at[0] | at[1] << 8) >> (bits == 10 ? 6 : 0);

    const double white = bits == 15 ? 32768 : std::exp2(bits) - 1;
    if (!mFormat.IsYCbCr() || channel == 3)
        return value / white;
    // Scales the 8-bit range limits to the depth. At 10 bits it is 4, so luma 940 gives (235 - 16)
    // / 219 = 1, and chroma 960 gives (960 - 512) / 896 = 0.5.
    const double step = std::exp2(bits - 8);
    if (channel == 2)
        return mFormat.IsVideoRange() ? (value / step - 16) / 219 : value / white;
    return (value - 128 * step) / (mFormat.IsVideoRange() ? 224 * step : white);
}

void ReferencePicture::SetSample(const Place& place, int channel, double value) {
    if (place.offset == kNowhere)
        return;
    uint8_t* at = &mMemory[place.offset];
    const int bits = GetBits(mLayout);
    if (bits == 32) {
        const float sample = float(value);
        std::memcpy(at, &sample, 4);
        return;
    }
    const double white = bits == 15 ? 32768 : std::exp2(bits) - 1;
    const double step = std::exp2(bits - 8);
    if (!mFormat.IsYCbCr() || channel == 3)
        value *= white;
    else if (channel == 2)
        value = mFormat.IsVideoRange() ? (value * 219 + 16) * step : value * white;
    else
        value = value * (mFormat.IsVideoRange() ? 224 * step : white) + 128 * step;
    // Clamping comes before rounding, so colours out of range cannot spill into neighbouring bits.
    // Floats returned above and keep such values.
    const uint32_t sample = uint32_t(std::lround(std::fmin(std::fmax(value, 0), white)));

    // Three samples share the word, so it is read, only the ten bits of this one are replaced, and
    // it is written back in the same byte order.
    if (mLayout == RGB10 || mLayout == V210) {
        const bool bigEndian = mLayout == RGB10;
        uint32_t word = 0;
        for (int i = 0; i < 4; ++i)
            word |= uint32_t(at[i]) << 8 * (bigEndian ? 3 - i : i);
        word = (word & ~(1023u << place.shift)) | sample << place.shift;
        for (int i = 0; i < 4; ++i)
            at[i] = uint8_t(word >> 8 * (bigEndian ? 3 - i : i));
    } else if (bits > 8) {
        const uint32_t word = sample << (bits == 10 ? 6 : 0);
        at[0] = uint8_t(word);
        at[1] = uint8_t(word >> 8);
    } else {
        at[0] = uint8_t(sample);
    }
}

void ReferencePicture::Set(int x, int y, const Pixel& pixel) {
    auto [red, green, blue, alpha] = pixel;
    // Light has to be linear before luma is taken and alpha multiplied in, since Get undoes this
    // step last.
    if (mFormat.IsLinearLight()) {
        red = Decode709(red);
        green = Decode709(green);
        blue = Decode709(blue);
    }
    std::array<double, 4> samples{blue, green, red, alpha};
    if (mFormat.IsYCbCr()) {
        const auto [r, b] = GetWeights(mFormat);
        const double luma = r * red + (1 - r - b) * green + b * blue;
        // The divisors bring chroma to -0.5 to 0.5: pure red with r = 0.2126 gives 0.7874 / 1.5748
        // = 0.5.
        samples = {(red - luma) / (2 - 2 * r), (blue - luma) / (2 - 2 * b), luma, alpha};
    }
    if (mFormat.HasAlpha() && mFormat.Alpha() == AlphaType::Premultiplied)
        for (int i = 0; i < 3; ++i)
            samples[i] *= alpha;
    const auto places = Find(x, y);
    for (int i = 0; i < 4; ++i)
        SetSample(places[i], i, samples[i]);
}

Pixel ReferencePicture::Get(int x, int y) const {
    const auto places = Find(x, y);
    std::array<double, 4> samples;
    for (int i = 0; i < 4; ++i)
        samples[i] = GetSample(places[i], i);
    if (mFormat.HasAlpha() && mFormat.Alpha() == AlphaType::Premultiplied)
        for (int i = 0; i < 3; ++i)
            samples[i] /= samples[3];
    // For Y'CbCr these names hold chroma and luma at first; the block below replaces all three.
    auto [blue, green, red, alpha] = samples;
    if (mFormat.IsYCbCr()) {
        const auto [r, b] = GetWeights(mFormat);
        const double luma = samples[2];
        red = luma + (2 - 2 * r) * samples[0];
        blue = luma + (2 - 2 * b) * samples[1];
        // Solves the luma equation of Set for green, so red and blue have to be known before.
        green = (luma - r * red - b * blue) / (1 - r - b);
    }
    if (mFormat.IsLinearLight()) {
        red = Encode709(red);
        green = Encode709(green);
        blue = Encode709(blue);
    }
    return {red, green, blue, alpha};
}
