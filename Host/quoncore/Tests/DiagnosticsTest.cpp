/*
 * Tests logging through a replaceable sink, the recording of nested blocks and the conditions for
 * profiling. Sink, recorder and profiler settings are shared by the whole process, so each test
 * switches off what it switched on.
 */
#include "quoncore/codeprofiler.h"
#include "quoncore/guard.h"
#include "quoncore/logging.h"
#include "quoncore/threads.h"
#include "quoncore/tracerecorder.h"

#include <gmock/gmock.h>

namespace {

using namespace quoncore;
using testing::ElementsAre;

TEST(Log, TellsWhereAndWhat) {
    std::vector<logging::LogMessage> messages;
    EXPECT_FALSE(logging::LoggingIsEnabled());
    logging::SetLogSink([&](const logging::LogMessage& message) { messages.push_back(message); });
    EXPECT_TRUE(logging::LoggingIsEnabled());
    // An exception becomes false and one message with the given place and tag. Success logs
    // nothing, so with the explicit message below there are two in all.
    EXPECT_FALSE(utility::exceptions::RunGuarded([] { throw std::runtime_error("bad stream"); },
                                                 "J2K.cpp", 12, "Decode"));
    EXPECT_TRUE(utility::exceptions::RunGuarded([] {}, "J2K.cpp", 12, "Decode"));
    logging::LogMessage message(4, "J2KCodec", "Invalid Marker");
    message.AddStack();
    logging::Log(message);
    // The sink refers to a local vector, so it has to go before the first assertion that may leave
    // the test.
    logging::SetLogSink({});

    ASSERT_EQ(messages.size(), 2u);
    EXPECT_EQ(messages[0].tag, "Decode");
    EXPECT_EQ(messages[0].text, "bad stream");
    EXPECT_STREQ(messages[0].file, "J2K.cpp");
    EXPECT_EQ(messages[0].line, 12);
    // This message was given no file, so it names the place where it was built.
    EXPECT_THAT(messages[1].file, testing::EndsWith("DiagnosticsTest.cpp"));
    EXPECT_EQ(messages[1].thread, threads::GetCurrentThreadID());
    EXPECT_THAT(messages[1].stack,
                testing::SizeIs(testing::AllOf(testing::Gt(1), testing::Le(10))));
}

TEST(TraceRecorder, RecordsBlocksInPairs) {
    using namespace debug::tracerecorder;
    BlockSink* const sink = RegisterBlockProvider("wendrix.test", "", 60);
    { const ScopedBlock unrecorded(sink, "before", 0); }
    StartRecording();
    try {
        const ScopedBlock outer(sink, "outer", 1);
        const ScopedBlock inner(sink, "inner", 2);
        // Unwinding destroys inner before outer, so the ends must come in reverse order even when
        // an exception leaves the blocks.
        throw 1;
    } catch (int) {
    }
    std::vector<std::string> events;
    for (const Event& event : StopRecording())
        events.push_back((event.begins ? "+" : "-") + event.name + std::to_string(event.tag));
    EXPECT_THAT(events, ElementsAre("+outer1", "+inner2", "-inner2", "-outer1"));
}

TEST(CodeProfiler, TimesOnlyWhenLoudEnough) {
    auto& manager = debug::CodeProfilerManager::Instance();
    debug::ProfileDataLog& log = manager.CreateNewProfileDataLog("Decode", 6);
    // The same name and volume must lead to the same log, not to a second one.
    EXPECT_EQ(&manager.CreateNewProfileDataLog("Decode", 6), &log);
    // Only the last setting counts: the first is switched off, and in the second volume 5 is below
    // the log's 6.
    for (const auto& [conditional, volume] : {std::pair(false, 6), {true, 5}, {true, 6}}) {
        manager.SetConditional(conditional, volume);
        const debug::CodeProfiler profiler(log);
    }
    manager.SetConditional(false, 0);
    EXPECT_EQ(log.count, 1u);
}

} // namespace
