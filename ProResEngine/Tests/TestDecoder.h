/*
 * Wraps the decoder's C-style interface for tests: a picture that owns its memory and a decoder
 * object that owns its handle. A test passes an encoded frame to Decode, which allocates a picture
 * of the reduced size, describes it as a TargetPicture and has the decoder write into it. Other
 * overloads take a target or a chunk from the caller and return the raw result code instead.
 */
#pragma once

#include "ProResEngine/ProResDecoder.h"
#include "Syntax/PixelFormats.h"

#include <cstddef>
#include <cstdint>
#include <gtest/gtest.h>
#include <memory>
#include <vector>

// Rows without any gap.
struct DecodedPicture {
    uint32_t pixelFormat;
    uint32_t width;
    uint32_t height;
    // Has to stay declared before `bytes`, because members are initialised in this order and the
    // size of `bytes` is computed from it.
    int32_t rowBytes;
    std::vector<uint8_t> bytes;

    DecodedPicture(uint32_t format, uint32_t w, uint32_t h)
        : pixelFormat(format), width(w), height(h),
          rowBytes(int32_t(ProResPixelFormat::MinRowBytes(format, w))),
          bytes(size_t(rowBytes) * h) {}
    const uint8_t* Row(uint32_t row) const { return bytes.data() + size_t(row) * size_t(rowBytes); }
    // The result points into `bytes`, so the picture has to outlive its use. width and height are
    // already the reduced ones.
    ProResDecoder::TargetPicture Target(uint32_t reduction = 0) {
        return {.pixels = bytes.data(),
                .rowBytes = rowBytes,
                .width = width,
                .height = height,
                .reduction = reduction,
                .output = {.pixelFormat = pixelFormat}};
    }
};

class TestDecoder {
public:
    explicit TestDecoder(int32_t threads = 3) : mHandle(ProResDecoder::Create(threads, nullptr)) {}

    int32_t Decode(const ProResDecoder::BufferChunk* frame,
                   const ProResDecoder::TargetPicture& target) {
        return ProResDecoder::DecodeFrame(mHandle.get(), frame, &target, nullptr);
    }
    int32_t Decode(const std::vector<uint8_t>& frame, const ProResDecoder::TargetPicture& target) {
        const ProResDecoder::BufferChunk chunk = {frame.data(), frame.size(), nullptr};
        return Decode(&chunk, target);
    }
    // The size is the frame's.
    DecodedPicture Decode(const std::vector<uint8_t>& frame, uint32_t pixelFormat, uint32_t width,
                          uint32_t height, uint32_t reduction = 0) {
        // The shift rounds down: 45 pixels at a reduction of 1 become 22.
        DecodedPicture picture(pixelFormat, width >> reduction, height >> reduction);
        // A failure is recorded without ending the test. The picture still comes back, with zeros
        // wherever nothing was written.
        EXPECT_EQ(Decode(frame, picture.Target(reduction)), ProResDecoder::kSuccess);
        return picture;
    }

private:
    struct Destroy {
        void operator()(ProResDecoderHandle* handle) const { ProResDecoder::Destroy(handle); }
    };
    std::unique_ptr<ProResDecoderHandle, Destroy> mHandle;
};
