// What exporters and importers need to know about DNxHD and DNxHR besides the codec itself: the
// compression ids, their names, and the codec parameters. All functions may be called from any
// thread. An id that doesn't exist gets an answer too, that of the commonest ids.
#pragma once

#include "Wendrix/CompressorBase.h"
#include "Wendrix/Export.h"

#include <quonmediatypes/PixelFormat.h>

#include <cstdint>
#include <string>
#include <vector>

using DNX_CompressionID_t = int32_t;  // as frames carry it: 1235 to 1260 DNxHD, 1270 to 1274 DNxHR
using DNX_SignalStandard_t = int32_t; // 1 interlaced, 2 progressive

namespace Wendrix {

// As the alpha of pixel formats.
enum class DnxAlphaType : int32_t { None = 0, Straight = 1, Premultiplied = 2, Filler = 3 };

// An entry of the compression table. Files store the index.
struct DNxHDCompressionInfo {
    int32_t index; // 1001 to 1019
    quonmediatypes::PixelFormat pixelFormat;
    DNX_CompressionID_t compressionID;
};

struct DNxHDResolution {
    DNX_CompressionID_t compressionID;
    const char* localizationKey; // of its name
};

WENDRIX_API const DNxHDCompressionInfo* GetAllCompressionInfos(int& count);
// Null when there is none, as for the valid id 1244.
WENDRIX_API const DNxHDCompressionInfo* GetCompressionInfoForCompressionID(int id);
WENDRIX_API const DNxHDCompressionInfo* GetCompressionInfoFromIndex(int index);
// False for ids that don't exist.
WENDRIX_API bool
GetCompressionInfosForCompressionID(int id, std::vector<const DNxHDCompressionInfo*>& infos);
WENDRIX_API const DNxHDResolution* GetCompressionList(int& count);
WENDRIX_API DNX_CompressionID_t GetDefaultCompressionType();

WENDRIX_API bool GetIsValidCompressionID(int id);
WENDRIX_API bool IsDNxHR(DNX_CompressionID_t id);
WENDRIX_API bool IsResolutionIndependant(DNX_CompressionID_t id);
WENDRIX_API bool IsDNxHR_444(DNX_CompressionID_t id);
WENDRIX_API bool IsDNxHR_HQX(DNX_CompressionID_t id);
WENDRIX_API bool IsDNx4441080P(DNX_CompressionID_t id);
WENDRIX_API bool IsRGBFlavor(int id);
WENDRIX_API bool IsDeepDNxHDFlavor(int id); // more than 8 bits
WENDRIX_API bool IsDNxHDThinRaster(int id); // fewer columns are coded than shown
WENDRIX_API bool IsProgressive(DNX_CompressionID_t id);

// -1 for DNxHR, which has any size.
WENDRIX_API int GetWidth(DNX_CompressionID_t id);
WENDRIX_API int GetHeight(DNX_CompressionID_t id);
// The coded width of a thin raster, else 0.
WENDRIX_API int GetDNxOverrideThinRasterSize(DNX_CompressionID_t id);
WENDRIX_API DNX_SignalStandard_t GetSignalStandardFromCompressionID(DNX_CompressionID_t id);
// 0 any, 4 1080 lines interlaced, 5 1080 lines progressive, 6 720 lines.
WENDRIX_API unsigned DNxHDFlavorToVideoFormat(DNX_CompressionID_t id);
WENDRIX_API unsigned DNxHRFlavorToBitDepthCode(DNX_CompressionID_t id); // 1, 2, 3: 8, 10, 12 bits
WENDRIX_API unsigned GetVideoBitDepth(int id);
// What a compressor of this id takes without a conversion.
WENDRIX_API quonmediatypes::PixelFormat GetPreferredPixelFormat(int id, DnxAlphaType alphaType);
WENDRIX_API int RoundBitrateToMatchDNxHDResolution(double bitrate);

// Names in the user's language.
WENDRIX_API std::u16string GetQualityString(DNX_CompressionID_t id);
WENDRIX_API std::u16string MakeDisplayString(const DNxHDCompressionInfo* info);
WENDRIX_API std::u16string MakeDNxHDString(int id);
WENDRIX_API bool GetCompressionIDName(int id, std::u16string& name);

// From the 64 resolutions that older projects store, to an index of the compression table.
WENDRIX_API int RemapLegacyIndexToCurrentIndex(int legacyIndex);

// Results that aren't known stay as they are.
WENDRIX_API void GetFieldTypeAndConsistencyInfo(DNX_CompressionID_t id, bool flag, uint8_t code,
                                                char& fieldType, bool& first, bool& second);

// Of compressor and decompressor alike. The format is that of the frames which the compressor gets;
// 0 threads are half the processors.
WENDRIX_API CodecParameters MakeDNxHDCodecParams(const quonmediatypes::PixelFormat& format,
                                                 DNX_CompressionID_t id, int threadCount,
                                                 DnxAlphaType alphaType);

// Bytes of a frame without alpha; 0 for ids and sizes that don't exist.
WENDRIX_API int GetCompressedFrameSizeFromCompressionID(int id, int width, int height);

} // namespace Wendrix
