#include "NvidiaVideoSDK/EncodeLibrary.h"
#include "NvidiaVideoSDK/nvEncodeAPI.h"

#include <Calls/Calls.h>
#include <WinServices/Event.h>

#include <gmock/gmock.h>

#include <vector>

using namespace NvidiaVideoSDK;

namespace {

constexpr int kWidth = 64, kHeight = 48;

NVENCSTATUS CreateInstance(DriverGeneration driver, NV_ENCODE_API_FUNCTION_LIST& list) {
    const auto entries = EncodeLibraryEntries(driver);
    return reinterpret_cast<NvEncodeAPICreateInstanceFunction*>(
        entries.at("NvEncodeAPICreateInstance"))(&list);
}

NVENCSTATUS Open(const NV_ENCODE_API_FUNCTION_LIST& library, const NV_ENC_VERSIONS& versions,
                 void*& encoder) {
    static int context = 0;
    NV_ENC_OPEN_ENCODE_SESSION_EX_PARAMS parameters{versions.openSession, NV_ENC_DEVICE_TYPE_CUDA,
                                                    &context, versions.api};
    return library.nvEncOpenEncodeSessionEx(&parameters, &encoder);
}

} // namespace

TEST(EncodeLibrary, DriversSpeakTheirOwnGenerationAndOlderOnes) {
    const struct {
        DriverGeneration driver;
        const NV_ENC_VERSIONS& program;
        const NV_ENC_VERSIONS& other;
        NVENCSTATUS answer;
    } cases[] = {
        {DriverGeneration::V12, NV_ENC_VERSIONS_12, NV_ENC_VERSIONS_13, NV_ENC_SUCCESS},
        {DriverGeneration::V12, NV_ENC_VERSIONS_13, NV_ENC_VERSIONS_12, NV_ENC_ERR_INVALID_VERSION},
        {DriverGeneration::V13, NV_ENC_VERSIONS_12, NV_ENC_VERSIONS_13, NV_ENC_SUCCESS},
        {DriverGeneration::V13, NV_ENC_VERSIONS_13, NV_ENC_VERSIONS_12, NV_ENC_SUCCESS},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "driver " << int(c.driver) << ", " << c.program.api);
        NV_ENCODE_API_FUNCTION_LIST library{.version = c.program.functionList};
        EXPECT_EQ(CreateInstance(c.driver, library), c.answer);
        library.version = NV_ENC_VERSIONS_12.functionList;
        ASSERT_EQ(CreateInstance(c.driver, library), NV_ENC_SUCCESS);
        void* encoder = nullptr;
        EXPECT_EQ(Open(library, c.program, encoder), c.answer);
        if (c.answer != NV_ENC_SUCCESS)
            continue;
        // Within a session all structures are of its generation.
        NV_ENC_CAPS_PARAM query{c.other.caps, NV_ENC_CAPS_WIDTH_MAX};
        int value = 0;
        EXPECT_EQ(library.nvEncGetEncodeCaps(encoder, NV_ENC_CODEC_H264_GUID, &query, &value),
                  NV_ENC_ERR_INVALID_VERSION);
        query.version = c.program.caps;
        EXPECT_EQ(library.nvEncGetEncodeCaps(encoder, NV_ENC_CODEC_H264_GUID, &query, &value),
                  NV_ENC_SUCCESS);
        query.capsToQuery = NV_ENC_CAPS_SUPPORT_10BIT_ENCODE;
        library.nvEncGetEncodeCaps(encoder, NV_ENC_CODEC_H264_GUID, &query, &value);
        EXPECT_EQ(value, c.driver == DriverGeneration::V13);
        EXPECT_EQ(library.nvEncDestroyEncoder(encoder), NV_ENC_SUCCESS);
    }
    EXPECT_THAT(Calls::AliveCounts(), testing::IsEmpty());
}

