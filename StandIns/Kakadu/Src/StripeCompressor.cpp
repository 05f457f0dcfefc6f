#include "Kakadu/StripeCompressor.h"

#include "CodestreamState.h"
#include "ImageWriter.h"
#include "Reports.h"

#include <algorithm>
#include <cmath>

namespace kdu_supp {

using namespace kdu_core;

struct kdu_stripe_compressor::State {
    kdu_codestream codestream;
    int threads;
    ImageOwner image;
    std::vector<uint32_t> rows; // that each component has
};

kdu_stripe_compressor::kdu_stripe_compressor() = default;
kdu_stripe_compressor::~kdu_stripe_compressor() = default;

void kdu_stripe_compressor::start(kdu_codestream codestream, kdu_thread_env* env) {
    Enter("kdu_stripe_compressor::start");
    const int threads = CountThreads(env);
    ImageOwner image = CreateImage(codestream.state()->parameters);
    std::vector<uint32_t> rows(image->numcomps);
    mState.reset(new State{codestream, threads, std::move(image), std::move(rows)});
}

namespace {

template<ptrdiff_t kGap, typename Sample, typename Convert>
void ConvertRow(const Sample* from, int32_t* to, uint32_t count, const Convert& convert,
                ptrdiff_t gap = kGap) {
    const ptrdiff_t step = kGap ? kGap : gap;
    for (ptrdiff_t x = 0; x < ptrdiff_t(count); ++x)
        to[x] = convert(from[x * step]);
}

} // namespace

// convert(component)(sample) gives what the codestream stores.
template<typename Convert, typename Sample>
bool kdu_stripe_compressor::Push(const Sample* samples, const kdu_stripe& stripe,
                                 const Convert& convert) {
    if (!mState)
        ReportError("No image has begun");
    bool needsMore = false;
    for (uint32_t i = 0; i < mState->image->numcomps; ++i) {
        const opj_image_comp_t& component = mState->image->comps[i];
        uint32_t& done = mState->rows[i];
        const auto convertSample = convert(i);
        const uint32_t count = std::min(uint32_t(stripe.heights[i]), component.h - done);
        for (uint32_t y = 0; y < count; ++y) {
            const Sample* const from =
                samples + stripe.offsets[i] + ptrdiff_t(stripe.row_gaps[i]) * ptrdiff_t(y);
            int32_t* const to = component.data + size_t(component.w) * (done + y);
            // The compiler makes vectors of the steps that it knows.
            if (stripe.gaps[i] == 4)
                ConvertRow<4>(from, to, component.w, convertSample);
            else if (stripe.gaps[i] == 2)
                ConvertRow<2>(from, to, component.w, convertSample);
            else
                ConvertRow<0>(from, to, component.w, convertSample, stripe.gaps[i]);
        }
        done += count;
        needsMore |= done < component.h;
    }
    return needsMore;
}

namespace {

// Between numbers of bits, high bits to high bits.
auto MoveBits(int from, int to) {
    const int up = std::max(to - from, 0), down = std::max(from - to, 0);
    return [=](int32_t sample) { return sample << up >> down; };
}

} // namespace

bool kdu_stripe_compressor::push_stripe(const uint8_t* samples, const kdu_stripe& stripe) {
    return Push(samples, stripe,
                [this](uint32_t i) { return MoveBits(8, int(mState->image->comps[i].prec)); });
}

bool kdu_stripe_compressor::push_stripe(const uint16_t* samples, const kdu_stripe& stripe,
                                        const int* precisions) {
    return Push(samples, stripe, [&](uint32_t i) {
        return MoveBits(precisions ? precisions[i] : 16, int(mState->image->comps[i].prec));
    });
}

bool kdu_stripe_compressor::push_stripe(const float* samples, const kdu_stripe& stripe,
                                        const bool* is_signed) {
    return Push(samples, stripe, [&](uint32_t i) {
        const uint32_t bits = mState->image->comps[i].prec;
        const auto white = float((1 << bits) - 1);
        const float offset = is_signed && is_signed[i] ? float(1 << (bits - 1)) : 0;
        return [=](float sample) {
            // Not a number becomes black.
            const float value = std::min(std::max(0.0f, sample * white + offset), white);
            return int32_t(value + 0.5f);
        };
    });
}

bool kdu_stripe_compressor::finish() {
    Enter("kdu_stripe_compressor::finish");
    if (!mState)
        return false;
    const std::unique_ptr<State> state = std::move(mState);
    for (uint32_t i = 0; i < state->image->numcomps; ++i)
        if (state->rows[i] < state->image->comps[i].h)
            return false;
    kdu_codestream::State& codestream = *state->codestream.state();
    const std::vector<uint8_t> bytes =
        EncodeImage(*state->image, codestream.parameters, codestream.maximumBytes, state->threads);
    if (!codestream.target->write(bytes.data(), int(bytes.size())))
        ReportError("The target takes no more bytes");
    return true;
}

void kdu_stripe_compressor::reset() {
    mState.reset();
}

} // namespace kdu_supp
