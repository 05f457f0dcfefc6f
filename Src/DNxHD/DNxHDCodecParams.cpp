#include "DNxHD/DNxHDCodecParams.h"

#include "DNxHD/PixelLayouts.h"

#include <quoncore/config.h>
#include <quoncore/debug.h>
#include <quoncore/string.h>
#include <quoncore/utility.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <iterator>
#include <span>

namespace Wendrix {

using namespace quonmediatypes;
using quoncore::config::Localizer;

namespace {

enum class Quality : uint8_t { Unknown, LB, SQ, HQ, HQX, RGB444 };

struct Flavor {
    DNX_CompressionID_t id = 0;
    Quality quality = Quality::Unknown;
    unsigned bits = 8;
    int height = 1080;
    bool isProgressive = true;
    int thinRasterWidth = 0;

    bool IsRGB() const { return quality == Quality::RGB444; }
};

constexpr int kAnyHeight = -1;

// In the order of the compression table, whose indices start here. The last one has no entry there.
constexpr int kFirstIndex = 1001;
constexpr Flavor kFlavors[] = {
    {1250, Quality::HQX, 10, 720},
    {1251, Quality::HQ, 8, 720},
    {1252, Quality::SQ, 8, 720},
    {1258, Quality::SQ, 8, 720, true, 960},
    {1241, Quality::HQX, 10, 1080, false},
    {1243, Quality::HQ, 8, 1080, false},
    {1242, Quality::SQ, 8, 1080, false},
    {1260, Quality::SQ, 8, 1080, false, 1440},
    {1256, Quality::RGB444, 10, 1080},
    {1235, Quality::HQX, 10, 1080},
    {1238, Quality::HQ, 8, 1080},
    {1237, Quality::SQ, 8, 1080},
    {1259, Quality::SQ, 8, 1080, true, 1440},
    {1253, Quality::LB, 8, 1080},
    {1270, Quality::RGB444, 12, kAnyHeight},
    {1271, Quality::HQX, 10, kAnyHeight},
    {1272, Quality::HQ, 8, kAnyHeight},
    {1273, Quality::SQ, 8, kAnyHeight},
    {1274, Quality::LB, 8, kAnyHeight},
    // Interlaced, but hosts have always been told otherwise: IsProgressive stays true.
    {1244, Quality::HQ, 8, 1080, true, 1440},
};
constexpr size_t kTableRows = std::size(kFlavors) - 1;

constexpr PixelFormat FormatOf(const Flavor& flavor) {
    if (flavor.quality == Quality::RGB444)
        return flavor.bits == 10 ? kPixelFormat_RGB1 : kPixelFormat_Bgra;
    return flavor.bits == 10 ? kPixelFormat_v211 : kPixelFormat_uyv7;
}

constexpr auto kCompressionInfos = [] {
    std::array<DNxHDCompressionInfo, kTableRows> infos{};
    for (size_t row = 0; row < kTableRows; ++row)
        infos[row] = {kFirstIndex + int32_t(row), FormatOf(kFlavors[row]), kFlavors[row].id};
    return infos;
}();

#define RESOLUTION(id, name, text)                                                                 \
    { id, "$$$/Talvane/Exporters/DNxHD/VideoResolution_" name "_COMPRESSION_ID=" text }
constexpr DNxHDResolution kResolutions[] = {
    RESOLUTION(1250, "DNX_HQX_720p", "720p HQX 10-bit"),
    RESOLUTION(1251, "DNX_HQ_720p", "720p HQ 8-bit"),
    RESOLUTION(1252, "DNX_SQ_720p", "720p SQ 8-bit"),
    RESOLUTION(1241, "DNX_HQX_1080i", "1080i HQX 10-bit"),
    RESOLUTION(1243, "DNX_HQ_1080i", "1080i HQ 8-bit"),
    RESOLUTION(1242, "DNX_SQ_1080i", "1080i SQ 8-bit"),
    RESOLUTION(1244, "DNX_HQ_TR_1080i", "1440x1080i HQ Thin Raster 8-bit"),
    RESOLUTION(1256, "DNX_444_1080p", "1080p 444 10-bit"),
    RESOLUTION(1235, "DNX_HQX_1080p", "1080p HQX 10-bit"),
    RESOLUTION(1238, "DNX_HQ_1080p", "1080p HQ 8-bit"),
    RESOLUTION(1237, "DNX_SQ_1080p", "1080p SQ 8-bit"),
    RESOLUTION(1253, "DNX_LB_1080p", "1080p LB 8-bit"),
    RESOLUTION(1258, "DNX_SQ_TR_720p", "960x720p SQ Thin Raster 8-bit"),
    RESOLUTION(1259, "DNX_SQ_TR_1080p", "1440x1080p SQ Thin Raster 8-bit"),
    RESOLUTION(1260, "DNX_SQ_TR_1080i", "1440x1080i SQ Thin Raster 8-bit"),
    RESOLUTION(1270, "DNX_444", "444 10-bit"),
    RESOLUTION(1271, "DNX_HQX", "HQX 10-bit"),
    RESOLUTION(1272, "DNX_HQ", "HQ 8-bit"),
    RESOLUTION(1273, "DNX_SQ", "SQ 8-bit"),
    RESOLUTION(1274, "DNX_LB", "LB 8-bit"),
};
#undef RESOLUTION

// The older list of resolutions repeated these ids for every frame rate.
constexpr DNX_CompressionID_t kLegacy720[] = {1250, 1251, 1252, 1258};
constexpr DNX_CompressionID_t kLegacyInterlaced[] = {1241, 1243, 1242, 1260};
constexpr DNX_CompressionID_t kLegacy1080[] = {1256, 1235, 1238, 1237, 1259, 1253};
constexpr DNX_CompressionID_t kLegacyHighRates[] = {1235, 1238, 1237, 1259};
constexpr struct {
    std::span<const DNX_CompressionID_t> ids;
    int frameRates;
} kLegacyResolutions[] = {
    {kLegacy720, 5}, {kLegacyInterlaced, 2}, {kLegacy1080, 4}, {kLegacyHighRates, 3}};

const Flavor* FindFlavor(int id) {
    const auto found = std::ranges::find(kFlavors, id, &Flavor::id);
    return found == std::end(kFlavors) ? nullptr : found;
}

const Flavor& FlavorOf(int id) {
    static constexpr Flavor kUnknown;
    const Flavor* const found = FindFlavor(id);
    return found ? *found : kUnknown;
}

// 0 when there is none. Indices count from 1.
DNX_CompressionID_t FindLegacyID(int index) {
    if (index < 1)
        return 0;
    int position = index - 1;
    for (const auto& [ids, frameRates] : kLegacyResolutions) {
        const int count = int(ids.size()) * frameRates;
        if (position < count)
            return ids[size_t(position) % ids.size()];
        position -= count;
    }
    return 0;
}

std::u16string LocalizeWithArgument(std::string_view key, std::u16string_view argument) {
    return quoncore::string::ReplaceInString(Localizer::Get().GetString(key), {argument});
}

std::u16string LocalizeWithArgument(std::string_view key, int argument) {
    return LocalizeWithArgument(key, quoncore::string::AsciiToUTF16(std::to_string(argument)));
}

std::string_view QualityKey(Quality quality) {
    switch (quality) {
    case Quality::LB:
        return "$$$/Talvane/Exporters/DNxHD/QualityString_DNX_LB=LB";
    case Quality::SQ:
        return "$$$/Talvane/Exporters/DNxHD/QualityString_DNX_SQ=SQ";
    case Quality::HQ:
        return "$$$/Talvane/Exporters/DNxHD/QualityString_DNX_HQ=HQ";
    case Quality::HQX:
        return "$$$/Talvane/Exporters/DNxHD/QualityString_DNX_HQX=HQX";
    case Quality::RGB444:
        return "$$$/Talvane/Exporters/DNxHD/QualityString_DNX_RGB_444=RGB 444";
    case Quality::Unknown:
        break;
    }
    return "Unknown";
}

std::string_view DepthKey(unsigned bits) {
    switch (bits) {
    case 12:
        return "$$$/Talvane/Exporters/DNxHD/12bit= 12-bit";
    case 10:
        return "$$$/Talvane/Exporters/DNxHD/10bit= 10-bit";
    default:
        return "$$$/Talvane/Exporters/DNxHD/8bit= 8-bit";
    }
}

} // namespace

const DNxHDCompressionInfo* GetAllCompressionInfos(int& count) {
    count = int(kCompressionInfos.size());
    return kCompressionInfos.data();
}

const DNxHDCompressionInfo* GetCompressionInfoForCompressionID(int id) {
    const auto found =
        std::ranges::find(kCompressionInfos, id, &DNxHDCompressionInfo::compressionID);
    return found == kCompressionInfos.end() ? nullptr : &*found;
}

const DNxHDCompressionInfo* GetCompressionInfoFromIndex(int index) {
    const auto found = std::ranges::find(kCompressionInfos, index, &DNxHDCompressionInfo::index);
    return found == kCompressionInfos.end() ? nullptr : &*found;
}

bool GetCompressionInfosForCompressionID(int id, std::vector<const DNxHDCompressionInfo*>& infos) {
    infos.clear();
    if (const DNxHDCompressionInfo* const info = GetCompressionInfoForCompressionID(id))
        infos.push_back(info);
    return GetIsValidCompressionID(id);
}

const DNxHDResolution* GetCompressionList(int& count) {
    count = int(std::size(kResolutions));
    return kResolutions;
}

DNX_CompressionID_t GetDefaultCompressionType() {
    return 1250;
}

bool GetIsValidCompressionID(int id) {
    return FindFlavor(id) != nullptr;
}

bool IsDNxHR(DNX_CompressionID_t id) {
    return id >= 1270;
}

bool IsResolutionIndependant(DNX_CompressionID_t id) {
    return FlavorOf(id).height == kAnyHeight;
}

bool IsDNxHR_444(DNX_CompressionID_t id) {
    return id == 1270;
}

bool IsDNxHR_HQX(DNX_CompressionID_t id) {
    return id == 1271;
}

bool IsDNx4441080P(DNX_CompressionID_t id) {
    return id == 1256;
}

bool IsRGBFlavor(int id) {
    return FlavorOf(id).IsRGB();
}

bool IsDeepDNxHDFlavor(int id) {
    return FlavorOf(id).bits > 8;
}

bool IsDNxHDThinRaster(int id) {
    return FlavorOf(id).thinRasterWidth != 0;
}

bool IsProgressive(DNX_CompressionID_t id) {
    return FlavorOf(id).isProgressive;
}

int GetWidth(DNX_CompressionID_t id) {
    switch (GetHeight(id)) {
    case kAnyHeight:
        return -1;
    case 720:
        return 1280;
    default:
        return 1920;
    }
}

int GetHeight(DNX_CompressionID_t id) {
    return FlavorOf(id).height;
}

int GetDNxOverrideThinRasterSize(DNX_CompressionID_t id) {
    return FlavorOf(id).thinRasterWidth;
}

DNX_SignalStandard_t GetSignalStandardFromCompressionID(DNX_CompressionID_t id) {
    return IsProgressive(id) && id != 1244 ? 2 : 1;
}

unsigned DNxHDFlavorToVideoFormat(DNX_CompressionID_t id) {
    if (!GetIsValidCompressionID(id) || IsResolutionIndependant(id))
        return 0;
    if (GetSignalStandardFromCompressionID(id) == 1)
        return 4;
    return GetHeight(id) == 720 ? 6 : 5;
}

unsigned DNxHRFlavorToBitDepthCode(DNX_CompressionID_t id) {
    return FlavorOf(id).bits / 2 - 3;
}

unsigned GetVideoBitDepth(int id) {
    return FlavorOf(id).bits;
}

PixelFormat GetPreferredPixelFormat(int id, DnxAlphaType alphaType) {
    const Flavor& flavor = FlavorOf(id);
    const bool hasAlpha = alphaType != DnxAlphaType::None;
    if (IsDNxHR_444(id))
        return hasAlpha ? kPixelFormat_Bgra : kPixelFormat_Bgrx;
    if (!hasAlpha || flavor.IsRGB())
        return FormatOf(flavor);
    return flavor.bits > 8 ? kPixelFormat_vUYa : kPixelFormat_VUYA;
}

int RoundBitrateToMatchDNxHDResolution(double bitrate) {
    return int(bitrate);
}

std::u16string GetQualityString(DNX_CompressionID_t id) {
    std::u16string text = Localizer::Get().GetString(QualityKey(FlavorOf(id).quality));
    if (!IsDNxHDThinRaster(id))
        return text;
    return LocalizeWithArgument("$$$/Talvane/Exporters/DNxHD/QualityString_DNX_TR=@0 Thin Raster",
                                text);
}

std::u16string MakeDisplayString(const DNxHDCompressionInfo* info) {
    if (!info)
        return {};
    const DNX_CompressionID_t id = info->compressionID;
    std::u16string text = u" DNxHR ";
    if (!IsResolutionIndependant(id))
        text = quoncore::string::AsciiToUTF16(std::to_string(GetHeight(id))) +
               (IsProgressive(id) ? u"p DNxHD " : u"i DNxHD ");
    return text + GetQualityString(id) + Localizer::Get().GetString(DepthKey(GetVideoBitDepth(id)));
}

std::u16string MakeDNxHDString(int id) {
    if (const DNxHDCompressionInfo* const info = GetCompressionInfoForCompressionID(id))
        return MakeDisplayString(info);
    return LocalizeWithArgument(
        GetIsValidCompressionID(id)
            ? "$$$/Talvane/Importers/Colvane/CompressionID=DNxHD compression ID @0"
            : "$$$/Talvane/Importers/Colvane/UnsupportedDNxHD_ID= - invalid compression ID @0",
        id);
}

bool GetCompressionIDName(int id, std::u16string& name) {
    const auto found = std::ranges::find(kResolutions, id, &DNxHDResolution::compressionID);
    if (found == std::end(kResolutions))
        return false;
    name = Localizer::Get().GetString(found->localizationKey);
    return true;
}

int RemapLegacyIndexToCurrentIndex(int legacyIndex) {
    DNX_CompressionID_t id = FindLegacyID(legacyIndex);
    if (id == 0) {
        quoncore::debug::DoSimpleAssert("Src/DNxHD/DNxHDCodecParams", 1030,
                                        "Wendrix::RemapLegacyIndexToCurrentIndex", "found", "");
        id = 1235;
    }
    return GetCompressionInfoForCompressionID(id)->index;
}

void GetFieldTypeAndConsistencyInfo(DNX_CompressionID_t id, bool flag, uint8_t code,
                                    char& fieldType, bool& first, bool& second) {
    const bool isInterlaced = GetSignalStandardFromCompressionID(id) == 1;
    fieldType = isInterlaced;
    if (isInterlaced != flag) {
        first = true;
        second = !isInterlaced;
    }
    if (isInterlaced && code == 3)
        first = true;
}

CodecParameters MakeDNxHDCodecParams(const PixelFormat& format, DNX_CompressionID_t id,
                                     int threadCount, DnxAlphaType alphaType) {
    if (IsDNx4441080P(id))
        alphaType = DnxAlphaType::None;
    const DNxHD::PixelLayout layout = GetDNxPixelLayout(
        alphaType == DnxAlphaType::Filler ? GetPreferredPixelFormat(id, DnxAlphaType::None)
                                          : format);
    const DNxHD::Parameters parameters{
        .layout = layout,
        .signalStandard = GetSignalStandardFromCompressionID(id),
        .compressionID = id,
        .threadCount = threadCount ? threadCount : int32_t(quoncore::utility::CPUCount() / 2),
        .alphaType = int32_t(alphaType)};
    CodecParameters bytes(sizeof(parameters));
    std::memcpy(bytes.data(), &parameters, sizeof(parameters));
    return bytes;
}

int GetCompressedFrameSizeFromCompressionID(int id, int width, int height) {
    DNX_CompressedFormat format;
    format.width = width;
    format.height = height;
    format.compressionID = id;
    return int(DNX_GetCompressedBufferSize(&format));
}

} // namespace Wendrix
