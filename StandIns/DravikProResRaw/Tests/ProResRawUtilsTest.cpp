/*
 * Takes MFTransform through a ProRes RAW decoding session with a change of output size, and checks
 * the helpers for samples and exposure. Decoder is a thin subclass that opens the protected parts
 * of its base to the tests. The fixture installs the transforms and starts COM and Media
 * Foundation, which InitializeSession expects to be running, then undoes this in reverse and
 * expects no living object.
 */
#include "Dravik/ProResRawUtils.h"

#include <Calls/Calls.h>
#include <MediaFoundation/Camera.h>
#include <MediaFoundation/Transforms.h>

#include <gtest/gtest.h>

#include <bit>

using namespace Dravik::ProResRawUtils;
using namespace MediaFoundation;

namespace {

// The base's destructor is protected and not virtual, so a decoder is destroyed as its own type,
// here as a local variable.
class Decoder final : public MFTransform {
public:
    void EndSession() override {}
    bool Startup() override { return true; }

    // Both base calls are needed: the first gives the transform the new types, the second
    // refreshes the size by which Fetch allocates.
    bool SetOutput(const GUID& subtype, uint32_t width, uint32_t height) {
        mOutputSubtype = subtype;
        mMFTOutputWidth = width;
        mMFTOutputHeight = height;
        return SetMediaTypes() && GetBufferRequirements();
    }
    uint32_t BufferSize() const { return mOutputBufferSize; }
    // The caller provides the output sample, made as large as the transform last asked. It needs a
    // successful InitializeSession, as mTransform is not checked.
    HRESULT Fetch(COM::Ref<IMFSample>& sample) {
        CreateIMFSampleWithMediaBuffer(mOutputBufferSize, sample);
        OutputBuffer buffer{.sample = sample.Get()};
        return mTransform->ProcessOutput(0, 1, &buffer, nullptr);
    }
};

class ProResRawUtilsTest : public testing::Test {
protected:
    void SetUp() override {
        InstallTransforms();
        ASSERT_EQ(CoInitializeEx(nullptr, COINIT_MULTITHREADED), S_OK);
        ASSERT_EQ(MFStartup(MF_VERSION, MFSTARTUP_LITE), S_OK);
    }
    void TearDown() override {
        MFShutdown();
        CoUninitialize();
        RemoveTransforms();
        EXPECT_TRUE(Calls::AliveCounts().empty());
    }
};

} // namespace

TEST_F(ProResRawUtilsTest, DrivesATransformThroughChangesOfSize) {
    Decoder decoder;
    // Before InitializeSession there is no transform, so both calls answer false.
    EXPECT_FALSE(decoder.SendInput("x", 1));
    EXPECT_FALSE(decoder.SendStartMessage());
    decoder.Init(ProResRaw::kDecoder, ProResRaw::kAprh, ProResRaw::kBp16, 64, 48, 64, 48);
    ASSERT_TRUE(decoder.InitializeSession());
    ASSERT_TRUE(decoder.SendStartMessage());
    EXPECT_EQ(decoder.BufferSize(), 64u * 48 * 2);

    // Three floats for each of the 64 by 48 pixels.
    const std::vector<float> grey(3 * 64 * 48, 0.18f);
    const std::vector<uint8_t> frame = RecordProResRawFrame(grey.data(), 64, 48);
    COM::Ref<IMFSample> sample;
    ASSERT_TRUE(decoder.SendInput(frame.data(), uint32_t(frame.size())));
    ASSERT_EQ(decoder.Fetch(sample), S_OK);

    // 40 by 30 is neither the coded size nor half of it, and is refused. 32 by 24 is half of each
    // side and is accepted within the running session.
    EXPECT_FALSE(decoder.SetOutput(ProResRaw::kBp16, 40, 30));
    ASSERT_TRUE(decoder.SetOutput(ProResRaw::kBp64, 32, 24));
    EXPECT_EQ(decoder.BufferSize(), 32u * 24 * 8);
    ASSERT_TRUE(decoder.SendInput(frame.data(), uint32_t(frame.size())));
    ASSERT_EQ(decoder.Fetch(sample), S_OK);

    FrameMetadata metadata;
    ASSERT_EQ(sample->GetBlob(ProResRaw::kFrameMetadata, metadata.data(), 60), S_OK);
    const auto asShot = std::bit_cast<ProResRaw::FrameMetadata>(metadata).asShot;
    ProcessingOverride blob;
    GenerateOverrideSettings({.exposure = 1}, metadata, blob);
    const auto wanted = std::bit_cast<ProResRaw::ProcessingOverride>(blob);
    // One stop multiplies by 2 to the power of 1, exact in floating point, so plain equality
    // holds. The colour matrix passes through unchanged.
    EXPECT_EQ(wanted.gains[0], 2 * asShot.gains[0]);
    EXPECT_EQ(wanted.toRec709, asShot.toRec709);
    metadata[0] ^= 1; // its version
    GenerateOverrideSettings({.exposure = 1}, metadata, blob);
    EXPECT_EQ(blob, ProcessingOverride());
}

TEST_F(ProResRawUtilsTest, SaysWhenThereIsNoTransformOrNoMemory) {
    COM::Ref<IMFSample> sample;
    // The sample itself is made before its buffer fails, yet the caller must get nothing.
    Calls::Fail("MFCreateMemoryBuffer");
    CreateIMFSampleWithMediaBuffer(100, sample);
    EXPECT_FALSE(sample);
    // With the transforms removed the class cannot be created. TearDown removes them once more, so
    // a second removal has to be harmless.
    RemoveTransforms();
    Decoder decoder;
    decoder.Init(ProResRaw::kDecoder, ProResRaw::kAprh, ProResRaw::kBp16, 64, 48, 64, 48);
    EXPECT_FALSE(decoder.InitializeSession());
}
