/*
 * Runs one encode through the flat functions and returns the stream with its result code. Encode
 * sets parameters, mode and marker segments in that order, going on to the next step only while
 * the result is zero. EncodePlanes then hands over the picture from memory, through a reader or in
 * bands, always from the copy that Planes arranges as the settings ask. The writer's context is a
 * Sink on Encode's stack, so the encoder is destroyed before Encode returns.
 */
#include "EncoderHarness.h"

#include "DecoderHarness.h"

#include <algorithm>
#include <sstream>

namespace {

// The count includes refused calls and is raised before the comparison, so a failingWrite of 1
// refuses the first write and 0 refuses none. Writes after the refused one are accepted again.
struct Sink {
    EncodedStream* stream;
    uint64_t writes;
    uint64_t failingWrite;
};

JexJPEGWriter WriterOf(Sink& sink) {
    return {&sink,
            [](void* context, const void* data, uint32_t size, uint8_t) {
                Sink& to = *static_cast<Sink*>(context);
                if (++to.writes == to.failingWrite)
                    return false;
                const auto* bytes = static_cast<const uint8_t*>(data);
                to.stream->bytes.insert(to.stream->bytes.end(), bytes, bytes + size);
                return true;
            },
            [](void* context) { ++static_cast<Sink*>(context)->stream->finishCalls; }};
}

// The picture as the settings lay it out in memory.
struct Planes {
    // Bottom-up pictures are stored with their last row first and described by a negative rowStep.
    // For 205x83 interleaved RGB, image row 0 goes to memory row 82 and rowStep is -615.
    Planes(const Picture& image, const EncodeSettings& settings) {
        const size_t channels = image.channels;
        const size_t planeSize = size_t{image.width} * image.height;
        const auto rowStep = int64_t(settings.isPlanar ? image.width : channels * image.width);
        samples.resize(image.samples.size());
        for (size_t y = 0; y < image.height; ++y) {
            const size_t row = settings.isBottomUp ? image.height - 1 - y : y;
            for (size_t x = 0; x < image.width; ++x)
                for (size_t c = 0; c < channels; ++c) {
                    const size_t to = settings.isPlanar ? c * planeSize + row * image.width + x
                                                        : (row * image.width + x) * channels + c;
                    samples[to] = image.samples[(y * image.width + x) * channels + c];
                }
        }
        layout.columnStep = settings.isPlanar ? 1 : uint32_t(channels);
        layout.rowStep = settings.isBottomUp ? -rowStep : rowStep;
        layout.planeCount = uint8_t(channels);
        for (size_t c = 0; c < channels; ++c)
            layout.planes[c] = samples.data() + (settings.isPlanar ? c * planeSize : c);
        // The plane pointers must name image row 0, not the start of the buffer. Bottom-up with 83
        // rows, From(-82) times the negative step moves them forward by 82 rows; otherwise the
        // offset is 0.
        layout = From(settings.isBottomUp ? 1 - int64_t(image.height) : 0);
    }

    JexJPEGPlaneLayout From(int64_t row) const {
        JexJPEGPlaneLayout moved = layout;
        // Entries past planeCount are null and have to stay null, so only planes that are set are
        // moved.
        for (uint8_t*& plane : moved.planes)
            plane += plane ? row * layout.rowStep : 0;
        return moved;
    }

