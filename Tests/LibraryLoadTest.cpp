// The whole road: registrars of the real library, run by a host, codecs from the factory.
#include "Wendrix/CodecFactory.h"
#include "Wendrix/Wendrix.h"

#include <quoncore/config.h>
#include <Samples/Coding.h>
#include <Samples/Machine.h>
#include <Samples/MovingPicture.h>
#include <Session/HostSession.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <latch>
#include <numeric>
#include <thread>

using namespace Wendrix;
using quoncore::config::InitializerOutcome;

namespace {

Samples::Stream MakeAFrame(const Samples::Kind& kind) {
    return kind.make(
        Samples::DrawFilm(1, std::max(64, kind.leastWidth), std::max(32, kind.leastHeight)));
}

void Read(const Samples::Kind& kind, const Samples::Stream& stream) {
    std::shared_ptr<DecompressorBase> decompressor;
    if (CodecFactory::MakeDecompressor(kind.type, decompressor, kind.vendor) ==
        CodecErrorType::None)
        Samples::Decompress(kind, stream);
    if (kind.makeResident)
        Samples::ConvertResidentFrames(kind, stream, quonmediatypes::kPixelFormat_bgra);
}

std::string CarryAFrame(const Samples::Kind& kind) {
    try {
        Read(kind, MakeAFrame(kind));
        return {};
    } catch (const std::exception& error) {
        return kind.name + ": " + error.what();
    }
}

std::vector<std::shared_ptr<DecompressorBase>> MakeEveryDecompressor() {
    std::vector<std::shared_ptr<DecompressorBase>> made;
    for (const CodecType type : kCodecTypes)
        for (const CodecVendor vendor : kCodecVendors)
            if (CodecFactory::IsDecompressorAvailable(type, vendor))
                CodecFactory::MakeDecompressor(type, made.emplace_back(), vendor);
    return made;
}

// All at the same time. What failed.
std::string UseEveryCodec() {
    const std::vector<Samples::Kind> kinds = Samples::Kinds();
    std::vector<std::string> failures(kinds.size());
    std::vector<std::jthread> threads;
    for (size_t i = 0; i < kinds.size(); ++i)
        threads.emplace_back([&, i] { failures[i] = CarryAFrame(kinds[i]); });
    threads.clear();
    return std::accumulate(failures.begin(), failures.end(), std::string());
}

// They end behind every static of a function that was called since.
std::unique_ptr<Session::HostSession> sessionOfTheProgram;
std::vector<std::shared_ptr<DecompressorBase>> decompressorsOfTheProgram;
std::shared_ptr<void> pauseOfTheProgram;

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
    EXPECT_EQ(UseEveryCodec(), "");
}

// A process that ends as hosts do, well-behaved or not.
TEST(LibraryLoad, ProcessEndsCleanlyWithAndWithoutTermination) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    enum class End { BeforeTheProcess, WithTheProcess, Never };
    const auto run = [](End end) {
        const auto hardware = Samples::InstallHardware();
        auto* session = new Session::HostSession({.terminateLibrary = Wendrix::Terminate});
        const bool works = UseEveryCodec().empty();
        if (end == End::BeforeTheProcess)
            delete session;
        else if (end == End::WithTheProcess) {
            decompressorsOfTheProgram = MakeEveryDecompressor();
            sessionOfTheProgram.reset(session);
        }
        std::exit(works ? 0 : 1);
    };
    for (const End end : {End::BeforeTheProcess, End::WithTheProcess, End::Never})
        EXPECT_EXIT(run(end), testing::ExitedWithCode(0), "") << int(end);
}

TEST(LibraryLoad, ProcessEndsCleanlyWhileThreadsDecode) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto run = [] {
        const auto hardware = Samples::InstallHardware();
        const Session::HostSession session({.terminateLibrary = Wendrix::Terminate});
        const std::vector<Samples::Kind> kinds = Samples::Kinds();
        std::latch begun(ptrdiff_t(kinds.size() + 1));
        for (const Samples::Kind& kind : kinds)
            std::thread([&] {
                const Samples::Stream stream = MakeAFrame(kind);
                Read(kind, stream);
                begun.arrive_and_wait();
                try {
                    for (;;)
                        Read(kind, stream);
                } catch (const std::exception&) {
                    // Codecs may refuse what comes so late.
                }
            }).detach();
        begun.arrive_and_wait();
        using namespace std::chrono_literals;
        pauseOfTheProgram = {nullptr, [](void*) { std::this_thread::sleep_for(50ms); }};
        std::exit(0); // nothing here is destroyed
    };
    for (int i = 0; i < 3; ++i)
        EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}
