/*
 * Enqueues the fill of a frame that has no picture to show. NV12 frames of CUDA devices go to a
 * kernel of their own, which isn't given the colour; the others go to the general colour fill.
 */
#include "GPUDecoder/FailureFill.h"

#include "Hardware/KernelArguments.h"

#include <Dravik/CommandQueue.h>
#include <Dravik/Fill.h>
#include <Dravik/PictureLayout.h>
#include <Tarvel/GPUFrames.h>

namespace Wendrix::GPUDecoder {

using namespace quonmediatypes;

namespace {

int32_t FillNV12(const std::shared_ptr<Dravik::Device>& device, const void* address,
                 const PixelFormat& format, const Dravik::PictureLayout& layout) {
    const auto kernel = Dravik::LoadKernel(device, "PixelFormatConvert_NV12", "NV12FillFail");
    if (!kernel)
        return Tarvel::kResult_Failed;
    // One item for each two bytes of a row, over the luma rows and half as many chroma rows: 1920
    // bytes and 1080 luma rows give a grid of 960 by 1620.
    const int32_t pairs = layout.rowBytes / 2;
    const int32_t rows = layout.lumaRows + layout.lumaRows / 2;
    const bool hasBytes = format.Depth() != SampleDepth::Bits16;

    Dravik::CommandQueue& queue = device->GetCommandQueue();
    const auto arguments = queue.MakeArguments(kernel, 20);
    // The order is the kernel's: first the address, then five values of 32 bits.
    int32_t status = arguments->Push(&address, sizeof(address), alignof(const void*));
    for (const int32_t value : {layout.rowBytes, int32_t(hasBytes), pairs, layout.lumaRows, rows})
        SetGPUKernelArgument(arguments, status, uint32_t(value));
    // After a failed push neither Finish nor the launch happens, and the caller gets the negative
    // status.
    if (status >= 0)
        status = arguments->Finish();
    return status < 0
               ? status
               : queue.Enqueue(kernel, arguments, Dravik::MakeLaunchGrid(*device, pairs, rows));
}

} // namespace

int32_t FillFrame(const std::shared_ptr<Dravik::Device>& device, const Tarvel::VideoFrameRef& frame,
                  const std::array<float, 4>& color) {
    void* const address =
        quoncore::classref::Query<Tarvel::IGPUVideoFrameMemoryAccess>(frame)->GetDeviceAddress();
    const Rect bounds = frame->GetBounds();
    const PixelFormat format = frame->GetPixelFormat();
    if (device->GetFramework() == Dravik::DeviceFramework::CUDA &&
        GetSampleLayout(format) == SampleLayout::NV12)
        return FillNV12(device, address, format,
                        Dravik::GetPictureLayout(format, bounds.right, bounds.bottom));

    // The general fill needs the distance between rows, which this interface tells.
    const auto rows = quoncore::classref::Query<Tarvel::IVideoFrame2DPixelMemoryAccess>(frame);
    if (!rows)
        return Tarvel::kResult_Failed;
    return Dravik::FillWithColor(device, address, rows->GetRowBytes(), format, 0, 0, bounds.right,
                                 bounds.bottom, color);
}

} // namespace Wendrix::GPUDecoder