    Bytes samples;
    JexJPEGPlaneLayout layout = {};
};

// Where the preview has an image row.
int32_t SetPreview(JexJPEGEncoder* encoder, const Picture& image, Bytes* preview, size_t row) {
    if (!preview)
        return 0;
    const size_t rowLength = size_t{image.width} * image.channels;
    JexJPEGPlaneLayout layout = {{}, image.channels, int64_t(rowLength), uint8_t(image.channels)};
    for (size_t c = 0; c < image.channels; ++c)
        layout.planes[c] = preview->data() + row * rowLength + c;
    return JexJPEGEncoderSetPreviewPlanes(encoder, &layout);
}

int32_t EncodePlanes(JexJPEGEncoder* encoder, const JexJPEGImageInfo& info, const Picture& image,
                     const EncodeSettings& settings) {
    const Planes planes(image, settings);
    // Row 0 serves the two sources that encode in one call. Bands move the preview again before
    // each band.
    if (const int32_t result = SetPreview(encoder, image, settings.preview, 0))
        return result;
    if (settings.source == SourceKind::Memory)
        return JexJPEGEncoderEncodeToMemory(encoder, &info, &planes.layout);
    if (settings.source == SourceKind::Reader) {
        const JexJPEGTiledContentReader reader = {
            const_cast<Planes*>(&planes), nullptr,
            [](void* context, JexJPEGStripe band, JexJPEGPlaneLayout* layout) {
                *layout = static_cast<const Planes*>(context)->From(band.firstRow);
                return true;
            },
            nullptr};
        return JexJPEGEncoderEncodeImage(encoder, &info, &reader);
    }
    int32_t result = JexJPEGEncoderBeginEncode(encoder, &info);
    // bandRows must not be 0 here, or the row would never advance. With 83 rows and bands of 10,
    // the ninth band starts at row 80 and is cut to 3 rows.
    for (uint32_t row = 0; row < info.outputHeight && result == 0; row += settings.bandRows) {
        const uint32_t rows = std::min(settings.bandRows, info.outputHeight - row);
        const JexJPEGStripe band = {uint16_t(row), 0, uint16_t(rows), info.outputWidth};
        const JexJPEGPlaneLayout layout = planes.From(row);
        JexJPEGStripe encoded = {};
        // The rows encoded for a band need not start where the band does, so the encoder is asked
        // first and the preview is pointed at the row it names.
        result = JexJPEGEncoderGetBandInfo(encoder, band, &encoded);
        if (result == 0)
            result = SetPreview(encoder, image, settings.preview, encoded.firstRow);
        if (result == 0)
            result = JexJPEGEncoderEncodeFromContentReader(encoder, band, &layout);
    }
    return result;
}

} // namespace

EncodedStream Encode(const Picture& image, const EncodeSettings& settings) {
    const CountingMemory memory;
    EncodedStream stream;
    Sink sink = {&stream, 0, settings.failingWrite};
    const JexJPEGWriter writer = WriterOf(sink);
    JexJPEGEncoder* encoder = nullptr;
    stream.result = JexJPEGEncoderCreate(&writer, &settings.options, &encoder, 0);
    if (stream.result != 0)
        return stream;
    JexJPEG::EncoderParameters parameters = {};
    // Reading the current parameters first keeps the encoder's own values in the fields that are
    // not overwritten below.
    JexJPEGEncoderGetParameters(encoder, &parameters);
    parameters.threadCount = settings.threadCount;
    parameters.useSimd = settings.useSimd;
    parameters.simdLevel = settings.simdLevel;
    parameters.deadZone = settings.deadZone;
    if (settings.hasScheduler)
        JexJPEG::MakeTaskScheduler(&parameters.taskScheduler, settings.schedulerKind);
    const JexJPEGImageInfo info = {uint16_t(image.width), uint16_t(image.height),
                                   uint8_t(image.channels), settings.colorType};
    stream.result = JexJPEGEncoderSetParameters(encoder, &parameters);
    if (stream.result == 0)
        stream.result = JexJPEGEncoderSetMode(encoder, settings.mode);
    for (const auto& [index, payload] : settings.segments) {
        const JexJPEGMarkerSegment segment = {payload.data(), uint16_t(payload.size()), index};
        if (stream.result == 0)
            stream.result = JexJPEGEncoderWriteMarkerSegment(encoder, &segment);
    }
    if (stream.result == 0)
        stream.result = EncodePlanes(encoder, info, image, settings);
    // The size is read after a failed encode too, and has to be read while the encoder still
    // exists.
    JexJPEGEncoderGetEncodedSize(encoder, &stream.size);
    JexJPEGEncoderDestroy(encoder);
    return stream;
}

JexJPEG::EncoderOptions Options(uint32_t method, uint32_t codingMode, uint32_t huffmanMode) {
    return {.method = method, .codingMode = codingMode, .huffmanMode = huffmanMode};
}

// Each factor is read as one digit, any character, one digit, so "2x1" gives 2 across and 1 down,
// and component c uses table c. With quantizer 5 and growth 3, entry 63 of table 1 is 5 + 63 * 3 /
// 8 + 1 = 29. With growth 0 the component number is left out and all tables are alike.
void SetCustomTables(JexJPEG::EncoderOptions& options, const std::string& sampling,
                     uint16_t quantizer, uint16_t growth) {
    options.method = JexJPEG::kCustomTables;
    std::istringstream factors(sampling);
    std::string factor;
    for (uint8_t c = 0; std::getline(factors, factor, ','); ++c) {
        options.customHorizontal[c] = uint8_t(factor[0] - '0');
        options.customVertical[c] = uint8_t(factor[2] - '0');
        options.customTableOfComponent[c] = c;
        for (uint16_t k = 0; k < 64; ++k)
            options.customTables[c][k] = uint16_t(quantizer + k * growth / 8 + (growth ? c : 0));
    }
}
