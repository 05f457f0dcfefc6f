#include "Samples/Coding.h"

#include "Samples/Stopwatch.h"

#include <Tarvel/HardwareResident.h>
#include <Wendrix/CodecFactory.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <stdexcept>
#include <string>

namespace Samples {

using namespace Wendrix;
using quonmediatypes::PixelFormat;

namespace {

void Check(CodecErrorType result, const char* step) {
    if (result != CodecErrorType::None)
        throw std::runtime_error(std::string(step) + " answered " +
                                 std::to_string(int32_t(result)));
}

// Compressors and decompressors name the formats they take or deliver, the best one first.
template<typename Codec>
PixelFormat BestFormat(Codec& codec) {
    PixelFormats formats;
    Check(codec.GetSupportedPixelFormats(formats), "asking for pixel formats");
    if (formats.empty())
        throw std::runtime_error("the codec names no pixel format");
    return formats.front();
}

PixelFormat Begin(CompressorBase& compressor, const CompressionSettings& settings, int width,
                  int height) {
    const auto begin = [&](const PixelFormat& format) {
        Check(compressor.BeginCompression(width, height, settings.flag, settings.quality, format,
                                          settings.parameters),
              "beginning to compress");
    };
    if (settings.format.IsDescribed()) {
        begin(settings.format);
        return settings.format;
    }
    const PixelFormat first = BestFormat(compressor);
    begin(first);
    // Some prefer another one once they know the picture's size.
    const PixelFormat best = BestFormat(compressor);
    if (best != first)
        begin(best);
    return best;
}

} // namespace

Stream Compress(CodecType type, const std::vector<Picture>& film,
                const CompressionSettings& settings) {
    std::shared_ptr<CompressorBase> compressor;
    Check(CodecFactory::MakeCompressor(type, compressor), "making the compressor");
    Stream stream{film.front().Width(), film.front().Height()};
    const PixelFormat format = Begin(*compressor, settings, stream.width, stream.height);

    std::shared_ptr<quoncore::allocator::RecycledMemory> output; // used again for every frame
    for (const Picture& picture : film) {
        const Picture source = picture.ConvertedTo(format);
        size_t size = 0;
        const Stopwatch watch;
        Check(compressor->CompressPixels(source.Row(0), source.Size(), source.RowStep(), output,
                                         size),
              "compressing");
        stream.secondsToCompress += watch.Seconds();
        const auto* bytes = reinterpret_cast<const uint8_t*>(output->Data());
        stream.frames.emplace_back(bytes, bytes + size);
    }
    compressor->EndCompression();
    return stream;
}

BegunDecompressor::BegunDecompressor(const Kind& kind, const Stream& stream)
    : mRoad(kind.road), mSettings(stream.perFrameSettings), mFrameMetadata(stream.frameMetadata) {
    Check(CodecFactory::MakeDecompressor(kind.type, mDecompressor, kind.vendor),
          "making the decompressor");
    if (stream.sharedContext)
        Check(mDecompressor->SetSharedContext(stream.sharedContext), "sharing a context");
    mFormat = kind.format.IsDescribed() ? kind.format : BestFormat(*mDecompressor);
    Check(mDecompressor->BeginDecompression(stream.width, stream.height, mFormat, stream.parameters,
                                            stream.properties),
          "beginning to decompress");
}

PerFrameSettings BegunDecompressor::Settings() const {
    return {.data = mSettings.data(),
            .size = uint32_t(mSettings.size()),
            .metadata = mFrameMetadata ? &mFrameMetadata : nullptr};
}

CodecErrorType BegunDecompressor::Decode(const Frame& frame, const Picture& picture) {
    return Decode({&frame, 1}, {&picture, 1}, picture.Width(), picture.Height());
}

CodecErrorType BegunDecompressor::Decode(std::span<const Frame> frames,
                                         std::span<const Picture> pictures, int width, int height) {
    if (mRoad == Road::RunsOfSamples)
        return DecodeRun(frames, pictures, width, height);
    for (size_t i = 0; i < frames.size(); ++i) {
        KPixHand pixels = pictures[i].Handle();
        const CodecErrorType answer = mDecompressor->DecompressPixels(
            frames[i].data(), frames[i].size(), width, height, mFormat, pixels, Settings());
        if (answer != CodecErrorType::None)
            return answer;
    }
    return CodecErrorType::None;
}

CodecErrorType BegunDecompressor::DecodeRun(std::span<const Frame> frames,
                                            std::span<const Picture> pictures, int width,
                                            int height) {
    CompressedSamples samples;
    std::vector<KPixHand> outputs;
    for (size_t i = 0; i < frames.size(); ++i) {
        samples.push_back(ToMemory(frames[i]));
        outputs.push_back(pictures[i].Handle());
    }

    // Outlives this call for completions that come late: a run can fail with samples on their way.
    struct Progress {
        std::vector<Picture> pictures;
        std::mutex mutex;
        std::condition_variable changed;
        size_t open;
        CodecErrorType failure = CodecErrorType::None;
    };
    const auto progress = std::make_shared<Progress>();
    progress->pictures.assign(pictures.begin(), pictures.end());
    progress->open = frames.size();
    const auto completion = [progress](CodecErrorType result, KPixHand) {
        const std::scoped_lock lock(progress->mutex);
        if (progress->failure == CodecErrorType::None)
            progress->failure = result;
        --progress->open;
        progress->changed.notify_all();
    };
    const CodecErrorType answer = mDecompressor->DecompressPixelsMultipleSamplesAsync(
        completion, samples, width, height, mFormat, outputs, Settings());
    if (answer != CodecErrorType::None)
        return answer;

    std::unique_lock lock(progress->mutex);
    constexpr std::chrono::seconds kPatience{30};
    if (!progress->changed.wait_for(lock, kPatience, [&] { return progress->open == 0; }))
        throw std::runtime_error("pictures never came");
    return progress->failure;
}

DecodedFilm Decompress(const Kind& kind, const Stream& stream) {
    BegunDecompressor decompressor(kind, stream);
    const size_t count = stream.frames.size();
    std::vector<Picture> pictures;
    for (size_t i = 0; i < count; ++i)
        pictures.emplace_back(decompressor.Format(), stream.width, stream.height);
    const Stopwatch watch;
    Check(decompressor.Decode(stream.frames, pictures, stream.width, stream.height),
          "decompressing");
    DecodedFilm film{{}, watch.Seconds()};
    decompressor.End();

    std::vector<size_t> order(count); // the frame of each picture that is shown
    for (size_t i = 0; i < count; ++i)
        order[stream.displayNumbers.empty() ? i : size_t(stream.displayNumbers.at(i))] = i;
    for (const size_t frame : order)
        film.pictures.push_back(std::move(pictures[frame]));
    return film;
}

int32_t ConvertToHostFrame(const Tarvel::VideoFrameRef& resident, const Picture& picture) {
    return quoncore::classref::Query<Tarvel::IHardwareResidentCPUFrameConversion>(resident)
        ->ConvertToCPUVideoFrame(Tarvel::GetVideoFrameFromKPix(picture.Handle()));
}

DecodedFilm ConvertResidentFrames(const Kind& kind, const Stream& stream,
                                  const PixelFormat& format) {
    DecodedFilm film;
    for (const Frame& frame : stream.frames) {
        const Picture picture(format, stream.width, stream.height);
        const Tarvel::VideoFrameRef resident = kind.makeResident(stream, frame);
        const Stopwatch watch;
        if (const int32_t answer = ConvertToHostFrame(resident, picture); answer < 0)
            throw std::runtime_error("converting a resident frame answered " +
                                     std::to_string(answer));
        film.seconds += watch.Seconds();
        film.pictures.push_back(picture);
    }
    return film;
}

} // namespace Samples
