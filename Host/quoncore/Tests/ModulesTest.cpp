#include "quoncore/modules.h"

#include <gtest/gtest.h>

namespace {

using namespace quoncore::utility;

int Answer() {
    return 42;
}

TEST(Modules, StandInsGoFirstAndMayMissAnEntry) {
    InstallModule("nvcuvid.dll", {{"cuvidAnswer", reinterpret_cast<void*>(&Answer)}});
    {
        const ScModuleLoadUnload holder(u"nvcuvid.dll");
        Module* const module = OS_LoadModule(u"nvcuvid.dll");
        ASSERT_NE(module, nullptr);
        EXPECT_EQ(ModuleLoadCount("nvcuvid.dll"), 2u);
        int (*entry)() = Answer;
        EXPECT_FALSE(FindEntry(module, "cuvidMissing", entry));
        EXPECT_EQ(entry, nullptr);
        RestoreModule("nvcuvid.dll"); // loaded ones stay
        ASSERT_TRUE(FindEntry(module, "cuvidAnswer", entry));
        EXPECT_EQ(entry(), 42);
        OS_UnloadModule(module);
    }
    EXPECT_EQ(ModuleLoadCount("nvcuvid.dll"), 0u);
}

TEST(Modules, NothingElseIsOpened) {
    for (const char16_t* name : {u"nvcuvid.dll", u"libc.so.6", u"./libavcodec.dll", u""}) {
        const ScModuleLoadUnload holder(name);
        EXPECT_EQ(holder.GetModuleRef(), nullptr);
        EXPECT_EQ(GetFunctionPointerFromModuleImpl(holder.GetModuleRef(), "open"), nullptr);
    }
}

TEST(Modules, FindsTheSystemsLibrariesUnderTheHostsNames) {
    const std::pair<const char16_t*, const char*> entries[] = {
        {u"libavcodec.dll", "avcodec_find_decoder"},
        {u"libavcodec.dll", "av_packet_clone"},
        {u"libavutil.dll", "av_frame_alloc"},
        {u"libavformat.dll", "avformat_index_get_entry"},
    };
    for (const auto& [name, entry] : entries) {
        const ScModuleLoadUnload holder(name);
        EXPECT_NE(GetFunctionPointerFromModuleImpl(holder.GetModuleRef(), entry), nullptr) << entry;
    }
    HideModule("libavcodec.dll");
    EXPECT_EQ(ScModuleLoadUnload(u"libavcodec.dll").GetModuleRef(), nullptr);
    RestoreModule("libavcodec.dll");
    EXPECT_EQ(ModuleLoadCount("libavcodec.dll"), 0u);
}

} // namespace
