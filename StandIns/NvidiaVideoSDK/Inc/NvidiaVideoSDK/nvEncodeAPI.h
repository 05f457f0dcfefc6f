// The encoder library of the graphics driver, "nvEncodeAPI64.dll". Programs find one entry by name,
// NvEncodeAPICreateInstance, which hands out the others.
//
// One set of structures serves both generations of the SDK: each begins with the version word of
// the generation that a program speaks. Addresses of surfaces are CUDA's.
#pragma once

#include <quoncore/guid.h>

#include <cstdint>

enum NVENCSTATUS : int32_t {
    NV_ENC_SUCCESS = 0,
    NV_ENC_ERR_INVALID_DEVICE = 4,
    NV_ENC_ERR_INVALID_PTR = 6,
    NV_ENC_ERR_INVALID_EVENT = 7,
    NV_ENC_ERR_INVALID_PARAM = 8,
    NV_ENC_ERR_INVALID_CALL = 9,
    NV_ENC_ERR_OUT_OF_MEMORY = 10,
    NV_ENC_ERR_ENCODER_NOT_INITIALIZED = 11,
    NV_ENC_ERR_UNSUPPORTED_PARAM = 12,
    NV_ENC_ERR_INVALID_VERSION = 15,
    NV_ENC_ERR_MAP_FAILED = 16,
    NV_ENC_ERR_NEED_MORE_INPUT = 17, // the picture is taken, but comes out later
    NV_ENC_ERR_GENERIC = 20,
};

// What a generation writes into the first field of each structure, and the number of its API.
struct NV_ENC_VERSIONS {
    uint32_t api;
    uint32_t functionList;
    uint32_t openSession;
    uint32_t initialize;
    uint32_t config;
    uint32_t presetConfig;
    uint32_t caps;
    uint32_t event;
    uint32_t createBitstream;
    uint32_t registerResource;
    uint32_t mapInput;
    uint32_t picture;
    uint32_t lockBitstream;
};

inline constexpr NV_ENC_VERSIONS NV_ENC_VERSIONS_12{
    .api = 12,
    .functionList = 0x7002000c,
    .openSession = 0x7001000c,
    .initialize = 0xf005000c,
    .config = 0xf008000c,
    .presetConfig = 0xf004000c,
    .caps = 0x7001000c,
    .event = 0x7001000c,
    .createBitstream = 0x7001000c,
    .registerResource = 0x7004000c,
    .mapInput = 0x7004000c,
    .picture = 0xf006000c,
    .lockBitstream = 0x7002000c,
};

inline constexpr NV_ENC_VERSIONS NV_ENC_VERSIONS_13{
    .api = 13,
    .functionList = 0x7002000d,
    .openSession = 0x7001000d,
    .initialize = 0xf007000d,
    .config = 0xf009000d,
    .presetConfig = 0xf005000d,
    .caps = 0x7001000d,
    .event = 0x7002000d,
    .createBitstream = 0x7001000d,
    .registerResource = 0x7005000d,
    .mapInput = 0x7004000d,
    .picture = 0xf007000d,
    .lockBitstream = 0xf002000d,
};

using NV_ENC_GUID = quoncore::utility::Guid;

inline constexpr NV_ENC_GUID NV_ENC_CODEC_H264_GUID{"6BC82762-4E63-4CA4-AA85-1E50F321F6BF"};
inline constexpr NV_ENC_GUID NV_ENC_CODEC_HEVC_GUID{"790CDC88-4522-4D7B-9425-BDA9975F7603"};

