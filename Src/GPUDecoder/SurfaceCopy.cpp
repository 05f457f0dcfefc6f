#include "GPUDecoder/SurfaceCopy.h"

#include "Hardware/KernelArguments.h"

#include <Dravik/CommandQueue.h>
#include <Dravik/PictureLayout.h>
#include <Tarvel/GPUFrames.h>

#include <utility>

namespace Wendrix::GPUDecoder {

namespace {

constexpr int32_t kWordBytes = 4;

bool IsGood(const DecoderLibrary& library, CUvideodecoder decoder, int picture) {
    if (!library.cuvidGetDecodeStatus) // an old driver
        return true;
    CUVIDGETDECODESTATUS status{};
    return library.cuvidGetDecodeStatus(decoder, picture, &status) == CUDA_SUCCESS &&
           status.decodeStatus != cuvidDecodeStatus_Error;
}

int32_t SetCopyKernelArguments(const std::shared_ptr<Dravik::KernelArguments>& arguments,
                               const MappedSurface& surface, const void* target, int32_t words,
                               int32_t lumaRows, int32_t rows) {
    const uint64_t source = surface.GetAddress();
    int32_t status = arguments->Push(&source, sizeof(source), alignof(uint64_t));
    SetGPUKernelArgument(arguments, status, surface.GetPitch() / kWordBytes);
    SetGPUKernelArgument(arguments, status, uint32_t(lumaRows));
    if (status >= 0)
        status = arguments->Push(&target, sizeof(target), alignof(const void*));
    for (const int32_t value : {words, rows, 0})
        SetGPUKernelArgument(arguments, status, uint32_t(value));
    return status < 0 ? status : arguments->Finish();
}

} // namespace

MappedSurface::MappedSurface(std::shared_ptr<const DecoderLibrary> library,
                             std::shared_ptr<CUvideodecoder_st> decoder,
                             const CUVIDPARSERDISPINFO& picture)
    : mLibrary(std::move(library)), mDecoder(std::move(decoder)) {
    CUVIDPROCPARAMS parameters{.progressive_frame = picture.progressive_frame,
                               .top_field_first = picture.top_field_first,
                               .unpaired_field = picture.repeat_first_field == -1};
    if (mLibrary->cuvidMapVideoFrame64(mDecoder.get(), picture.picture_index, &mAddress, &mPitch,
                                       &parameters) != CUDA_SUCCESS)
        mAddress = 0;
    // The driver knows how decoding went once the picture is mapped.
    mIsDecoded = mAddress != 0 && IsGood(*mLibrary, mDecoder.get(), picture.picture_index);
}

MappedSurface::~MappedSurface() {
    if (mAddress != 0)
        mLibrary->cuvidUnmapVideoFrame64(mDecoder.get(), mAddress);
}

int32_t CopySurfaceToFrame(const std::shared_ptr<Dravik::Device>& device,
                           const MappedSurface& surface, const Tarvel::VideoFrameRef& frame) {
    const auto kernel = Dravik::LoadKernel(device, "PixelFormatConvert_NV12", "CopyNV12_Kernel");
    if (!kernel)
        return Tarvel::kResult_Failed;
    const quonmediatypes::Rect bounds = frame->GetBounds();
    const Dravik::PictureLayout layout =
        Dravik::GetPictureLayout(frame->GetPixelFormat(), bounds.right, bounds.bottom);
    const int32_t words = layout.rowBytes / kWordBytes;
    const int32_t rows = layout.lumaRows + layout.lumaRows / 2;
    const void* const target =
        quoncore::classref::Query<Tarvel::IGPUVideoFrameMemoryAccess>(frame)->GetDeviceAddress();

    Dravik::CommandQueue& queue = device->GetCommandQueue();
    const auto arguments = queue.MakeArguments(kernel, 12);
    const int32_t status =
        SetCopyKernelArguments(arguments, surface, target, words, layout.lumaRows, rows);
    return status < 0
               ? status
               : queue.Enqueue(kernel, arguments, Dravik::MakeLaunchGrid(*device, words, rows));
}

} // namespace Wendrix::GPUDecoder
