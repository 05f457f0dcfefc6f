// What the tests of codecs share: codecs from the factory within a host session, and installed
// tools.
#pragma once

#include "Wendrix/CodecFactory.h"

#include <quoncore/config.h>
#include <Samples/Picture.h>
#include <Session/HostSession.h>
#include <ToolOutput.h>

#include <gtest/gtest.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include <unistd.h>

using Bytes = std::vector<uint8_t>;
using Samples::Picture;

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
    static Bytes Compress(Wendrix::CompressorBase& compressor, const Picture& pixels) {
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
                                              const Picture& pixels) {
        const Bytes exact = frame; // so that a sanitizer sees what is read behind it
        KPixHand handle = pixels.Handle();
        return decompressor.DecompressPixels(exact.data(), exact.size(), width, height, format,
                                             handle, {});
    }

    // Of an initialiser that the session has run; hosts know codecs by these names and flags.
    static std::optional<uint32_t> FlagsOfRegistrar(std::string_view name) {
        using enum quoncore::config::InitializerOutcome;
        for (const auto& info : quoncore::config::ListInitializers())
            if (info.name == name && info.outcome == Completed)
                return info.flags;
        return std::nullopt;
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
    static inline std::atomic<int> sCount = 0;
    std::filesystem::path mPath;
};
