// Compressed frames into GPU frames: the SDK decodes into memory of the device, and a kernel makes
// the colours.
#pragma once

#include "SonyRAW/SonyRAWDecoder.h"

#include <Dravik/Device.h>
#include <Dravik/Kernel.h>
#include <Dravik/Texture.h>
#include <Tarvel/Frames.h>

#include <memory>
#include <mutex>

namespace Wendrix::SonyRaw {

// What all frames of a device share. Decoder, texture and kernels serve one frame at a time: the
// lock is held from the decode to the launch.
struct DeviceDecoder {
    explicit DeviceDecoder(const std::shared_ptr<Dravik::Device>& device);
    ~DeviceDecoder();
    DeviceDecoder(const DeviceDecoder&) = delete;
    DeviceDecoder& operator=(const DeviceDecoder&) = delete;

    const std::shared_ptr<Dravik::ReleaseRequests> requests; // of the device; may be empty
    const uint32_t registration;                             // with them

    std::mutex lock;
    SonyRAWDecoder decoder;
    Dravik::Texture table;
    std::shared_ptr<const Dravik::Kernel> convert;
    std::shared_ptr<const Dravik::Kernel> convertWithMatrix;
};

// Made with the first frame of the device, and kept until the device leaves or Terminate. One that
// is made for a device that leaves isn't kept. Without a device any of them will do; if there is
// none, the new one isn't kept either.
std::shared_ptr<DeviceDecoder> GetDecoderForDevice(const std::shared_ptr<Dravik::Device>& device);

bool QueryRendererSupport(const quoncore::utility::Guid& renderer);

// Answers as Inc/Wendrix/SonyRaw.h says, before the device is done: the target's event tells when.
// Throws quoncore::config::NullPtrException for a target without the interfaces of a GPU frame. The
// parameters may be null.
int32_t ConvertToGPUFrame(const SonyRawDecodeParams* params, const Tarvel::VideoFrameRef& target);

} // namespace Wendrix::SonyRaw
