// The settings of encoders and multiplexers, at the places where programs that were built against
// the SDK write them. Fields named `reserved` are kept and ignored.
#pragma once

#include <cstddef>
#include <cstdint>

#pragma pack(push, 4)

struct mc_mastering_display {
    struct point {
        uint32_t x, y; // in steps of 0.00002
    };
    point green, blue, red, white;
    uint32_t maximumLuminance; // in steps of 0.0001 cd/m²
    uint32_t minimumLuminance;
    uint32_t maximumContentLight; // cd/m²; 0: not known
    uint32_t maximumPictureAverage;
    uint8_t reserved[8];
};

// What a stream says about its colours, in code points of ITU-T H.273.
struct mc_color_description {
    int32_t primaries;
    uint8_t reserved04[0x20];
    int32_t transfer;
    int32_t matrix;
    uint8_t reserved2C[8];
    int32_t reserved34;
    mc_mastering_display mastering;
    uint8_t reserved70;
    uint8_t masteringIsSet;
    uint8_t reserved72[0x26];
};

enum mc_rate_mode : int32_t { kConstantBitRate = 0, kVariableBitRate = 2 };

struct h264_v_settings {
    int32_t profile; // 0 Baseline, 1 Main, 3 High, 4 High with 10 bits
    int32_t level;   // times ten; 100: whatever the stream needs
    int32_t keyFrameInterval;
    uint8_t reserved00C[8];
    int32_t interlaced;
    int32_t width;
    int32_t height;
    double frameRate;
    uint8_t reserved028[4];
    int32_t reserved02C;
    uint8_t reserved030[0x18];
    int32_t bitRateMode; // mc_rate_mode
    int64_t bufferSize;  // bytes
    int64_t bitRate;     // bits per second
    int64_t maximumBitRate;
    uint8_t reserved064[0xC];
    int32_t pixelAspectNumerator;
    int32_t pixelAspectDenominator;
    int32_t reserved078;
    uint8_t reserved07C[0x48];
    int32_t reserved0C4;
    uint8_t reserved0C8[0x18];
    int32_t reserved0E0;
    uint8_t reserved0E4[0x14];
    int32_t pass; // 0 single, 1 first, 2 second
    uint8_t reserved0FC[0x6A8];
    mc_color_description color;
    mc_color_description secondColor; // a copy
    int32_t pixelAspectIsWritten;
    uint8_t reserved8D8[0x124];
    int32_t lumaBits; // 0: 8
    int32_t chromaBits;
    uint8_t reservedA04[0x3C];
    uint32_t reservedA40;
    uint8_t reservedA44[0x214];
    int64_t reservedC58;
    uint8_t reservedC60[0x14];
    int32_t reservedC74;
    int32_t reservedC78;
    uint8_t reservedC7C[0x10];
    int32_t reservedC8C;
    uint8_t reservedC90[4];
    int32_t reservedC94;
    uint8_t reservedC98[0x18];
    int32_t reservedCB0;
    uint8_t reservedCB4[0x490];
    int32_t bottomFieldFirst;
    // The exact frame rate; numerator 0: `frameRate` is meant.
    int32_t frameRateNumerator;
    int32_t frameRateDenominator;
    uint8_t reserved1150[0x1060];
};
static_assert(sizeof(h264_v_settings) == 8624);
static_assert(offsetof(h264_v_settings, frameRate) == 0x20);
static_assert(offsetof(h264_v_settings, bufferSize) == 0x4C);
static_assert(offsetof(h264_v_settings, maximumBitRate) == 0x5C);
static_assert(offsetof(h264_v_settings, pixelAspectNumerator) == 0x70);
static_assert(offsetof(h264_v_settings, reserved0C4) == 0xC4);
static_assert(offsetof(h264_v_settings, pass) == 0xF8);
static_assert(offsetof(h264_v_settings, color.transfer) == 0x7C8);
static_assert(offsetof(h264_v_settings, color.reserved34) == 0x7D8);
static_assert(offsetof(h264_v_settings, color.mastering) == 0x7DC);
static_assert(offsetof(h264_v_settings, color.masteringIsSet) == 0x815);
static_assert(offsetof(h264_v_settings, secondColor) == 0x83C);
static_assert(offsetof(h264_v_settings, pixelAspectIsWritten) == 0x8D4);
static_assert(offsetof(h264_v_settings, lumaBits) == 0x9FC);
static_assert(offsetof(h264_v_settings, reservedA40) == 0xA40);
static_assert(offsetof(h264_v_settings, reservedC58) == 0xC58);
static_assert(offsetof(h264_v_settings, reservedC8C) == 0xC8C);
static_assert(offsetof(h264_v_settings, reservedCB0) == 0xCB0);
static_assert(offsetof(h264_v_settings, bottomFieldFirst) == 0x1144);

