// The members of the RGB family, and the choice of their forms.
#include "Stores/RgbStores.h"

#include "Syntax/Macroblock.h"
#include "Syntax/PixelFormats.h"
#include <Processor/InstructionSet.h>

namespace ProResDecoder {
namespace {

const RgbStores& ChosenStores() {
    static const RgbStores& chosen =
        Processor::AvailableInstructionSet() == Processor::InstructionSet::AVX2 ? kRgbStoresAVX2
                                                                                : kRgbStoresSSE2;
    return chosen;
}

template<RgbKernels RgbStores::*Layout, PixelStore* RgbKernels::*Store>
void CallStore(uint8_t* dst, const int16_t* blocks, int32_t dstStride, int32_t rows,
               const uint8_t* alpha, uint32_t alphaStride, uint32_t matrix, const uint8_t* table) {
    (ChosenStores().*Layout.*Store)(dst, blocks, dstStride, rows, alpha, alphaStride, matrix,
                                    table);
}

template<RgbKernels RgbStores::*Layout>
void CallConverter(const uint8_t* src, int32_t srcStride, const uint8_t* alpha, int32_t alphaStride,
                   uint8_t* dst, int32_t dstStride, int32_t width, int32_t rows, uint32_t matrix,
                   const uint8_t* table) {
    (ChosenStores().*Layout)
        .convertRows(src, srcStride, alpha, alphaStride, dst, dstStride, width, rows, matrix,
                     table);
}

template<RgbKernels RgbStores::*Layout>
constexpr StoreMember MakeStore(uint32_t format, bool alpha) {
    return {format,
            ProResCodec::kChroma444,
            0,
            0,
            alpha,
            true,
            CallStore<Layout, &RgbKernels::store>,
            CallStore<Layout, &RgbKernels::alignedStore>};
}

using namespace ProResPixelFormat;

constexpr StoreMember kStores[] = {
    MakeStore<&RgbStores::argbAlpha>(kArgb8, true), MakeStore<&RgbStores::argb>(kArgb8, false),
    MakeStore<&RgbStores::bgraAlpha>(kBGRA, true),  MakeStore<&RgbStores::bgra>(kBGRA, false),
    MakeStore<&RgbStores::b64aAlpha>(kB64a, true),  MakeStore<&RgbStores::b64a>(kB64a, false),
    MakeStore<&RgbStores::r10k>(kR10k, false),      MakeStore<&RgbStores::r210>(kR210, false),
    MakeStore<&RgbStores::n302>(kN302, false),
};

constexpr RowConverterMember kRowConverters[] = {
    {kArgb8, true, CallConverter<&RgbStores::argbAlpha>},
    {kArgb8, false, CallConverter<&RgbStores::argb>},
    {kBGRA, true, CallConverter<&RgbStores::bgraAlpha>},
    {kBGRA, false, CallConverter<&RgbStores::bgra>},
    {kB64a, true, CallConverter<&RgbStores::b64aAlpha>},
    {kB64a, false, CallConverter<&RgbStores::b64a>},
    {kR10k, false, CallConverter<&RgbStores::r10k>},
    {kR210, false, CallConverter<&RgbStores::r210>},
    {kN302, false, CallConverter<&RgbStores::n302>},
};

} // namespace

constinit const std::span<const StoreMember> kRgbStores = kStores;
constinit const std::span<const RowConverterMember> kRgbRowConverters = kRowConverters;

} // namespace ProResDecoder
