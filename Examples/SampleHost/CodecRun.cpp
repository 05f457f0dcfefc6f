/*
 * Carries a film through one codec path and sums it up as speed, size, quality and the first
 * decoded picture. The entry points differ in who compresses and who decodes, while the helpers
 * turn times and pictures into comparable numbers. The film needs at least one picture, because
 * its front gives the format and sizes are averaged over its length.
 */
#include "CodecRun.h"

#include <Samples/Coding.h>
#include <Samples/Encoding.h>
#include <Wendrix/CodecFactory.h>

#include <algorithm>
#include <limits>

using namespace Samples;

namespace {

// Rounds down, so frames of 100 and 101 bytes average 100. An empty list would divide by zero.
size_t AverageSize(const std::vector<Frame>& frames) {
    size_t sum = 0;
    for (const Frame& frame : frames)
        sum += frame.size();
    return sum / frames.size();
}

// Makes a decompressor just to learn whether the factory can, and drops it on return.
bool HasDecompressor(const Kind& kind) {
    std::shared_ptr<Wendrix::DecompressorBase> decompressor;
    return Wendrix::CodecFactory::MakeDecompressor(kind.type, decompressor, kind.vendor) ==
           Wendrix::CodecErrorType::None;
}

// No time is measured here, so the film's seconds keep their initial value.
DecodedFilm ReadByFFmpeg(const Kind& kind, const Stream& stream) {
    FFmpegDecoder decoder(kind.ReaderOf(stream));
    DecodedFilm film;
    for (const Frame& frame : stream.frames)
        film.pictures.push_back(FromFFmpeg(decoder.Decode(frame)));
    return film;
}

// No measured time gives 0, which RunResult takes as no number, instead of a division by zero. 48
// frames in 2 seconds give 24.
double PerSecond(size_t frames, double seconds) {
    return seconds > 0 ? double(frames) / seconds : 0;
}

// Of the worst frame.
double Compare(const std::vector<Picture>& film, const std::vector<Picture>& decoded) {
    // Starts at infinity so that the first frame always replaces it: 42, 38 and 40 dB end as 38.
    // Frames are paired by index, so the decoded film may not be shorter.
    double worst = std::numeric_limits<double>::infinity();
    for (size_t i = 0; i < film.size(); ++i)
        worst = std::min(worst, PSNR(film[i], decoded[i].ConvertedTo(film[i].Format())));
    return worst;
}

} // namespace

RunResult Run(const Kind& kind, const std::vector<Picture>& film) {
    const Stream stream = kind.make(film);
    const bool decompresses = HasDecompressor(kind);
    const DecodedFilm decoded =
        decompresses ? Decompress(kind, stream) : ReadByFFmpeg(kind, stream);

    const bool showsSpeed = !kind.onlyCopies;
    // The remark names the foreign writer first. That FFmpeg read the frames is said only if the
    // library wrote them.
    return {.compressedPerSecond =
                showsSpeed ? PerSecond(film.size(), stream.secondsToCompress) : 0,
            .decompressedPerSecond = showsSpeed ? PerSecond(film.size(), decoded.seconds) : 0,
            .bytesPerFrame = AverageSize(stream.frames),
            .psnr = Compare(film, decoded.pictures),
            .remark = stream.secondsToCompress == 0 ? std::string("written by ") + kind.writer
                      : !decompresses               ? "read by FFmpeg"
                                                    : "",
            .firstPicture = decoded.pictures.front().ConvertedTo(film.front().Format())};
}

RunResult RunResident(const Kind& kind, const std::vector<Picture>& film) {
    const Stream stream = kind.make(film);
    // The pictures are asked for in the film's own format, so the first one needs no conversion
    // below.
    const DecodedFilm decoded = ConvertResidentFrames(kind, stream, film.front().Format());
    return {.decompressedPerSecond = PerSecond(film.size(), decoded.seconds),
            .bytesPerFrame = AverageSize(stream.frames),
            .psnr = Compare(film, decoded.pictures),
            .remark = "decoded when a GPU wants them",
            .firstPicture = decoded.pictures.front()};
}

RunResult Run(const DirectDecoder& decoder, const std::vector<Picture>& film) {
    const DecodedFilm decoded = decoder.decode(film);
    return {.decompressedPerSecond = PerSecond(film.size(), decoded.seconds),
            .psnr = Compare(film, decoded.pictures),
            .firstPicture = decoded.pictures.front()};
}

// The encoder reports the bytes of the whole film, hence the division here.
RunResult Run(Wendrix::Encoder& encoder, const std::vector<Picture>& film) {
    const EncodedFilm encoded = Encode(encoder, film);
    return {.compressedPerSecond = PerSecond(film.size(), encoded.seconds),
            .bytesPerFrame = encoded.bytes / film.size(),
            .psnr = Compare(film, encoded.pictures),
            .remark = "read by FFmpeg",
            .firstPicture = encoded.pictures.front()};
}
