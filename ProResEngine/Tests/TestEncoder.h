/*
 * Wraps the encoder for tests and names the six codecs they loop over. TestEncoder owns an encoder
 * handle and goes through the public interface: it asks for the buffer size, encodes into a buffer
 * of that size and cuts it to the bytes written. Encode422WithAlpha goes around that interface and
 * fills in the engine's frame parameters itself.
 */
#pragma once

#include "Encoder/FrameEncoder.h"
#include "ProResEngine/ProResEncoder.h"
#include "Syntax/Macroblock.h"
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
        // The size depends on the codec, on alpha and on the source's dimensions, so it is asked
        // for anew with each frame.
        ProResEncoder::GetFrameBufferSize(settings.codec, settings.hasAlpha, source.width,
                                          source.height, &capacity, nullptr);
        EncodedFrame frame;
        frame.bytes.resize(capacity);
        int32_t written = 0;
        uint8_t opaque = 0;
        frame.result =
            ProResEncoder::EncodeFrame(mHandle.get(), &settings, &source, frame.bytes.data(),
                                       int32_t(capacity), &written, &opaque);
        // `written` starts at 0, so a call that fails before setting it leaves `bytes` empty.
        // Tests should look at `result` first.
        frame.bytes.resize(size_t(written));
        frame.alphaOpaque = opaque == 1;
        return frame;
    }

    // The handle still belongs to this object and is valid only as long as it lives.
    ProResEncoderHandle* Handle() { return mHandle.get(); }

    // The array type admits only literals of four characters and their terminator, so a name of
    // another length doesn't compile.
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

// 4:2:2 with alpha, which decoders have to read, though the encoder's interface doesn't offer it.
inline std::vector<uint8_t> Encode422WithAlpha(const ProResSourceFrame& source,
                                               uint32_t interlaceMode) {
    ProResFrameParams params = {.interlaceMode = interlaceMode,
                                .chromaFormat = ProResCodec::kChroma422,
                                .matrixCoefficients = 6,
                                .hasAlpha = true};
    // Quantiser and matrix start from the defaults of kApch, and the target size below is taken
    // from the same codec so that they fit together.
    ProResCodec::GetCodecDefaults(kApch, &params.initialQuantiser, &params.matrixIndex);
    const int64_t pixels = int64_t{source.width} * source.height;
    params.frameBytes = ProResCodec::GetTargetFrameBytes(kApch, pixels, 0);
    params.targetBytes = params.frameBytes;
    // Leaves 3 bytes per pixel on top of the frame size, as alpha comes on top of the codec's
    // target: 64 x 64 pixels get 12288 bytes more.
    std::vector<uint8_t> frame(size_t(params.frameBytes + 3 * pixels));
    int32_t written = 0;
    bool isOpaque = false;
    ProResEncoderEngine(1, nullptr).EncodeFrame(params, source, frame, written, isOpaque);
    frame.resize(size_t(written));
    return frame;
}
