#include "DecoderHarness.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>

namespace {

std::atomic<uint64_t> gBlocksOut{0};
std::atomic<uint64_t> gAllocations{0};
std::atomic<uint64_t> gFailFrom{0};
std::atomic<uint64_t> gBytesOut{0};
std::atomic<uint64_t> gLimit{0};

// Each block starts with this.
struct alignas(16) BlockHeader {
    uint64_t size;
    uint32_t kind;
};
constexpr size_t kHeader = sizeof(BlockHeader);

void* Allocate(void*, uint64_t size, uint32_t kind) {
    const uint64_t number = ++gAllocations;
    const uint64_t failFrom = gFailFrom;
    const uint64_t limit = gLimit;
    if ((failFrom != 0 && number >= failFrom) || (limit != 0 && gBytesOut + size > limit))
        return nullptr;
    auto* block = static_cast<uint8_t*>(std::malloc(size + kHeader));
    if (!block)
        return nullptr;
    const BlockHeader header = {size, kind};
    std::memcpy(block, &header, sizeof(header));
    // The library may not rely on clean memory.
    std::memset(block + kHeader, 0xA5, std::min<uint64_t>(size, 1 << 20));
    ++gBlocksOut;
    gBytesOut += size;
    return block + kHeader;
}

void Free(void*, void* block, uint32_t kind) {
    auto* start = static_cast<uint8_t*>(block) - kHeader;
    BlockHeader header;
    std::memcpy(&header, start, sizeof(header));
    if (header.kind != kind)
        std::abort(); // a block went back with another kind than its own
    --gBlocksOut;
    gBytesOut -= header.size;
    std::free(start);
}

} // namespace

CountingMemory::CountingMemory() {
    const JexJPEGAllocatorHooks hooks = {nullptr, Allocate, Free};
    JexJPEGTerminate(); // other files of the program may have given it memory (MallocHooks.h)
    JexJPEGInitialize(&hooks);
}

CountingMemory::~CountingMemory() {
    JexJPEGTerminate();
}

uint64_t CountingMemory::BlocksOut() {
    return gBlocksOut;
}
uint64_t CountingMemory::Allocations() {
    return gAllocations;
}
void CountingMemory::LimitTo(uint64_t bytes) {
    gLimit = bytes;
}
void CountingMemory::FailFrom(uint64_t n) {
    gFailFrom = n == 0 ? 0 : gAllocations + n;
}

Handle::Handle(Bytes stream, const DecodeSettings& settings)
    : mSource{std::move(stream), 0, settings.readerStep} {
    if (settings.buffered && settings.readerStep == UINT32_MAX && settings.scaleMode == 0) {
        const JexJPEGMemorySource source = {mSource.stream.data(), uint32_t(mSource.stream.size())};
        mResult = JexJPEGDecoderCreateFromMemoryScaled(&source, &settings.options,
                                                       settings.tolerant, settings.warningHandler,
                                                       &mDecoder, settings.first, settings.second);
    } else {
        const JexJPEGReader reader = {
            &mSource,
            [](void* context, uint32_t count) {
                auto& source = *static_cast<Source*>(context);
                if (count > source.stream.size() - source.position)
                    return false;
                source.position += count;
                return true;
            },
            [](void* context, void* buffer, uint32_t count, uint32_t* bytesRead) {
                auto& source = *static_cast<Source*>(context);
                *bytesRead = uint32_t(std::min<size_t>(std::min(count, source.step),
                                                       source.stream.size() - source.position));
                std::copy_n(source.stream.data() + source.position, *bytesRead,
                            static_cast<uint8_t*>(buffer));
                source.position += *bytesRead;
                return true;
            },
            nullptr};
        mResult =
            settings.buffered
                ? JexJPEGDecoderCreate(&reader, &settings.options, settings.tolerant,
                                       settings.warningHandler, &mDecoder, settings.scaleMode)
                : JexJPEGDecoderCreateUnbuffered(&reader, &settings.options, settings.tolerant,
                                                 settings.warningHandler, &mDecoder);
    }
    if (mResult != 0)
        return;
    JexJPEGDecodeOptions options;
    JexJPEGDecoderGetOptions(mDecoder, &options);
    JexJPEG::MakeTaskScheduler(&options.taskScheduler, settings.schedulerKind);
    options.threadCount = settings.threadCount;
    options.vectorKernels = settings.vectorKernels;
    options.fastTransform = settings.fastTransform;
    options.parallelRestartIntervals = settings.parallelRestartIntervals;
    JexJPEGDecoderSetOptions(mDecoder, &options);
    JexJPEGDecoderSetUpsampling(mDecoder, settings.upsampling);
    JexJPEGDecoderSetMaxDimensions(mDecoder, settings.maxDimension, settings.maxDimension);
}

DecodedImage Decode(const Bytes& stream, const DecodeSettings& settings) {
    const CountingMemory memory;
    const Handle decoder(stream, settings);
    DecodedImage image;
    image.result = decoder.CreationResult();
    if (image.result != 0)
        return image;
    image.result = JexJPEGDecoderReadHeader(decoder, nullptr, &image.info);
    if (image.result != 0)
        return image;
    const uint32_t eighths = 8 * settings.first / settings.second;
    const uint32_t scale = settings.first == 3 ? eighths : 8 / settings.first;
    image.width = image.info.outputWidth * scale / 8;
    image.height = image.info.outputHeight * scale / 8;
    image.channels = settings.columnStep;

    // Rows have room at their end, and there are some above and below the image.
    constexpr size_t kMargin = 3;
    const size_t rowLength = size_t{image.width} * image.channels;
    const size_t pitch = rowLength + 40;
    Bytes memoryOfImage(pitch * (image.height + 2 * kMargin), settings.background);
    uint8_t* top = memoryOfImage.data() + kMargin * pitch;
    JexJPEGPlaneLayout layout = {};
    layout.columnStep = image.channels;
    layout.rowStep = int64_t(pitch);
    layout.planeCount = 4;
    uint8_t* first = top;
    if (settings.bottomUp && image.height > 0) {
        first = top + (image.height - 1) * pitch;
        layout.rowStep = -layout.rowStep;
    }
    for (uint32_t c = 0; c < std::min(4u, image.channels); ++c)
        layout.planes[c] = first + c;

    if (settings.stripes) {
        image.result = JexJPEGDecoderSetColorType(decoder, settings.colorType);
        uint8_t more = 1;
        while (image.result == 0 &&
               (image.result = JexJPEGDecoderHasMoreRows(decoder, &more)) == 0 && more) {
            JexJPEGStripe stripe = {};
            image.result = JexJPEGDecoderGetStripeInfo(decoder, &stripe);
            JexJPEGPlaneLayout stripeLayout = layout;
            for (uint8_t*& plane : stripeLayout.planes)
                plane += plane ? stripe.firstRow * layout.rowStep : 0;
            if (image.result == 0)
                image.result = JexJPEGDecoderDecodeNextStripe(decoder, &stripeLayout);
        }
    } else {
        image.result = JexJPEGDecoderDecodeScaled(decoder, settings.colorType, &layout,
                                                  settings.first, settings.second);
    }

    for (uint32_t y = 0; y < image.height; ++y) {
        uint8_t* row = top + (settings.bottomUp ? image.height - 1 - y : y) * pitch;
        image.samples.insert(image.samples.end(), row, row + rowLength);
        std::fill_n(row, rowLength, settings.background);
    }
    image.writtenOutside =
        memoryOfImage.size() - uint64_t(std::ranges::count(memoryOfImage, settings.background));
    return image;
}