// From fast to good.
inline constexpr NV_ENC_GUID NV_ENC_PRESET_P1_GUID{"FC0A8D3E-45F8-4CF8-80C7-298871590EBF"};
inline constexpr NV_ENC_GUID NV_ENC_PRESET_P2_GUID{"F581CFB8-88D6-4381-93F0-DF13F9C27DAB"};
inline constexpr NV_ENC_GUID NV_ENC_PRESET_P3_GUID{"36850110-3A07-441F-94D5-3670631F91F6"};
inline constexpr NV_ENC_GUID NV_ENC_PRESET_P4_GUID{"90A7B826-DF06-4862-B9D2-CD6D73A08681"};
inline constexpr NV_ENC_GUID NV_ENC_PRESET_P5_GUID{"21C6E6B4-297A-4CBA-998F-B6CBDE72ADE3"};
inline constexpr NV_ENC_GUID NV_ENC_PRESET_P6_GUID{"8E75C279-6299-4AB6-8302-0B215A335CF5"};
inline constexpr NV_ENC_GUID NV_ENC_PRESET_P7_GUID{"84848C12-6F71-4C13-931B-53E283F57974"};

// The null GUID leaves the choice to the encoder.
inline constexpr NV_ENC_GUID NV_ENC_H264_PROFILE_BASELINE_GUID{
    "0727BCAA-78C4-4C83-8C2F-EF3DFF267C6A"};
inline constexpr NV_ENC_GUID NV_ENC_H264_PROFILE_MAIN_GUID{"60B5C1D4-67FE-4790-94D5-C4726D7B6E6D"};
inline constexpr NV_ENC_GUID NV_ENC_H264_PROFILE_HIGH_GUID{"E7CBC309-4F7A-4B89-AF2A-D537C92BE310"};
inline constexpr NV_ENC_GUID NV_ENC_HEVC_PROFILE_MAIN_GUID{"B514C39A-B55B-40FA-878F-F1253B4DFDEC"};
inline constexpr NV_ENC_GUID NV_ENC_HEVC_PROFILE_MAIN10_GUID{
    "FA4D2B6C-3A5B-411A-8018-0A3F5E3C9BE5"};

enum NV_ENC_BUFFER_FORMAT : uint32_t {
    NV_ENC_BUFFER_FORMAT_NV12 = 1,
    NV_ENC_BUFFER_FORMAT_YUV420_10BIT = 0x10000, // as NV12, in the high bits of 16-bit words
};
enum NV_ENC_DEVICE_TYPE : uint32_t { NV_ENC_DEVICE_TYPE_CUDA = 1 };
enum NV_ENC_INPUT_RESOURCE_TYPE : uint32_t { NV_ENC_INPUT_RESOURCE_TYPE_CUDADEVICEPTR = 1 };
enum NV_ENC_BUFFER_USAGE : uint32_t { NV_ENC_INPUT_IMAGE = 0 };
enum NV_ENC_PIC_STRUCT : uint32_t { NV_ENC_PIC_STRUCT_FRAME = 1 };
enum NV_ENC_PARAMS_FRAME_FIELD_MODE : uint32_t { NV_ENC_PARAMS_FRAME_FIELD_MODE_FRAME = 1 };
enum NV_ENC_PARAMS_RC_MODE : uint32_t { NV_ENC_PARAMS_RC_VBR = 1, NV_ENC_PARAMS_RC_CBR = 2 };
enum NV_ENC_TUNING_INFO : uint32_t { NV_ENC_TUNING_INFO_HIGH_QUALITY = 1 };
enum NV_ENC_PIC_FLAGS : uint32_t { NV_ENC_PIC_FLAG_EOS = 8 };

enum NV_ENC_CAPS : uint32_t {
    NV_ENC_CAPS_LEVEL_MAX = 13, // in the codec's own numbers, as NV_ENC_CONFIG has them
    NV_ENC_CAPS_LEVEL_MIN = 14,
    NV_ENC_CAPS_WIDTH_MAX = 16,
    NV_ENC_CAPS_HEIGHT_MAX = 17,
    NV_ENC_CAPS_SUPPORT_10BIT_ENCODE = 39,
    NV_ENC_CAPS_WIDTH_MIN = 45,
    NV_ENC_CAPS_HEIGHT_MIN = 46,
};

