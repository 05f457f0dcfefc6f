// The Canon Cinema RAW Light SDK: a camera's frames into pictures, in two stages. The first gives
// the sensor's samples, the second colours. A vendor's library with the same entries can take its
// place.
//
// All entries answer 0 or a failure. Those that read header packs work before the SDK is
// initialised. Any thread may call; a process reference serves one call at a time.
#pragma once

#include <cstddef>
#include <cstdint>

#define CANON_RAW_API __attribute__((visibility("default")))

struct CUstream_st;
struct _cl_device_id;
struct _cl_context;
struct _cl_command_queue;

using CrmStatus = uint32_t;
inline constexpr CrmStatus CRM_OK = 0;
inline constexpr CrmStatus CRM_ERROR_BUFFER_TOO_SMALL = 0x80000025;
inline constexpr CrmStatus CRM_ERROR_NOT_INITIALIZED = 0x80000051;
inline constexpr CrmStatus CRM_ERROR_INVALID_ARGUMENT = 0x80000002;
inline constexpr CrmStatus CRM_ERROR_DAMAGED_DATA = 0x80000030;
inline constexpr CrmStatus CRM_ERROR_NO_DEVICE = 0x80000040;
inline constexpr CrmStatus CRM_ERROR_BUSY = 0x80000041; // the process reference
inline constexpr CrmStatus CRM_ERROR_NO_MEMORY = 0x80000050;

inline constexpr uint32_t CRM_FORMAT_CINEMA_RAW_LIGHT = 0x10002;

// Where a stage runs.
enum CrmDeviceKind : uint32_t {
    CRM_DEVICE_CPU = 1,
    CRM_DEVICE_CUDA = 2,
    CRM_DEVICE_OPENCL = 4,
};
// What CrmInitializeSDKWithDevice is told.
enum CrmInitialization : uint32_t { CRM_INITIALIZE_CUDA = 3, CRM_INITIALIZE_OPENCL = 5 };

struct CrmCUDADevices {
    uint32_t count = 0;
    const int32_t* ordinals = nullptr;
    CUstream_st* const* streams = nullptr; // the second stage is enqueued there
};
static_assert(sizeof(CrmCUDADevices) == 24);

struct CrmOpenCLDevices {
    _cl_context* context = nullptr;
    _cl_device_id* const* devices = nullptr;
    uint32_t count = 0;
    _cl_command_queue* queue = nullptr;
    void* reserved32 = nullptr;
};
static_assert(sizeof(CrmOpenCLDevices) == 40);

struct CrmGPUSystemInfo {
    uint32_t gpuCount = 0;
    uint32_t reserved4[63] = {};
};
struct CrmGPUInfo {
    uint8_t reserved0[256] = {};
    uint32_t isUsable = 0;
    uint32_t reserved260[2] = {};
};
static_assert(sizeof(CrmGPUInfo) == 268);

// What a camera says of a clip and a frame, in parts.
enum CrmHeaderPartId : uint32_t {
    CRM_HEADER_CLIP1 = 1,
    CRM_HEADER_CLIP2 = 2,
    CRM_HEADER_FRAME = 0x10001,
};
struct CrmHeaderPart {
    CrmHeaderPartId id;
    const void* data;
    uint32_t size;
};
static_assert(sizeof(CrmHeaderPart) == 24);

enum CrmImageInfoItem : uint32_t {
    CRM_INFO_WIDTH = 1,                   // 32 bits
    CRM_INFO_HEIGHT = 2,                  // 32 bits
    CRM_INFO_COLOR_TEMPERATURE = 0x60005, // 16 bits, kelvin; 65535: the camera doesn't say
    CRM_INFO_60007 = 0x60007,             // 32 bits
};

enum CrmColorSpace : uint32_t {
    CRM_COLOR_REC709 = 0,
    CRM_COLOR_CINEMA_GAMUT = 2,
    CRM_COLOR_REC2020 = 3,
    CRM_COLOR_DCI_P3 = 0x10001,
};
enum CrmGamma : uint32_t {
    CRM_GAMMA_LINEAR = 1,
    CRM_GAMMA_BT709 = 2,
    CRM_GAMMA_WIDE_DR = 3,
    CRM_GAMMA_DCI = 4,
    CRM_GAMMA_CANON_LOG2 = 5,
    CRM_GAMMA_CANON_LOG3 = 6,
    CRM_GAMMA_WIDE_DR_2 = 0x10003,
    CRM_GAMMA_DCI_2 = 0x10004,
    CRM_GAMMA_ST2084 = 0x11120001,
    CRM_GAMMA_BT2100_PQ = 0x11120002,
};

