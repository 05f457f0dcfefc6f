/*
 * Checks that a function given to WhenAvailable runs once the initialisers have, and that a codec
 * can be switched off and on.
 */
#include "Fennick/Fennick.h"

#include <gtest/gtest.h>

namespace {

TEST(Fennick, OffersItsInstallerOnceItsInitializerHasCompleted) {
    // Must come first, because WhenAvailable keeps its first answer for good.
    quoncore::config::RunInitializers();
    bool offered = false;
    Fennick::WhenAvailable([&] { offered = true; });
    EXPECT_TRUE(offered);
}

TEST(Fennick, HostsSwitchCodecsOff) {
    using enum Fennick::InstallableCodecID;
    EXPECT_TRUE(Fennick::DecoderInstallerEnabled(HEVCDecoder));
    Fennick::SetDecoderInstallerEnabled(HEVCDecoder, false);
    EXPECT_FALSE(Fennick::DecoderInstallerEnabled(HEVCDecoder));
    Fennick::SetDecoderInstallerEnabled(HEVCDecoder, true);
    EXPECT_TRUE(Fennick::DecoderInstallerEnabled(HEVCDecoder));
}

} // namespace
