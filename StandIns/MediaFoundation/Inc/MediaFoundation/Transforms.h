// The transforms of this machine: decoders for H.264 and HEVC, a video processor, and decoder and
// debayer for ProRes RAW frames that Camera.h has made.
#pragma once

#include "MediaFoundation/Machine.h"

namespace MediaFoundation {

// Once, before a session starts.
MEDIA_FOUNDATION_API void InstallTransforms();

// For tests: textures whose sample was released are filled with noise, so that nobody reads them
// unseen. Off at first.
MEDIA_FOUNDATION_API void SpoilReleasedPictures(bool isWanted);

constexpr GUID kH264Decoder = COM::ParseGuid("07F9588F-9F22-4FB4-A582-0A082646D7C9");
constexpr GUID kHEVCDecoder = COM::ParseGuid("C1D2FE2A-5DA8-4EC3-8CFC-522E140C5D4C");

} // namespace MediaFoundation
