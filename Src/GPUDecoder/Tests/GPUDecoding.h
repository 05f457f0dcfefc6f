// What a host does with a decoder whose frames are plain colours.
#pragma once

#include "DecoderBaseTest.h"

#include <Dravik/SoftwareDevice.h>
#include <Tarvel/CompressedFrame.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <span>

// A group without pictures.
inline Tarvel::VideoFrameRef MakeSource(const Wendrix::DecodeSourceHeader& header = {},
                                        size_t size = sizeof(Wendrix::DecodeSourceHeader),
                                        const quonmediatypes::color::ColorSpace& colors = {}) {
    const auto memory = quoncore::allocator::RecycledMemory::Create(size);
    std::memcpy(memory->Data(), &header, std::min(size, sizeof(header)));
    Tarvel::VideoFrameRef source;
    Tarvel::CreateCompressedVideoFrame(source, memory, 16, 16, {}, {}, colors);
    return source;
}

// A picture, and what the host wants it to be.
struct Wanted {
    int64_t numerator = 0;
    int64_t denominator = 1;
    int32_t width = 4;
    int32_t height = 4;
    quonmediatypes::PixelAspectRatio ratio = {};
    quonmediatypes::FieldType fieldType = quonmediatypes::FieldType::Progressive;
    quonmediatypes::Point origin = {};
};

inline int32_t Decode(Wendrix::Decoder& decoder, const Tarvel::VideoFrameRef& source,
                      Tarvel::VideoFrameRef& output, const Wanted& wanted) {
    return decoder.Decode(source, output, {}, wanted.numerator, wanted.denominator, wanted.width,
                          wanted.height, wanted.ratio, wanted.fieldType, wanted.origin);
}

inline std::shared_ptr<Dravik::Event> GetEvent(const Tarvel::VideoFrameRef& frame) {
    return quoncore::classref::Query<Tarvel::ICompletionEventVideoFrame>(frame)->GetEvent();
}

inline std::span<uint8_t> GetMemory(const Tarvel::VideoFrameRef& frame) {
    const auto memory = quoncore::classref::Query<Tarvel::IGPUVideoFrameMemoryAccess>(frame);
    return {static_cast<uint8_t*>(memory->GetDeviceAddress()), memory->GetSize()};
}

// Waits for the picture. Of its last pixel, in BGra.
inline Wendrix::Color GetColor(const Tarvel::VideoFrameRef& frame) {
    GetEvent(frame)->Wait();
    Wendrix::Color bgra;
    std::memcpy(&bgra, GetMemory(frame).last(sizeof(bgra)).data(), sizeof(bgra));
    return {bgra[2], bgra[1], bgra[0], bgra[3]};
}

struct GPUDecoding : testing::Test {
    ~GPUDecoding() override {
        if (device)
            device->Unregister();
    }

    Tarvel::VideoFrameRef Get(Wendrix::Decoder& decoder, const Wanted& wanted) {
        Tarvel::VideoFrameRef frame;
        EXPECT_EQ(Decode(decoder, source, frame, wanted), 0);
        return frame;
    }
    Tarvel::VideoFrameRef Get(Wendrix::Decoder& decoder, int64_t number) {
        return Get(decoder, Wanted{number});
    }

    std::shared_ptr<Dravik::SoftwareDevice> device = Dravik::SoftwareDevice::Register({});
    Tarvel::VideoFrameRef source = MakeSource({.source = quoncore::utility::Guid::CreateUnique()});
};