struct NV_ENC_OPEN_ENCODE_SESSION_EX_PARAMS {
    uint32_t version;
    NV_ENC_DEVICE_TYPE deviceType;
    void* device; // the CUDA context
    uint32_t apiVersion;
};

struct NV_ENC_CAPS_PARAM {
    uint32_t version;
    NV_ENC_CAPS capsToQuery;
};

struct NV_ENC_RC_PARAMS {
    NV_ENC_PARAMS_RC_MODE rateControlMode;
    uint32_t averageBitRate; // bits per second; 0: constant quality, whatever the mode
    uint32_t maxBitRate;     // of a variable rate; 0 sets no limit
    uint32_t lookaheadDepth; // pictures
};

struct NV_ENC_CONFIG_H264 {
    uint32_t level; // times ten; 0 takes the lowest one that holds the stream
    uint32_t idrPeriod;
    uint32_t chromaFormatIDC;
    bool outputAUD;
    bool repeatSPSPPS;
};

struct NV_ENC_CONFIG_HEVC_VUI_PARAMETERS {
    bool videoSignalTypePresentFlag;
    uint32_t videoFormat;
    bool videoFullRangeFlag;
    bool colourDescriptionPresentFlag;
    uint32_t colourPrimaries; // ITU-T H.273
    uint32_t transferCharacteristics;
    uint32_t colourMatrix;
};

struct NV_ENC_CONFIG_HEVC {
    uint32_t level; // times thirty; 0 takes the lowest one that holds the stream
    uint32_t tier;  // 0 Main, 1 High
    uint32_t idrPeriod;
    uint32_t chromaFormatIDC;
    uint32_t pixelBitDepthMinus8; // read in generation 12 only
    uint32_t inputBitDepth;       // this and the next: read in generation 13 only
    uint32_t outputBitDepth;
    bool outputAUD;
    bool repeatSPSPPS;
    NV_ENC_CONFIG_HEVC_VUI_PARAMETERS hevcVUIParameters;
};

struct NV_ENC_CONFIG {
    uint32_t version;
    NV_ENC_GUID profileGUID;
    uint32_t gopLength;
    uint32_t frameIntervalP; // 1: no B-pictures
    NV_ENC_PARAMS_FRAME_FIELD_MODE frameFieldMode;
    NV_ENC_RC_PARAMS rcParams;
    struct {
        NV_ENC_CONFIG_H264 h264Config; // of the session's codec
        NV_ENC_CONFIG_HEVC hevcConfig;
    } encodeCodecConfig;
};

struct NV_ENC_PRESET_CONFIG {
    uint32_t version;
    NV_ENC_CONFIG presetCfg; // its version is set by the caller too
};

struct NV_ENC_INITIALIZE_PARAMS {
    uint32_t version;
    NV_ENC_GUID encodeGUID;
    NV_ENC_GUID presetGUID;
    uint32_t encodeWidth;
    uint32_t encodeHeight;
    uint32_t darWidth; // the shape of the picture as it is shown
    uint32_t darHeight;
    uint32_t frameRateNum;
    uint32_t frameRateDen;
    bool enableEncodeAsync;
    bool enablePTD; // the encoder chooses the type of each picture
    NV_ENC_CONFIG* encodeConfig;
    uint32_t maxEncodeWidth;
    uint32_t maxEncodeHeight;
    NV_ENC_TUNING_INFO tuningInfo;
};

struct NV_ENC_EVENT_PARAMS {
    uint32_t version;
    void* completionEvent; // a WinServices::Event
};

struct NV_ENC_CREATE_BITSTREAM_BUFFER {
    uint32_t version;
    void* bitstreamBuffer; // out
};

