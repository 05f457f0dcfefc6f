/*
 * Sends drawn pictures through PictureEncoder and straight back through Decoder, then reads the
 * number drawn in the picture to see that it survived. A second test opens the encoder with broken
 * settings and looks into the reason it gives.
 */
#include "FFmpegBridge/PictureEncoder.h"

#include "FFmpegBridge/Decoder.h"

#include <TestFilms/MovingPicture.h>

#include <gtest/gtest.h>

using namespace FFmpegBridge;
using namespace TestFilms;

TEST(PictureEncoder, EveryPictureComesAtOnce) {
    const struct {
        const char* codec;
        const char* pixelFormat;
        std::map<std::string, std::string> options;
    } cases[] = {
        {"mjpeg", "yuvj422p", {}},
        {"cfhd", "yuv422p10le", {}},
        {"prores_ks", "yuv422p10le", {{"profile", "3"}}},
        {"dnxhd", "yuv422p", {{"profile", "dnxhr_hq"}}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.codec);
        std::string reason;
        // The condition on the first letter gives full range to mjpeg alone, which fits its
        // yuvj422p.
        const auto encoder =
            PictureEncoder::Open({.codec = c.codec,
                                  .pixelFormat = c.pixelFormat,
                                  .width = 640,
                                  .height = 360,
                                  .coding = {ColorMatrix::BT601, c.codec[0] == 'm'},
                                  .options = c.options},
                                 reason);
        ASSERT_TRUE(encoder) << reason;
        // The encoder's name prores_ks isn't a decoder's name, so it is replaced.
        const auto decoder = Decoder::Open(
            {.codec = c.codec == std::string("prores_ks") ? "prores" : std::string(c.codec),
             .width = 640,
             .height = 360});
        ASSERT_TRUE(decoder);
        // One picture goes in and one must come out before the next is drawn; an encoder or
        // decoder that holds pictures back would fail at number 7.
        for (const int number : {7, 1000}) {
            const Picture picture = DrawMovingPicture({.width = 640, .height = 360}, number);
            const std::vector<uint8_t> frame = encoder->Encode(picture.view);
            ASSERT_TRUE(decoder->Send(frame));
            const auto decoded = decoder->Receive();
            ASSERT_TRUE(decoded);
            EXPECT_EQ(ReadPictureNumber(decoded->view), number);
        }
        // A picture of another size than the encoder was opened with gives no bytes.
        EXPECT_TRUE(
            encoder->Encode(DrawMovingPicture({.width = 64, .height = 64}, 0).view).empty());
    }
}

TEST(PictureEncoder, SaysWhyItRefuses) {
    PictureEncoderSettings settings{.codec = "png", .pixelFormat = "rgba", .width = 8, .height = 8};
    std::string reason;
    // The settings must work as they are, so that each refusal below comes from the one value
    // changed in a fresh copy.
    EXPECT_TRUE(PictureEncoder::Open(settings, reason)) << reason;
    const auto expectRefused = [&](const PictureEncoderSettings& refused, const char* word) {
        EXPECT_FALSE(PictureEncoder::Open(refused, reason));
        EXPECT_NE(reason.find(word), std::string::npos) << reason;
    };
    auto refused = settings;
    refused.codec = "nothing";
    expectRefused(refused, "nothing");
    refused = settings;
    refused.options = {{"pred", "unheard-of"}};
    expectRefused(refused, "unheard-of");
    refused = settings;
    refused.width = 0;
    expectRefused(refused, "size");
}
