// Decoders on a graphics card that answer at once with a frame, and bring its picture later.
//
// A host hands over a group of H.264 pictures in one frame (Tarvel::CreateCompressedVideoFrame) and
// asks for one of them. The rest of the group goes into the device's cache, so that playing on
// needs no further decoding.
#pragma once

#include "Wendrix/Export.h"

#include <Dravik/Device.h>
#include <quoncore/guid.h>
#include <quonmediatypes/MediaTypes.h>
#include <Tarvel/Frames.h>

#include <array>
#include <cstdint>
#include <memory>
#include <type_traits>

namespace Wendrix {

// Begins the memory of a source frame. The group follows as an Annex B stream, with its parameter
// sets.
struct DecodeSourceHeader {
    std::array<uint8_t, 16> unused{};
    int64_t firstFrameNumber = 0;   // of the key picture; those shown before it don't count
    uint32_t isVideoRange = 0;      // bit 0 counts
    uint32_t isBT709 = 0;           // bit 0 counts; else BT.601
    quoncore::utility::Guid source; // names the video: all its groups have the same
    uint64_t payloadSize = 0;       // bytes of the stream
};
static_assert(sizeof(DecodeSourceHeader) == 56 && std::is_trivially_copyable_v<DecodeSourceHeader>);

// Belongs to one device and doesn't keep it alive. Any thread may call. Decoding needs the device's
// exclusive access: a thread that has it must not wait for a picture, end a decoder or drop it.
//
// The operations stand in the order of their slots: hosts are built against it.
class WENDRIX_API Decoder {
public:
    // The device's one decoder, which ends when the device leaves. Empty where it can have none.
    static std::shared_ptr<Decoder>
    GetOrCreateDeviceDecoder(const std::shared_ptr<Dravik::Device>& device);
    static bool IsDecoderAvailable(const std::shared_ptr<Dravik::Device>& device);
    // Whether the device is fast enough for pictures of that size. The duration of a frame is in
    // ticks (quonmediatypes::kTicksPerSecond); the codec is 0x34504d40.
    static bool CanDecode(const std::shared_ptr<Dravik::Device>& device,
                          const quonmediatypes::Rect& frame, int64_t frameDuration, uint32_t codec);

    Decoder(const Decoder&) = delete;
    Decoder& operator=(const Decoder&) = delete;

    // The output is the GPU frame that gets the picture. Its event tells when it is there
    // (Tarvel::ICompletionEventVideoFrame). A picture that can't be decoded is plain blue. Who asks
    // for the same picture twice gets the same frame while it is on its way. Requests whose frame
    // and event nobody holds any more come last, and of many only the latest count.
    //
    // The position is the number of the frame, as a fraction that is rounded. Size, aspect ratio,
    // field type and origin are the output's. The key has no effect. Answers
    // - 0,
    // - 0xa00f0001 for a source whose memory is shorter than its header says, when the device has
    //   gone, and before Initialize,
    // - 0xa00f0007 after TerminateAndFlush,
    // - what Tarvel::CreateGPUVideoFrame answers;
    // after a failure the output is unchanged. Throws boost::bad_rational for a denominator of 0,
    // quoncore::config::NullPtrException for a source without memory.
    virtual int32_t Decode(const Tarvel::VideoFrameRef& source, Tarvel::VideoFrameRef& output,
                           const quoncore::utility::Guid& key, int64_t timeNumerator,
                           int64_t timeDenominator, int32_t width, int32_t height,
                           const quonmediatypes::PixelAspectRatio& ratio,
                           quonmediatypes::FieldType fieldType,
                           const quonmediatypes::Point& origin) = 0;
    // For good. Returns when every frame that was handed out is complete.
    virtual void TerminateAndFlush() = 0;
    // Before the first Decode; GetOrCreateDeviceDecoder has done it. 0 or a negative value.
    virtual int32_t Initialize() = 0;

    virtual ~Decoder();

protected:
    explicit Decoder(const std::shared_ptr<Dravik::Device>& device);

    const std::weak_ptr<Dravik::Device> mDevice;

private:
    // Lasts as long as somebody holds it.
    using DeviceCallbackRegistration = std::shared_ptr<void>;

    static DeviceCallbackRegistration
    RegisterDeviceCallback(const std::weak_ptr<Dravik::Device>& device);
    static uint64_t OnDeviceReleaseRequest(const std::weak_ptr<Dravik::Device>& device,
                                           uint64_t request);

    const DeviceCallbackRegistration mRegistration;
};

} // namespace Wendrix
