// How a host carries pictures through the library's codecs. Everything throws with the reason when
// a codec answers a failure.
#pragma once

#include "Samples/Kind.h"

#include <Wendrix/DecompressorBase.h>

#include <memory>
#include <span>
#include <vector>

namespace Samples {

// What an exporter tells the compressor. Each codec defines what flag and parameters mean.
struct CompressionSettings {
    bool flag = false;
    int quality = 100;
    Wendrix::CodecParameters parameters{};
    quonmediatypes::PixelFormat format{}; // undescribed: what the compressor names first
};

Stream Compress(Wendrix::CodecType type, const std::vector<Picture>& film,
                const CompressionSettings& settings = {});

// A decompressor that has begun, with all that its stream's importer tells it.
class BegunDecompressor {
public:
    BegunDecompressor(const Kind& kind, const Stream& stream);

    const quonmediatypes::PixelFormat& Format() const { return mFormat; }

    // Each frame into the picture at the same place, on the road that the decompressor has, and
    // back when the last one is there. The first failure that was answered or reported.
    Wendrix::CodecErrorType Decode(std::span<const Frame> frames, std::span<const Picture> pictures,
                                   int width, int height);
    Wendrix::CodecErrorType Decode(const Frame& frame, const Picture& picture);

    void End() { mDecompressor->EndDecompression(); }

private:
    Wendrix::PerFrameSettings Settings() const;
    Wendrix::CodecErrorType DecodeRun(std::span<const Frame> frames,
                                      std::span<const Picture> pictures, int width, int height);

    std::shared_ptr<Wendrix::DecompressorBase> mDecompressor;
    quonmediatypes::PixelFormat mFormat;
    Road mRoad;
    std::vector<uint8_t> mSettings;
    std::shared_ptr<quoncore::allocator::RecycledMemory> mFrameMetadata;
};

struct DecodedFilm {
    std::vector<Picture> pictures;
    double seconds = 0; // that the codec took
};
DecodedFilm Decompress(const Kind& kind, const Stream& stream);

// What the frame answers. The picture has the frame's size, and any format.
int32_t ConvertToHostFrame(const Tarvel::VideoFrameRef& resident, const Picture& picture);

// Where the kind has resident frames.
DecodedFilm ConvertResidentFrames(const Kind& kind, const Stream& stream,
                                  const quonmediatypes::PixelFormat& format);

} // namespace Samples
