/*
 * Stores the light data of a video as side data on an FFmpeg stream: the mastering display's
 * colors and luminance, or the content's light levels. Either overload allocates a record, fills
 * it if there is one, and passes it to Add, which hands it to the stream or throws std::bad_alloc.
 */
#include "Encoding/SideData.h"

#include <algorithm>
#include <new>

extern "C" {
#include <libavutil/mastering_display_metadata.h>
}

namespace FFmpegBridge {

namespace {

// Takes the record, which comes from FFmpeg.
template<class Record>
void Add(AVStream& stream, AVPacketSideDataType type, Record* record) {
    // The overloads skip filling a null record but still pass it on, so both rely on this check.
    if (!record)
        throw std::bad_alloc();
    // The stream owns the record only once this succeeds; until then it must be freed here.
    if (av_stream_add_side_data(&stream, type, reinterpret_cast<uint8_t*>(record),
                                sizeof(*record)) < 0) {
        av_free(record);
        throw std::bad_alloc();
    }
}

} // namespace

void AddSideData(AVStream& stream, const MasteringDisplay& display) {
    AVMasteringDisplayMetadata* const record = av_mastering_display_metadata_alloc();
    if (record) {
        // A coordinate of 15635 becomes 15635/50000, which is 0.3127.
        constexpr int kChromaticitySteps = 50000;
        const auto write = [](AVRational(&to)[2], const MasteringDisplay::Point& point) {
            to[0] = {point.x, kChromaticitySteps};
            to[1] = {point.y, kChromaticitySteps};
        };
        write(record->display_primaries[0], display.red);
        write(record->display_primaries[1], display.green);
        write(record->display_primaries[2], display.blue);
        write(record->white_point, display.white);
        const auto luminance = [](uint32_t steps) {
            // AVRational holds ints, so larger counts are capped rather than turning negative.
            // 10,000,000 steps give 1000 cd/m².
            return AVRational{int(std::min<uint32_t>(steps, INT32_MAX)), 10000};
        };
        record->max_luminance = luminance(display.maximumLuminance);
        record->min_luminance = luminance(display.minimumLuminance);
        record->has_primaries = record->has_luminance = 1;
    }
    Add(stream, AV_PKT_DATA_MASTERING_DISPLAY_METADATA, record);
}

void AddSideData(AVStream& stream, const ContentLight& light) {
    AVContentLightMetadata* const record = av_content_light_metadata_alloc(nullptr);
    if (record) {
        record->MaxCLL = light.maximum;
        record->MaxFALL = light.maximumPictureAverage;
    }
    Add(stream, AV_PKT_DATA_CONTENT_LIGHT_LEVEL, record);
}

} // namespace FFmpegBridge
