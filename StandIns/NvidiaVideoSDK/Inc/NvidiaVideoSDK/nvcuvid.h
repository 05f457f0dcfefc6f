// The driver's video decoder, "nvcuvid.dll". Programs find the entries by name; the declarations
// give their types.
//
// A parser cuts packets into pictures and tells its owner of each, in decoding order and, where it
// is asked for, in display order; the owner has a decoder decode them into numbered surfaces, and
// maps those that it wants to read.
#pragma once

#include <CUDA/Driver.h>

enum cudaVideoCodec : uint32_t { cudaVideoCodec_H264 = 4, cudaVideoCodec_HEVC = 8 };

enum cudaVideoChromaFormat : uint32_t {
    cudaVideoChromaFormat_Monochrome = 0,
    cudaVideoChromaFormat_420 = 1,
    cudaVideoChromaFormat_422 = 2,
    cudaVideoChromaFormat_444 = 3,
};

// Two planes: luma, then Cb and Cr by turns. Chroma begins after an even number of luma rows. Words
// of 16 bits hold their samples at the high end.
enum cudaVideoSurfaceFormat : uint32_t {
    cudaVideoSurfaceFormat_NV12 = 0,
    cudaVideoSurfaceFormat_P016 = 1,
    cudaVideoSurfaceFormat_P216 = 5, // as many chroma rows as luma rows
};

enum cudaVideoDeinterlaceMode : uint32_t {
    cudaVideoDeinterlaceMode_Weave = 0,
    cudaVideoDeinterlaceMode_Adaptive = 2,
};

constexpr uint32_t cudaVideoCreate_PreferCUVID = 4;

// What the card decodes. The first three fields ask.
struct CUVIDDECODECAPS {
    cudaVideoCodec eCodecType;
    cudaVideoChromaFormat eChromaFormat;
    uint32_t nBitDepthMinus8;
    uint8_t bIsSupported;
    uint32_t nMaxWidth;
    uint32_t nMaxHeight;
    uint32_t nMaxMBCount; // macroblocks of a picture
};

// --- Parser ------------------------------------------------------------------------------------

struct CUVIDEOFORMAT {
    cudaVideoCodec codec;
    struct Rate {
        uint32_t numerator, denominator;

        friend bool operator==(const Rate&, const Rate&) = default;
    } frame_rate; // pictures a second; 0/0 when the stream doesn't say
    uint32_t progressive_sequence;
    uint32_t bit_depth_luma_minus8;
    uint32_t bit_depth_chroma_minus8;
    uint32_t min_num_decode_surfaces;
    uint32_t coded_width;
    uint32_t coded_height;
    struct Area {
        int32_t left, top, right, bottom;

        friend bool operator==(const Area&, const Area&) = default;
    } display_area;
    cudaVideoChromaFormat chroma_format;

    friend bool operator==(const CUVIDEOFORMAT&, const CUVIDEOFORMAT&) = default;
};

// The parser's bytes: good until the callback returns.
struct CUVIDPICPARAMS {
    int32_t CurrPicIdx; // the surface
    const uint8_t* pBitstreamData;
    uint32_t nBitstreamDataLen;
    int64_t timestamp; // of the packet that completed the picture
    // Pictures with the same number may refer to each other. No two parsers share one.
    uint64_t stream;
};

// A picture that is to be shown now. Its surface is used again afterwards.
struct CUVIDPARSERDISPINFO {
    int32_t picture_index; // the surface
    int32_t progressive_frame;
    int32_t top_field_first;
    int32_t repeat_first_field; // -1 for a field without its other one
    int64_t timestamp;          // of the packet, and the display time since its first picture
};

constexpr uint32_t CUVID_PKT_ENDOFSTREAM = 0x01; // the next packet begins a new sequence
constexpr uint32_t CUVID_PKT_TIMESTAMP = 0x02;
constexpr uint32_t CUVID_PKT_ENDOFPICTURE = 0x08;

struct CUVIDSOURCEDATAPACKET {
    uint32_t flags;
    uint32_t payload_size;
    const uint8_t* payload; // whole pictures with start codes
    int64_t timestamp;
};

