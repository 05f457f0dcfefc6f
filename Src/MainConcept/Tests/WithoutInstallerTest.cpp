// The library asks once in a process whether the host can install codecs: a program of its own.
#include "VideoTest.h"

#include <Fennick/Fennick.h>

using namespace Wendrix;

TEST(WithoutInstaller, HEVCIsNotRegistered) {
    Fennick::WhenAvailable([] { FAIL() << "no initialiser has run"; });
    const Session::HostSession session;
    const auto isAvailable = [](CodecType type) {
        return CodecFactory::IsDecompressorAvailable(type, CodecVendor::MainConcept);
    };
    for (const CodecType type :
         {CodecType::H264, CodecType::AVC, CodecType::M4V, CodecType::AVCIntra})
        EXPECT_TRUE(isAvailable(type));
    EXPECT_TRUE(
        CodecFactory::IsDecompressorAvailable(CodecType::MPEG2Intra, CodecVendor::Software));
    EXPECT_FALSE(isAvailable(CodecType::HEVC));
    EXPECT_FALSE(isAvailable(CodecType::HEVCIntra));
}
