/*
 * Checks that the kernels chosen at run time fit the processor and the limits set on them. The
 * first test compares the encoder's global choices with what the processor offers and what the
 * environment variable allows. The second gives a decoder its own limit, then looks at both its
 * picture and the functions in its context. Kernels are told apart by address, since all sets
 * should give the same output.
 */
#include "Decoder/FrameDecoder.h"
#include "Decoder/InverseTransform.h"
#include "Decoder/LevelDecoder.h"
#include "Encoder/ForwardTransform.h"
#include "Encoder/LevelCoder.h"
#include "SourcePicture.h"
#include "Sources/RgbKernels.h"
#include "Stores/StoreTables.h"
#include "TestDecoder.h"
#include "TestEncoder.h"

#include <Processor/InstructionSet.h>

#include <algorithm>
#include <cstdlib>
#include <gtest/gtest.h>
#include <string_view>

using namespace ProResEncoder;

TEST(InstructionSet, TheWidestAllowedFormsRun) {
    const bool isWide = Processor::AvailableInstructionSet() == Processor::InstructionSet::AVX2;
    const char* const limit = std::getenv("WENDRIX_INSTRUCTION_SET");
    // The variable can only lower the choice. Without it, or with another value, nothing is
    // required of isWide itself.
    if (limit && std::string_view(limit) == "SSE2") {
        EXPECT_FALSE(isWide);
    }
    const bool isWidest = isWide && Processor::HasFastAVX512();
    if (limit && std::string_view(limit) == "AVX2") {
        EXPECT_FALSE(isWidest);
    }
    EXPECT_EQ(&GetBlockKernels(), isWidest ? &kBlockKernelsAVX512
                                  : isWide ? &kBlockKernelsAVX2
                                           : &kBlockKernelsSSE2);
    EXPECT_EQ(&GetLevelCoder(), isWidest ? &kLevelCoderAVX512
                                : isWide ? &kLevelCoderAVX2
                                         : &kLevelCoderSSE2);
    // These kernels have no choice beyond AVX2, so isWidest plays no part.
    EXPECT_EQ(&GetRgbKernels(), isWide ? &kRgbKernelsAVX2 : &kRgbKernelsSSE2);
}

TEST(InstructionSet, ADecodersLimitChoosesItsKernelsAndKeepsThePicture) {
    using namespace ProResDecoder;
    using namespace ProResPixelFormat;
    // Neither size is a multiple of 16, so the picture ends inside a macroblock on the right and
    // at the bottom.
    constexpr uint32_t kWidth = 100, kHeight = 50;
    const auto encode = [](uint32_t codec, uint32_t pixelFormat) {
        return TestEncoder()
            .Encode({.codec = codec}, MakePicture(pixelFormat, kWidth, kHeight, 1).frame)
            .bytes;
    };
    const std::vector<uint8_t> frames[] = {encode(kApch, kV216), encode(kAp4h, kB64a)};
    for (const auto widest : {Processor::InstructionSet::SSE2, Processor::InstructionSet::AVX2}) {
        // The lower of the decoder's limit and the processor's set wins; std::min relies on SSE2
        // coming before AVX2 in the enumeration.
        const bool isWide = std::min(widest, Processor::AvailableInstructionSet()) ==
                            Processor::InstructionSet::AVX2;
        FrameDecoder decoder(1, nullptr, widest);
        for (const std::vector<uint8_t>& frame : frames)
            for (const uint32_t format : {kV210, kV216, kArgb8, kB64a}) {
                SCOPED_TRACE(testing::Message() << isWide << ' ' << format);
                const BufferChunk chunk = {frame.data(), frame.size(), nullptr};
                DecodedPicture picture(format, kWidth, kHeight);
                const TargetPicture target = picture.Target();
                bool isOpaque;
                ASSERT_EQ(decoder.Decode(&chunk, target, isOpaque), ProResDecoder::kSuccess);
                // TestDecoder is given no limit here, so its picture is the reference that both
                // limits must match byte for byte.
                EXPECT_EQ(picture.bytes,
                          TestDecoder().Decode(frame, format, kWidth, kHeight).bytes);

                const PictureContext context = decoder.MakePictureContext(target);
                // A limit of AVX2 still lets the AVX512 transform in where HasFastAVX512 says so;
                // a limit of SSE2 rules it out.
                EXPECT_EQ(context.inverseTransform,
                          !isWide ? kInverseTransformsSSE2.inverseTransform8x8
                          : Processor::HasFastAVX512()
                              ? &InverseTransform8x8AVX512
                              : kInverseTransformsAVX2.inverseTransform8x8);
                EXPECT_EQ(&SelectLevelDecoder(context.instructionSet),
                          isWide ? &kLevelDecoderAVX2 : &kLevelDecoderSSE2);
                // The other set has the same layouts.
                const auto other =
                    isWide ? Processor::InstructionSet::SSE2 : Processor::InstructionSet::AVX2;
                // The pixel format does not tell which set a store came from. So the chosen
                // function is looked up among the stores of the other set, where it must not
                // occur.
                EXPECT_EQ(std::ranges::count(SelectRgbStores(other), context.pixelStore.store,
                                             &StoreMember::store),
                          0);
            }
    }
}
