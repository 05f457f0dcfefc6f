/*
 * Translates between Media Foundation's attribute-based media types and the plain VideoType.
 * LayoutOf computes the tightly packed stride and size for both directions, so a description
 * written here for sides within the limit is also one that reads back. Reading checks the sides
 * before any size is computed from them.
 */
#include "VideoType.h"

namespace MediaFoundation {

namespace {

// This bound also keeps sizes within 32 bits: the largest P010 picture takes 16384 * 16384 * 3 =
// 805306368 bytes.
constexpr uint32_t kLongestSide = 16384;

// The width goes into the upper half: 1920 x 1080 becomes 0x0000078000000438.
uint64_t PackSize(const VideoType& type) {
    return uint64_t(type.width) << 32 | type.height;
}

struct Layout {
    uint32_t stride = 0;
    uint32_t size = 0;
};

// 0 for coded pictures.
Layout LayoutOf(const VideoType& type) {
    const uint32_t sampleBytes = type.subtype == MFVideoFormat_NV12   ? 1
                                 : type.subtype == MFVideoFormat_P010 ? 2
                                                                      : 0;
    // Odd sides round up, so the last row or column has chroma too: NV12 of 5 x 3 has 3 x 2 chroma
    // pairs and takes 15 + 12 = 27 bytes.
    const uint32_t chromaRows = (type.height + 1) / 2, chromaColumns = (type.width + 1) / 2;
    return {type.width * sampleBytes,
            (type.width * type.height + 2 * chromaColumns * chromaRows) * sampleBytes};
}

} // namespace

std::optional<VideoType> ReadVideoType(IMFMediaType& type) {
    GUID majorType{};
    VideoType video{};
    uint64_t size = 0;
    if (FAILED(type.GetGUID(MF_MT_MAJOR_TYPE, &majorType)) || majorType != MFMediaType_Video ||
        FAILED(type.GetGUID(MF_MT_SUBTYPE, &video.subtype)) ||
        FAILED(type.GetUINT64(MF_MT_FRAME_SIZE, &size)))
        return std::nullopt;
    video.width = uint32_t(size >> 32);
    video.height = uint32_t(size);
    const auto isGood = [](uint32_t side) { return side > 0 && side <= kLongestSide; };
    if (!isGood(video.width) || !isGood(video.height))
        return std::nullopt;
    const auto [wantedStride, wantedBytes] = LayoutOf(video);
    // These start at the expected values, so an attribute that isn't there counts as agreeing. For
    // coded pictures stride and size are expected to be 0.
    uint64_t aperture = size;
    uint32_t stride = wantedStride, bytes = wantedBytes;
    type.GetUINT64(kAperture, &aperture);
    type.GetUINT32(kStride, &stride);
    type.GetUINT32(kSampleSize, &bytes);
    if (aperture != size || stride != wantedStride || bytes != wantedBytes)
        return std::nullopt;
    return video;
}

COM::Ref<IMFMediaType> DescribeVideo(const VideoType& type) {
    COM::Ref<IMFMediaType> media = MakeMediaType();
    media->SetGUID(MF_MT_MAJOR_TYPE, MFMediaType_Video);
    media->SetGUID(MF_MT_SUBTYPE, type.subtype);
    media->SetUINT64(MF_MT_FRAME_SIZE, PackSize(type));
    if (const Layout layout = LayoutOf(type); layout.stride) {
        media->SetUINT64(kAperture, PackSize(type));
        media->SetUINT32(kStride, layout.stride);
        media->SetUINT32(kSampleSize, layout.size);
        media->SetUINT64(MF_MT_PIXEL_ASPECT_RATIO, uint64_t(1) << 32 | 1);
    }
    return media;
}

} // namespace MediaFoundation
