#include "CanonRaw/SDKStages.h"

#include "Framework/Failure.h"

#include <quoncore/timer.h>

#include <limits>

namespace Wendrix::CanonRaw {

using Framework::Fail;
using quoncore::allocator::RecycledMemory;
using quoncore::utility::Timer;

namespace {

// Answers the average, which is what support asks for.
int64_t AddTime(std::atomic<int64_t>& total, double milliseconds, int64_t decodes) {
    const auto rounded = int32_t(milliseconds + 0.5);
    return (total += rounded) / std::max<int64_t>(decodes, 1);
}

} // namespace

CodecErrorType DecodeSamples(CanonSDKRuntime& runtime, const RecordedFrame& frame,
                             Memory& samples) {
    using enum CodecErrorType;
    const HeaderPack& pack = frame.pack;
    const CrmImageSettings image = SampleStageImage(frame.image);
    uint32_t width = 0, height = 0;
    if (CrmGetOutImageSize(&image, &width, &height, pack.Data(), pack.Size()) != CRM_OK ||
        width == 0 || height == 0)
        return Fail(kCanonTraceCategory, InvalidArgument, "no size of the samples");
    const uint64_t rowBytes = 2 * (uint64_t(width) + width % 2);
    const uint64_t rows = uint64_t(height) + height % 2;
    if (rowBytes > std::numeric_limits<uint32_t>::max() / rows)
        return Fail(kCanonTraceCategory, InvalidArgument, width, " x ", height, " samples");
    samples = RecycledMemory::Create(rowBytes * rows);
    if (!samples->Data())
        return Fail(kCanonTraceCategory, Failed, "no memory for ", width, " x ", height,
                    " samples");

    auto& statistics = runtime.GetStatistics();
    const int64_t decodes = ++statistics.decodes;
    Timer timer;
    timer.Start();
    {
        const DecodeSlot slot(runtime.Pool());
        if (!slot.IsAdmitted())
            return Fail(kCanonTraceCategory, Failed,
                        "Error: Timeout waiting for decode processRef");
        const CrmDevelopSettings noColors{};
        uint32_t written = 0;
        const CrmStatus status =
            slot.Reference()
                ? CrmGetImage(slot.Reference(), samples->Data(), uint32_t(samples->Size()),
                              &written, 0, 0, uint32_t(rowBytes), CRM_OUTPUT_SAMPLES,
                              frame.data.data(), uint32_t(frame.data.size()), &noColors, &image,
                              pack.Data(), pack.Size())
                : CRM_ERROR_NOT_INITIALIZED;
        if (status != CRM_OK)
            return Fail(kCanonTraceCategory, Failed, "decoding the samples answered ", status);
    }
    timer.Stop();
    const double milliseconds = timer.ElapsedMilliseconds();
    const int64_t average = AddTime(statistics.decodeMilliseconds, milliseconds, decodes);
    WENDRIX_TRACE(6, kCanonTraceCategory,
                  "CanonRaw decode took " << milliseconds << " ms (average " << average << " ms)");
    return None;
}

CodecErrorType Debayer(CanonSDKRuntime& runtime, const RecordedFrame& frame, const Memory& samples,
                       const SDKPixels& pixels, const CrmDevelopSettings& colors,
                       DebayerBuffer& output) {
    Timer timer;
    timer.Start();
    const CrmImageSettings image = DebayerStageImage(frame.image, pixels, output.DeviceKind());
    uint32_t written = 0;
    {
        const std::scoped_lock lock(runtime.DebayerLock());
        const CrmStatus status = CrmGetImage(
            runtime.State().globalReference, output.Address(), output.Size(), &written, pixels.bits,
            pixels.channels, output.RowBytes(), pixels.layout, samples->Data(),
            uint32_t(samples->Size()), &colors, &image, frame.pack.Data(), frame.pack.Size());
        if (!output.FinishDevice(written, status == CRM_OK))
            return Fail(kCanonTraceCategory, CodecErrorType::Failed, "debayering answered ", status,
                        " with ", written, " bytes");
    }
    timer.Stop();
    auto& statistics = runtime.GetStatistics();
    const double milliseconds = timer.ElapsedMilliseconds();
    const int64_t average =
        AddTime(statistics.debayerMilliseconds, milliseconds, statistics.decodes);
    WENDRIX_TRACE(6, kCanonTraceCategory,
                  "CanonRaw debayer took " << milliseconds << " ms (average " << average << " ms)");
    return CodecErrorType::None;
}

} // namespace Wendrix::CanonRaw
