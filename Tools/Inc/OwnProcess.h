// For tests of what a process does only once. The body runs in a new process, which has run no
// other test before.
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <iostream>

template<class Body>
void RunInOwnProcess(Body body) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto run = [&] {
        body();
        // Only what stands in the error stream reaches the test's report.
        const testing::TestResult& result =
            *testing::UnitTest::GetInstance()->current_test_info()->result();
        for (int i = 0; i < result.total_part_count(); ++i)
            std::cerr << result.GetTestPartResult(i);
        std::exit(result.Failed() ? 1 : 0);
    };
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}