// The call is back before the picture is coded, and the event tells when.
TEST(EncodeLibrary, CodesPicturesWhileTheProgramGoesOn) {
    using namespace std::chrono_literals;
    const NV_ENC_VERSIONS& versions = NV_ENC_VERSIONS_13;
    NV_ENCODE_API_FUNCTION_LIST library{.version = versions.functionList};
    ASSERT_EQ(CreateInstance(DriverGeneration::V13, library), NV_ENC_SUCCESS);
    void* encoder = nullptr;
    ASSERT_EQ(Open(library, versions, encoder), NV_ENC_SUCCESS);

    NV_ENC_PRESET_CONFIG preset{.version = versions.presetConfig};
    preset.presetCfg.version = versions.config;
    ASSERT_EQ(library.nvEncGetEncodePresetConfig(encoder, NV_ENC_CODEC_H264_GUID,
                                                 NV_ENC_PRESET_P1_GUID, &preset),
              NV_ENC_SUCCESS);
    NV_ENC_INITIALIZE_PARAMS parameters{.version = versions.initialize,
                                        .encodeGUID = NV_ENC_CODEC_H264_GUID,
                                        .presetGUID = NV_ENC_PRESET_P1_GUID,
                                        .encodeWidth = kWidth,
                                        .encodeHeight = kHeight,
                                        .darWidth = 4,
                                        .darHeight = 3,
                                        .frameRateNum = 25,
                                        .frameRateDen = 1,
                                        .enableEncodeAsync = true,
                                        .enablePTD = true,
                                        .encodeConfig = &preset.presetCfg};
    ASSERT_EQ(library.nvEncInitializeEncoder(encoder, &parameters), NV_ENC_SUCCESS);

    std::vector<uint8_t> surface(kWidth * kHeight * 3 / 2, 128);
    NV_ENC_REGISTER_RESOURCE resource{.version = versions.registerResource,
                                      .resourceType = NV_ENC_INPUT_RESOURCE_TYPE_CUDADEVICEPTR,
                                      .width = kWidth,
                                      .height = kHeight,
                                      .pitch = kWidth,
                                      .resourceToRegister = surface.data(),
                                      .bufferFormat = NV_ENC_BUFFER_FORMAT_NV12};
    ASSERT_EQ(library.nvEncRegisterResource(encoder, &resource), NV_ENC_SUCCESS);
    NV_ENC_MAP_INPUT_RESOURCE map{versions.mapInput, resource.registeredResource};
    ASSERT_EQ(library.nvEncMapInputResource(encoder, &map), NV_ENC_SUCCESS);
    EXPECT_EQ(library.nvEncUnregisterResource(encoder, resource.registeredResource),
              NV_ENC_ERR_INVALID_CALL)
        << "mapped";
    NV_ENC_CREATE_BITSTREAM_BUFFER buffer{.version = versions.createBitstream};
    ASSERT_EQ(library.nvEncCreateBitstreamBuffer(encoder, &buffer), NV_ENC_SUCCESS);
    WinServices::Event event;
    NV_ENC_PIC_PARAMS picture{.version = versions.picture,
                              .inputWidth = kWidth,
                              .inputHeight = kHeight,
                              .inputBuffer = map.mappedResource,
                              .outputBitstream = buffer.bitstreamBuffer,
                              .completionEvent = &event,
                              .bufferFmt = NV_ENC_BUFFER_FORMAT_NV12,
                              .pictureStruct = NV_ENC_PIC_STRUCT_FRAME};
    EXPECT_EQ(library.nvEncEncodePicture(encoder, &picture), NV_ENC_ERR_INVALID_EVENT);
    NV_ENC_EVENT_PARAMS registration{versions.event, &event};
    ASSERT_EQ(library.nvEncRegisterAsyncEvent(encoder, &registration), NV_ENC_SUCCESS);

    for (int stream = 0; stream < 2; ++stream) { // after the end of one the next can begin
        Calls::Delay(kCodePicture, {}, 100ms);
        ASSERT_EQ(library.nvEncEncodePicture(encoder, &picture), NV_ENC_SUCCESS);
        NV_ENC_LOCK_BITSTREAM lock{.version = versions.lockBitstream,
                                   .doNotWait = true,
                                   .outputBitstream = buffer.bitstreamBuffer};
        EXPECT_EQ(library.nvEncLockBitstream(encoder, &lock), NV_ENC_ERR_INVALID_CALL);
        ASSERT_TRUE(event.WaitFor(20s));
        ASSERT_EQ(library.nvEncLockBitstream(encoder, &lock), NV_ENC_SUCCESS);
        EXPECT_GT(lock.bitstreamSizeInBytes, 0u);
        EXPECT_EQ(library.nvEncUnlockBitstream(encoder, buffer.bitstreamBuffer), NV_ENC_SUCCESS);
        NV_ENC_PIC_PARAMS end{.version = versions.picture,
                              .encodePicFlags = NV_ENC_PIC_FLAG_EOS,
                              .completionEvent = &event};
        ASSERT_EQ(library.nvEncEncodePicture(encoder, &end), NV_ENC_SUCCESS);
        ASSERT_TRUE(event.WaitFor(20s));
    }
    EXPECT_EQ(library.nvEncDestroyEncoder(encoder), NV_ENC_SUCCESS);
    EXPECT_THAT(Calls::AliveCounts(), testing::IsEmpty());
}
