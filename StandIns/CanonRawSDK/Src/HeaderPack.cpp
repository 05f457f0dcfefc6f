#include "HeaderPack.h"

#include "Entry.h"

#include <algorithm>
#include <bit>
#include <iterator>

namespace CanonRawSDK {
namespace {

struct PartKind {
    CrmHeaderPartId id;
    uint32_t mark;
    size_t leastSize;
};
constexpr PartKind kParts[] = {{CRM_HEADER_CLIP1, kHeader1Mark, kHeader1Size},
                               {CRM_HEADER_CLIP2, kHeader2Mark, kHeader2Size},
                               {CRM_HEADER_FRAME, kFrameHeaderMark, kFrameHeaderSize}};

bool IsPart(const PartKind& kind, Bytes data) {
    return data.size() >= kind.leastSize && NumberAt<uint32_t>(data, 0) == kind.mark;
}

CrmStatus MakePack(std::span<const CrmHeaderPart> parts, std::vector<uint8_t>& pack) {
    Append(pack, kPackMark);
    for (const PartKind& kind : kParts) {
        const auto part = std::ranges::find(parts, kind.id, &CrmHeaderPart::id);
        if (part == parts.end() || !part->data)
            return CRM_ERROR_INVALID_ARGUMENT;
        const Bytes data{static_cast<const uint8_t*>(part->data), part->size};
        if (!IsPart(kind, data))
            return CRM_ERROR_DAMAGED_DATA;
        Append(pack, part->size);
        pack.insert(pack.end(), data.begin(), data.end());
    }
    return CRM_OK;
}

bool IsSide(uint32_t side) {
    return side >= kLeastSide && side <= kLargestSide;
}

} // namespace

std::optional<ClipInfo> ReadPack(const void* pack, uint32_t size) {
    Bytes rest{static_cast<const uint8_t*>(pack), pack ? size : 0};
    if (rest.size() < sizeof(kPackMark) || NumberAt<uint32_t>(rest, 0) != kPackMark)
        return std::nullopt;
    rest = rest.subspan(sizeof(kPackMark));
    Bytes parts[std::size(kParts)];
    for (size_t i = 0; i < std::size(kParts); ++i) {
        if (rest.size() < sizeof(uint32_t))
            return std::nullopt;
        const auto partSize = NumberAt<uint32_t>(rest, 0);
        rest = rest.subspan(sizeof(partSize));
        if (rest.size() < partSize || !IsPart(kParts[i], rest.first(partSize)))
            return std::nullopt;
        parts[i] = rest.first(partSize);
        rest = rest.subspan(partSize);
    }
    const ClipInfo info{NumberAt<uint32_t>(parts[0], 4), NumberAt<uint32_t>(parts[0], 8),
                        NumberAt<uint32_t>(parts[1], 4), NumberAt<uint16_t>(parts[2], 4)};
    return IsSide(info.width) && IsSide(info.height) ? std::optional(info) : std::nullopt;
}

} // namespace CanonRawSDK

using namespace CanonRawSDK;

CrmStatus CrmCreateHeaderPack(const CrmHeaderPart* parts, uint32_t partCount, void* buffer,
                              uint32_t bufferSize, uint32_t* size) {
    return Answer("CrmCreateHeaderPack", [&]() -> CrmStatus {
        std::vector<uint8_t> pack;
        if (const CrmStatus status = MakePack({parts, partCount}, pack); status != CRM_OK)
            return status;
        *size = uint32_t(pack.size());
        if (!buffer || bufferSize < pack.size())
            return CRM_ERROR_BUFFER_TOO_SMALL;
        std::ranges::copy(pack, static_cast<uint8_t*>(buffer));
        return CRM_OK;
    });
}

CrmStatus CrmGetFormatId(const void* pack, uint32_t packSize, uint32_t* formatId) {
    return Answer("CrmGetFormatId", [&]() -> CrmStatus {
        if (!ReadPack(pack, packSize))
            return CRM_ERROR_DAMAGED_DATA;
        *formatId = CRM_FORMAT_CINEMA_RAW_LIGHT;
        return CRM_OK;
    });
}

CrmStatus CrmGetImageInfo(uint32_t formatId, const void* pack, uint32_t packSize, uint32_t item,
                          void* value) {
    return Answer("CrmGetImageInfo", [&]() -> CrmStatus {
        const auto info = ReadPack(pack, packSize);
        if (!info)
            return CRM_ERROR_DAMAGED_DATA;
        if (formatId != CRM_FORMAT_CINEMA_RAW_LIGHT)
            return CRM_ERROR_INVALID_ARGUMENT;
        const auto give = [value](auto number) {
            std::memcpy(value, &number, sizeof(number));
            return CRM_OK;
        };
        switch (item) {
        case CRM_INFO_WIDTH:
            return give(info->width);
        case CRM_INFO_HEIGHT:
            return give(info->height);
        case CRM_INFO_COLOR_TEMPERATURE:
            return give(info->colorTemperature);
        case CRM_INFO_60007:
            return give(info->info60007);
        default:
            return CRM_ERROR_INVALID_ARGUMENT;
        }
    });
}

CrmStatus CrmGetOutImageSize(const CrmImageSettings* settings, uint32_t* width, uint32_t* height,
                             const void* pack, uint32_t packSize) {
    return Answer("CrmGetOutImageSize", [&]() -> CrmStatus {
        const auto info = ReadPack(pack, packSize);
        if (!info)
            return CRM_ERROR_DAMAGED_DATA;
        if (settings->scale > 4 || !std::has_single_bit(settings->scale))
            return CRM_ERROR_INVALID_ARGUMENT;
        *width = info->width / settings->scale;
        *height = info->height / settings->scale;
        return CRM_OK;
    });
}
