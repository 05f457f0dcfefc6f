// How much of a picture survives, type by type, and beside another encoder of the same profiles.
#include "DecodedFrame.h"
#include "FilteredFrame.h"
#include "TestEncoder.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/opt.h>
}

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

namespace {

constexpr uint32_t kWidth = 1920, kHeight = 1080;
constexpr const char* kClean = "testsrc2=size=1920x1080";
constexpr const char* kNoisy = "testsrc2=size=1920x1080,noise=alls=12:allf=t";

// The same picture twice: planes is what the decoded frame is measured against, pixels is what
// gets encoded. source points into pixels, so a TestFrame may be moved, which keeps the vector's
// memory, but a copy would still refer to the original.
struct TestFrame {
    std::vector<uint16_t> planes; // Y', Cb, Cr behind each other
    std::vector<uint8_t> pixels;
    ProResSourceFrame source;
};

// The samples are 16-bit little-endian words and are copied as they are, so the host has to be
// little-endian too.
std::vector<uint16_t> ReadPlanes(const char* filter, const char* pixelFormat) {
    const std::vector<uint8_t> bytes = ReadFilteredFrame(filter, "rawvideo", pixelFormat);
    std::vector<uint16_t> planes(bytes.size() / 2);
    std::memcpy(planes.data(), bytes.data(), bytes.size());
    return planes;
}

// The stride is derived from the size of the data: 1920 pixels are 320 groups of 16 bytes, 5120
// bytes a row.
TestFrame Read422(const char* filter) {
    TestFrame frame = {
        ReadPlanes(filter, "yuv422p10le"), ReadFilteredFrame(filter, "v210", "yuv422p10le"), {}};
    frame.source = {frame.pixels.data(), int32_t(frame.pixels.size() / kHeight),
                    ProResPixelFormat::kV210, kWidth, kHeight};
    return frame;
}

// Builds kY416 from the planes by hand: opaque alpha, Y', Cb and Cr, 16 bits each. The shift by 4
// takes 12 bits to 16, so 4095 becomes 65520.
TestFrame Read444(const char* filter) {
    constexpr size_t kPlaneSize = size_t{kWidth} * kHeight;
    TestFrame frame = {ReadPlanes(filter, "yuv444p12le"), std::vector<uint8_t>(8 * kPlaneSize), {}};
    for (size_t i = 0; i < kPlaneSize; ++i) {
        const uint16_t pixel[] = {65535, uint16_t(frame.planes[i] << 4),
                                  uint16_t(frame.planes[i + kPlaneSize] << 4),
                                  uint16_t(frame.planes[i + 2 * kPlaneSize] << 4)};
        std::memcpy(frame.pixels.data() + 8 * i, pixel, sizeof(pixel));
    }
    frame.source = {frame.pixels.data(), 8 * kWidth, ProResPixelFormat::kY416, kWidth, kHeight};
    return frame;
}

std::vector<uint8_t> Encode(uint32_t codec, const ProResSourceFrame& source) {
    return TestEncoder(0).Encode({codec, 0, false}, source).bytes;
}

// Encodes 10-bit 4:2:2 planes with prores_ks of libavcodec and returns the bytes of the packet.
// The profile has to be set before avcodec_open2, and the frame's size and format before
// av_frame_get_buffer, which allocates by them.
std::vector<uint8_t> EncodeWithPeer(const char* profile, const std::vector<uint16_t>& planes) {
    AVCodecContext* context = avcodec_alloc_context3(avcodec_find_encoder_by_name("prores_ks"));
    AVFrame* frame = av_frame_alloc();
    AVPacket* packet = av_packet_alloc();
    context->width = frame->width = kWidth;
    context->height = frame->height = kHeight;
    context->pix_fmt = AV_PIX_FMT_YUV422P10;
    frame->format = AV_PIX_FMT_YUV422P10;
    context->time_base = {1, 25};
    av_opt_set(context->priv_data, "profile", profile, 0);
    EXPECT_EQ(avcodec_open2(context, nullptr, nullptr), 0);
    av_frame_get_buffer(frame, 0);
    const uint16_t* row = planes.data();
    for (int plane = 0; plane < 3; ++plane)
        for (uint32_t y = 0; y < kHeight; ++y) {
            const size_t samples = plane == 0 ? kWidth : kWidth / 2;
            // The planes are packed, but libavcodec may pad its rows, so each row is copied to its
            // own place by linesize.
            std::memcpy(frame->data[plane] + y * size_t(frame->linesize[plane]), row, 2 * samples);
            row += samples;
        }
    avcodec_send_frame(context, frame);
    // A null frame ends the stream, so that the encoder hands out a packet it may have held back.
    avcodec_send_frame(context, nullptr);
    EXPECT_EQ(avcodec_receive_packet(context, packet), 0);
    // Copied before av_packet_free releases the data.
    std::vector<uint8_t> encoded(packet->data, packet->data + packet->size);
    av_packet_free(&packet);
    av_frame_free(&frame);
    avcodec_free_context(&context);
    return encoded;
}

// PSNR in dB of Y' alone or of the worst plane.
double Quality(uint32_t codec, const std::vector<uint8_t>& encoded,
               const std::vector<uint16_t>& planes, bool lumaOnly) {
    const DecodedFrame decoded = DecodeFrame(codec, encoded);
    EXPECT_EQ(decoded.error, "");
    // Samples are compared without scaling, so the planes must have the depth that the decoder
    // gives: a peak of 1023 for 10 bits, 4095 for 12.
    const double peak = std::exp2(decoded.depth) - 1;
    double worst = 1000;
    // Runs on from plane to plane, which relies on the decoded planes having the same sizes and
    // order as the packed ones.
    const uint16_t* expected = planes.data();
    for (size_t plane = 0; plane < (lumaOnly ? 1 : 3); ++plane) {
        double sum = 0;
        for (const uint16_t sample : decoded.planes[plane].samples) {
            const double difference = double(sample) - *expected++;
            sum += difference * difference;
        }
        const double mean = sum / double(decoded.planes[plane].samples.size());
        worst = std::min(worst, 10 * std::log10(peak * peak / mean));
    }
    return worst;
}

} // namespace