// Callbacks run on the thread that parses, inside its call. The sequence callback answers how many
// surfaces its decoder has, or 0 when there is none; pictures come in any case.
//
// With a display callback, each packet is a group of pictures that refers to no other: it has the
// end-of-stream flag and begins with parameter sets. Pictures that are shown before its first key
// picture refer to the group before, and are left out. A callback's answer of 0 ends the group.
struct CUVIDPARSERPARAMS {
    cudaVideoCodec CodecType;
    uint32_t ulMaxNumDecodeSurfaces;
    uint32_t ulClockRate;      // of display times, in Hz; 0 stands for 10 MHz
    uint32_t ulErrorThreshold; // percent of a picture that may be damaged
    uint32_t ulMaxDisplayDelay;
    void* pUserData;
    int (*pfnSequenceCallback)(void* userData, CUVIDEOFORMAT* format); // at first and after changes
    int (*pfnDecodePicture)(void* userData, CUVIDPICPARAMS* picture);
    int (*pfnDisplayPicture)(void* userData, CUVIDPARSERDISPINFO* picture); // or null
};

// --- Decoder -----------------------------------------------------------------------------------

// A context that several threads use.
using CUvideoctxlock = struct CUvideoctxlock_st*;

struct CUVIDDECODECREATEINFO {
    uint32_t ulWidth; // coded
    uint32_t ulHeight;
    uint32_t ulNumDecodeSurfaces;
    cudaVideoCodec CodecType;
    cudaVideoChromaFormat ChromaFormat;
    uint32_t ulCreationFlags;
    uint32_t bitDepthMinus8;
    uint32_t ulMaxWidth;
    uint32_t ulMaxHeight;
    struct {
        int16_t left, top, right, bottom;
    } display_area; // what is scaled to the target size
    cudaVideoSurfaceFormat OutputFormat;
    cudaVideoDeinterlaceMode DeinterlaceMode;
    uint32_t ulTargetWidth;
    uint32_t ulTargetHeight;
    uint32_t ulNumOutputSurfaces; // mapped at once
    CUvideoctxlock vidLock;       // the decoder's context; without one the caller's current one
};

struct CUVIDPROCPARAMS {
    int32_t progressive_frame;
    int32_t second_field;
    int32_t top_field_first;
    int32_t unpaired_field;
};

enum cuvidDecodeStatus : uint32_t {
    cuvidDecodeStatus_Success = 2,
    cuvidDecodeStatus_Error = 3,
};

struct CUVIDGETDECODESTATUS {
    cuvidDecodeStatus decodeStatus;
};

using CUvideoparser = struct CUvideoparser_st*;
using CUvideodecoder = struct CUvideodecoder_st*;

// What reaches the card needs a current context, or a decoder with a lock: questions for its
// abilities, making a decoder, decoding, mapping and unmapping. One thread may decode while another
// maps.
extern "C" {

CUDA_API CUresult cuvidGetDecoderCaps(CUVIDDECODECAPS* caps);

CUDA_API CUresult cuvidCreateVideoParser(CUvideoparser* parser, CUVIDPARSERPARAMS* parameters);
CUDA_API CUresult cuvidParseVideoData(CUvideoparser parser, CUVIDSOURCEDATAPACKET* packet);
CUDA_API CUresult cuvidDestroyVideoParser(CUvideoparser parser);

CUDA_API CUresult cuvidCreateDecoder(CUvideodecoder* decoder, CUVIDDECODECREATEINFO* parameters);
CUDA_API CUresult cuvidDestroyDecoder(CUvideodecoder decoder);
// A picture that can't be decoded is no failure here; its status tells.
CUDA_API CUresult cuvidDecodePicture(CUvideodecoder decoder, CUVIDPICPARAMS* picture);
CUDA_API CUresult cuvidGetDecodeStatus(CUvideodecoder decoder, int picture,
                                       CUVIDGETDECODESTATUS* status);
// The lock has to outlive its decoders.
CUDA_API CUresult cuvidCtxLockCreate(CUvideoctxlock* lock, CUcontext context);
CUDA_API CUresult cuvidCtxLockDestroy(CUvideoctxlock lock);
// Between the two calls the context is the thread's current one, and no other thread has the lock.
CUDA_API CUresult cuvidCtxLock(CUvideoctxlock lock, uint32_t reserved);
CUDA_API CUresult cuvidCtxUnlock(CUvideoctxlock lock, uint32_t reserved);

// The surface at the target size, until it is unmapped.
CUDA_API CUresult cuvidMapVideoFrame64(CUvideodecoder decoder, int picture, uint64_t* address,
                                       uint32_t* pitch, CUVIDPROCPARAMS* parameters);
CUDA_API CUresult cuvidUnmapVideoFrame64(CUvideodecoder decoder, uint64_t address);
// The same for programs with short addresses: fails where the surface lies beyond them.
CUDA_API CUresult cuvidMapVideoFrame(CUvideodecoder decoder, int picture, uint32_t* address,
                                     uint32_t* pitch, CUVIDPROCPARAMS* parameters);
CUDA_API CUresult cuvidUnmapVideoFrame(CUvideodecoder decoder, uint32_t address);

} // extern "C"
