/*
 * Makes the recordings that the tests decode, the light expected at each point, the simulated
 * cards and the steps of the fixture. CodesAt is the common source: Recording converts its codes
 * to linear light and records them as a frame, while LightAt takes the same codes through a
 * separate transform, which gives a second opinion on the colours. Begin has to come before
 * BeginAgain or Decode, because it creates the runtime and decompressor that they use.
 */
#include "Recording.h"

#include "CameraWitness.h"

#include <Calls/Calls.h>
#include <RawCamera/CameraColor.h>

#include <cmath>
#include <cstring>

using namespace Wendrix;
using quoncore::allocator::RecycledMemory;
using quoncore::utility::Guid;

std::array<float, 3> CodesAt(double x, double y) {
    // In the middle, x = y = 0.5, the code is 0.35, which gives 0.36, 0.35 and 0.345. Over the
    // whole picture the values stay between 0.2 and 0.52, well clear of clipping at 0 or 1.
    const double code = 0.2 + 0.2 * x + 0.1 * y;
    return {float(code + 0.02 * x), float(code + 0.01 - 0.02 * y), float(code - 0.01 * x)};
}

std::array<float, 3> LightAt(double x, double y, double exposure) {
    static const CameraWitness witness("CANON_CLOG2-CGAMUT_to_ACES2065-1");
    std::array<float, 3> rgb = witness.LinearRec709(CodesAt(x, y));
    // Exposure counts in stops: 1 doubles the light, -1 halves it and 0 leaves it.
    for (float& light : rgb)
        light *= float(std::exp2(exposure));
    return rgb;
}

Recording::Recording(int recordedWidth, int recordedHeight)
    : width(recordedWidth), height(recordedHeight) {
    const RawCamera::ColorConversion toRec709(RawCamera::kCanonLog2, RawCamera::kRec709);
    std::vector<float> picture;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            // The half takes each pixel at its centre, so at a width of 64 x runs from 0.5/64 to
            // 63.5/64 and never touches 0 or 1.
            const auto rgb = CodesAt((x + 0.5) / width, (y + 0.5) / height);
            picture.insert(picture.end(), rgb.begin(), rgb.end());
        }
    // Converts in place and counts pixels, not floats: 64 x 48 gives 9216 floats but 3072 pixels.
    toRec709.Convert(picture.data(), picture.size() / 3);
    frame = CanonRawSDK::RecordFrame(picture.data(), width, height);
    const CanonRawSDK::Clip clip = CanonRawSDK::DescribeClip(width, height);
    clip1 = ToMemory(clip.header1);
    clip2 = ToMemory(clip.header2);
    frameMetadata = ToMemory(clip.frameHeader);
}

Memory Recording::SharedContext() const {
    const CanonRawClipMetadata metadata{&clip1, &clip2};
    auto context = RecycledMemory::Create(sizeof(metadata));
    // Copies just two addresses of members of this recording; the headers themselves stay there.
    std::memcpy(context->Data(), &metadata, sizeof(metadata));
    return context;
}

// For any other renderer mDevice stays null, which the destructor allows for.
Card::Card(const Guid& renderer, uint32_t rowAlignment) {
    using enum Dravik::DeviceFramework;
    if (renderer == kRenderer_CUDA)
        mDevice =
            Dravik::SoftwareDevice::Register({.framework = CUDA, .rowAlignment = rowAlignment});
    if (renderer == kRenderer_OpenCL) {
        // The SDK's layer only looks whether they are there.
        static char driver;
        // Sharing ownership with an empty pointer gives a handle that isn't null yet owns nothing,
        // so no release is ever attempted on the dummy address. The argument only carries the
        // type.
        const auto handle = [](auto* type) {
            return std::shared_ptr<std::remove_pointer_t<decltype(type)>>(
                std::shared_ptr<void>(), reinterpret_cast<decltype(type)>(&driver));
        };
        Dravik::DeviceHandles handles;
        handles.openCLDevice = reinterpret_cast<_cl_device_id*>(&driver);
        handles.openCLContext = handle(static_cast<_cl_context*>(nullptr));
        handles.openCLQueue = handle(static_cast<_cl_command_queue*>(nullptr));
        mDevice = Dravik::SoftwareDevice::Register(
            {.framework = OpenCL, .rowAlignment = rowAlignment, .handles = handles});
    }
}

Card::~Card() {
    if (mDevice)
        mDevice->Unregister();
}

CanonRawTest::CanonRawTest() {
    quonappsupport::feature::SetFeatureEnabled(kOpenCLFeature, true);
    Calls::Reset();
    // Empties the list, so that a test sees only references created by its own beginnings.
    CanonRawSDK::TakeCreatedReferences();
}

CodecErrorType CanonRawTest::Begin(const Guid& renderer) {
    // A new runtime for each call lets limits and planned failures set just before take effect.
    // BeginAgain keeps the present one.
    mRuntime.reset();
    mRuntime.emplace();
    mDecompressor = std::make_shared<CanonRawDecompressor>(*mRuntime);
    return BeginAgain(renderer);
}

// For software the renderer property is left unset. The size is given as 0 x 0, since each Decode
// brings its own.
CodecErrorType CanonRawTest::BeginAgain(const Guid& renderer) {
    quoncore::proplist::PropList properties;
    if (renderer == kRenderer_CUDA)
        properties.SetValue("DecoderParameter_SelectedRenderer",
                            "7EE0AB59-822D-44cc-AC10-16279D041016");
    if (renderer == kRenderer_OpenCL)
        properties.SetValue("DecoderParameter_SelectedRenderer",
                            "BE93941A-7488-4117-8A46-7E3596950307");
    return mDecompressor->BeginDecompression(0, 0, {}, {}, properties);
}

void CanonRawTest::End() {
    // The decompressor was made with the runtime, so it goes first.
    mDecompressor.reset();
    mRuntime.reset();
    const auto alive = Calls::AliveCounts();
    // The message is evaluated only when the check fails, so begin() is never dereferenced on an
    // empty result.
    EXPECT_TRUE(alive.empty()) << alive.begin()->first;
}

CodecErrorType CanonRawTest::Decode(const Recording& recording, const Picture& picture) {
    return Decode(recording, picture, recording.FrameSettings());
}

CodecErrorType CanonRawTest::Decode(const Recording& recording, const Picture& picture,
                                    const PerFrameSettings& settings) {
    // Any refusal of the context becomes Failed, so the result alone doesn't tell which step
    // refused.
    if (mDecompressor->SetSharedContext(recording.SharedContext()) != CodecErrorType::None)
        return CodecErrorType::Failed;
    const Bytes exact = recording.frame;
    KPixHand pixels = picture.Handle();
    return mDecompressor->DecompressPixels(exact.data(), exact.size(), picture.Width(),
                                           picture.Height(), picture.Format(), pixels, settings);
}
