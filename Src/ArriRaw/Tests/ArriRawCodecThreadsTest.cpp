/*
 * Decodes four recordings of different codings at once, each on its own thread with its own
 * decompressor. The first picture of a clip becomes the measure for its other nine, which must
 * equal it byte for byte, so any state that leaks between clips shows as a difference.
 */
#include "CodecTest.h"
#include "Recording.h"

#include <thread>

using namespace Wendrix;
using quonmediatypes::kPixelFormat_BGrx;

namespace {

class ArriRawThreads : public CodecTest {};

// They share the SDK's threads and the host's.
TEST_F(ArriRawThreads, ClipsDecodeSideBySide) {
    const std::array recordings{Record(kHde12), Record(kUncompressed13), Record(kHde13),
                                Record(kUncompressed12)};
    const auto decode = [&](size_t clip) {
        const auto decompressor = MakeDecompressor(CodecType::ArriRaw);
        decompressor->BeginDecompression(0, 0, {}, {}, {});
        const Recording& recording = recordings[clip];
        Bytes first;
        for (int frame = 0; frame < 10; ++frame) {
            const Picture picture(kPixelFormat_BGrx, kWidth, kHeight);
            KPixHand handle = picture.Handle();
            // A failed ASSERT leaves just this lambda, so the other clips go on.
            ASSERT_EQ(decompressor->DecompressPixels(
                          recording.bytes.data(), recording.bytes.size(), kWidth, kHeight,
                          kPixelFormat_BGrx, handle,
                          {.data = &recording.description, .size = sizeof(recording.description)}),
                      CodecErrorType::None);
            if (first.empty())
                first = picture.Contents();
            ASSERT_EQ(picture.Contents(), first);
        }
    };
    // Declared last and so destroyed first: the jthreads join before the recordings and the lambda
    // they refer to go away.
    std::vector<std::jthread> threads;
    for (size_t clip = 0; clip < recordings.size(); ++clip)
        threads.emplace_back(decode, clip);
}

} // namespace
