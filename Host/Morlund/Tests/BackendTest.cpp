/*
 * Takes one set of preferences through its rules: absent keys, creation, read-only marks, a wrong
 * type, order and clearing. The steps build on each other, so the list near the end depends on
 * what was stored or refused before. CreateBackend gives the test its own back end and leaves the
 * process's alone.
 */
#include "Morlund/Backend.h"

#include <gmock/gmock.h>

namespace {

using namespace Morlund;

TEST(Preferences, KeepTypeAndReadOnlyMarks) {
    const auto properties = quoncore::classref::Query<IProperties>(CreateBackend());
    ASSERT_TRUE(properties);
    SerializeableValue<bool> value(true);
    EXPECT_FALSE(properties->ReadValue(kPrefsEnableAMDDecode, value));
    // Still the initial true, so a caller can put its default in before reading.
    EXPECT_TRUE(value.Get());

    properties->WriteValue(kPrefsEnableAMDDecode, SerializeableValue(false), false);
    EXPECT_FALSE(properties->Exists(kPrefsEnableAMDDecode));
    properties->WriteValue(kPrefsEnableAMDDecode, SerializeableValue(false), true);
    EXPECT_TRUE(properties->ReadValue(kPrefsEnableAMDDecode, value));
    EXPECT_FALSE(value.Get());

    properties->SetReadOnly(kPrefsEnableHWAcceleratedEncode, true);
    // The mark was set on an absent key, and even `create` doesn't get past it.
    properties->WriteValue(kPrefsEnableHWAcceleratedEncode, value, true);
    EXPECT_FALSE(properties->Exists(kPrefsEnableHWAcceleratedEncode));
    EXPECT_TRUE(properties->IsReadOnly(kPrefsEnableHWAcceleratedEncode));

    properties->WriteValue("Text", SerializeableValue<std::string>("on"), true);
    try {
        properties->ReadValue("Text", value);
        FAIL();
    } catch (const exSerializeableTypeMismatch& exception) {
        EXPECT_STREQ(exception.what(), "SerializeableTypeMismatch");
        EXPECT_EQ(exception.Code(), 0xF865001E);
    }
    // The refused key has only a mark, so it isn't listed.
    EXPECT_THAT(properties->ListKeys(), testing::ElementsAre(kPrefsEnableAMDDecode, "Text"));
    properties->RemoveAll();
    EXPECT_TRUE(properties->IsEmpty());
}

} // namespace
