/*
 * Turns one ArriRaw frame in host memory into a BGrx picture, using a chain of transforms set up
 * for the CPU platform. BeginDecompression has to succeed first, since it obtains the allocators
 * and the command queue that the later steps share. DecompressPixels then checks its arguments,
 * wraps the bytes with MakeSample, sends the sample through PushThroughChain and writes the
 * resulting floats into the caller's rows with CopyPicture. Refusals are traced and returned as
 * error codes, while a Result thrown by the chain's setup travels on to the caller.
 */
#include "ArriRaw/ArriRawCodec.h"

#include "ArriRaw/ArriRawUtils.h"
#include "Framework/ParallelFor.h"
#include "Framework/Trace.h"
#include "Wendrix/CodecFactory.h"

#include <quoncore/config.h>

#include <algorithm>
#include <cstring>

namespace Wendrix {

using namespace ArriImageSdk;
using quonmediatypes::kPixelFormat_BGrx;

namespace {

constexpr char kTraceCategory[] = "Wendrix";

template<typename... Parts>
CodecErrorType Fail(CodecErrorType answer, const Parts&... parts) {
    constexpr int kLevel = 7;
    Framework::TraceIn(kTraceCategory, kLevel, parts...);
    return answer;
}

// On all processors: a frame of a large sensor takes one of them a millisecond.
void CopyFrame(const void* data, size_t size, void* to) {
    constexpr size_t kPieceBytes = 1 << 20;
    // The division rounds up: 2,500,000 bytes make 3 pieces, the last starting at 2,097,152 and
    // holding 402,848. Without std::min that piece would run past both buffers.
    Framework::ParallelFor((size + kPieceBytes - 1) / kPieceBytes, [&](size_t piece) {
        const size_t start = piece * kPieceBytes;
        std::memcpy(static_cast<std::byte*>(to) + start,
                    static_cast<const std::byte*>(data) + start,
                    std::min(kPieceBytes, size - start));
    });
}

// On all processors: the copy is larger than what they share.
void CopyPicture(const float* source, size_t channels, int width, int height,
                 const Framework::PixelRows& target) {
    constexpr int kPieceRows = 16; // so that no thread waits long for the last one
    const auto copy = channels == 1 ? ArriRawUtils::CopyGrayFloatToRgbaFlipped
                                    : ArriRawUtils::CopyRgbFloatToBgraFlipped;
    // A height of 1080 gives 68 pieces; the last begins at row 1072 and has 8 rows.
    Framework::ParallelFor(size_t((height + kPieceRows - 1) / kPieceRows), [&](size_t piece) {
        const int top = int(piece) * kPieceRows;
        // The offset counts floats and allows for no padding, so the source rows have to lie back
        // to back.
        copy(source + size_t(top) * size_t(width) * channels, width,
             std::min(kPieceRows, height - top), {target.Row(top), target.step});
    });
}

} // namespace

CodecErrorType ArriRawDecompressor::BeginDecompression(int, int, quonmediatypes::PixelFormat,
                                                       const CodecParameters&,
                                                       const quoncore::proplist::PropList&) {
    constexpr uint32_t kDeviceMemory = 0xC0000000, kHostWritten = 0x60000000;
    mCommandQueue = nullptr; // nothing decodes after a failure
    SharedPtr<Platform::IComputeDevice> device;
    const Result found = Platform::deviceManager().device(Platform::Cpu::platformId(), 0, device);
    if (!found)
        return Fail(CodecErrorType::Failed, "No compute device: ", found.msg());
    const Result hasOutput = device->allocator(kDeviceMemory, mOutputAllocator);
    // A refused transfer allocator isn't an error yet: the ordinary one is asked with the same
    // flags, and only its message reaches the trace.
    const Result hasInput = device->transferAllocator(kHostWritten, mInputAllocator)
                                ? Result::success()
                                : device->allocator(kHostWritten, mInputAllocator);
    if (!hasOutput || !hasInput)
        return Fail(CodecErrorType::Failed, "No allocator: ", hasOutput.msg(), hasInput.msg());
    // Fetched last, so that a queue that is set also stands for both allocators; DecompressPixels
    // tests only the queue.
    const Result hasQueue = device->commandQueueProvider(mCommandQueue);
    return hasQueue ? CodecErrorType::None
                    : Fail(CodecErrorType::Failed, "No command queue: ", hasQueue.msg());
}

CodecErrorType ArriRawDecompressor::GetSupportedPixelFormats(PixelFormats& formats) {
    // DecompressPixels refuses every other format, so the two have to change together.
    formats.push_back(kPixelFormat_BGrx);
    return CodecErrorType::None;
}

// The sample is built over a block of the input allocator, so the chain reads a copy instead of
// the caller's buffer.
Result ArriRawDecompressor::MakeSample(const ArriRawFrameDescription& frame, const void* data,
                                       size_t size, SamplePointer& sample) {
    SharedPtr<Platform::IMemoryBlock> block;
    if (const Result allocated = mInputAllocator->allocate(size, block); !allocated)
        return allocated;
    CopyFrame(data, size, block->data());
    return Transform::makeSample(frame.sampleIndex, {frame.numerator, frame.denominator},
                                 frame.metadata, block, sample);
}

// Each output becomes the next input, and sample ends as the last one. After a failure it holds
// whatever the failing transform was given. An empty chain would pass the undeveloped sample off
// as a success, so the caller refuses one beforehand.
Result ArriRawDecompressor::PushThroughChain(const ArriRaw::Chain& chain, SamplePointer& sample) {
    for (const auto& instance : chain) {
        const bool staysOnCpu = instance->outputPlatform() == Platform::Cpu::platformId();
        SamplePointer output;
        const Result pushed =
            instance->push(sample, mCommandQueue, staysOnCpu ? mOutputAllocator : mInputAllocator,
                           mOutputAllocator, output);
        if (!pushed)
            return pushed;
        sample = output;
    }
    return Result::success();
}

CodecErrorType ArriRawDecompressor::DecompressPixels(const void* data, size_t size, int width,
                                                     int height, quonmediatypes::PixelFormat format,
                                                     KPixHand& output, PerFrameSettings settings) {
    constexpr auto kRefused = CodecErrorType::InvalidArgument;
    const auto* const frame = static_cast<const ArriRawFrameDescription*>(settings.data);
    // A size of 0 passes as not given. A block shorter than the struct is refused before any field
    // is read, so the order of the tests below matters.
    const bool isCut = settings.size != 0 && settings.size < sizeof(ArriRawFrameDescription);
    if (!frame || isCut || !frame->isValid || !frame->metadata || !data || size == 0)
        return Fail(kRefused, "No frame, or no valid description of it");
    if (format != kPixelFormat_BGrx)
        return Fail(kRefused, "Unsupported format ", format);
    const auto rows = Framework::FindPixelRows(output, format, width, height);
    if (!rows)
        return Fail(kRefused, "The buffer doesn't hold ", width, " x ", height, " pixels");
    if (!mCommandQueue)
        return Fail(kRefused, "Decompression was not begun");

    ArriRaw::Chain chain;
    try {
        chain = mInitializer.SetupProcessingChain(frame->metadata, frame->settings, uint32_t(width),
                                                  uint32_t(height), Platform::Cpu::platformId());
    } catch (const Result& missing) {
        // Only traced here: the code from Fail is dropped, and the caller has to catch the Result
        // itself.
        Fail(CodecErrorType::Exception, missing.msg());
        throw;
    }
    if (chain.empty())
        return Fail(kRefused, "No processing chain; \"ArriRawInitialize\" tells why");
    SamplePointer sample;
    if (const Result made = MakeSample(*frame, data, size, sample); !made)
        return Fail(kRefused, "No sample: ", made.msg());
    if (const Result pushed = PushThroughChain(chain, sample); !pushed)
        return Fail(kRefused, "Transform Push failed: ", pushed.msg());

    const size_t channels = frame->isSingleChannel ? 1 : 3;
    const auto picture = sample->memory();
    // Whole-number division: 1920 x 1080 takes 8,294,400 bytes a channel, so 24,883,200 bytes give
    // 3. One byte less gives 2 and is refused, while a surplus smaller than a channel passes.
    // CopyPicture relies on this, as it is told no size in bytes.
    if (picture->size() / (size_t(width) * size_t(height) * sizeof(float)) != channels)
        return Fail(kRefused, "The developed sample has ", picture->size(), " bytes, not ",
                    channels, " channels");
    CopyPicture(static_cast<const float*>(picture->data()), channels, width, height, *rows);
    return CodecErrorType::None;
}

namespace {

const quoncore::config::InitializerRegistrar gRegistrar("Wendrix::ArriRawCodec", 10, [] {
    // Each call of the inner lambda makes a new decompressor, with allocators and a queue of its
    // own.
    CodecFactory::RegisterDecompressor(
        CodecType::ArriRaw, [] { return quoncore::allocator::MakeShared<ArriRawDecompressor>(); },
        CodecVendor::Software);
});

} // namespace

} // namespace Wendrix