TEST(EncodeQuality, StaysAboveTheFloorOfEachType) {
    // At 10 bits, 38.9 dB allows a root mean square error of about 11.6 steps of 1023.
    constexpr struct {
        const char type[5];
        double clean; // worst plane
        double noisy; // Y'
    } kFloors[] = {{"apco", 38.9, 31.0}, {"apcs", 61.3, 32.9}, {"apcn", 68.5, 34.8},
                   {"apch", 76.2, 39.2}, {"ap4h", 77.6, 42.0}, {"ap4x", 77.6, 50.6}};
    const TestFrame clean422 = Read422(kClean), noisy422 = Read422(kNoisy);
    const TestFrame clean444 = Read444(kClean), noisy444 = Read444(kNoisy);
    for (const auto& floor : kFloors) {
        SCOPED_TRACE(floor.type);
        const uint32_t codec = FourCharCode(floor.type);
        const bool is422 = ProResCodec::Is422Codec(codec);
        const TestFrame& clean = is422 ? clean422 : clean444;
        const TestFrame& noisy = is422 ? noisy422 : noisy444;
        EXPECT_GE(Quality(codec, Encode(codec, clean.source), clean.planes, false), floor.clean);
        EXPECT_GE(Quality(codec, Encode(codec, noisy.source), noisy.planes, true), floor.noisy);
    }
}

TEST(EncodeQuality, IsNoWorseThanAnotherEncoderAtTheSameSize) {
    const TestFrame noisy = Read422(kNoisy);
    constexpr struct {
        const char type[5];
        const char* profile;
    } kProfiles[] = {{"apco", "proxy"}, {"apcs", "lt"}, {"apcn", "standard"}, {"apch", "hq"}};
    for (const auto& [type, profile] : kProfiles) {
        SCOPED_TRACE(type);
        const uint32_t codec = FourCharCode(type);
        const std::vector<uint8_t> ours = Encode(codec, noisy.source);
        const std::vector<uint8_t> theirs = EncodeWithPeer(profile, noisy.planes);
        // Better quality could simply be bought with more bytes, so the size may be at most 7%
        // above the other encoder's.
        EXPECT_LE(double(ours.size()), 1.07 * double(theirs.size()));
        EXPECT_GE(Quality(codec, ours, noisy.planes, true),
                  Quality(codec, theirs, noisy.planes, true));
    }
}
