// The pictures that a transform hands out: slices of texture arrays.
#pragma once

#include "VideoType.h"

#include <Direct3D11/D3D11.h>
#include <FFmpegBridge/Picture.h>

#include <functional>
#include <memory>
#include <vector>

namespace MediaFoundation {

// Writes a picture. Called at most once, by whoever wants to see it first.
using PictureWriter = std::function<bool(const FFmpegBridge::PictureTarget& target)>;

// One thread at a time; samples may be released by any.
class TexturePool {
public:
    TexturePool(COM::Ref<ID3D11Device> device, const VideoType& type);

    // A sample whose slice is free again when it is released. There are as many textures as samples
    // need.
    HRESULT MakeSample(PictureWriter writer, COM::Ref<IMFSample>& sample);

    struct Array;

private:
    HRESULT AddArray();

    const COM::Ref<ID3D11Device> mDevice;
    const VideoType mType;
    std::vector<std::shared_ptr<Array>> mArrays;
};

// Of samples that a pool has made; both are empty for others.
std::optional<VideoType> FindType(IMFSample& sample);
// Finishes the picture, which may fail.
std::optional<FFmpegBridge::PictureView> FindPicture(IMFSample& sample);

} // namespace MediaFoundation
