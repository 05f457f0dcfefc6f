#include "Wendrix/Decoder.h"

#include "GPUDecoder/DeviceDecoders.h"

#include <Dravik/ReleaseRequests.h>

#include <string>
#include <utility>

namespace Wendrix {

namespace {

// Decoding needs the device: this thread gives up what it has of it, and takes as much back.
class ScopedExclusiveAccessRelease {
public:
    explicit ScopedExclusiveAccessRelease(std::shared_ptr<Dravik::Device> device)
        : mDevice(std::move(device)) {
        while (mDevice->CurrentThreadHasExclusiveAccess()) {
            mName = mDevice->GetExclusiveAccessName();
            mDevice->ReleaseExclusiveAccess();
            ++mLevels;
        }
    }
    ~ScopedExclusiveAccessRelease() {
        for (; mLevels > 0; --mLevels)
            mDevice->AcquireExclusiveAccess(mName + "+");
    }
    ScopedExclusiveAccessRelease(const ScopedExclusiveAccessRelease&) = delete;
    ScopedExclusiveAccessRelease& operator=(const ScopedExclusiveAccessRelease&) = delete;

private:
    const std::shared_ptr<Dravik::Device> mDevice;
    std::string mName;
    uint32_t mLevels = 0;
};

} // namespace

Decoder::Decoder(const std::shared_ptr<Dravik::Device>& device)
    : mDevice(device), mRegistration(RegisterDeviceCallback(mDevice)) {}

Decoder::~Decoder() = default;

Decoder::DeviceCallbackRegistration
Decoder::RegisterDeviceCallback(const std::weak_ptr<Dravik::Device>& device) {
    const uint32_t registration = device.lock()->GetReleaseRequests()->Register(
        [device](uint64_t request) { return OnDeviceReleaseRequest(device, request); });
    return {nullptr, [device, registration](void*) {
                if (const std::shared_ptr<Dravik::Device> registrar = device.lock())
                    registrar->GetReleaseRequests()->Remove(registration);
            }};
}

uint64_t Decoder::OnDeviceReleaseRequest(const std::weak_ptr<Dravik::Device>& weakDevice,
                                         uint64_t request) {
    const std::shared_ptr<Dravik::Device> device = weakDevice.lock();
    if (request != Dravik::ReleaseRequests::kEverything || !device)
        return 0;
    std::shared_ptr<Decoder> decoder = GPUDecoder::TakeDeviceDecoder(*device);
    if (!decoder)
        return 0;
    const ScopedExclusiveAccessRelease access(device);
    decoder->TerminateAndFlush();
    decoder.reset(); // may be the last reference, and waits for decoding too
    return 0;
}

} // namespace Wendrix