struct NV_ENC_REGISTER_RESOURCE {
    uint32_t version;
    NV_ENC_INPUT_RESOURCE_TYPE resourceType;
    uint32_t width;
    uint32_t height;
    uint32_t pitch;
    uint32_t subResourceIndex;
    void* resourceToRegister;
    void* registeredResource; // out
    NV_ENC_BUFFER_FORMAT bufferFormat;
    NV_ENC_BUFFER_USAGE bufferUsage;
};

struct NV_ENC_MAP_INPUT_RESOURCE {
    uint32_t version;
    void* registeredResource;
    void* mappedResource; // out
};

struct NV_ENC_PIC_PARAMS {
    uint32_t version;
    uint32_t inputWidth;
    uint32_t inputHeight;
    uint32_t encodePicFlags;
    void* inputBuffer; // mapped; not to be changed before the picture has come out
    void* outputBitstream;
    void* completionEvent;
    NV_ENC_BUFFER_FORMAT bufferFmt;
    NV_ENC_PIC_STRUCT pictureStruct;
};

struct NV_ENC_LOCK_BITSTREAM {
    uint32_t version;
    bool doNotWait;
    void* outputBitstream;
    void* bitstreamBufferPtr; // out, until the buffer is unlocked
    uint32_t bitstreamSizeInBytes;
};

// One thread at a time for each session. `encoder` is the handle of an open session.
struct NV_ENCODE_API_FUNCTION_LIST {
    uint32_t version;
    NVENCSTATUS(*nvEncOpenEncodeSessionEx)
    (NV_ENC_OPEN_ENCODE_SESSION_EX_PARAMS* parameters, void** encoder);
    NVENCSTATUS(*nvEncGetEncodeCaps)
    (void* encoder, NV_ENC_GUID codec, NV_ENC_CAPS_PARAM* query, int* value);
    NVENCSTATUS(*nvEncGetEncodePresetConfig)
    (void* encoder, NV_ENC_GUID codec, NV_ENC_GUID preset, NV_ENC_PRESET_CONFIG* config);
    NVENCSTATUS (*nvEncInitializeEncoder)(void* encoder, NV_ENC_INITIALIZE_PARAMS* parameters);
    // Frees whatever the session still has. Pictures that nobody has collected are dropped.
    NVENCSTATUS (*nvEncDestroyEncoder)(void* encoder);

    NVENCSTATUS (*nvEncRegisterAsyncEvent)(void* encoder, NV_ENC_EVENT_PARAMS* event);
    NVENCSTATUS (*nvEncUnregisterAsyncEvent)(void* encoder, NV_ENC_EVENT_PARAMS* event);
    NVENCSTATUS(*nvEncCreateBitstreamBuffer)
    (void* encoder, NV_ENC_CREATE_BITSTREAM_BUFFER* buffer);
    NVENCSTATUS (*nvEncDestroyBitstreamBuffer)(void* encoder, void* buffer);
    NVENCSTATUS (*nvEncRegisterResource)(void* encoder, NV_ENC_REGISTER_RESOURCE* resource);
    NVENCSTATUS (*nvEncUnregisterResource)(void* encoder, void* registeredResource);
    NVENCSTATUS (*nvEncMapInputResource)(void* encoder, NV_ENC_MAP_INPUT_RESOURCE* resource);
    NVENCSTATUS (*nvEncUnmapInputResource)(void* encoder, void* mappedResource);

    // Returns at once. The completion event is set when the picture lies in its bitstream buffer,
    // or is lost, which the lock tells. After the end of the stream the next picture begins a new
    // one.
    NVENCSTATUS (*nvEncEncodePicture)(void* encoder, NV_ENC_PIC_PARAMS* picture);
    NVENCSTATUS (*nvEncLockBitstream)(void* encoder, NV_ENC_LOCK_BITSTREAM* lock);
    NVENCSTATUS (*nvEncUnlockBitstream)(void* encoder, void* outputBitstream);
};

// Its type; the entry itself is found by name.
using NvEncodeAPICreateInstanceFunction = NVENCSTATUS(NV_ENCODE_API_FUNCTION_LIST* list);
