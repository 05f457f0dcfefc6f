/*
 * Checks which process references the Canon runtime creates for each renderer, how many the debug
 * entry allows, and that a failing start is reported on each attempt. The tests begin through the
 * fixture and compare the list handed over by TakeCreatedReferences, while Card objects make
 * devices appear and vanish. Limits and planned failures have to be set before the beginning they
 * are meant to affect.
 */
#include "Recording.h"

#include <Calls/Calls.h>
#include <quoncore/debug.h>

using namespace Wendrix;
using CanonRawSDK::ReferenceSettings;

namespace {

constexpr char kLimit[] = "CanonRaw.OutstandingDecodeRequestsAllowed";

class CanonSDKRuntimeTest : public CanonRawTest {
protected:
    // The entry lives in a database shared by the process, so it is cleared here lest one test's
    // limit reach the next.
    ~CanonSDKRuntimeTest() override { SetLimit(nullptr); }

    static void SetLimit(const char* limit) {
        auto& database = quoncore::debug::DebugDatabase::Instance();
        if (limit)
            database.SetEntry(kLimit, limit);
        else
            database.ClearEntry(kLimit);
    }
};

constexpr ReferenceSettings kForSamples{CRM_DEVICE_CPU, 0, 2}, kInSoftware{CRM_DEVICE_CPU, 0, 1};

} // namespace

TEST_F(CanonSDKRuntimeTest, ReferencesForEachMode) {
    const auto createdFor = [&](const quoncore::utility::Guid& renderer) {
        EXPECT_EQ(Begin(renderer), CodecErrorType::None);
        return CanonRawSDK::TakeCreatedReferences();
    };
    using Created = std::vector<ReferenceSettings>;
    EXPECT_EQ(createdFor({}), (Created{kForSamples, kForSamples, kInSoftware}));
    // Without a card the CUDA renderer gets the same three references as software.
    EXPECT_EQ(createdFor(kRenderer_CUDA), (Created{kForSamples, kForSamples, kInSoftware}));

    const Card first(kRenderer_CUDA);
    EXPECT_EQ(createdFor(kRenderer_CUDA),
              (Created{kForSamples, kForSamples, {CRM_DEVICE_CUDA, 1, 1}}));
    EXPECT_EQ(createdFor(kRenderer_OpenCL), (Created{kForSamples, kForSamples, kInSoftware}));
    const Card second(kRenderer_CUDA);
    // An unusable device keeps its number: the expected choice is 2, not 1. Once all three cards
    // are usable, the last one is expected.
    first.Device()->SetUsable(false);
    EXPECT_EQ(createdFor(kRenderer_CUDA).back(), (ReferenceSettings{CRM_DEVICE_CUDA, 2, 1}));
    first.Device()->SetUsable(true);
    const Card third(kRenderer_CUDA);
    EXPECT_EQ(createdFor(kRenderer_CUDA).back(), (ReferenceSettings{CRM_DEVICE_CUDA, 3, 1}));

    const Card openCL(kRenderer_OpenCL);
    EXPECT_EQ(createdFor(kRenderer_OpenCL).back(), (ReferenceSettings{CRM_DEVICE_OPENCL, 1, 1}));
    SetLimit("5");
    // The limit replaces the two references for samples, and the one for debayering is added: 5 +
    // 1 = 6.
    EXPECT_EQ(createdFor({}).size(), 6u);
}

TEST_F(CanonSDKRuntimeTest, EveryBeginningHearsOfAFailure) {
    const auto expectFailure = [&](const char* what) {
        EXPECT_EQ(Begin(), CodecErrorType::Failed) << what;
        // This beginning reuses the runtime that has just failed, so the failure must be reported
        // again, not only the first time.
        EXPECT_EQ(BeginAgain({}), CodecErrorType::Failed) << what;
    };
    for (const char* limit : {"0", "-1"}) {
        SetLimit(limit);
        expectFailure(limit);
    }
    SetLimit(nullptr);
    Calls::Fail("CrmInitializeSDK");
    expectFailure("the SDK");
    // Software makes three references, so failing call 1, 2 or 3 covers each of them. The third
    // has no other device to fall back on.
    for (const uint64_t call : {1, 2, 3}) {
        Calls::Fail("CrmCreateProcessRef", {.call = call});
        expectFailure("a reference");
    }
    EXPECT_EQ(Begin(), CodecErrorType::None);
    End();
}

// The device's reference fails, and the one in software serves.
TEST_F(CanonSDKRuntimeTest, DebayersInSoftwareWithoutAReferenceForTheDevice) {
    const Card card(kRenderer_CUDA);
    // Calls 1 and 2 are for samples, so 3 is the card's.
    Calls::Fail("CrmCreateProcessRef", {.call = 3});
    ASSERT_EQ(Begin(kRenderer_CUDA), CodecErrorType::None);
    EXPECT_EQ(CanonRawSDK::TakeCreatedReferences().back(), kInSoftware);
    const Recording recording(64, 48);
    EXPECT_EQ(Decode(recording, {quonmediatypes::kPixelFormat_Xrgb, 64, 48}), CodecErrorType::None);
}
