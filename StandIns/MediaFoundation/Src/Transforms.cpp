/*
 * Registers the transforms under their class identifiers, each with a function that makes one: two
 * video decoders that differ only in their subtype, the video processor, and the two steps for raw
 * frames, decoding and debayering.
 */
#include "MediaFoundation/Transforms.h"

#include "MediaFoundation/ProResRaw.h"
#include "RawTransforms.h"
#include "VideoDecoder.h"

namespace MediaFoundation {

void InstallTransforms() {
    const auto installDecoder = [](const GUID& classId, const GUID& subtype) {
        // The subtype is captured by value, as the maker is called after this lambda's parameters
        // are gone.
        InstallTransform({classId, MFT_CATEGORY_VIDEO_DECODER, {subtype}, [subtype] {
                              return MakeVideoDecoder(subtype);
                          }});
    };
    installDecoder(kH264Decoder, MFVideoFormat_H264);
    installDecoder(kHEVCDecoder, MFVideoFormat_HEVC);
    InstallTransform({.classId = CLSID_VideoProcessorMFT, .make = MakeVideoProcessor});
    InstallTransform({.classId = ProResRaw::kDecoder, .make = MakeRawDecoder});
    InstallTransform({.classId = ProResRaw::kDebayer, .make = MakeRawDebayer});
}

} // namespace MediaFoundation
