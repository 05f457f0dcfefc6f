#include "GPUDecoder/DeviceDecoders.h"

#include "Framework/Trace.h"
#include "GPUDecoder/DecoderCUDA.h"

#include <quoncore/neverdestroyed.h>

#include <map>
#include <mutex>
#include <utility>

namespace Wendrix {

namespace GPUDecoder {

namespace {

// By the device's identity: a new one may take an old one's place. Nothing is called while the lock
// is held, since decoders wait for others.
struct DeviceDecoders {
    std::mutex mutex;
    std::map<uint64_t, std::shared_ptr<DecoderCUDA>> byIdentity; // null: the device can have none
};

DeviceDecoders& GetDeviceDecoders() {
    static quoncore::NeverDestroyed<DeviceDecoders> decoders;
    return *decoders;
}

std::optional<std::shared_ptr<DecoderCUDA>> FindDeviceDecoder(const Dravik::Device& device) {
    DeviceDecoders& decoders = GetDeviceDecoders();
    const std::scoped_lock lock(decoders.mutex);
    const auto found = decoders.byIdentity.find(device.GetIdentity());
    return found == decoders.byIdentity.end() ? std::nullopt : std::optional(found->second);
}

// The one that another thread has kept meanwhile, else this.
std::shared_ptr<DecoderCUDA> KeepDeviceDecoder(const Dravik::Device& device,
                                               std::shared_ptr<DecoderCUDA> decoder) {
    std::shared_ptr<DecoderCUDA> former; // ends after the lock
    DeviceDecoders& decoders = GetDeviceDecoders();
    const std::scoped_lock lock(decoders.mutex);
    std::shared_ptr<DecoderCUDA>& kept = decoders.byIdentity[device.GetIdentity()];
    if (!kept || kept->IsStopped())
        former = std::exchange(kept, std::move(decoder));
    return kept;
}

} // namespace

std::shared_ptr<Decoder> TakeDeviceDecoder(const Dravik::Device& device) {
    DeviceDecoders& decoders = GetDeviceDecoders();
    const std::scoped_lock lock(decoders.mutex);
    const auto taken = decoders.byIdentity.extract(device.GetIdentity());
    return taken ? taken.mapped() : nullptr;
}

} // namespace GPUDecoder

using namespace GPUDecoder;

std::shared_ptr<Decoder>
Decoder::GetOrCreateDeviceDecoder(const std::shared_ptr<Dravik::Device>& device) {
    if (!IsDecoderAvailable(device) || device->IsShuttingDown()) {
        WENDRIX_TRACE(4, "GPU264Decode",
                      "No decoder: no CUDA device, no driver for it, or the device leaves");
        return nullptr;
    }
    if (const auto known = FindDeviceDecoder(*device); known && *known && !(*known)->IsStopped())
        return *known;
    auto made = std::make_shared<DecoderCUDA>(device);
    const bool isReady = made->Initialize() >= 0;
    const std::shared_ptr<Decoder> kept = KeepDeviceDecoder(*device, isReady ? made : nullptr);
    if (!device->IsShuttingDown())
        return kept;
    // Its release request may have come before there was a decoder to end.
    if (const std::shared_ptr<Decoder> late = TakeDeviceDecoder(*device))
        late->TerminateAndFlush();
    return nullptr;
}

bool Decoder::IsDecoderAvailable(const std::shared_ptr<Dravik::Device>& device) {
    if (!DecoderCUDA::IsAvailable(device))
        return false;
    const auto known = FindDeviceDecoder(*device);
    return !known || *known;
}

bool Decoder::CanDecode(const std::shared_ptr<Dravik::Device>& device,
                        const quonmediatypes::Rect& frame, int64_t frameDuration, uint32_t codec) {
    return DecoderCUDA::CanDecode(device, frame, frameDuration, codec);
}

} // namespace Wendrix
