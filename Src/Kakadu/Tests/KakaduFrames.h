// Codestreams of the codec under test, of FFmpeg, and how a host decodes them.
#pragma once

#include "CodecTest.h"
#include "Wendrix/Kakadu.h"

#include <Samples/FFmpegCodec.h>
#include <Samples/MovingPicture.h>

// Reversible coding lets a test compare decoded contents with the source byte for byte, as the
// threads test does. Encode uses these parameters when its caller gives none.
inline const Wendrix::CodecParameters kReversible =
    Wendrix::MakeKakaduCompressorParams({.isReversible = true, .precision = 12});

class KakaduFrames : public CodecTest {
protected:
    static constexpr uint32_t kRGBA = 0x03000102; // component order

    // Begins compression anew on each call, so one test can encode pictures of different sizes,
    // formats and parameters in turn. A failed start is recorded, but Compress still runs.
    Bytes Encode(const Picture& picture, const Wendrix::CodecParameters& parameters = kReversible) {
        EXPECT_EQ(mCompressor->BeginCompression(picture.Width(), picture.Height(), true, 0,
                                                picture.Format(), parameters),
                  Wendrix::CodecErrorType::None);
        return Compress(*mCompressor, picture);
    }

    // What the importer knows.
    void Begin(int width, int height, const quoncore::proplist::PropList& more = {}) {
        quoncore::proplist::PropList properties = more;
        // The default order goes in only when the caller's list has no value under that key, so a
        // test can pass another order through more.
        if (uint32_t order; !more.GetValue("KakaduComponentOrder", order))
            properties.SetValue("KakaduComponentOrder", kRGBA);
        // A fatal assertion leaves only Begin itself; the calling test goes on unless it checks
        // for the failure.
        ASSERT_EQ(mDecompressor->BeginDecompression(width, height, {}, {}, properties),
                  Wendrix::CodecErrorType::None);
    }

    // The picture supplies the size and format of the request and also receives the pixels.
    Wendrix::CodecErrorType Decode(const Bytes& frame, const Picture& picture) {
        return Decompress(*mDecompressor, frame, picture.Width(), picture.Height(),
                          picture.Format(), picture);
    }

    Picture Decoded(const Bytes& frame, const quonmediatypes::PixelFormat& format, int width,
                    int height) {
        Picture picture(format, width, height);
        EXPECT_EQ(Decode(frame, picture), Wendrix::CodecErrorType::None);
        return picture;
    }

    std::shared_ptr<Wendrix::CompressorBase> mCompressor =
        MakeCompressor(Wendrix::CodecType::Kakadu);
    std::shared_ptr<Wendrix::DecompressorBase> mDecompressor =
        MakeDecompressor(Wendrix::CodecType::Kakadu);
};

inline Samples::Frame EncodeWithFFmpeg(const Picture& picture, const char* pixelFormat) {
    std::vector<Picture> film;
    film.push_back(picture.ConvertedTo(quonmediatypes::kPixelFormat_bgra));
    // The encoder takes a film, so one picture becomes a film of one and its only frame is taken.
    // In FFmpeg, j2k gives a bare codestream without the JP2 boxes, and dwt53 is the reversible
    // wavelet.
    return Samples::EncodeFilm(film, "jpeg2000", pixelFormat,
                               {{"format", "j2k"}, {"pred", "dwt53"}})
        .front();
}

inline FFmpegBridge::Picture DecodeWithFFmpeg(const Bytes& codestream) {
    return Samples::FFmpegDecoder({.codec = "jpeg2000"}).Decode(codestream);
}
