// The Sony RAW SDK: frames of Sony's cinema cameras into pictures. A vendor's library with the same
// entries can take its place.
//
// A picture has four words a pixel, B G R X from 0 to 32768, rows without gaps and the bottom row
// first, in BT.709.
#pragma once

#include <cstddef>
#include <cstdint>

#define SONY_RAW_API __attribute__((visibility("default")))

struct _cl_device_id;
struct _cl_context;

namespace sony_raw_dev {

// Of each side, rounded down.
enum class DecodeScale : uint32_t {
    Unset = 0,
    Full = 256,
    Half = 512,
    Quarter = 768,
    Eighth = 1024,
    Sixteenth = 1280,
};

enum class ContextOrigin : uint32_t { None = 0, OpenCLDevice = 1, MetalDevice = 2 };

// What the decoder is set up for. Those without a name keep the SDK's own values.
struct RawDevControl5 {
    uint32_t decodeMode = 0;
    uint32_t bitStreamType = 64;
    DecodeScale scale = DecodeScale::Unset;
    uint32_t isFullWidth = 1;
    uint32_t reserved16 = 0;
    uint32_t reserved20 = 3200;
    uint32_t reserved24 = 3200;
    float reserved28 = 1;
    uint32_t reserved32 = 2;
    uint32_t reserved36 = 1;
    ContextOrigin contextOrigin = ContextOrigin::None;
    int32_t decoderThreads = 4; // below 1: one for each processor
    uint32_t usesOpenCL = 0;
    uint32_t reserved52 = 0;
    _cl_device_id* openCLDevice = nullptr;
    _cl_context* openCLContext = nullptr;
};
static_assert(sizeof(RawDevControl5) == 72 && offsetof(RawDevControl5, contextOrigin) == 40 &&
              offsetof(RawDevControl5, openCLDevice) == 56);

struct Output {
    void* pixels = nullptr; // of the host, or of the device that the control block names
    uint64_t reserved8[2] = {};
    uint32_t size = 0; // bytes: the whole picture
    uint32_t reserved28[3] = {};
};
static_assert(sizeof(Output) == 40 && offsetof(Output, size) == 24);

struct Geometry {
    uint32_t reserved0[6] = {};
    uint32_t width = 0;
    uint32_t reserved28[2] = {};
    uint32_t height = 0;
    uint32_t reserved40[6] = {};
};
static_assert(sizeof(Geometry) == 64 && offsetof(Geometry, width) == 24 &&
              offsetof(Geometry, height) == 36);

// Used by one thread at a time. Answers 0, or a failure that getErrorText explains. The order is
// that of the SDK's table.
class RawDev {
public:
    virtual int32_t reserved1() = 0;
    virtual int32_t reserved2() = 0;
    // Needs no init.
    virtual int32_t getBitstreamType(const void* frame, size_t size, uint32_t* type) = 0;
    virtual int32_t reserved4() = 0;
    // Whether the SDK can decode on the device. Needs no init; the first argument is 1.
    virtual int32_t isGPUSupported(int32_t, _cl_device_id* device, bool* isSupported) = 0;
    virtual int32_t reserved6() = 0;
    // Of the pictures; 0 x 0 before init.
    virtual int32_t getGeometry(const RawDevControl5* control, Geometry* geometry) = 0;
    virtual int32_t reserved8() = 0;
    // Takes over the values of the control block.
    virtual int32_t init(const RawDevControl5* control) = 0;
    virtual bool isInitialized() = 0;
    // After a failure the pixels are as they were.
    virtual int32_t decode(const void* frame, uint32_t size, const Output* output) = 0;
    virtual int32_t reserved12() = 0;
    virtual int32_t reserved13() = 0;
    virtual int32_t reserved14() = 0;
    virtual int32_t reserved15() = 0;
    virtual int32_t reserved16() = 0;
    virtual int32_t reserved17() = 0;
    virtual int32_t reserved18() = 0;
    virtual int32_t reserved19() = 0;
    virtual int32_t getErrorText(char* text, uint32_t capacity) = 0; // of the last failure
    virtual int32_t reserved21() = 0;
    virtual int32_t deInit() = 0;

protected:
    ~RawDev() = default;
};

} // namespace sony_raw_dev

// Null when there is no memory.
extern "C" SONY_RAW_API sony_raw_dev::RawDev* createSonyRawDev();
extern "C" SONY_RAW_API void destroySonyRawDev(sony_raw_dev::RawDev* decoder);
