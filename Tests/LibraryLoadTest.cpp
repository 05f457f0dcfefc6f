// The whole road: registrars of the real library, run by a host, codecs from the factory.
#include "Wendrix/CodecFactory.h"
#include "Wendrix/Wendrix.h"

#include <quoncore/config.h>
#include <Samples/Coding.h>
#include <Samples/Machine.h>
#include <Samples/MovingPicture.h>
#include <Session/HostSession.h>

#include <gtest/gtest.h>

#include <cstdlib>
#include <thread>

using namespace Wendrix;
using quoncore::config::InitializerOutcome;

namespace {

// Every codec carries a frame, all at the same time.
void UseEveryCodec() {
    const std::vector<Samples::Picture> film = Samples::DrawFilm(1, 64, 32);
    std::vector<std::jthread> threads;
    for (const Samples::Kind& kind : Samples::Kinds())
        threads.emplace_back([&film, kind] {
            const Samples::Stream stream = kind.make(film);
            std::shared_ptr<DecompressorBase> decompressor;
            if (CodecFactory::MakeDecompressor(kind.type, decompressor, kind.vendor) ==
                CodecErrorType::None)
                Samples::Decompress(kind, stream);
        });
}

} // namespace

TEST(LibraryLoad, EveryRegistrarRunsAndWhatIsAvailableCanBeMade) {
    const auto hardware = Samples::InstallHardware();
    const Session::HostSession session({.terminateLibrary = Wendrix::Terminate});
    for (const auto& info : quoncore::config::ListInitializers())
        EXPECT_TRUE(info.outcome == InitializerOutcome::Completed ||
                    info.outcome == InitializerOutcome::Skipped)
            << info.name;

    int available = 0;
    for (const CodecType type : kCodecTypes) {
        SCOPED_TRACE(testing::Message() << std::hex << uint32_t(type));
        std::shared_ptr<CompressorBase> compressor;
        if (CodecFactory::IsCompressorAvailable(type)) {
            EXPECT_EQ(CodecFactory::MakeCompressor(type, compressor), CodecErrorType::None);
        }
        for (const CodecVendor vendor : kCodecVendors) {
            std::shared_ptr<DecompressorBase> decompressor;
            if (!CodecFactory::IsDecompressorAvailable(type, vendor))
                continue;
            ++available;
            EXPECT_EQ(CodecFactory::MakeDecompressor(type, decompressor, vendor),
                      CodecErrorType::None);
        }
    }
    EXPECT_GT(available, 0);
    EXPECT_NO_THROW(UseEveryCodec());
}

// A process that ends as hosts do, well-behaved or not.
TEST(LibraryLoad, ProcessEndsCleanlyWithAndWithoutTermination) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto run = [](bool terminate) {
        const auto hardware = Samples::InstallHardware();
        auto* session = new Session::HostSession({.terminateLibrary = Wendrix::Terminate});
        UseEveryCodec();
        if (terminate)
            delete session;
        std::exit(0);
    };
    EXPECT_EXIT(run(true), testing::ExitedWithCode(0), "");
    EXPECT_EXIT(run(false), testing::ExitedWithCode(0), "");
}
