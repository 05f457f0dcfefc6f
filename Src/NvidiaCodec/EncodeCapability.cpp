/*
 * Compares an encode request with the limits that the driver reports for the request's codec. The
 * rate mode is tested first, since that needs no question to the driver; then the capabilities are
 * read, and bit depth, level and size are held against them. The first mismatch is traced and ends
 * the check with an empty result. A request that passes gets the largest size back.
 */
#include "NvidiaCodec/EncodeCapability.h"

#include "NvidiaCodec/EncoderReports.h"

#include <iterator>

namespace Wendrix::NvidiaCodec {

std::optional<LargestSize> CheckCapability(const NV_ENCODE_API_FUNCTION_LIST& functions,
                                           void* encoder, const NvidiaGeneration& generation,
                                           const EncodeRequest& request) {
    constexpr int32_t kConstantRate = 0, kVariableRate = 2;
    if (request.bitrateMode != kConstantRate && request.bitrateMode != kVariableRate) {
        Trace(generation, 5, "VBR 2 pass is not supported for HW Encoding");
        return {};
    }

    int maxWidth = 0, maxHeight = 0, minWidth = 0, minHeight = 0;
    int has10Bit = 0, maxLevel = 0, minLevel = 0;
    // Each row refers to one of the variables above, so the loop's answers land there for the
    // comparisons below.
    const struct {
        NV_ENC_CAPS caps;
        int& value;
        const char* failure;
    } queries[] = {
        {NV_ENC_CAPS_WIDTH_MAX, maxWidth, "Failed to get Max Width"},
        {NV_ENC_CAPS_HEIGHT_MAX, maxHeight, "Failed to get Max Height"},
        {NV_ENC_CAPS_WIDTH_MIN, minWidth, "Failed to get Min Width"},
        {NV_ENC_CAPS_HEIGHT_MIN, minHeight, "Failed to get Min Height"},
        {NV_ENC_CAPS_SUPPORT_10BIT_ENCODE, has10Bit, "Failed to get 10bit encode support"},
        {NV_ENC_CAPS_LEVEL_MAX, maxLevel, "Failed to get Max Encode video Level Supported"},
        {NV_ENC_CAPS_LEVEL_MIN, minLevel, "Failed to get Min Encode Video Level Supported"},
    };
    for (const auto& query : queries) {
        NV_ENC_CAPS_PARAM parameters{generation.encode.versions.caps, query.caps};
        // One unanswered question ends the check, because the comparisons below need a real answer
        // in each variable.
        if (functions.nvEncGetEncodeCaps(encoder, request.codec, &parameters, &query.value) !=
            NV_ENC_SUCCESS) {
            Assert("false", query.failure);
            Trace(generation, 5,
                  "ERROR - Nvidia Encoder does not support encoding in provided Encode settings: ",
                  query.failure);
            return {};
        }
    }

    if (request.is10Bit && !has10Bit) {
        Trace(generation, 5, "ERROR - 10 bit Encode Not Supported by hardware");
        return {};
    }
    // Both sides count in the codec's own numbers: level 5.1 is 51 for H.264 and 153 for HEVC.
    if (request.level > maxLevel) {
        Framework::TraceIn("NvidiaCodec", 5, "ERROR - Max Level Supported is ", maxLevel,
                           " Requested Level : ", request.level);
        return {};
    }
    if (request.level < minLevel) {
        Trace(generation, 5, "ERROR - Min Level Supported is ", minLevel,
              " Requested Level : ", request.level);
        return {};
    }
    // The limits themselves are allowed: with a maximum width of 4096, 4096 passes and 4097
    // doesn't.
    if (request.width < minWidth || request.width > maxWidth || request.height < minHeight ||
        request.height > maxHeight) {
        Trace(generation, 5, "ERROR - Support Only Max Res ", maxWidth, "x", maxHeight, " Min Res ",
              minWidth, "x", minHeight);
        return {};
    }
    return LargestSize{maxWidth, maxHeight};
}

} // namespace Wendrix::NvidiaCodec
