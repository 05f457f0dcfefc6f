// The members of the RGB family in each of their forms.
#include "Stores/RgbStores.h"

#include "Syntax/Macroblock.h"
#include "Syntax/PixelFormats.h"

namespace ProResDecoder {
namespace {

template<const RgbStores& Stores, RgbKernels RgbStores::*Layout, PixelStore* RgbKernels::*Store>
void CallStore(uint8_t* dst, const int16_t* blocks, int32_t dstStride, int32_t rows,
               const uint8_t* alpha, uint32_t alphaStride, uint32_t matrix, const uint8_t* table) {
    (Stores.*Layout.*Store)(dst, blocks, dstStride, rows, alpha, alphaStride, matrix, table);
}

template<const RgbStores& Stores, RgbKernels RgbStores::*Layout>
void CallConverter(const uint8_t* src, int32_t srcStride, const uint8_t* alpha, int32_t alphaStride,
                   uint8_t* dst, int32_t dstStride, int32_t width, int32_t rows, uint32_t matrix,
                   const uint8_t* table) {
    (Stores.*Layout)
        .convertRows(src, srcStride, alpha, alphaStride, dst, dstStride, width, rows, matrix,
                     table);
}

template<const RgbStores& Stores, RgbKernels RgbStores::*Layout>
constexpr StoreMember MakeStore(uint32_t format, bool alpha) {
    return {format,
            ProResCodec::kChroma444,
            0,
            0,
            alpha,
            true,
            CallStore<Stores, Layout, &RgbKernels::store>,
            CallStore<Stores, Layout, &RgbKernels::alignedStore>};
}

using namespace ProResPixelFormat;

template<const RgbStores& Stores>
constexpr StoreMember kStores[] = {
    MakeStore<Stores, &RgbStores::argbAlpha>(kArgb8, true),
    MakeStore<Stores, &RgbStores::argb>(kArgb8, false),
    MakeStore<Stores, &RgbStores::bgraAlpha>(kBGRA, true),
    MakeStore<Stores, &RgbStores::bgra>(kBGRA, false),
    MakeStore<Stores, &RgbStores::b64aAlpha>(kB64a, true),
    MakeStore<Stores, &RgbStores::b64a>(kB64a, false),
    MakeStore<Stores, &RgbStores::r10k>(kR10k, false),
    MakeStore<Stores, &RgbStores::r210>(kR210, false),
    MakeStore<Stores, &RgbStores::n302>(kN302, false),
};

template<const RgbStores& Stores>
constexpr RowConverterMember kRowConverters[] = {
    {kArgb8, true, CallConverter<Stores, &RgbStores::argbAlpha>},
    {kArgb8, false, CallConverter<Stores, &RgbStores::argb>},
    {kBGRA, true, CallConverter<Stores, &RgbStores::bgraAlpha>},
    {kBGRA, false, CallConverter<Stores, &RgbStores::bgra>},
    {kB64a, true, CallConverter<Stores, &RgbStores::b64aAlpha>},
    {kB64a, false, CallConverter<Stores, &RgbStores::b64a>},
    {kR10k, false, CallConverter<Stores, &RgbStores::r10k>},
    {kR210, false, CallConverter<Stores, &RgbStores::r210>},
    {kN302, false, CallConverter<Stores, &RgbStores::n302>},
};

} // namespace

std::span<const StoreMember> SelectRgbStores(Processor::InstructionSet instructionSet) {
    if (instructionSet == Processor::InstructionSet::AVX2)
        return kStores<kRgbStoresAVX2>;
    return kStores<kRgbStoresSSE2>;
}

std::span<const RowConverterMember>
SelectRgbRowConverters(Processor::InstructionSet instructionSet) {
    if (instructionSet == Processor::InstructionSet::AVX2)
        return Processor::HasFastAVX512() ? kRgbRowConvertersAVX512
                                          : kRowConverters<kRgbStoresAVX2>;
    return kRowConverters<kRgbStoresSSE2>;
}

} // namespace ProResDecoder
