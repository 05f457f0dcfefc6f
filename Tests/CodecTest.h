// What the codecs' tests share: pixel buffers of the host, codecs from the factory, installed
// tools.
#pragma once

#include "Wendrix/CodecFactory.h"

#include <Session/HostSession.h>
#include <Tarvel/KPix.h>
#include <ToolOutput.h>

#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <memory>
#include <string>
#include <vector>

#include <unistd.h>

using Bytes = std::vector<uint8_t>;

// A buffer of the host, filled with one value.
class HostPixels {
public:
    HostPixels(const quonmediatypes::PixelFormat& format, int width, int height, int fill = 0xCD)
        : mFormat(format), mHeight(height) {
        Tarvel::VideoFrameRef frame;
        Tarvel::CreateVideoFrame(frame, format, width, height, {}, {}, false, false);
        mHandle.reset(Tarvel::NewKPixFromVideoFrame(frame));
        std::memset(kpixGetPixels(Handle()), fill, Size());
    }

    KPixHand Handle() const { return mHandle.get(); }
    size_t Size() const { return size_t(kpixGetRowbytes(Handle())) * size_t(mHeight); }
    // From the top of the picture, whatever the order in memory.
    uint8_t* Row(int y) const {
        auto* const first = reinterpret_cast<uint8_t*>(kpixGetPixels(Handle()));
        const int row = mFormat.IsBottomRowFirst() ? mHeight - 1 - y : y;
        return first + ptrdiff_t(kpixGetRowbytes(Handle())) * row;
    }
    int RowStep() const {
        const int rowBytes = kpixGetRowbytes(Handle());
        return mFormat.IsBottomRowFirst() ? -rowBytes : rowBytes;
    }
    Bytes Contents() const {
        const char* const first = kpixGetPixels(Handle());
        return {first, first + Size()};
    }

private:
    struct Dispose {
        void operator()(KPix** pixels) const { Tarvel::DisposeKPixFromVideoFrame(pixels); }
    };
    quonmediatypes::PixelFormat mFormat;
    int mHeight;
    std::unique_ptr<KPix*, Dispose> mHandle;
};

// The registrars have run: every codec comes from the factory.
class CodecTest : public testing::Test {
protected:
    static std::shared_ptr<Wendrix::CompressorBase> MakeCompressor(Wendrix::CodecType type) {
        std::shared_ptr<Wendrix::CompressorBase> compressor;
        Wendrix::CodecFactory::MakeCompressor(type, compressor);
        return compressor;
    }

    static std::shared_ptr<Wendrix::DecompressorBase> MakeDecompressor(Wendrix::CodecType type) {
        std::shared_ptr<Wendrix::DecompressorBase> decompressor;
        Wendrix::CodecFactory::MakeDecompressor(type, decompressor, Wendrix::CodecVendor::Software);
        return decompressor;
    }

    // The frame that the compressor makes of the buffer; empty when it answers a failure.
    static Bytes Compress(Wendrix::CompressorBase& compressor, const HostPixels& pixels) {
        std::shared_ptr<quoncore::allocator::RecycledMemory> output;
        size_t size = 0;
        if (compressor.CompressPixels(pixels.Row(0), pixels.Size(), pixels.RowStep(), output,
                                      size) != Wendrix::CodecErrorType::None)
            return {};
        const auto* bytes = reinterpret_cast<const uint8_t*>(output->Data());
        return {bytes, bytes + size};
    }

    static Wendrix::CodecErrorType Decompress(Wendrix::DecompressorBase& decompressor,
                                              const Bytes& frame, int width, int height,
                                              const quonmediatypes::PixelFormat& format,
                                              const HostPixels& pixels) {
        const Bytes exact = frame; // so that a sanitizer sees what is read behind it
        KPixHand handle = pixels.Handle();
        return decompressor.DecompressPixels(exact.data(), exact.size(), width, height, format,
                                             handle, {});
    }

private:
    Session::HostSession mSession;
};

// What the command writes to its standard output. Fails the test when the command does.
inline Bytes RunTool(const std::string& command) {
    Bytes output = ReadToolOutput(command);
    EXPECT_FALSE(output.empty()) << command;
    return output;
}

// A file for tools that take one, removed at the end.
class TemporaryFile {
public:
    TemporaryFile(const std::string& suffix, const Bytes& contents)
        : mPath(std::filesystem::temp_directory_path() /
                ("wendrix-test-" + std::to_string(getpid()) + "-" + std::to_string(sCount++) +
                 suffix)) {
        std::ofstream(mPath, std::ios::binary)
            .write(reinterpret_cast<const char*>(contents.data()),
                   std::streamsize(contents.size()));
    }
    ~TemporaryFile() { std::filesystem::remove(mPath); }
    TemporaryFile(const TemporaryFile&) = delete;
    TemporaryFile& operator=(const TemporaryFile&) = delete;

    std::string Path() const { return mPath.string(); }

private:
    static inline int sCount = 0;
    std::filesystem::path mPath;
};
