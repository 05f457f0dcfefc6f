// Films whose pictures tell their number, as importers hand them to the decoders.
#pragma once

#include "CodecTest.h"

#include <FFmpegBridge/Planes.h>
#include <FFmpegBridge/VideoSamples.h>
#include <Wendrix/MainConcept.h>

#include <span>

class VideoTest : public CodecTest {
protected:
    using Picture = Samples::Picture; // not the bridge's

    static std::shared_ptr<Wendrix::DecompressorBase> MakeDecoder(Wendrix::CodecType type) {
        std::shared_ptr<Wendrix::DecompressorBase> decoder;
        Wendrix::CodecFactory::MakeDecompressor(type, decoder, Wendrix::CodecVendor::MainConcept);
        return decoder;
    }

    static Wendrix::CompressedSamples
    ToSamples(std::span<const FFmpegBridge::VideoSample> samples) {
        Wendrix::CompressedSamples result;
        for (const FFmpegBridge::VideoSample& sample : samples)
            result.push_back(ToMemory(sample.data));
        return result;
    }

    static std::shared_ptr<quoncore::allocator::RecycledMemory> ToMemory(const Bytes& bytes) {
        auto memory = quoncore::allocator::RecycledMemory::Create(bytes.size());
        std::copy(bytes.begin(), bytes.end(), reinterpret_cast<uint8_t*>(memory->Data()));
        return memory;
    }
};

inline constexpr int kWidth = 162, kHeight = 90; // with odd halves

// Lossless.
inline FFmpegBridge::VideoSettings SmallFilm(FFmpegBridge::VideoCodec codec) {
    return {.codec = codec,
            .width = kWidth,
            .height = kHeight,
            .speed = FFmpegBridge::EncoderSpeed::Veryfast,
            .rateControl = FFmpegBridge::RateControl::Lossless,
            .keyDistance = 12};
}

// A host's picture as the bridge sees it, of the formats that both describe alike.
inline FFmpegBridge::PictureTarget ViewOf(const Picture& picture,
                                          const FFmpegBridge::PictureFormat& format) {
    FFmpegBridge::PictureTarget view;
    view.format = format;
    view.width = picture.Width();
    view.height = picture.Height();
    view.planes[0] = reinterpret_cast<uint8_t*>(kpixGetPixels(picture.Handle()));
    view.rowSteps[0] = kpixGetRowbytes(picture.Handle());
    if (picture.Format().IsBottomRowFirst()) {
        view.planes[0] += view.rowSteps[0] * (view.height - 1);
        view.rowSteps[0] = -view.rowSteps[0];
    }
    if (format.order == FFmpegBridge::SampleOrder::BiPlanar) {
        view.planes[1] = view.planes[0] + view.rowSteps[0] * view.height;
        view.rowSteps[1] = view.rowSteps[0];
    }
    return view;
}

// The samples without padding, in planes.
inline Bytes SamplesOf(const FFmpegBridge::PictureView& picture,
                       const FFmpegBridge::PictureFormat& format) {
    Bytes planes(FFmpegBridge::PictureBytes(format, picture.width, picture.height));
    EXPECT_TRUE(FFmpegBridge::CopyPlanes(
        picture,
        FFmpegBridge::LayOutPicture(format, picture.width, picture.height, planes.data())));
    return planes;
}
