// What the tests of this folder share: recorded slopes, what they look like, and machines.
#pragma once

#include "CanonRaw/CanonRawCodec.h"
#include "CodecTest.h"
#include "Wendrix/CanonRaw.h"
#include "Wendrix/GPURenderers.h"

#include <CanonRawSDK/Camera.h>
#include <Dravik/SoftwareDevice.h>
#include <quonappsupport/feature.h>
#include <Samples/Kind.h>

#include <array>
#include <optional>

using Memory = std::shared_ptr<quoncore::allocator::RecycledMemory>;
using Samples::ToMemory;
using Wendrix::CodecErrorType;

// The camera's own codes have a slope for each colour and direction, since debayering restores
// those. x and y run from 0 to 1.
std::array<float, 3> CodesAt(double x, double y);
// The same in linear Rec. 709, as another program has it.
std::array<float, 3> LightAt(double x, double y, double exposure = 0);

struct Recording {
    Recording(int recordedWidth, int recordedHeight);

    int width, height;
    Bytes frame;
    Memory clip1, clip2, frameMetadata;
    Wendrix::CanonRawSettings::Prefs settings{.colorSpace =
                                                  Wendrix::CanonRawSettings::ColorSpace::Rec709,
                                              .gamma = Wendrix::CanonRawSettings::Gamma::BT709};

    Memory SharedContext() const; // valid as long as the recording
    Wendrix::PerFrameSettings FrameSettings() const {
        return {.data = &settings, .size = sizeof(settings), .metadata = &frameMetadata};
    }
};

// A card for the renderer, while it lives; none for software.
class Card {
public:
    explicit Card(const quoncore::utility::Guid& renderer, uint32_t rowAlignment = 1);
    ~Card();
    Card(const Card&) = delete;
    Card& operator=(const Card&) = delete;

    const std::shared_ptr<Dravik::SoftwareDevice>& Device() const { return mDevice; }

private:
    std::shared_ptr<Dravik::SoftwareDevice> mDevice;
};

inline constexpr char kOpenCLFeature[] = "EnableCanonRAWHardwareDebayerOpenCL";

class CanonRawTest : public CodecTest {
protected:
    CanonRawTest();

    // The SDK is started anew for the renderer.
    CodecErrorType Begin(const quoncore::utility::Guid& renderer = {});
    CodecErrorType BeginAgain(const quoncore::utility::Guid& renderer);
    void End(); // nothing of the SDK is left

    CodecErrorType Decode(const Recording& recording, const Picture& picture);
    CodecErrorType Decode(const Recording& recording, const Picture& picture,
                          const Wendrix::PerFrameSettings& settings);

    std::optional<Wendrix::CanonSDKRuntime> mRuntime;
    std::shared_ptr<Wendrix::CanonRawDecompressor> mDecompressor;
};
