/*
 * Checks that wide text given to SamplePrintW arrives as UTF-8, on standard output by default or
 * in the callback that SetConsoleOutput has set.
 */
#include "IntelVPL/ConsolePrint.h"
#include "Wendrix/ConsoleOutput.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <string>

namespace Wendrix {

TEST(ConsolePrint, LeavesTheHostsOutputNarrow) {
    testing::internal::CaptureStdout();
    SamplePrintW(L"Frame number: %u\r", 100u);
    // The last character lies above U+FFFF: two UTF-16 units have to become one sequence of four
    // bytes.
    SamplePrintW(L"Gr\u00F6\u00DFe \U0001F3AC\n");
    std::printf("the host\n"); // a stream that has turned wide would drop it
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "Frame number: 100\rGr\xC3\xB6\xC3\x9F"
                                                      "e \xF0\x9F\x8E\xAC\nthe host\n");
}

TEST(ConsolePrint, GoesWhereTheHostSays) {
    std::string text;
    // The callback appends, so the long text may come in several parts.
    SetConsoleOutput([&text](std::string_view part) { text += part; });
    testing::internal::CaptureStdout();
    SamplePrintW(L"%ls", std::wstring(5000, L'x').c_str());
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "");
    EXPECT_EQ(text, std::string(5000, 'x'));

    // Null brings standard output back, and lets go of the callback before its string ends.
    SetConsoleOutput(nullptr);
    testing::internal::CaptureStdout();
    SamplePrintW(L"back");
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "back");
}

} // namespace Wendrix
