// The library asks once in a process whether the host can install codecs.
#include "VideoTest.h"

#include <Fennick/Fennick.h>
#include <OwnProcess.h>

using namespace Wendrix;

TEST(WithoutInstaller, HEVCIsNotRegistered) {
    RunInOwnProcess([] {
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
    });
}
