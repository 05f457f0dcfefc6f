#include "Framework/FailureReport.h"

#include "FailureTraces.h"

#include <quoncore/logging.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <optional>

using namespace Wendrix::Framework;
using testing::HasSubstr;

TEST(FailureReport, GoesToLogAndTrace) {
    std::optional<quoncore::logging::LogMessage> logged;
    quoncore::logging::SetLogSink([&](const auto& message) { logged = message; });
    FailureTraces traces{"Decoder"};

    ReportFailure({"Decoder", 5}, "Failed to open", {{"CUDAError ", uint64_t(999)}});
    ASSERT_TRUE(logged);
    EXPECT_EQ(logged->tag, "Decoder");
    EXPECT_EQ(logged->text, "Failed to open");
    EXPECT_EQ(logged->values, (decltype(logged->values){{"CUDAError ", "999"}}));
    EXPECT_THAT(logged->file, HasSubstr("FailureReportTest"));
    EXPECT_THAT(traces.Take(), testing::ElementsAre("Failed to open, CUDAError : 999\r\n"));

    ReportFailure({"Decoder", 3, true}, "No frame", {{"Expression", false}});
    EXPECT_EQ(logged->values.front().second, "false");
    EXPECT_FALSE(logged->stack.empty());
    quoncore::logging::SetLogSink({});
}