struct hevc_v_settings {
    int32_t profile; // 1 Main, 2 Main 10
    uint8_t reserved0004[0x20];
    int32_t timeScale; // the frame rate is timeScale / unitsPerFrame
    int32_t unitsPerFrame;
    uint8_t reserved002C[0x48];
    mc_color_description color;
    mc_color_description secondColor; // a copy
    uint8_t reserved01A4[0x9C];
    int32_t keyFrameInterval; // the longest; 0: about ten seconds
    int32_t shortestKeyFrameInterval;
    int32_t reserved0248;
    uint8_t reserved024C[0x7C];
    int32_t withoutSSE41;
    int32_t speed; // what hevcOutVideoPerformance has noted
    int32_t parallelism;
    uint8_t reserved02D4[0x80];
    int32_t preset;
    int32_t level; // times thirty
    int32_t tier;  // 0 Main, else High
    int32_t width;
    int32_t height;
    uint8_t reserved0368[0x2E4];
    int32_t bitRateMode; // mc_rate_mode
    uint8_t reserved0650[0x14];
    int64_t bitRate; // bits per second
    int64_t maximumBitRate;
    int64_t bufferSize; // bits; 0: whatever suits the rate
    uint8_t reserved067C[0x10];
    int32_t reserved068C;
    uint8_t reserved0690[0x20EC];
    int32_t pixelAspectNumerator;
    int32_t pixelAspectDenominator;
    uint8_t reserved2784[0x19AA0];
};
static_assert(sizeof(hevc_v_settings) == 115236);
static_assert(offsetof(hevc_v_settings, timeScale) == 0x24);
static_assert(offsetof(hevc_v_settings, color.transfer) == 0x98);
static_assert(offsetof(hevc_v_settings, color.mastering) == 0xAC);
static_assert(offsetof(hevc_v_settings, color.masteringIsSet) == 0xE5);
static_assert(offsetof(hevc_v_settings, secondColor) == 0x10C);
static_assert(offsetof(hevc_v_settings, keyFrameInterval) == 0x240);
static_assert(offsetof(hevc_v_settings, withoutSSE41) == 0x2C8);
static_assert(offsetof(hevc_v_settings, parallelism) == 0x2D0);
static_assert(offsetof(hevc_v_settings, preset) == 0x354);
static_assert(offsetof(hevc_v_settings, height) == 0x364);
static_assert(offsetof(hevc_v_settings, bitRateMode) == 0x64C);
static_assert(offsetof(hevc_v_settings, bitRate) == 0x664);
static_assert(offsetof(hevc_v_settings, reserved068C) == 0x68C);
static_assert(offsetof(hevc_v_settings, pixelAspectNumerator) == 0x277C);

enum mp4mux_preset : int32_t { kContainerMP4 = 0, kContainer3GPP = 1 };
enum mp4mux_flavor : int32_t {
    kFlavorNone = 0,
    kFlavorPSP = 1,
    kFlavorIPOD = 2,
    kFlavorStandard = 4
};

struct mp4mux_settings {
    int32_t preset; // mp4mux_preset
    int32_t flavor; // mp4mux_flavor
    uint8_t reserved008[0x3C];
    int32_t reserved044;
    const char* tempFolder; // UTF-8; not needed
    uint8_t reserved050[0x14];
    int32_t reserved064;
    uint8_t reserved068[0xC];
    int32_t reserved074;
    uint8_t reserved078[0xF70];
};
static_assert(sizeof(mp4mux_settings) == 4072);
static_assert(offsetof(mp4mux_settings, reserved044) == 0x44);
static_assert(offsetof(mp4mux_settings, tempFolder) == 0x48);
static_assert(offsetof(mp4mux_settings, reserved064) == 0x64);
static_assert(offsetof(mp4mux_settings, reserved074) == 0x74);

struct mc_video_format {
    uint8_t reserved00[8];
    int64_t frameDuration; // in steps of 100 ns, cut
    // The exact frame rate; numerator 0: the duration is meant.
    int32_t frameRateNumerator;
    int32_t frameRateDenominator;
    int32_t width; // needed where the stream is still being written
    int32_t height;
    mc_color_description color; // the file itself says what is known of the mastering display
};
static_assert(offsetof(mc_video_format, frameDuration) == 8);

enum mp4mux_stream_type : int32_t { kStreamH264 = 10, kStreamHEVC = 13, kStreamAudio = 143 };

struct mp4mux_stream_settings {
    int32_t reserved0;
    int32_t type; // mp4mux_stream_type
    const mc_video_format* video;
    // Of sound that is still being written, as in audio_format_info; 0: AAC at 48 kHz.
    uint32_t audioKind;
    uint32_t sampleRate;
    int64_t startTime; // of finished sound, at 27 MHz
};
static_assert(offsetof(mp4mux_stream_settings, video) == 8);

struct mp2muxer_set_struct {
    uint8_t reserved00[0x1C];
    int32_t packetSize; // 188: a transport stream
    uint8_t reserved20[8];
    int32_t muxRate; // bits per second; 0, or less than the streams need: as much as they need
    int64_t soundStartTime; // at 27 MHz
    uint8_t reserved34[0xA8];
};
static_assert(sizeof(mp2muxer_set_struct) == 220);
static_assert(offsetof(mp2muxer_set_struct, packetSize) == 0x1C);
static_assert(offsetof(mp2muxer_set_struct, muxRate) == 0x28);

#pragma pack(pop)
