// The whole road: registrars of the real library, run by a host, codecs from the factory.
#include "Wendrix/CodecFactory.h"
#include "Wendrix/Wendrix.h"

#include <quoncore/config.h>
#include <Session/HostSession.h>
#include <Tarvel/KPix.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <thread>

using namespace Wendrix;

namespace {

std::vector<std::string> RegistrarNames() {
    std::vector<std::string> names;
    for (const auto& info : quoncore::config::ListInitializers())
        if (info.name.starts_with("Wendrix::"))
            names.push_back(info.name);
    return names;
}

bool IsBuiltIn(CodecType type) {
    return type == CodecType::Demo || type == CodecType::PNG;
}

KPixHand NewPixels(const quonmediatypes::PixelFormat& format, int width, int height) {
    Tarvel::VideoFrameRef frame;
    EXPECT_EQ(Tarvel::CreateVideoFrame(frame, format, width, height, {}, {}, false, false), 0);
    return Tarvel::NewKPixFromVideoFrame(frame);
}

bool DemoCarriesAFrame() {
    constexpr int kWidth = 33, kHeight = 17;
    KPixHand from = NewPixels(quonmediatypes::kPixelFormat_bgra, kWidth, kHeight);
    KPixHand to = NewPixels(quonmediatypes::kPixelFormat_bgra, kWidth, kHeight);
    const int rowBytes = kpixGetRowbytes(from);
    const size_t size = size_t(rowBytes) * kHeight;
    for (size_t i = 0; i < size; ++i)
        kpixGetPixels(from)[i] = char(i * 7);

    std::shared_ptr<CompressorBase> compressor;
    std::shared_ptr<DecompressorBase> decompressor;
    std::shared_ptr<quoncore::allocator::RecycledMemory> frame;
    size_t frameSize = 0;
    CodecFactory::MakeCompressor(CodecType::Demo, compressor);
    CodecFactory::MakeDecompressor(CodecType::Demo, decompressor, CodecVendor::Software);
    compressor->BeginCompression(kWidth, kHeight, false, 100, quonmediatypes::kPixelFormat_bgra,
                                 {});
    // The top row of a 'bgra' frame is the last one in memory.
    const char* top = kpixGetPixels(from) + size - size_t(rowBytes);
    bool ok = compressor->CompressPixels(top, size, -rowBytes, frame, frameSize) ==
                  CodecErrorType::None &&
              frameSize == size;
    decompressor->BeginDecompression(kWidth, kHeight, quonmediatypes::kPixelFormat_bgra, {}, {});
    ok = ok && decompressor->DecompressPixels(frame->Data(), frameSize, kWidth, kHeight,
                                              quonmediatypes::kPixelFormat_bgra, to,
                                              {}) == CodecErrorType::None;
    ok = ok && std::memcmp(kpixGetPixels(from), kpixGetPixels(to), size) == 0;
    Tarvel::DisposeKPixFromVideoFrame(from);
    Tarvel::DisposeKPixFromVideoFrame(to);
    return ok;
}

} // namespace

TEST(LibraryLoad, EveryRegistrarRunsAndEveryCodecCanBeMade) {
    Session::HostSession session({.terminateLibrary = Wendrix::Terminate});
    EXPECT_THAT(RegistrarNames(),
                testing::UnorderedElementsAre("Wendrix::AnimationCodec", "Wendrix::HapCodec",
                                              "Wendrix::JPEGCodec", "Wendrix::JPEGDecode",
                                              "Wendrix::ProResCodec"));
    for (const auto& info : quoncore::config::ListInitializers())
        EXPECT_EQ(info.outcome, quoncore::config::InitializerOutcome::Completed) << info.name;

    for (const CodecType type : kCodecTypes) {
        SCOPED_TRACE(testing::Message() << std::hex << uint32_t(type));
        std::shared_ptr<CompressorBase> compressor;
        EXPECT_EQ(CodecFactory::MakeCompressor(type, compressor) == CodecErrorType::None,
                  CodecFactory::IsCompressorAvailable(type) || IsBuiltIn(type));
        for (const CodecVendor vendor : kCodecVendors) {
            std::shared_ptr<DecompressorBase> decompressor;
            EXPECT_EQ(CodecFactory::MakeDecompressor(type, decompressor, vendor) ==
                          CodecErrorType::None,
                      CodecFactory::IsDecompressorAvailable(type, vendor) || IsBuiltIn(type));
        }
    }
    EXPECT_TRUE(DemoCarriesAFrame());
}

// A process that ends as hosts do, well-behaved or not.
TEST(LibraryLoad, ProcessEndsCleanlyWithAndWithoutTermination) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto run = [](bool terminate) {
        auto* session = new Session::HostSession({.terminateLibrary = Wendrix::Terminate});
        std::vector<std::thread> threads;
        std::atomic<int> good{0};
        for (int i = 0; i < 4; ++i)
            threads.emplace_back([&] { good += DemoCarriesAFrame(); });
        for (std::thread& thread : threads)
            thread.join();
        if (terminate)
            delete session;
        std::exit(good == 4 ? 0 : 1);
    };
    EXPECT_EXIT(run(true), testing::ExitedWithCode(0), "");
    EXPECT_EXIT(run(false), testing::ExitedWithCode(0), "");
}
