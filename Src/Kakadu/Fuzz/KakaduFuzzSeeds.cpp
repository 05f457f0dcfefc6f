// A frame of every format, whole, reduced and as two fields.
#include "Kakadu/KakaduFormats.h"
#include "Wendrix/CodecFactory.h"
#include "Wendrix/Kakadu.h"

#include <Samples/Coding.h>
#include <Samples/MovingPicture.h>
#include <SeedFiles.h>
#include <Session/HostSession.h>

using namespace Wendrix;

int main(int argc, char** argv) {
    if (argc != 2)
        return 1;
    SeedFiles seeds(argv[1]);
    const Session::HostSession session;
    std::shared_ptr<CompressorBase> compressor;
    CodecFactory::MakeCompressor(CodecType::Kakadu, compressor);
    constexpr char kWidth = 32, kHeight = 16;
    char number = 0;
    for (const Kakadu::FrameFormat& format : Kakadu::kFrameFormats) {
        const Samples::Picture film =
            Samples::DrawFrame(0, kWidth, kHeight).ConvertedTo(format.format);
        std::shared_ptr<quoncore::allocator::RecycledMemory> output;
        size_t size = 0;
        compressor->BeginCompression(kWidth, kHeight, false, 0, format.format,
                                     MakeKakaduCompressorParams({.isReversible = number % 2 == 0}));
        compressor->CompressPixels(film.Row(0), film.Size(), film.RowStep(), output, size);
        const std::string frame(reinterpret_cast<const char*>(output->Data()), size);
        seeds.Add(std::string{kWidth, kHeight, number, 0} + frame);
        seeds.Add(std::string{kWidth / 2, kHeight / 2, number, 4} + frame);
        seeds.Add(std::string{kWidth, 2 * kHeight, number, 1} + frame + frame);
        ++number;
    }
    return 0;
}
