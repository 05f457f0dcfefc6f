/*
 * Encodes frames with the ProRes engine, one session at a time. BeginCompression stores size,
 * format and settings, looks up how the source pixels reach the engine and creates it;
 * CompressPixels then checks each picture, converts it if the engine can't read its layout, and
 * encodes it. EndCompression gives up the engine and the conversion buffer. Whether an engine
 * exists is the mark of a running session, so CompressPixels fails before a beginning and after an
 * end.
 */
#include "ProRes/ProResCompressor.h"

#include "Framework/Failure.h"
#include "Framework/PixelRows.h"
#include "Wendrix/ProRes.h"

#include <cstring>

namespace Wendrix {

using Framework::Fail;
using quoncore::allocator::RecycledMemory;
using quonmediatypes::PixelFormat;

namespace {

constexpr char kTraceCategory[] = "ProResCompressor";

// As the parameters lie in their byte vector, little-endian.
struct Parameters {
    uint32_t fieldType;
    uint16_t colorPrimaries;
    uint16_t transferCharacteristic;
    uint16_t matrixCoefficients;
};
// Four bytes and three times two. sizeof(Parameters) would be 12, as the compiler pads the struct
// to a multiple of four, so copies use this count.
constexpr size_t kParameterBytes = 10;

bool Is4444(CodecType type) {
    return type == CodecType::ProRes4444 || type == CodecType::ProRes4444XQ;
}

// The engine would refuse it too, but only after buffers of that size were made.
bool IsEncodable(uint32_t side) {
    // Negative sides fail too: BeginCompression casts them to unsigned, which turns -1 into
    // 4294967295.
    return side >= 1 && side <= 65535;
}

} // namespace

// The counterpart of the memcpy in BeginCompression; both have to use the same struct and count.
CodecParameters MakeProResCompressorParams(quonmediatypes::FieldType fieldType,
                                           uint16_t colorPrimaries, uint16_t transferCharacteristic,
                                           uint16_t matrixCoefficients) {
    const Parameters parameters{uint32_t(fieldType), colorPrimaries, transferCharacteristic,
                                matrixCoefficients};
    CodecParameters bytes(kParameterBytes);
    std::memcpy(bytes.data(), &parameters, kParameterBytes);
    return bytes;
}

// Works on any compressor: null or one of another class gives false and leaves targetSize alone. A
// ProRes compressor without a session gives false and 0.
bool GetProResTargetFrameSize(CompressorBase* compressor, int32_t& targetSize) {
    const auto* proRes = dynamic_cast<ProResCompressor*>(compressor);
    if (!proRes)
        return false;
    targetSize = proRes->IsRunning() ? proRes->TargetSize() : 0;
    return proRes->IsRunning();
}

// The answer depends on the last BeginCompression, which sets height and alpha. 576 lines still
// give v210, 720 give v211; before any session the height is 0, so it is v210.
CodecErrorType ProResCompressor::GetSupportedPixelFormats(PixelFormats& formats) {
    using namespace quonmediatypes;
    formats.clear();
    if (Is4444(mType))
        formats.push_back(mSettings.hasAlpha ? kPixelFormat_Argb : kPixelFormat_Xrgb);
    else
        formats.push_back(mHeight > 576 ? kPixelFormat_v211 : kPixelFormat_v210);
    return CodecErrorType::None;
}

CodecErrorType ProResCompressor::BeginCompression(int width, int height, bool hasAlpha, int,
                                                  PixelFormat format,
                                                  const CodecParameters& parameterBytes) {
    // The old engine goes first, so a beginning that fails below leaves no session running.
    mEngine.reset();
    mWidth = uint32_t(width);
    mHeight = uint32_t(height);
    mFormat = format;
    // The value of the CodecType itself serves as the engine's codec. The interlace mode stays 0
    // until the parameters are read.
    mSettings = {uint32_t(mType), 0, hasAlpha};
    if (parameterBytes.size() < kParameterBytes)
        return Fail(kTraceCategory, CodecErrorType::InvalidArgument, "codec parameters of ",
                    parameterBytes.size(), " bytes");
    Parameters parameters{};
    std::memcpy(&parameters, parameterBytes.data(), kParameterBytes);
    // The engine's modes are 0 to 2; any other field type is encoded as progressive.
    mSettings.interlaceMode = parameters.fieldType <= 2 ? parameters.fieldType : 0;

    mRoad = ProRes::FindSourceRoad(format);
    // Only traced here, and the session still begins. CompressPixels is what refuses the format,
    // by the same test.
    if (mRoad.engineLayout == 0)
        WENDRIX_TRACE(5, kTraceCategory,
                      "Unsupported Pro Res encoding pixel format: " << int32_t(format.code));

    mEngine.reset(ProResEncoder::Create(0, nullptr));
    if (!mEngine)
        return Fail(kTraceCategory, CodecErrorType::Failed, "no ProRes engine could be made");

    uint32_t targetSize = 0;
    // Gives the room that an encoded frame may need, which CompressPixels allocates, and the size
    // the engine aims at, which GetProResTargetFrameSize reports.
    ProResEncoder::GetFrameBufferSize(mSettings.codec, hasAlpha, mWidth, mHeight, &mFrameBufferSize,
                                      &targetSize);
    mTargetSize = int32_t(targetSize);
    WENDRIX_TRACE(6, kTraceCategory,
                  "Pro Res Encoding frame buffer size = " << mFrameBufferSize
                                                          << " target size = " << mTargetSize);

    // The names are references to arrays of five, four letters and the closing zero, so a code of
    // another length doesn't compile.
    const struct {
        const char (&name)[5];
        uint32_t value;
    } properties[] = {{"fcol", parameters.colorPrimaries},
                      {"fxfr", parameters.transferCharacteristic},
                      {"fmat", parameters.matrixCoefficients}};
    for (const auto& property : properties)
        ProResEncoder::SetProperty(mEngine.get(), CodecCode(property.name), sizeof(property.value),
                                   &property.value);
    return CodecErrorType::None;
}

CodecErrorType ProResCompressor::CompressPixels(const void* pixels, size_t pixelBytes, int rowBytes,
                                                std::shared_ptr<RecycledMemory>& output,
                                                size_t& outputSize) {
    // Cleared before the checks, so that a refused picture doesn't leave the size of an earlier
    // frame.
    outputSize = 0;
    if (!mEngine)
        return Fail(kTraceCategory, CodecErrorType::Failed, "no compression has begun");
    if (mRoad.engineLayout == 0)
        return Fail(kTraceCategory, CodecErrorType::Failed, "no source layout for ", mFormat);
    if (!IsEncodable(mWidth) || !IsEncodable(mHeight))
        return Fail(kTraceCategory, CodecErrorType::Failed, "no frame can have ", int32_t(mWidth),
                    " x ", int32_t(mHeight), " pixels");
    if (!pixels)
        return Fail(kTraceCategory, CodecErrorType::Failed, "no pixels");
    // Has to come before the pixels are read, as neither mBuffer.Fill nor the engine is given
    // pixelBytes.
    if (!Framework::HoldsPicture(pixels, pixelBytes, rowBytes, mFormat, int(mWidth), int(mHeight)))
        return Fail(kTraceCategory, CodecErrorType::InvalidArgument, pixelBytes,
                    " bytes in rows of ", rowBytes, " don't hold ", mWidth, " x ", mHeight,
                    " pixels of ", mFormat);
    // A buffer that the caller passes back is used again if it is large enough. Otherwise the
    // caller's pointer is replaced by a new one.
    if (!output || !output->Data() || output->Size() < mFrameBufferSize) {
        output = RecycledMemory::Create(mFrameBufferSize);
        if (!output || !output->Data())
            return Fail(kTraceCategory, CodecErrorType::Failed, "no memory for a frame of ",
                        mFrameBufferSize, " bytes");
    }

    ProResSourceFrame source{static_cast<const uint8_t*>(pixels), rowBytes, mRoad.engineLayout,
                             mWidth, mHeight};
    // Converted rows lie without gaps, so the caller's rowBytes no longer holds: 1920 pixels of 8
    // bytes make rows of 15360.
    if (!mRoad.IsDirect()) {
        source.pixels = mBuffer.Fill(mRoad, mFormat, pixels, rowBytes, mWidth, mHeight);
        source.rowBytes = int32_t(mRoad.bytesPerPixel * mWidth);
        if (!source.pixels)
            return Fail(kTraceCategory, CodecErrorType::Failed,
                        "no memory or no conversion for the samples of ", mFormat);
    }

    int32_t written = 0;
    const int32_t result = ProResEncoder::EncodeFrame(mEngine.get(), &mSettings, &source,
                                                      reinterpret_cast<uint8_t*>(output->Data()),
                                                      int32_t(mFrameBufferSize), &written, nullptr);
    WENDRIX_TRACE(10, kTraceCategory,
                  "Encode return = " << result << ". Encode size = " << written);
    outputSize = size_t(written);
    // An engine that reports success but wrote nothing counts as failed too.
    if (result != ProResEncoder::kSuccess || written <= 0)
        return Fail(kTraceCategory, CodecErrorType::Failed, "the ProRes engine answered ", result,
                    " and wrote ", written, " bytes");
    return CodecErrorType::None;
}

// Size, format and settings stay, but without an engine they no longer count as a session.
void ProResCompressor::EndCompression() {
    mEngine.reset();
    mBuffer = {};
}

} // namespace Wendrix
