// The kinds of frames that codecs read and write. Every codec's folder says in <Codec>Samples.cpp
// how its kinds are made and what an importer tells the decoder; the sample host, the test of
// damaged frames, fuzz seeds and benchmarks go through them all.
#pragma once

#include "Samples/FFmpegCodec.h"
#include "Samples/Picture.h"

#include <quoncore/allocator.h>
#include <quoncore/proplist.h>
#include <Tarvel/Frames.h>
#include <Wendrix/CodecTypes.h>
#include <Wendrix/CompressorBase.h>

#include <functional>
#include <initializer_list>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace Samples {

std::shared_ptr<quoncore::allocator::RecycledMemory> ToMemory(std::span<const uint8_t> bytes);

// Compressed frames, with what an importer has read from their container.
struct Stream {
    int width = 0;
    int height = 0;
    std::vector<Frame> frames;
    // Of each frame's picture, where frames don't come in display order: 0, 1, 2.
    std::vector<int64_t> displayNumbers{};
    Wendrix::CodecParameters parameters{};
    quoncore::proplist::PropList properties{};
    std::shared_ptr<quoncore::utility::detail::SharedAsVirtualBase> sharedContext{};
    std::vector<uint8_t> perFrameSettings{};
    std::shared_ptr<quoncore::allocator::RecycledMemory> frameMetadata{}; // of every frame
    double secondsToCompress = 0; // by the library; 0: another program made the frames
};

// How a decompressor wants its frames.
enum class Road {
    SingleFrames,  // DecompressPixels
    RunsOfSamples, // DecompressPixelsMultipleSamplesAsync, in decoding order
};

// The layers below the RAW decoders bring one, since no other program writes such frames.
inline constexpr char kSimulatedCamera[] = "a simulated camera";

struct Kind {
    std::string name; // as people know it, such as "Hap Q"
    Wendrix::CodecType type;
    // Makes the frames of a film of 'bgra' pictures. Throws with the reason when it can't.
    std::function<Stream(const std::vector<Picture>& film)> make;
    // libavcodec's way to read them: another witness, and what benchmarks compare with. The size is
    // the stream's.
    FFmpegBridge::CodecSettings reader{};
    // To decode into; undescribed: the format that the decompressor names first.
    quonmediatypes::PixelFormat format{};
    Wendrix::CodecVendor vendor = Wendrix::CodecVendor::Software;
    Road road = Road::SingleFrames;
    bool onlyCopies = false; // nobody asks how fast
    // Of the film, where the format has no smaller pictures.
    int leastWidth = 1;
    int leastHeight = 1;
    bool needsExactFrames = false; // refuses frames that are larger than the picture
    const char* writer = "FFmpeg"; // of frames that the library doesn't write
    // For formats that also come as frames which stay compressed until a host wants their pixels.
    // A GPU makes those. Throws with the reason when it can't make the frame.
    std::function<Tarvel::VideoFrameRef(const Stream& stream, const Frame& frame)> makeResident{};

    FFmpegBridge::CodecSettings ReaderOf(const Stream& stream) const {
        FFmpegBridge::CodecSettings settings = reader;
        settings.width = stream.width;
        settings.height = stream.height;
        settings.threads = 1;
        return settings;
    }

    bool NeedsHardware() const {
        using enum Wendrix::CodecVendor;
        return vendor != Software && vendor != MainConcept;
    }
};

// A static object of a codec's folder.
struct KindRegistrar {
    KindRegistrar(std::initializer_list<Kind> kinds);
};

// All that were linked into the program, by name.
std::vector<Kind> Kinds();
std::vector<Kind> KindsOf(Wendrix::CodecType type);

} // namespace Samples
