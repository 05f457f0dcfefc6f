// Frames of a camera for tests. In its own codes they are slopes, which debayering restores.
#pragma once

#include "Wendrix/ArriRaw.h"

#include <ArriImageSDK/Camera.h>

#include <array>
#include <cstdint>
#include <vector>

inline constexpr int kWidth = 162, kHeight = 92;

extern const ArriImageSdk::CameraSettings kUncompressed12, kUncompressed13, kHde12, kHde12Reverse,
    kHde13;

struct Recording {
    std::vector<uint8_t> bytes;
    Wendrix::ArriRawFrameDescription description;
};

Recording Record(const ArriImageSdk::CameraSettings& camera, int width = kWidth,
                 int height = kHeight);

// R, G and B at a place of the picture, from 0 to 1 both ways: the camera's codes, and Rec. 709,
// which another program made of them.
std::array<float, 3> CodesAt(double x, double y);
std::array<float, 3> ColorAt(double x, double y);
