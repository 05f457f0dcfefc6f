/*
 * Exercises the services that the host offers to its libraries: feature switches, preferences,
 * messages between threads, logging, tracing, profiling and the list of system components. Most of
 * them keep state for the whole process, such as the log sink, the profiler settings and the
 * component registry. Tests that change these put them back at the end, because a later test in
 * the same process would see what is left.
 */
#include "Morlund/Backend.h"
#include "Morlund/Messages.h"
#include "quonappsupport/feature.h"
#include "quoncore/codeprofiler.h"
#include "quoncore/guard.h"
#include "quoncore/logging.h"
#include "quoncore/oscomponents.h"
#include "quoncore/threads.h"
#include "quoncore/tracerecorder.h"
#include "quoncore/utility.h"
#include "Session/HostSession.h"

#include <gmock/gmock.h>

namespace {

using namespace quoncore;
using testing::ElementsAre;

TEST(HostServicesTest, BetaFeaturesAreSwitchedByKey) {
    using namespace quonappsupport::feature;
    // The choice is kept under its key, but counts only while a feature of that key is declared.
    // It then wins over the default, which is Disabled here.
    SetFeatureEnabled("Test.Early", true); // before the library that declares it
    EXPECT_FALSE(IsFeatureEnabled("Test.Early"));
    {
        // Of a title in this form only the part after the equals sign is shown, hence "Early"
        // below.
        const BetaFeature early("Test.Early", FeatureStage::Beta, "$$$/Test/Early=Early",
                                "Plain text", "T-1", VisibilityInAllClientApps::Hidden,
                                EnablementChanges::AtOnce, DefaultEnablement::Disabled);
        const BetaFeature on("Test.On", FeatureStage::Beta, "On", "", "T-2",
                             VisibilityInAllClientApps::Visible, EnablementChanges::AtOnce,
                             DefaultEnablement::Enabled);
        EXPECT_TRUE(IsFeatureEnabled("Test.Early"));
        EXPECT_TRUE(IsFeatureEnabled("Test.On"));
        SetFeatureEnabled("Test.On", false);
        const auto features = ListFeatures();
        ASSERT_EQ(features.size(), 2u);
        EXPECT_EQ(features[0].title, u"Early");
        EXPECT_TRUE(features[0].enabled);
        EXPECT_FALSE(features[1].enabled);
    }
    // Features are listed for as long as their objects live, and both ended with the block.
    EXPECT_FALSE(IsFeatureEnabled("Test.Early"));
    EXPECT_TRUE(ListFeatures().empty());
}

TEST(HostServicesTest, PreferencesKeepTypeAndReadOnlyMarks) {
    using namespace Morlund;
    const auto properties = classref::Query<IProperties>(CreateBackend());
    ASSERT_TRUE(properties);
    SerializeableValue<bool> value(true);
    // A missing key leaves the caller's value as it was, so the value passed in serves as the
    // default.
    EXPECT_FALSE(properties->ReadValue(kPrefsEnableAMDDecode, value));
    EXPECT_TRUE(value.Get());

    // The last argument decides whether a missing key is created. With false the write is dropped
    // without an error.
    properties->WriteValue(kPrefsEnableAMDDecode, SerializeableValue(false), false);
    EXPECT_FALSE(properties->Exists(kPrefsEnableAMDDecode));
    properties->WriteValue(kPrefsEnableAMDDecode, SerializeableValue(false), true);
    EXPECT_TRUE(properties->ReadValue(kPrefsEnableAMDDecode, value));
    EXPECT_FALSE(value.Get());

    // The mark can be set before the key exists. It then blocks even a write that may create the
    // key, again silently.
    properties->SetReadOnly(kPrefsEnableHWAcceleratedEncode, true);
    properties->WriteValue(kPrefsEnableHWAcceleratedEncode, value, true);
    EXPECT_FALSE(properties->Exists(kPrefsEnableHWAcceleratedEncode));
    EXPECT_TRUE(properties->IsReadOnly(kPrefsEnableHWAcceleratedEncode));

    properties->WriteValue("Text", SerializeableValue<std::string>("on"), true);
    try {
        // The stored text is not converted to bool; another type is an error and not a missing
        // value.
        properties->ReadValue("Text", value);
        FAIL();
    } catch (const exSerializeableTypeMismatch& exception) {
        EXPECT_STREQ(exception.what(), "SerializeableTypeMismatch");
        EXPECT_EQ(exception.Code(), 0xF865001E);
    }
    // The read-only key is absent, since a mark alone does not make an entry.
    EXPECT_THAT(properties->ListKeys(), ElementsAre(kPrefsEnableAMDDecode, "Text"));
    properties->RemoveAll();
    EXPECT_TRUE(properties->IsEmpty());
}

TEST(HostServicesTest, ListenersHearTheirChannelInOrder) {
    using namespace Morlund;
    struct Numbered : Message {
        explicit Numbered(uint64_t identifier) : number(identifier) {}
        uint64_t GetIdentifier() const override { return number; }
        uint64_t number;
    };
    // Twice, to show that a new session can start and deliver after the last one has ended.
    for (int session = 0; session < 2; ++session) {
        // The listener writes to this and to the gate, so both are declared before it and outlive
        // it.
        std::vector<uint64_t> heard;
        const Session::HostSession host;
        threads::Gate complete(true);
        const Listener listener("Preferences", [&](const Message& message) {
            heard.push_back(message.GetIdentifier());
            if (heard.size() == 100)
                complete.Open();
        });
        {
            // Gone before the first broadcast. A message that still reached it would fail the
            // test.
            const Listener gone("Preferences", [](const Message&) { FAIL(); });
        }
        for (uint64_t i = 0; i < 100; ++i) {
            BroadcastAsync("Preferences", std::make_shared<Numbered>(i));
            // Mixed in on another channel. If these were heard too, the numbers would run 0, 1000,
            // 1 and not be sorted.
            BroadcastAsync("Others", std::make_shared<Numbered>(1000 + i));
        }
        // Delivery is asynchronous, so the numbers may be read only after the hundredth has opened
        // the gate. The time limit turns a lost message into a failure instead of a hang.
        EXPECT_TRUE(
            complete.PassThroughUntil(std::chrono::steady_clock::now() + std::chrono::seconds(60)));
        EXPECT_TRUE(std::ranges::is_sorted(heard));
        EXPECT_EQ(heard.back(), 99u);
    }
}

TEST(HostServicesTest, LogTellsWhereAndWhat) {
    std::vector<logging::LogMessage> messages;
    EXPECT_FALSE(logging::LoggingIsEnabled());
    logging::SetLogSink([&](const logging::LogMessage& message) { messages.push_back(message); });
    EXPECT_TRUE(logging::LoggingIsEnabled());
    // The exception ends here: it becomes a false result and one log message that carries the
    // given file, line and tag. The successful run below logs nothing, which is why two messages
    // are expected in all.
    EXPECT_FALSE(utility::exceptions::RunGuarded([] { throw std::runtime_error("bad stream"); },
                                                 "J2K.cpp", 12, "Decode"));
    EXPECT_TRUE(utility::exceptions::RunGuarded([] {}, "J2K.cpp", 12, "Decode"));
    // Given no file, a message notes the place where it was made.
    logging::LogMessage message(4, "J2KCodec", "Invalid Marker");
    message.AddStack();
    logging::Log(message);
    // The sink refers to the local vector, so it has to be taken out before the test returns.
    logging::SetLogSink({});

    ASSERT_EQ(messages.size(), 2u);
    EXPECT_EQ(messages[0].tag, "Decode");
    EXPECT_EQ(messages[0].text, "bad stream");
    EXPECT_STREQ(messages[0].file, "J2K.cpp");
    EXPECT_EQ(messages[0].line, 12);
    EXPECT_THAT(messages[1].file, testing::EndsWith("HostServicesTest.cpp"));
    EXPECT_EQ(messages[1].thread, threads::GetCurrentThreadID());
    EXPECT_THAT(messages[1].stack,
                testing::SizeIs(testing::AllOf(testing::Gt(1), testing::Le(10))));
}

TEST(HostServicesTest, BlocksAreRecordedInPairs) {
    using namespace debug::tracerecorder;
    BlockSink* const sink = RegisterBlockProvider("wendrix.test", "", 60);
    { const ScopedBlock unrecorded(sink, "before", 0); }
    StartRecording();
    try {
        const ScopedBlock outer(sink, "outer", 1);
        const ScopedBlock inner(sink, "inner", 2);
        // Leaves both blocks by unwinding, which destroys the inner one first. Their ends have to
        // be recorded on this way out too.
        throw 1;
    } catch (int) {
    }
    std::vector<std::string> events;
    for (const Event& event : StopRecording())
        events.push_back((event.begins ? "+" : "-") + event.name + std::to_string(event.tag));
    EXPECT_THAT(events, ElementsAre("+outer1", "+inner2", "-inner2", "-outer1"));
}

TEST(HostServicesTest, ProfilerTimesOnlyWhenLoudEnough) {
    auto& manager = debug::CodeProfilerManager::Instance();
    debug::ProfileDataLog& log = manager.CreateNewProfileDataLog("Decode", 6);
    // The same name gives the same log, so its count adds up over all users of that name.
    EXPECT_EQ(&manager.CreateNewProfileDataLog("Decode", 6), &log);
    for (const auto& [conditional, volume] : {std::pair(false, 6), {true, 5}, {true, 6}}) {
        // Set before the profiler is made, which lives to the end of the round. Just one of the
        // three rounds may be counted.
        manager.SetConditional(conditional, volume);
        const debug::CodeProfiler profiler(log);
    }
    manager.SetConditional(false, 0);
    EXPECT_EQ(log.count, 1u);
}

TEST(HostServicesTest, ComponentsComeFromTheHost) {
    using namespace utility;
    EXPECT_EQ(OSComponentRegistry::Get(false), nullptr);
    const auto registry = std::make_shared<OSComponentRegistry>();
    // A null entry is accepted and keeps its place in the list, so readers have to check each one.
    registry->Add(OSComponentType::DisplayDriver, nullptr);
    registry->Add(OSComponentType::DisplayDriver,
                  std::make_shared<OSComponent>(OSComponent{"Card", {30, 0, 13025, 1000}}));
    OSComponentRegistry::Set(registry);
    const auto components =
        OSComponentRegistry::Get(false)->GetComponents(OSComponentType::DisplayDriver);
    OSComponentRegistry::Set(nullptr);
    ASSERT_EQ(components.size(), 2u);
    EXPECT_EQ(components[0], nullptr);
    // Versions compare from the left: 1000 beats 999 only because the first three parts are equal.
    // Against {30, 1} the second part decides, however large the third is.
    EXPECT_GE(components[1]->version, (OSComponentVersion{30, 0, 13025, 999}));
    EXPECT_LT(components[1]->version, (OSComponentVersion{30, 1}));
    EXPECT_GE(CPUCount(), 1u);
}

} // namespace
