// Any options, in any order of calls. The input's bytes choose, one after the other; behind the
// last one come zeros. Whatever was reported as written must be a stream that the strict decoder
// reads.
#include "DecoderHarness.h"
#include <Require.h>

#include "JexJPEG/Functions.h"

#include <algorithm>
#include <iterator>

using namespace JexJPEG;

namespace {

class Choices {
public:
    Choices(const uint8_t* data, size_t size) : mNext(data), mEnd(data + size) {}

    bool IsEmpty() const { return mNext == mEnd; }
    uint8_t Byte() { return IsEmpty() ? 0 : *mNext++; }
    uint32_t Below(uint32_t limit) { return (Byte() * 256u + Byte()) % limit; }
    template<class T, size_t N>
    T OneOf(const T (&values)[N]) {
        return values[Byte() % N];
    }
    bool Yes() { return Byte() & 1; }
    // Mostly what is wanted.
    bool Rarely() { return Byte() > 240; }

private:
    const uint8_t* mNext;
    const uint8_t* mEnd;
};

void ChooseHuffmanLists(Choices& choices, uint8_t (&counts)[4][16], uint8_t (&symbols)[4][256],
                        uint8_t (&selector)[4], uint8_t& tableCount, bool isDC) {
    tableCount = choices.Rarely() ? choices.Byte() : 2;
    for (int t = 0; t < 2; ++t) {
        counts[t][isDC ? 3 : 7] = uint8_t(isDC ? 12 : 162);
        for (int i = 0; i < 162; ++i)
            symbols[t][i] = uint8_t(isDC    ? i
                                    : i < 2 ? 0xF0 * i
                                            : (i - 2) / 10 * 16 + (i - 2) % 10 + 1);
        if (choices.Rarely())
            counts[t][choices.Byte() % 16] = choices.Byte();
        if (choices.Rarely())
            symbols[t][choices.Byte() % 12] = choices.Byte();
    }
    for (uint8_t& number : selector)
        number = choices.Rarely() ? choices.Byte() : choices.Yes();
}

EncoderOptions ChooseOptions(Choices& choices) {
    constexpr uint32_t kMethods[] = {0,   1,   3,   6,   7,   11,  12,  101,
                                     101, 101, 401, 402, 403, 501, 501, 13};
    constexpr uint8_t kFactors[] = {1, 1, 1, 1, 2, 2, 2, 4, 3, 0};
    EncoderOptions options = {};
    options.method = choices.OneOf(kMethods);
    options.codingMode = choices.Byte() % 9;
    options.huffmanMode = choices.Byte() % 6;
    for (int c = 0; c < 4; ++c) {
        options.customHorizontal[c] = options.scaledTables.horizontal[c] = choices.OneOf(kFactors);
        options.customVertical[c] = options.scaledTables.vertical[c] = choices.OneOf(kFactors);
        options.customTableOfComponent[c] = uint8_t(choices.Rarely() ? choices.Byte() : c);
        std::ranges::fill(options.customTables[c], std::max<uint16_t>(choices.Byte(), 1));
        options.customTables[c][choices.Byte() % 64] = uint16_t(choices.Below(260));
    }
    options.scaledTables.scale = float(choices.Byte()) / 16;
    options.scaledTables.compress = float(choices.Byte()) / 64;
    options.scaledTables.flags = choices.Byte();
    options.scaledTables.maxValue = uint16_t(choices.Below(UINT16_MAX));
    if (options.huffmanMode == kCustomHuffman) {
        ChooseHuffmanLists(choices, options.dcCounts, options.dcSymbols, options.dcSelector,
                           options.dcTableCount, true);
        ChooseHuffmanLists(choices, options.acCounts, options.acSymbols, options.acSelector,
                           options.acTableCount, false);
    }
    return options;
}

// Caller memory with room for the image as pixels or as blocks, wherever a band begins.
struct Source {
    Source(Choices& choices, const JexJPEGImageInfo& info)
        : rowLength(4 * (info.outputWidth + 32u)), rowCount(2 * info.outputHeight + 64u) {
        const uint8_t step = choices.Byte(), noise = choices.Byte();
        samples.resize(size_t{rowLength} * rowCount + 4);
        uint32_t random = step;
        for (size_t i = 0; i < samples.size(); ++i) {
            random = random * 1664525 + 1013904223;
            samples[i] = uint8_t(i * step / 64 + (random >> 24) * noise / 256);
        }
        layout = {{}, choices.Yes() ? 1u : 4u, int64_t{rowLength}, 4};
        for (uint32_t c = 0; c < 4; ++c)
            layout.planes[c] = samples.data() + (layout.columnStep == 4 ? c : 0);
    }

