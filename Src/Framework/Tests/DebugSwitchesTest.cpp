#include "Framework/DebugSwitches.h"

#include <gtest/gtest.h>

using namespace Wendrix;
using quoncore::debug::DebugDatabase;

TEST(DebugSwitches, DebugSwitchIsOnOnlyForTheExactText) {
    DebugDatabase& database = DebugDatabase::Instance();
    EXPECT_TRUE(IsDebugSwitchEnabled(database, "switch", true));
    EXPECT_FALSE(IsDebugSwitchEnabled(database, "switch", false));
    for (const char* text : {"True", "1", "true ", ""}) {
        database.SetEntry("switch", text);
        EXPECT_FALSE(IsDebugSwitchEnabled(database, "switch", true)) << text;
    }
    database.SetEntry("switch", "true");
    EXPECT_TRUE(IsDebugSwitchEnabled(database, "switch", false));
}

TEST(DebugSwitches, DebugNumbersEndAtTheFirstOtherCharacter) {
    DebugDatabase& database = DebugDatabase::Instance();
    EXPECT_EQ(GetDebugIntValue(database, "number", -7), -7);
    struct {
        const char* text;
        int value;
    } const cases[] = {{"12abc", 12},
                       {"-2147483648", -2147483647 - 1},
                       {"2147483647", 2147483647},
                       {"2147483648", 0},
                       {"-", 0},
                       {"", 0},
                       {" 5", 0},
                       {"+5", 0}};
    for (const auto& c : cases) {
        database.SetEntry("number", c.text);
        EXPECT_EQ(GetDebugIntValue(database, "number", 3), c.value) << c.text;
    }
}
