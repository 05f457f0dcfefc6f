#include "Framework/Trace.h"

#include <gtest/gtest.h>

#include <sstream>

using namespace Wendrix;

TEST(Trace, LinesEndWithCRLF) {
    std::ostringstream text;
    text << "a" << EndLineCRLF;
    EXPECT_EQ(text.str(), "a\r\n");
}
