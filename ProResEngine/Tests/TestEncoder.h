#pragma once

#include "ProResEngine/ProResEncoder.h"
#include "Syntax/PixelFormats.h"

#include <cstdint>
#include <memory>
#include <vector>

struct EncodedFrame {
    int32_t result = 0;
    std::vector<uint8_t> bytes;
    bool alphaOpaque = false;
};

// An encoder that brings its own output memory, just what the engine asks for.
class TestEncoder {
public:
    explicit TestEncoder(int32_t threads = 3) : mHandle(ProResEncoder::Create(threads, nullptr)) {}

    EncodedFrame Encode(const ProResFrameSettings& settings, const ProResSourceFrame& source) {
        uint32_t capacity;
        ProResEncoder::GetFrameBufferSize(settings.codec, settings.hasAlpha, source.width,
                                          source.height, &capacity, nullptr);
        EncodedFrame frame;
        frame.bytes.resize(capacity);
        int32_t written = 0;
        uint8_t opaque = 0;
        frame.result =
            ProResEncoder::EncodeFrame(mHandle.get(), &settings, &source, frame.bytes.data(),
                                       int32_t(capacity), &written, &opaque);
        frame.bytes.resize(size_t(written));
        frame.alphaOpaque = opaque == 1;
        return frame;
    }

    ProResEncoderHandle* Handle() { return mHandle.get(); }

    int32_t SetProperty(const char (&name)[5], uint32_t value) {
        return ProResEncoder::SetProperty(mHandle.get(), FourCharCode(name), sizeof(value), &value);
    }

private:
    struct Destroy {
        void operator()(ProResEncoderHandle* handle) const { ProResEncoder::Destroy(handle); }
    };
    std::unique_ptr<ProResEncoderHandle, Destroy> mHandle;
};

inline constexpr uint32_t kApco = FourCharCode("apco"), kApcs = FourCharCode("apcs"),
                          kApcn = FourCharCode("apcn"), kApch = FourCharCode("apch"),
                          kAp4h = FourCharCode("ap4h"), kAp4x = FourCharCode("ap4x");
inline constexpr uint32_t kCodecs[] = {kApco, kApcs, kApcn, kApch, kAp4h, kAp4x};
