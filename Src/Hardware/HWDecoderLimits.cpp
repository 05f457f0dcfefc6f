#include "Wendrix/HWDecoderLimits.h"

#include "Framework/Trace.h"
#include "Hardware/HWDecoderSlot.h"
#include "Hardware/HWDevices.h"
#include "Wendrix/FeatureSwitches.h"

#include <algorithm>
#include <atomic>
#include <iterator>
#include <utility>

namespace Wendrix {

using Dravik::DeviceVendor;

namespace {

// By vendor 0 to 5, HD and UHD. Constant-initialised: a registrar of another file may ask first.
constinit std::atomic<int32_t> gCounts[6][2] = {};

std::atomic<int32_t>* CountOf(CodecVendor vendor, bool isUHD) {
    return uint32_t(vendor) < std::size(gCounts) ? &gCounts[uint32_t(vendor)][isUHD] : nullptr;
}

bool TryAdd(CodecVendor vendor, bool isUHD, int64_t limit, int amount) {
    std::atomic<int32_t>* count = CountOf(vendor, isUHD);
    if (!count)
        return false;
    int32_t current = count->load();
    do {
        if (current >= limit)
            return false;
    } while (!count->compare_exchange_weak(current, current + amount));
    return true;
}

void Subtract(CodecVendor vendor, bool isUHD, int amount) {
    std::atomic<int32_t>* count = CountOf(vendor, isUHD);
    if (!count)
        return;
    int32_t current = count->load();
    while (current > 0 && !count->compare_exchange_weak(current, std::max(current - amount, 0)))
        ;
}

int AMDLimit(uint64_t memorySize) {
    constexpr uint64_t kGiB = uint64_t(1) << 30;
    const bool isIncreased = IncreaseAMDDecoderInstanceLimit();
    if (isIncreased && memorySize >= 6 * kGiB)
        return 8;
    if (!isIncreased && memorySize > 6 * kGiB)
        return 4;
    return memorySize > 4 * kGiB ? 3 : 2;
}

} // namespace

bool IsUHDResolution(int width, int height) {
    return width >= 3840 || height >= 3840;
}

int GetHWDecoderCount(CodecVendor vendor, bool isUHD) {
    const std::atomic<int32_t>* count = CountOf(vendor, isUHD);
    return count ? count->load() : 0;
}

bool CheckInstanceLimit(bool isUHD, CodecVendor vendor, int uhdLimit, int hdLimit) {
    const std::atomic<int32_t>* count = CountOf(vendor, isUHD);
    return count && count->load() < (isUHD ? uhdLimit : hdLimit);
}

bool TryIncrementHWDecoderCount(CodecVendor vendor, bool isUHD, uint32_t uhdLimit,
                                uint32_t hdLimit) {
    return TryAdd(vendor, isUHD, int32_t(isUHD ? uhdLimit : hdLimit), 1);
}

void IncrementHWDecoderCount(CodecVendor vendor, bool isUHD) {
    if (std::atomic<int32_t>* count = CountOf(vendor, isUHD))
        ++*count;
}

void DecrementHWDecoderCount(CodecVendor vendor, bool isUHD) {
    Subtract(vendor, isUHD, 1);
}

int GetMaxNumberOfUHDInstanceToUse(CodecVendor vendor) {
    constexpr DeviceVendor kUnnamedVendor = DeviceVendor(8);
    constexpr DeviceVendor kDeviceVendors[] = {DeviceVendor::NVIDIA, DeviceVendor::Intel,
                                               DeviceVendor::AMD};
    const DeviceVendor deviceVendor = uint32_t(vendor) < std::size(kDeviceVendors)
                                          ? kDeviceVendors[uint32_t(vendor)]
                                          : kUnnamedVendor;
    if (vendor == CodecVendor::Reserved4 || vendor == CodecVendor::Software ||
        !IsHardwareDriverAvailable(deviceVendor)) {
        WENDRIX_TRACE(6, "EnableH264Acceleration",
                      "GetMaxNumberOfUHDInstanceToUse Invalid Codec Vendor");
        return 0;
    }
    const auto device = Hardware::FindFirstUsableDevice(deviceVendor);
    if (!device)
        return 0;
    switch (vendor) {
    case CodecVendor::NVIDIA:
    case CodecVendor::Intel:
    case CodecVendor::MediaFoundation:
        return 8;
    case CodecVendor::AMD:
        return AMDLimit(device->GetMemorySize());
    default:
        return 0;
    }
}

namespace Hardware {

std::optional<HWDecoderSlot> HWDecoderSlot::TryTake(CodecVendor vendor, bool isUHD, int limit,
                                                    int amount) {
    if (!TryAdd(vendor, isUHD, limit, amount))
        return std::nullopt;
    return HWDecoderSlot(vendor, isUHD, amount);
}

HWDecoderSlot HWDecoderSlot::Take(CodecVendor vendor, bool isUHD, int amount) {
    if (std::atomic<int32_t>* count = CountOf(vendor, isUHD))
        *count += amount;
    return HWDecoderSlot(vendor, isUHD, amount);
}

HWDecoderSlot::HWDecoderSlot(HWDecoderSlot&& other) noexcept {
    *this = std::move(other);
}

HWDecoderSlot& HWDecoderSlot::operator=(HWDecoderSlot&& other) noexcept {
    if (this != &other) {
        Release();
        mVendor = other.mVendor;
        mIsUHD = other.mIsUHD;
        mAmount = std::exchange(other.mAmount, 0);
    }
    return *this;
}

void HWDecoderSlot::Release() {
    Subtract(mVendor, mIsUHD, std::exchange(mAmount, 0));
}

} // namespace Hardware

} // namespace Wendrix
