#include "Wendrix/RawSDMUtility.h"

#include <algorithm>
#include <span>
#include <string_view>

namespace Wendrix::RawSDMUtility {

namespace {

struct CodeName {
    int32_t code;
    std::string_view name;
};

// Canon's names have no blank where the others have one: hosts have stored both.
constexpr CodeName kCanonColorSpaces[] = {
    {1, "CinemaGamut"}, {2, "Rec.2020"}, {3, "DCI-P3"}, {4, "Rec.709"}};
constexpr CodeName kCanonGammas[] = {
    {2, "BT.709"},        {3, "Wide DR"},         {4, "DCI"}, {5, "Canon Log2"}, {6, "Canon Log3"},
    {0x20001, "ST.2084"}, {0x20002, "BT.2100 PQ"}};

constexpr CodeName kProResRawColorSpaces[] = {
    {1, "Rec. 709"},        {2, "Rec. 2100 HLG"},       {3, "Cinema Gamut/C-Log2"},
    {4, "D-Gamut/D-Log"},   {5, "Rec. 2020/N-Log"},     {6, "V-Gamut/V-Log"},
    {7, "S-Gamut3/S-Log3"}, {8, "S-Gamut3.Cine/S-Log3"}};

constexpr CodeName kREDColorSpaces[] = {
    {0, "CameraRGB"},     {1, "Rec. 709"},    {2, "REDspace"},      {3, "REDcolor"},
    {4, "sRGB"},          {5, "Zavel 1998"},  {6, "REDcolor2"},     {8, "REDcolor3"},
    {9, "DRAGONcolor"},   {11, "REDcolor4"},  {12, "DRAGONcolor2"}, {13, "Rec. 2020"},
    {15, "REDWideGamut"}, {16, "Zavel 1998"}, {17, "ProPhoto RGB"}};
constexpr CodeName kREDGammas[] = {
    {0, "Linear"},     {1, "Rec. 709"},   {2, "REDspace"},   {3, "REDlog"},    {4, "PDlog 685"},
    {5, "PDlog 985"},  {6, "PDlog"},      {7, "REDgamma"},   {8, "sRGB"},      {9, "REDlogFilm"},
    {10, "REDgamma2"}, {11, "REDgamma3"}, {12, "REDgamma4"}, {14, "HDR-2084"}, {15, "BT.1886"},
    {16, "Log3G12"},   {18, "Log3G10"}};

constexpr CodeName kSonyGammas[] = {
    {0, "Rec. 709"}, {1, "S-Gamut/S-Log2"}, {2, "S-Gamut3/S-Log3"}, {3, "S-Gamut3.Cine/S-Log3"}};

std::string_view FindName(std::span<const CodeName> names, int32_t code) {
    const auto found = std::ranges::find(names, code, &CodeName::code);
    return found == names.end() ? std::string_view() : found->name;
}

std::string JoinNames(std::string_view colorSpace, std::string_view gamma) {
    if (colorSpace.empty() || gamma.empty())
        return {};
    return std::string(colorSpace).append("/").append(gamma);
}

} // namespace

std::string FromCanonRawColorSpaceToString(int32_t colorSpace, int32_t gamma) {
    return JoinNames(FindName(kCanonColorSpaces, colorSpace), FindName(kCanonGammas, gamma));
}

std::string FromProResRawColorSpaceToString(int32_t colorSpace) {
    return std::string(FindName(kProResRawColorSpaces, colorSpace));
}

std::string FromREDRawColorSpaceToString(int32_t colorSpace, int32_t gamma) {
    return JoinNames(FindName(kREDColorSpaces, colorSpace), FindName(kREDGammas, gamma));
}

std::string FromSonyRawColorSpaceToString(SonyRaw::GammaCurve gamma) {
    return std::string(FindName(kSonyGammas, int32_t(gamma)));
}

} // namespace Wendrix::RawSDMUtility
