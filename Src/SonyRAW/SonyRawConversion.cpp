#include "SonyRAW/SonyRawConversion.h"

#include "Framework/Trace.h"
#include "Framework/VideoFrames.h"
#include "Wendrix/GPURenderers.h"

#include <Dravik/CommandQueue.h>
#include <Dravik/DeviceMemory.h>
#include <Dravik/ReleaseRequests.h>
#include <quoncore/codeprofiler.h>
#include <quoncore/exceptions.h>
#include <quoncore/neverdestroyed.h>
#include <Tarvel/GPUFrames.h>

#include <cstring>
#include <limits>
#include <map>
#include <optional>
#include <utility>

namespace Wendrix::SonyRaw {

using Dravik::DeviceFramework;
using quoncore::classref::Query;
using quoncore::utility::Guid;
using namespace quonmediatypes;

namespace {

constexpr char kTraceCategory[] = "SonyRawGPUDecoder";
constexpr char kProgram[] = "SonyRaw";
constexpr int32_t kResult_OtherFramework = int32_t(0xa00f000e);

using DevicePointer = std::shared_ptr<Dravik::Device>;
using MemoryPointer = std::shared_ptr<void>;

using Decoders = std::map<uint64_t, std::shared_ptr<DeviceDecoder>>; // by the device's identity

std::mutex gDecodersMutex;
quoncore::NeverDestroyed<Decoders> gDecoders;

std::mutex gSupportMutex;
quoncore::NeverDestroyed<std::map<Guid, bool>> gSupport; // by renderer; empty until somebody asks

// The device leaves.
void DropDecoder(uint64_t identity) {
    Decoders::node_type dropped; // ends after the lock
    const std::scoped_lock lock(gDecodersMutex);
    dropped = gDecoders->extract(identity);
}

// The number of the registration; 0 without a device.
uint32_t RegisterReleaseRequest(const DevicePointer& device) {
    if (!device)
        return 0;
    return device->GetReleaseRequests()->Register(
        [identity = device->GetIdentity()](uint64_t request) -> uint64_t {
            if (request == Dravik::ReleaseRequests::kEverything)
                DropDecoder(identity);
            return 0;
        });
}

template<typename... Parts>
int32_t Fail(int32_t answer, const Parts&... parts) {
    constexpr int kLevel = 5;
    Framework::TraceIn(kTraceCategory, kLevel, parts...);
    return answer;
}

bool IsComplete(const SonyRawDecodeParams* params) {
    return params && params->compressedSample && params->compressedSample->Data() &&
           params->lutValues;
}

// Decodes into new memory of the device.
int32_t Decode(SonyRAWDecoder& decoder, const DevicePointer& device,
               const SonyRawDecodeParams& params, const Rect& bounds, MemoryPointer& pixels) {
    constexpr uint64_t kPixelBytes = 8;
    const uint64_t bytes = uint64_t(bounds.right) * uint64_t(bounds.bottom) * kPixelBytes;
    if (bytes > std::numeric_limits<uint32_t>::max())
        return Fail(Tarvel::kResult_Failed, "a picture of ", bytes, " bytes");
    const auto decodeTo = [&](void* address) {
        const CodecErrorType answer = decoder.DecodeIntoBuffer(
            params, bounds.right, bounds.bottom, {.pixels = address, .size = uint32_t(bytes)});
        return answer == CodecErrorType::None ? Tarvel::kResult_Success
                                              : Tarvel::kResult_Failed; // which it has traced
    };

    if (device->GetFramework() == DeviceFramework::OpenCL) {
        pixels = Dravik::AllocateDeviceMemory(device, bytes);
        return pixels ? decodeTo(pixels.get())
                      : Fail(Tarvel::kResult_NoMemory, "no device memory for ", bytes, " bytes");
    }
    const auto memory = std::make_shared<Dravik::ScopedRecordedHostMemory>(device, bytes);
    if (const int32_t mapped = memory->Map(); mapped < 0)
        return Fail(mapped, "no device memory for ", bytes, " bytes");
    const int32_t decoded = decodeTo(memory->GetHostAddress());
    const int32_t unmapped = memory->Unmap();
    pixels = MemoryPointer(memory, memory->GetDeviceAddress());
    if (decoded < 0 || unmapped >= 0)
        return decoded;
    return Fail(unmapped, "the device doesn't take the memory back: ", unmapped);
}

// The table in device memory, a value in the first of each texel's four floats.
int32_t BindTable(DeviceDecoder& shared, const DevicePointer& device,
                  const SonyRawDecodeParams& params, MemoryPointer& table) {
    constexpr size_t kTexelBytes = 16;
    constexpr uint32_t kTexels = 65536, kRows = 4, kColumns = kTexels / kRows;
    constexpr int32_t kAssetType = 2, kClamp = 1, kLinear = 1;
    const auto fill = [&params](void* address, size_t size) {
        std::memset(address, 0, size);
        for (size_t i = 0; i < kTexels; ++i)
            std::memcpy(static_cast<std::byte*>(address) + i * kTexelBytes, params.lutValues + i,
                        sizeof(uint32_t));
    };
    const auto allocate = [](const DevicePointer& owner, size_t size) {
        return Dravik::AllocateDeviceMemory(owner, size);
    };
    const int32_t loaded = Dravik::LoadDeviceMemory(device, fill, table, kTexels * kTexelBytes,
                                                    kAssetType, params.lutId, allocate);
    if (loaded < 0 || !table)
        return Fail(Tarvel::kResult_NoMemory, "no device memory for the look-up table");
    if (!shared.table)
        shared.table = Dravik::LoadTexture(device, kProgram, "inLUT", kClamp, kLinear, 0);
    const int32_t bound =
        Dravik::BindTexture(device, shared.table, table, 0, kColumns * kTexelBytes, kColumns, kRows,
                            kPixelFormat_BGrx, 0);
    return bound < 0 ? Fail(bound, "the look-up table isn't bound: ", bound) : bound;
}

const std::shared_ptr<const Dravik::Kernel>&
LoadKernel(DeviceDecoder& shared, const DevicePointer& device, bool usesMatrix) {
    auto& kernel = usesMatrix ? shared.convertWithMatrix : shared.convert;
    if (!kernel)
        kernel = Dravik::LoadKernel(device, kProgram,
                                    usesMatrix ? "SonyRaw_ConvertKernel_WithMatrix"
                                               : "SonyRaw_ConvertKernel");
    return kernel;
}

// Where the kernel writes: four floats or half floats a pixel.
struct Destination {
    void* address;
    int32_t rowPixels; // from a row to the next
    bool isHalfFloat;
};

std::optional<Destination> FindDestination(const Tarvel::VideoFrameRef& target) {
    constexpr uint32_t kHalfFloat = 3; // among the depths of formats
    const auto rows = Query<Tarvel::IVideoFrame2DPixelMemoryAccess>(target);
    const auto memory = Query<Tarvel::IGPUVideoFrameMemoryAccess>(target);
    const bool isHalfFloat = (target->GetPixelFormat().properties >> 1 & 7) == kHalfFloat;
    const int32_t pixelBytes = isHalfFloat ? 8 : 16, rowBytes = rows->GetRowBytes();
    const Rect bounds = target->GetBounds();
    if (int32_t(rows->GetBytesPerPixel()) != pixelBytes || rowBytes / pixelBytes < bounds.right ||
        memory->GetSize() < size_t(rowBytes) * size_t(bounds.bottom))
        return std::nullopt;
    return Destination{memory->GetDeviceAddress(), rowBytes / pixelBytes, isHalfFloat};
}

void PushArguments(Dravik::KernelArguments& arguments, const SonyRawDecodeParams& params,
                   const MemoryPointer& pixels, const Dravik::Texture& table,
                   const Destination& destination, const Rect& bounds) {
    constexpr int32_t kHalfFloats = 0, kOtherSamples = 1;
    const auto push = [&arguments](auto... values) {
        (arguments.Push(&values, sizeof(values), alignof(decltype(values))), ...);
    };
    arguments.PushBuffer(pixels.get());
    arguments.PushTexture(table);
    arguments.PushBuffer(destination.address);
    push(bounds.right, kOtherSamples);
    push(destination.rowPixels, destination.isHalfFloat ? kHalfFloats : kOtherSamples);
    push(bounds.right, bounds.bottom, int32_t(1));
    push(params.kernelValue0, params.kernelValue1, params.kernelValue2, params.kernelValue3);
    if (params.useMatrix)
        for (size_t row = 0; row < params.matrix.size(); row += 3) {
            struct alignas(16) MatrixRow {
                float values[4];
            };
            const float* const values = &params.matrix[row];
            push(MatrixRow{{values[0], values[1], values[2], 0}});
        }
    push(params.kernelValue4, params.kernelValue5);
}

int32_t Convert(const SonyRawDecodeParams* params, const Tarvel::VideoFrameRef& target) {
    const auto completion = QueryCompletionEventFrame(target);
    const DevicePointer device = completion->GetDevice();
    if (!device || !IsComplete(params))
        return Fail(Tarvel::kResult_Failed, "no device, or parameters without sample or table");
    if (device->GetFramework() != DeviceFramework::CUDA &&
        device->GetFramework() != DeviceFramework::OpenCL)
        return Fail(kResult_OtherFramework, "a device of framework ", int(device->GetFramework()));
    const Rect bounds = target->GetBounds();
    const auto destination = FindDestination(target);
    if (!destination)
        return Fail(Tarvel::kResult_Failed, "no GPU frame of floats: ", target->GetPixelFormat());

    std::optional<Dravik::ScopedReservation> reservation; // a device that leaves waits for the end
    if (!device->IsShuttingDown()) // else it would also wait for all who are refused
        reservation.emplace(device);
    if (device->IsShuttingDown())
        return Fail(Tarvel::kResult_Failed, "the device leaves");
    const auto shared = GetDecoderForDevice(device);
    const std::scoped_lock lock(shared->lock);
    MemoryPointer pixels, table;
    if (const int32_t decoded = Decode(shared->decoder, device, *params, bounds, pixels);
        decoded < 0)
        return decoded;
    if (const int32_t bound = BindTable(*shared, device, *params, table); bound < 0)
        return bound;

    Dravik::CommandQueue& queue = device->GetCommandQueue();
    const auto& kernel = LoadKernel(*shared, device, params->useMatrix);
    constexpr size_t kMostArguments = 19;
    const auto arguments = queue.MakeArguments(kernel, kMostArguments);
    PushArguments(*arguments, *params, pixels, shared->table, *destination, bounds);
    if (const int32_t launched = queue.Enqueue(
            kernel, arguments, Dravik::MakeLaunchGrid(*device, bounds.right, bounds.bottom));
        launched < 0)
        return Fail(Tarvel::kResult_Failed, "the launch answered ", launched);

    const auto event = queue.RecordEvent();
    completion->SetEvent(event);
    Dravik::AddEventPoll(device, event, [pixels, table, target] {}); // the kernel still uses them
    return Tarvel::kResult_Success;
}

} // namespace

DeviceDecoder::DeviceDecoder(const DevicePointer& device)
    : requests(device ? device->GetReleaseRequests() : nullptr),
      registration(RegisterReleaseRequest(device)), decoder(device) {}

DeviceDecoder::~DeviceDecoder() {
    if (requests)
        requests->Remove(registration);
}

std::shared_ptr<DeviceDecoder> GetDecoderForDevice(const DevicePointer& device) {
    const std::scoped_lock lock(gDecodersMutex);
    if (!device)
        return gDecoders->empty() ? std::make_shared<DeviceDecoder>(nullptr)
                                  : gDecoders->begin()->second;
    if (const auto known = gDecoders->find(device->GetIdentity());
        known != gDecoders->end() && known->second->decoder.HasSDK())
        return known->second;
    auto made = std::make_shared<DeviceDecoder>(device);
    // Asked behind the registration: a device that begins to leave now has its request answered.
    if (!device->IsShuttingDown())
        (*gDecoders)[device->GetIdentity()] = made;
    return made;
}

void Terminate() {
    {
        const std::scoped_lock lock(gSupportMutex);
        gSupport->clear(); // the next session may find another card
    }
    Decoders decoders; // end after the lock
    const std::scoped_lock lock(gDecodersMutex);
    decoders.swap(*gDecoders);
}

bool QueryRendererSupport(const Guid& renderer) {
    const auto shared = GetDecoderForDevice(nullptr);
    const std::scoped_lock lock(shared->lock);
    return shared->decoder.QueryGPUDecodeSupport(renderer);
}

int32_t ConvertToGPUFrame(const SonyRawDecodeParams* params, const Tarvel::VideoFrameRef& target) {
    constexpr int kTraceLevel = 7, kVolume = 6;
    WENDRIX_TRACE(kTraceLevel, kTraceCategory, "Harware resident Frame to GPU Frame");
    static quoncore::debug::ProfileDataLog& log =
        quoncore::debug::CodeProfilerManager::Instance().CreateNewProfileDataLog(
            "SonyRawGPUDecoder::ConvertToGPUFrame", kVolume);
    const quoncore::debug::CodeProfiler profiler(log);
    try {
        return Convert(params, target);
    } catch (const quoncore::config::NullPtrException&) {
        throw;
    } catch (const std::exception& exception) {
        quoncore::debug::DoSimpleAssert(
            "SonyRawVideoFrame", __LINE__, "Wendrix::SonyRawVideoFrame::ConvertToGPUVideoFrameImpl",
            "false", std::string("exception thrown by SonyRaw decode: ") + exception.what());
        return Tarvel::kResult_Failed;
    }
}

} // namespace Wendrix::SonyRaw

namespace Wendrix {

using quoncore::utility::Guid;

bool IsSonyRawGPUDecodeAvailable(const Guid& renderer) {
    const std::scoped_lock lock(SonyRaw::gSupportMutex);
    std::map<Guid, bool>& support = *SonyRaw::gSupport;
    if (support.empty())
        for (const Guid& asked :
             {kRenderer_OpenCL, kRenderer_CUDA, kRenderer_Metal, kRenderer_Fourth})
            support[asked] = SonyRaw::QueryRendererSupport(asked);
    const auto answer = support.find(renderer);
    return answer != support.end() && answer->second;
}

} // namespace Wendrix
