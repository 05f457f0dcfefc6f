/*
 * Keeps process-wide switches in atomics, so they can be read and set without a lock, and
 * translates formats and field types to the SDK's numbers.
 */
#include "Pelmora/Pelmora.h"

#include "Pelmora/IVideoFrame.h"

#include <atomic>

namespace Pelmora {

namespace {

std::atomic<bool> sDevicesPresent{false};
enum class Forced { No, Off, On };
std::atomic<Forced> sForced{Forced::No};
std::atomic<bool> sIsArriRawColorManaged{false};

} // namespace

bool IsGPUAccelerationAvailable() {
    // Read once, so that both comparisons see the same state even if another thread changes it.
    const Forced forced = sForced;
    return forced == Forced::No ? sDevicesPresent.load() : forced == Forced::On;
}

void SetGPUDevicesPresent(bool present) {
    sDevicesPresent = present;
}

void ForceGPUAcceleration(std::optional<bool> available) {
    sForced = !available ? Forced::No : *available ? Forced::On : Forced::Off;
}

KrPixelFormat MorlundToSDKPixelFormat(const quonmediatypes::PixelFormat& format) {
    return format.code;
}

quonmediatypes::PixelFormat SDKToMorlundPixelFormat(KrPixelFormat format) {
    // Properties the caller had changed don't survive the way there and back: they are looked up
    // anew from the code.
    return {format, quonmediatypes::LookupPropertiesForName(format)};
}

int32_t MorlundToSDKFieldType(quonmediatypes::FieldType type) {
    return int32_t(type);
}

bool ColorSpaceUtils::IsArriRawColorManaged() {
    return sIsArriRawColorManaged;
}

void ColorSpaceUtils::SetArriRawColorManaged(bool isManaged) {
    sIsArriRawColorManaged = isManaged;
}

} // namespace Pelmora
