/*
 * Tells the host what a sample offers: the pixel formats to decode to, the order of its fields and
 * whether its pictures stand alone. FillCineformHeaderInfo lets the SDK parse the header and adds
 * two findings of its own, one from walking the sample's tags and one from its metadata. Both
 * decide whether the native format is offered as well.
 */
#include "Wendrix/Cineform.h"

#include "Cineform/CineformMetadata.h"

#include <quonmediatypes/PixelFormat.h>

#include <cstring>
#include <span>

namespace Wendrix {

using namespace quonmediatypes;

namespace {

constexpr KrPixelFormat kNativeYCbCr = FourCharacterCode("@CFY");
constexpr KrPixelFormat kNativeRGB = FourCharacterCode("@CFH");

// The host hands samples on as they are unless a flag in the metadata forbids it.
bool IsNativeFormatForbidden(std::span<const uint8_t> sample) {
    constexpr uint32_t kFlag = FourCharacterCode("SROK");
    const auto metadata = Cineform::OpenMetadata(sample.data(), uint32_t(sample.size()));
    const void* data = nullptr;
    uint32_t type = 0, size = 0, value = 0;
    // Missing metadata, a missing flag or a value that is too short all count as permission; only
    // a stored 0 forbids.
    if (!metadata ||
        CFHD_FindMetadata(metadata.get(), kFlag, &data, &type, &size) != CFHD_ERROR_OKAY || !data ||
        size < sizeof(value))
        return false;
    std::memcpy(&value, data, sizeof(value));
    return value == 0;
}

// Looks through the pairs of tags and values before the first band.
bool IsCodedAcrossPictures(std::span<const uint8_t> sample) {
    constexpr uint16_t kTransformType = 10, kChannelSizes = 2, kEnd = 0xBFFE;
    constexpr size_t kSearched = 1024;
    // The second condition ensures that four whole bytes are left, so short and empty samples end
    // the search without a read past the end.
    for (size_t position = 0; position < kSearched && position + 4 <= sample.size();
         position += 4) {
        const uint8_t* const pair = sample.data() + position;
        // Both halves are big-endian: the bytes 00 0A 00 02 are tag 10 with value 2, which means
        // coded across pictures.
        const int tag = pair[0] << 8 | pair[1], value = pair[2] << 8 | pair[3];
        if (tag == kTransformType)
            return value != 0;
        if (tag == kEnd)
            break;
        // The sizes that follow are not pairs and could be mistaken for tags. A value of 3 skips
        // 12 bytes, and the loop's own step adds 4.
        if (tag == kChannelSizes && (value == 3 || value == 4))
            position += size_t(value) * 4;
    }
    return false;
}

char FieldTypeOf(uint32_t fieldType) {
    switch (fieldType) {
    case CFHD_FIELD_TYPE_PROGRESSIVE:
        return 0;
    case CFHD_FIELD_TYPE_UPPER_FIELD_FIRST:
        return 1;
    case CFHD_FIELD_TYPE_LOWER_FIELD_FIRST:
        return 2;
    default:
        return 3;
    }
}

} // namespace

void FillCineformHeaderInfo(const void* data, int32_t sampleBytes,
                            std::vector<KrPixelFormat>& formats, char& fieldType,
                            bool& arePicturesIndependent) {
    // Null data or a size of 0 or less becomes an empty sample, so a negative size never turns
    // into a huge unsigned one.
    const std::span sample(static_cast<const uint8_t*>(data),
                           data && sampleBytes > 0 ? size_t(sampleBytes) : 0);
    CFHD_SampleHeader header{};
    CFHD_ParseSampleHeader(sample.data(), uint32_t(sample.size()), &header);

    // Whatever isn't RGB is treated as Y'CbCr, so two formats are appended in every case. 1080
    // rows give v211 and yuy3, 576 give v210 and yuy2.
    if (header.encodedFormat == CFHD_ENCODED_FORMAT_RGB)
        formats.insert(formats.end(), {kPixelFormat_Argb.code, kPixelFormat_bgra.code});
    else if (header.height > Cineform::kTallestSD)
        formats.insert(formats.end(), {kPixelFormat_v211.code, kPixelFormat_yuy3.code});
    else
        formats.insert(formats.end(), {kPixelFormat_v210.code, kPixelFormat_yuy2.code});
    fieldType = FieldTypeOf(header.fieldType);

    const bool isCodedAcrossPictures = IsCodedAcrossPictures(sample);
    // Only ever set to false here, so the caller has to start with true.
    if (isCodedAcrossPictures)
        arePicturesIndependent = false;
    const bool isYCbCr = header.encodedFormat == CFHD_ENCODED_FORMAT_YUV_422;
    // The metadata is opened last, when the cheaper conditions already hold.
    if ((isYCbCr || header.encodedFormat == CFHD_ENCODED_FORMAT_RGB) && !isCodedAcrossPictures &&
        !IsNativeFormatForbidden(sample))
        formats.push_back(isYCbCr ? kNativeYCbCr : kNativeRGB);
}

} // namespace Wendrix
