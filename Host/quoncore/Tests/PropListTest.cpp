#include "quoncore/proplist.h"

#include <gtest/gtest.h>

namespace {

using quoncore::proplist::PropList;

TEST(PropList, NeverTruncates) {
    PropList list;
    EXPECT_TRUE(list.IsEmpty());
    list.SetValue("depth", uint16_t{10});
    list.SetValue("large", uint32_t{4'000'000'000});
    list.SetValue("negative", int32_t{-1});
    list.SetValue("gamma", 2.5f);
    list.SetValue("flag", true);
    list.SetValue("name", "clip");

    int32_t number = 77;
    uint16_t small = 88;
    EXPECT_TRUE(list.GetValue("depth", number));
    EXPECT_EQ(number, 10);
    for (const char* key : {"large", "gamma", "flag", "name", "absent"})
        EXPECT_FALSE(list.GetValue(key, number)) << key;
    EXPECT_EQ(number, 10);
    EXPECT_FALSE(list.GetValue("negative", small));
    EXPECT_EQ(small, 88);
    bool flag = false;
    EXPECT_FALSE(list.GetValue("depth", flag));
    EXPECT_TRUE(list.GetValue("flag", flag));
    EXPECT_TRUE(flag);
    float gamma = 0;
    EXPECT_TRUE(list.GetValue("gamma", gamma));
    EXPECT_EQ(gamma, 2.5f);
    std::string name;
    const PropList copy = list;
    EXPECT_TRUE(copy.GetValue("name", name));
    EXPECT_EQ(name, "clip");
}

} // namespace
