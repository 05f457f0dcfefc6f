/*
 * Installs fake versions of the module, absent, incomplete and whole, and checks what a loader
 * answers with each and that it releases the module again.
 */
#include "Fennick/HEVCModuleLoader.h"

#include <gtest/gtest.h>

using namespace quoncore::utility;

namespace {

constexpr char kModule[] = "mc_enc_hevc.dll";

int32_t Answer7(hevcenc_instance*, int32_t) {
    return 7;
}
hevcenc_instance* MakeNothingReal(const mc_callbacks*, const hevc_v_settings*, uint32_t, int32_t,
                                  uint32_t, uint32_t) {
    // Only its address matters, as a handle that isn't null.
    static int encoder;
    return reinterpret_cast<hevcenc_instance*>(&encoder);
}

TEST(HEVCModuleLoader, AModuleCountsOnlyWhenItIsWhole) {
    ModuleEntries entries;
    // With hevcOutVideoDone below these make seven of the eight entries; hevcOutVideoNew is held
    // back, so that one gap must disable them all.
    for (const char* name :
         {"hevcOutVideoDefaults", "hevcOutVideoPerformance", "hevcOutVideoChkSettings",
          "hevcOutVideoInit", "hevcOutVideoPutFrame", "hevcOutVideoFree"})
        entries[name] = reinterpret_cast<void*>(Answer7); // nobody calls them
    entries["hevcOutVideoDone"] = reinterpret_cast<void*>(Answer7);

    const auto expectMissing = [](const char* why) {
        SCOPED_TRACE(why);
        const Fennick::HEVCModuleLoader loader;
        EXPECT_EQ(loader.hevcOutVideoNew(nullptr, nullptr, 0, -1, 0, 0), nullptr);
        EXPECT_EQ(loader.hevcOutVideoDone(nullptr, 0), -1);
        loader.hevcOutVideoFree(nullptr);
    };
    HideModule(kModule);
    expectMissing("not installed");
    InstallModule(kModule, entries);
    expectMissing("no hevcOutVideoNew");

    entries["hevcOutVideoNew"] = reinterpret_cast<void*>(MakeNothingReal);
    InstallModule(kModule, entries);
    {
        const Fennick::HEVCModuleLoader loader;
        EXPECT_NE(loader.hevcOutVideoNew(nullptr, nullptr, 0, -1, 0, 0), nullptr);
        // The 7 shows that the call reached Answer7, which has the signature of hevcOutVideoDone.
        EXPECT_EQ(loader.hevcOutVideoDone(nullptr, 0), 7);
        EXPECT_EQ(ModuleLoadCount(kModule), 1u);
    }
    // Zero also shows that the loader which found the module incomplete let go of it.
    EXPECT_EQ(ModuleLoadCount(kModule), 0u);
    RestoreModule(kModule);
}

} // namespace
