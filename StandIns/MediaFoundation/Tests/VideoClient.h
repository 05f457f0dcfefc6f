// Decodes as a program does: a decoder by its class, a device manager, types as they are offered.
#pragma once

#include "Start.h"

#include <Direct3D11/Machine.h>
#include <FFmpegBridge/Picture.h>

#include <utility>
#include <vector>

using Bytes = std::vector<uint8_t>;

struct Output {
    HRESULT result = S_OK;
    COM::Ref<IMFSample> sample;
};

Output Fetch(IMFTransform& transform);

// A transform on this device.
COM::Ref<IMFTransform> CreateOnDevice(const GUID& classId, ID3D11Device* device);

// The first type that is offered.
HRESULT TakeOfferedType(IMFTransform& transform);

// The sample's picture without padding, as a program reads it from the texture.
struct ReadPicture {
    FFmpegBridge::PictureFormat format;
    int width = 0, height = 0;
    Bytes bytes;
    uint32_t slice = 0;

    FFmpegBridge::PictureView View();
};
ReadPicture Read(IMFSample& sample);
