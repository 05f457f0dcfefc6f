// Frames of a camera for tests. In its own codes they are slopes, which debayering restores.
#pragma once

#include <Samples/Picture.h>
#include <SonyRawSDK/Camera.h>

#include <array>
#include <cstdint>
#include <vector>

constexpr uint32_t kHDType = 628; // of camera type 8
constexpr int kHDWidth = 1920, kHDHeight = 1080;
constexpr uint32_t k2KType = 17; // 2048 x 1080, for cameras whose types the SDK finds

// R, G and B in BT.709 at a place of the picture, from 0 to 1 both ways. Another program made them
// from the camera's codes.
std::array<float, 3> ColorAt(double x, double y);

// Made once for each type.
const std::vector<uint8_t>& Record(uint32_t bitStreamType);

// The largest error of an HD frame's picture, two pixels inside the edge, where white is 1. `part`
// is how many pixels of the camera became one.
double LargestError(const Samples::Picture& picture, int part);