    uint32_t rowLength, rowCount;
    Bytes samples;
    JexJPEGPlaneLayout layout;
};

struct Session {
    Bytes stream;
    uint32_t finishCalls = 0;
    uint32_t writesLeft = UINT32_MAX;
    uint32_t readsLeft = UINT32_MAX;
    const Source* source = nullptr;
};

const JexJPEGWriter MakeWriter(Session& session) {
    return {&session,
            [](void* context, const void* data, uint32_t size, uint8_t) {
                Session& to = *static_cast<Session*>(context);
                Require(size > 0, "an empty write");
                if (to.writesLeft-- == 0)
                    return false;
                const auto* first = static_cast<const uint8_t*>(data);
                to.stream.insert(to.stream.end(), first, first + size);
                return true;
            },
            [](void* context) { ++static_cast<Session*>(context)->finishCalls; }};
}

const JexJPEGTiledContentReader MakeReader(Session& session) {
    return {&session, nullptr,
            [](void* context, JexJPEGStripe, JexJPEGPlaneLayout* layout) {
                Session& from = *static_cast<Session*>(context);
                *layout = from.source->layout;
                return from.readsLeft-- > 0;
            },
            nullptr};
}

void SetParameters(Choices& choices, JexJPEGEncoder* encoder) {
    constexpr uint32_t kThreadCounts[] = {0, 1, 2, 3, 8, 1000000, UINT32_MAX};
    EncoderParameters parameters = {.threadCount = choices.OneOf(kThreadCounts),
                                    .useSimd = choices.Yes(),
                                    .simdLevel = uint8_t(choices.Byte() % 3),
                                    .reserved = uint8_t(choices.Rarely()),
                                    .deadZone = choices.Yes()};
    if (choices.Yes())
        MakeTaskScheduler(&parameters.taskScheduler, choices.Yes() ? 0 : 3);
    JexJPEGEncoderSetParameters(encoder, &parameters);
}

void TakeStep(Choices& choices, JexJPEGEncoder* encoder, const JexJPEGImageInfo& info,
              Session& session, Bytes& preview) {
    const Source& source = *session.source;
    const JexJPEGStripe band = {uint16_t(choices.Rarely() ? choices.Byte() : 0),
                                uint16_t(choices.Rarely()), uint16_t(choices.Below(301)),
                                info.outputWidth};
    switch (choices.Byte() % 12) {
    case 0:
        SetParameters(choices, encoder);
        break;
    case 1:
        JexJPEGEncoderSetMode(encoder, choices.Byte() % 8);
        break;
    case 2: {
        const JexJPEGMarkerSegment segment = {source.samples.data(), uint16_t(choices.Below(100)),
                                              uint8_t(choices.Yes() ? 30 : choices.Byte() % 13)};
        JexJPEGEncoderWriteMarkerSegment(encoder, &segment);
        break;
    }
    case 3:
        JexJPEGEncoderWriteBytes(encoder, "\xFF\xFE\0\3x", 5);
        break;
    case 4: {
        JexJPEGPlaneLayout planes = {{}, 4, info.outputWidth * 4, 4};
        for (uint32_t c = 0; c < 4; ++c)
            planes.planes[c] = preview.data() + c;
        JexJPEGEncoderSetPreviewPlanes(encoder, &planes);
        break;
    }
    case 5:
        JexJPEGEncoderEncodeToMemory(encoder, &info, &source.layout);
        break;
    case 6: {
        const JexJPEGTiledContentReader reader = MakeReader(session);
        session.readsLeft = choices.Rarely() ? choices.Byte() % 4 : UINT32_MAX;
        JexJPEGEncoderEncodeImage(encoder, &info, &reader);
        break;
    }
    case 7:
        JexJPEGEncoderBeginEncode(encoder, &info);
        break;
    default: {
        JexJPEGStripe encoded = {};
        JexJPEGEncoderGetBandInfo(encoder, band, &encoded);
        Require(encoded.firstRow + encoded.rowCount <= info.outputHeight, "rows below the image");
        JexJPEGEncoderEncodeFromContentReader(encoder, band, &source.layout);
    }
    }
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    constexpr uint32_t kColorTypes[] = {1, 1, 2, 4, 7, 7, 8, 3};
    Choices choices(data, size);
    const EncoderOptions options = ChooseOptions(choices);
    const JexJPEGImageInfo info = {uint16_t(choices.Below(301)), uint16_t(choices.Below(301)),
                                   uint8_t(choices.Byte() % 6), choices.OneOf(kColorTypes)};
    const uint32_t variant = choices.Rarely() ? choices.Byte() % 4 : 0;
    const Source source(choices, info);
    Bytes preview(size_t{info.outputWidth} * info.outputHeight * 4 + 4);
    Session session;
    session.source = &source;
    if (choices.Rarely())
        session.writesLeft = choices.Byte() % 8;
    const uint8_t failingAllocation = choices.Rarely() ? choices.Byte() : 0;
    {
        const CountingMemory memory;
        CountingMemory::FailFrom(failingAllocation);
        const JexJPEGWriter writer = MakeWriter(session);
        JexJPEGEncoder* encoder = nullptr;
        if (JexJPEGEncoderCreate(&writer, &options, &encoder, variant) == 0)
            while (!choices.IsEmpty())
                TakeStep(choices, encoder, info, session, preview);
        JexJPEGEncoderDestroy(encoder);
        CountingMemory::FailFrom(0);
        Require(CountingMemory::BlocksOut() == 0, "memory was kept");
    }
    Require(session.finishCalls <= 1, "finished twice");
    if (session.finishCalls == 1 && variant != kEncodeBlocksWithoutTables) {
        const DecodedImage image = Decode(session.stream, {});
        Require(image.result == 0, "the decoder refuses the stream");
        Require(image.width == info.outputWidth && image.height == info.outputHeight,
                "another size");
    }
    return 0;
}