// Which picture, and which stage makes it. Members without a name have the values that the SDK's
// maker gives for the stage.
struct CrmImageSettings {
    uint32_t size = sizeof(CrmImageSettings);
    uint32_t tag = 0x40002;
    uint32_t formatId = CRM_FORMAT_CINEMA_RAW_LIGHT;
    uint32_t quality = 0;  // second stage: 1 the best, 2 a faster one
    uint32_t develops = 0; // 1: second stage
    uint32_t reserved20[2] = {};
    uint32_t imageWidth = 0; // second stage: of the recorded image
    uint32_t imageHeight = 0;
    uint32_t reserved36[2] = {};
    uint32_t reserved44 = 16;
    uint32_t reserved48 = 1;
    uint32_t reserved52 = 17;
    uint32_t deviceKind = CRM_DEVICE_CPU;
    uint32_t scale = 1; // 1, 2 or 4; sides are rounded down
};
static_assert(sizeof(CrmImageSettings) == 64 && offsetof(CrmImageSettings, imageWidth) == 0x1C &&
              offsetof(CrmImageSettings, deviceKind) == 0x38);

// How the second stage makes colours; all 0 for the first.
struct CrmDevelopSettings {
    uint32_t size = sizeof(CrmDevelopSettings);
    uint32_t tag = 0x30001;
    uint32_t formatId = CRM_FORMAT_CINEMA_RAW_LIGHT;
    uint32_t reserved12 = 0;
    uint32_t reserved16[2] = {};
    float adjustment1 = 0; // from green to magenta, -10 to 10
    float adjustment2 = 0; // exposure, in stops
    uint32_t colorTemperature = 0;
    uint32_t reserved36 = 0;
    uint32_t reserved40 = 0;
    uint32_t gamma = 0;
    uint32_t reserved48[5] = {};
    uint32_t colorSpace = 0;
};
static_assert(sizeof(CrmDevelopSettings) == 72 &&
              offsetof(CrmDevelopSettings, adjustment1) == 0x18 &&
              offsetof(CrmDevelopSettings, gamma) == 0x2C &&
              offsetof(CrmDevelopSettings, colorSpace) == 0x44);

enum CrmOutputLayout : uint32_t {
    CRM_OUTPUT_SAMPLES = 0, // of the sensor, 16 bits; rows hold an even number
    CRM_OUTPUT_RGB = 1,     // 3 channels of 8 bits
    CRM_OUTPUT_ARGB = 0x13, // 4 channels of 16 bits
};

struct CrmProcess;
using CrmProcessRef = CrmProcess*;

extern "C" {

CANON_RAW_API CrmStatus CrmInitializeSDK();
// The SDK keeps what the descriptor says, not the descriptor.
CANON_RAW_API CrmStatus CrmInitializeSDKWithDevice(uint32_t initialization, const void* devices);
CANON_RAW_API CrmStatus CrmTerminateSDK();

CANON_RAW_API CrmStatus CrmGetGpuSystemInfoWithDevice(CrmGPUSystemInfo* info, uint32_t deviceKind);
// An entry for each GPU that the system info counts.
CANON_RAW_API CrmStatus CrmGetGpuInfoListWithDevice(CrmGPUInfo* infos, uint32_t deviceKind);

// `role` is 2 for the first stage and 1 for the second; the last argument is 3.
CANON_RAW_API CrmStatus CrmCreateProcessRef(CrmProcessRef* reference, uint32_t formatId,
                                            uint32_t deviceKind, uint32_t gpuMask, uint32_t role,
                                            uint32_t version);
CANON_RAW_API CrmStatus CrmReleaseProcessRef(CrmProcessRef reference);

// With a null buffer it only tells the size.
CANON_RAW_API CrmStatus CrmCreateHeaderPack(const CrmHeaderPart* parts, uint32_t partCount,
                                            void* buffer, uint32_t bufferSize, uint32_t* size);
CANON_RAW_API CrmStatus CrmGetFormatId(const void* pack, uint32_t packSize, uint32_t* formatId);
CANON_RAW_API CrmStatus CrmGetImageInfo(uint32_t formatId, const void* pack, uint32_t packSize,
                                        uint32_t item, void* value);
// Of what the first stage gives.
CANON_RAW_API CrmStatus CrmGetOutImageSize(const CrmImageSettings* settings, uint32_t* width,
                                           uint32_t* height, const void* pack, uint32_t packSize);

// One stage, from `data` to `output`, the top row first. Nothing is written behind `outputSize`.
// With CUDA the output is device memory, the call only enqueues the work, and `data` has to stay
// until the stream is done.
CANON_RAW_API CrmStatus CrmGetImage(CrmProcessRef reference, void* output, uint32_t outputSize,
                                    uint32_t* written, uint32_t bits, uint32_t channels,
                                    uint32_t rowBytes, uint32_t layout, const void* data,
                                    uint32_t dataSize, const CrmDevelopSettings* develop,
                                    const CrmImageSettings* image, const void* pack,
                                    uint32_t packSize);

} // extern "C"
