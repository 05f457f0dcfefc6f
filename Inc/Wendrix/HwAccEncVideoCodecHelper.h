// How exporters see a hardware encoder.
#pragma once

#include "Wendrix/CodecTypes.h"
#include "Wendrix/Export.h"

#include <KrSDK/KrSDK.h>
#include <quoncore/filesupport.h>
#include <quonmediatypes/MediaTypes.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

// What Intel's encoders get in place of a pixel address. Lives as long as the push.
struct EncodeFrameRef {
    KPixHand frame = nullptr;
    const void* reserved = nullptr;
};

namespace exporter {

struct EncodedBuffer {
    const void* data = nullptr;
    uint32_t size = 0;
};

// Takes the next bytes of an elementary stream, with the time of their frame: a count of units, of
// which a second has `unitsPerSecond`. On any thread.
using FrameCompletionFunction =
    std::function<void(bool succeeded, int64_t time, int64_t unitsPerSecond,
                       std::shared_ptr<const EncodedBuffer> buffer)>;

// Owned through shared pointers that were made from the concrete class: there is no virtual
// destructor here. Rates are in Mbit/s, levels times ten, the other numbers as in EncodeSettings.h.
//
// The operations stand in the order of their slots: hosts are built against it.
class WENDRIX_API IHwAccEncVideoCodecHelper {
public:
    // Whether the encoder takes such settings; tries it once and remembers the answer.
    virtual bool IsEncodeSettingsSupported(
        const void* reserved, const quonmediatypes::FrameRate& frameRate, int32_t width,
        int32_t height, const quonmediatypes::PixelAspectRatio& pixelAspectRatio, int32_t fieldType,
        int32_t hwEncodeOption, int32_t profile, int32_t level, int32_t tier, int32_t bitrateMode,
        double avgBitrate, double maxBitrate, bool useKeyFrameDistance, int32_t keyFrameDistance,
        int32_t bufferConstraint, const krSEIColorCodesRec* colorCodes) = 0;
    virtual Wendrix::HwAccCodecType GetCodecType() = 0;
    virtual Wendrix::CodecVendor GetVendor() = 0;
    virtual std::u16string GetName() = 0;
    virtual bool IsAvailable() = 0;
    virtual bool UpdateParams() = 0;
    virtual bool ReservedQuery() = 0;

    virtual bool BeginEncode(const quonmediatypes::FrameRate& frameRate, int32_t width,
                             int32_t height,
                             const quonmediatypes::PixelAspectRatio& pixelAspectRatio,
                             int32_t fieldType, int32_t hwEncodeOption, int32_t profile,
                             int32_t level, int32_t tier, int32_t bitrateMode, double avgBitrate,
                             double maxBitrate, bool useKeyFrameDistance, int32_t keyFrameDistance,
                             int32_t bufferConstraint, const krSEIColorCodesRec* colorCodes,
                             int32_t quality, bool useHardwareEncoding) = 0;
    // For helpers whose encoder delivers its stream through the host; the others ignore it.
    virtual void SetFrameCompletionCallback(const quonmediatypes::TickTime& start,
                                            const quonmediatypes::TickTime& end,
                                            const KrSDKKPixCreatorSuite* creator,
                                            const FrameCompletionFunction* completion);
    virtual bool EndEncode() = 0;

    // 0 for success, 3 for a failure, -100 where only EncodeFrameBuffer is there.
    virtual int32_t EncodeFrame(KPixHand frame, int32_t repeatCount);
    // Negative row bytes: the rows are stored bottom-up.
    virtual bool EncodeFrameBuffer(const void* pixels, int32_t rowBytes, int32_t width,
                                   int32_t height) = 0;

    virtual bool SetOutputFile(bool flag,
                               const std::shared_ptr<quoncore::filesupport::SafeSave>& file) = 0;

    // The layout that the encoder wants, in place of the given one. False, and nothing changed,
    // where the helper has no say.
    virtual bool GetPixelFormatFor(KrPixelFormat* format, bool is10Bit, bool isRec2020, bool isPQ,
                                   bool hasHostColorCodes);
    virtual bool GetDefaultPixelFormat(KrPixelFormat* format) = 0;

protected:
    ~IHwAccEncVideoCodecHelper() = default;
};

} // namespace exporter
