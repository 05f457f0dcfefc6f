// The numbers that Sony's cameras and SDK have for recording formats.
#pragma once

#include <cstdint>
#include <optional>

namespace Wendrix::SonyRaw {

inline constexpr uint32_t kDefaultBitStreamType = 97; // 3840 x 2160

// Cameras whose bit-stream type follows from the size of the image; of others the SDK knows it.
bool HasTypesBySize(uint32_t cameraType);

// Empty for sizes that these cameras don't record.
std::optional<uint32_t> FindBitStreamType(uint32_t cameraType, uint32_t width, uint32_t height);

// The width of full-size pictures, for types that the SDK finds; 0 for unknown ones.
int32_t NativeWidthOf(uint32_t bitStreamType);

// The width of a whole family of types, below which the SDK is told that pictures are smaller; 0
// where there is none.
int32_t FamilyWidthOf(uint32_t bitStreamType);

} // namespace Wendrix::SonyRaw
