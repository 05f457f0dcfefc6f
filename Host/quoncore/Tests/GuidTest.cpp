#include "quoncore/guid.h"

#include <gtest/gtest.h>

#include <set>
#include <unordered_set>

namespace {

using quoncore::utility::Guid;

constexpr std::string_view kText = "7EE0AB59-0123-4567-89ab-CDEF01234567";
constexpr Guid kGuid(kText);
constexpr Guid::Bytes kBytes{0x7E, 0xE0, 0xAB, 0x59, 0x01, 0x23, 0x45, 0x67,
                             0x89, 0xAB, 0xCD, 0xEF, 0x01, 0x23, 0x45, 0x67};

TEST(Guid, ReadsTextInEitherCase) {
    EXPECT_EQ(kGuid.GuidToBytes(), kBytes);
    EXPECT_EQ(Guid::GuidFromBytes(kBytes), kGuid);
    EXPECT_EQ(Guid("7ee0ab59-0123-4567-89AB-cdef01234567"), kGuid);
}

TEST(Guid, IsNullForAnyOtherText) {
    const std::string text(kText);
    const std::string others[] = {
        "",
        text.substr(1),
        text + "0",
        "{" + text + "}",
        text.substr(0, 35) + "g",
        text.substr(0, 35) + "\xB0",
        "7EE0AB590-123-4567-89ab-CDEF01234567",
        "7EE0AB59-0123-4567-89abcCDEF01234567",
        "7EE0AB59-0123-4567-89ab-CDEF0123456-",
    };
    for (const std::string& other : others)
        EXPECT_EQ(Guid(other), Guid()) << other;
}

TEST(Guid, IsOrderedByUnsignedBytesFromTheFirst) {
    const std::set<Guid> ordered{Guid("80000000-0000-0000-0000-000000000000"),
                                 Guid("7F000000-0000-0000-0000-0000000000FF"),
                                 Guid("7F000000-0000-0000-0000-000000000001"), Guid()};
    EXPECT_EQ(*ordered.begin(), Guid());
    EXPECT_EQ(*ordered.rbegin(), Guid("80000000-0000-0000-0000-000000000000"));
    EXPECT_EQ(*std::next(ordered.begin()), Guid("7F000000-0000-0000-0000-000000000001"));
}

TEST(Guid, UniqueOnesDiffer) {
    std::unordered_set<Guid> guids{Guid()};
    for (int i = 0; i < 1000; ++i)
        guids.insert(Guid::CreateUnique());
    EXPECT_EQ(guids.size(), 1001u);
}

} // namespace
