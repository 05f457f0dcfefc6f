#include "FailureTraces.h"
#include "Framework/BuiltInCodec.h"

#include <gmock/gmock.h>

#include <atomic>
#include <stdexcept>
#include <thread>

using namespace Wendrix;

namespace {

// Registrations last as long as the process: every case takes codes of its own.
CodecType NewType() {
    static std::atomic<uint32_t> next{CodecCode("t000")};
    return CodecType(next++);
}

struct Probe : DecompressorBase {
    explicit Probe(bool initializeAnswer = true) : works(initializeAnswer) { ++alive; }
    ~Probe() override { --alive; }
    bool Initialize() override { return works; }

    bool works;
    static inline std::atomic<int> alive{0};
};

} // namespace

TEST(CodecFactory, FirstRegistrationWinsAndNoVendorStandsIn) {
    const CodecType type = NewType();
    int calls[2] = {};
    for (int& count : calls)
        CodecFactory::RegisterDecompressor(
            type, [&count] { return ++count, std::make_shared<Probe>(); }, CodecVendor::NVIDIA);

    std::shared_ptr<DecompressorBase> made;
    EXPECT_TRUE(CodecFactory::IsDecompressorAvailable(type, CodecVendor::NVIDIA));
    EXPECT_EQ(CodecFactory::MakeDecompressor(type, made, CodecVendor::NVIDIA),
              CodecErrorType::None);
    EXPECT_EQ(calls[0], 1);
    EXPECT_EQ(calls[1], 0);

    EXPECT_FALSE(CodecFactory::IsDecompressorAvailable(type, CodecVendor::Intel));
    EXPECT_EQ(CodecFactory::MakeDecompressor(type, made, CodecVendor::Intel),
              CodecErrorType::Failed);
    EXPECT_EQ(made, nullptr);
    EXPECT_EQ(Probe::alive, 0);
}

TEST(CodecFactory, FailedCodecsLeaveNothingBehind) {
    using Maker = CodecFactory::DecompressorMaker;
    struct {
        const char* name;
        Maker maker;
        bool throws;
    } const cases[] = {
        {"empty function", Maker(), false},
        {"no object", [] { return std::shared_ptr<DecompressorBase>(); }, false},
        {"not initialised", [] { return std::make_shared<Probe>(false); }, false},
        {"throwing function", []() -> std::shared_ptr<DecompressorBase> { throw 1; }, true},
        {"throwing Initialize",
         [] {
             struct Thrower : Probe {
                 bool Initialize() override { throw std::runtime_error("no"); }
             };
             return std::make_shared<Thrower>();
         },
         true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const CodecType type = NewType();
        CodecFactory::RegisterDecompressor(type, c.maker, CodecVendor::Software);
        std::shared_ptr<DecompressorBase> made = std::make_shared<Probe>();
        if (c.throws)
            EXPECT_ANY_THROW(CodecFactory::MakeDecompressor(type, made, CodecVendor::Software));
        else
            EXPECT_EQ(CodecFactory::MakeDecompressor(type, made, CodecVendor::Software),
                      CodecErrorType::Failed);
        EXPECT_EQ(made, nullptr);
        EXPECT_EQ(Probe::alive, 0);
    }
}

TEST(CodecFactory, MissingCodecsAreTracedOnce) {
    // An empty factory would tell of the host's session.
    CodecFactory::RegisterCompressor(NewType(), [] { return std::make_shared<CompressorBase>(); });
    CodecFactory::RegisterDecompressor(
        NewType(), [] { return std::make_shared<Probe>(); }, CodecVendor::Software);
    FailureTraces traces{"CodecFactory"};
    std::shared_ptr<DecompressorBase> decompressor;
    std::shared_ptr<CompressorBase> compressor;
    CodecFactory::MakeDecompressor(CodecType(CodecCode("no\1x")), decompressor, CodecVendor::Intel);
    CodecFactory::MakeCompressor(CodecType(CodecCode("none")), compressor);
    EXPECT_THAT(traces.Take(),
                testing::ElementsAre("no decompressor of type 'no?x' by vendor 1\r\n",
                                     "no compressor of type 'none'\r\n"));
}

TEST(CodecFactory, BuiltInCodecsServeEveryVendorUntilOneIsRegistered) {
    const CodecType type = NewType();
    const CodecFactory::BuiltInCodec builtIn(
        type, [] { return std::make_shared<CompressorBase>(); },
        [] { return std::make_shared<DecompressorBase>(); });
    for (const CodecVendor vendor : kCodecVendors) {
        std::shared_ptr<DecompressorBase> made;
        EXPECT_EQ(CodecFactory::MakeDecompressor(type, made, vendor), CodecErrorType::None);
        EXPECT_FALSE(CodecFactory::IsDecompressorAvailable(type, vendor));
    }
    std::shared_ptr<CompressorBase> compressor;
    EXPECT_EQ(CodecFactory::MakeCompressor(type, compressor), CodecErrorType::None);
    EXPECT_FALSE(CodecFactory::IsCompressorAvailable(type));

    CodecFactory::RegisterDecompressor(
        type, [] { return std::make_shared<Probe>(); }, CodecVendor::AMD);
    std::shared_ptr<DecompressorBase> made;
    CodecFactory::MakeDecompressor(type, made, CodecVendor::AMD);
    EXPECT_NE(std::dynamic_pointer_cast<Probe>(made), nullptr);
}

TEST(CodecFactory, CodecsMayAskTheFactoryWhileTheyAreMade) {
    const CodecType outer = NewType(), innermost = NewType();
    CodecFactory::RegisterCompressor(innermost, [] { return std::make_shared<CompressorBase>(); });
    CodecFactory::RegisterCompressor(outer, [innermost] {
        std::shared_ptr<CompressorBase> inner;
        CodecFactory::MakeCompressor(innermost, inner);
        return inner;
    });
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back([outer] {
            for (int round = 0; round < 200; ++round) {
                std::shared_ptr<CompressorBase> made;
                EXPECT_EQ(CodecFactory::MakeCompressor(outer, made), CodecErrorType::None);
                CodecFactory::RegisterCompressor(NewType(), {});
            }
        });
}
