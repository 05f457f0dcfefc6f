/*
 * Copies a decoded picture from the decoder's texture into a frame of the host. Populate finds the
 * texture and slice behind the sample, checks that the frame fits, has the device copy the slice
 * into a staging texture, and maps that one to copy luma and chroma. The staging texture is kept
 * from one call to the next and carries one picture at a time, so calls must not overlap.
 */
#include "MicrosoftMF/FramePopulation.h"

#include "Framework/Failure.h"
#include "Framework/FramePlanes.h"
#include "MicrosoftMF/DecodingTimes.h"

#include <MediaFoundation/Samples.h>
#include <Plexar/Copy.h>
#include <quoncore/debug.h>
#include <Tarvel/KPix.h>

namespace Wendrix::MFT {

using enum CodecErrorType;
using Framework::Fail;
using quonmediatypes::SampleLayout;

namespace {

constexpr char kCategory[] = "H26xMFDecompressor";

struct DecodedTexture {
    COM::Ref<ID3D11Texture2D> texture;
    uint32_t slice = 0; // the picture's place in an array
};

HRESULT GetTextureFromSample(IMFSample* sample, DecodedTexture& decoded) {
    if (!sample)
        return E_POINTER;
    COM::Ref<IMFMediaBuffer> buffer;
    // Just the first buffer is looked at, and it has to be a DXGI one: a picture in plain memory
    // is refused.
    HRESULT result = sample->GetBufferByIndex(0, buffer.Receive());
    if (FAILED(result)) {
        WENDRIX_TRACE(6, kCategory, "Failed to get buffer from sample.");
        return result;
    }
    const COM::Ref<IMFDXGIBuffer> inTexture = buffer.Query<IMFDXGIBuffer>();
    if (!inTexture) {
        WENDRIX_TRACE(6, kCategory, "Failed to query for IMFDXGIBuffer.");
        return E_NOINTERFACE;
    }
    void* texture = nullptr;
    result = inTexture->GetResource(ID3D11Texture2D::kId, &texture);
    // GetResource hands over a reference, which is adopted without adding another.
    decoded.texture = COM::Ref<ID3D11Texture2D>::Adopt(static_cast<ID3D11Texture2D*>(texture));
    if (SUCCEEDED(result))
        result = inTexture->GetSubresourceIndex(&decoded.slice);
    if (FAILED(result))
        WENDRIX_TRACE(6, kCategory, "Failed to get resource for ID3D11Texture2D.");
    return result;
}

SampleLayout LayoutOf(DXGI_FORMAT format) {
    return format == DXGI_FORMAT_NV12   ? SampleLayout::NV12
           : format == DXGI_FORMAT_P010 ? SampleLayout::P010
                                        : SampleLayout::Unknown;
}

CodecErrorType CheckTarget(KPixHand target, const D3D11_TEXTURE2D_DESC& picture) {
    const quonmediatypes::PixelFormat format = Tarvel::GetUnderlyingVideoFramePixelFormat(target);
    Rect bounds;
    kpixGetBounds(target, &bounds);
    // As unsigned numbers, negative bounds become huge and can't match a texture.
    if (uint32_t(bounds.Width()) != picture.Width || uint32_t(bounds.Height()) != picture.Height) {
        quoncore::debug::DoSimpleAssert(
            "Src/MicrosoftMF/H26xMFDecompressor", 536, "Wendrix::H26xMFDecompressor::PopulateKPix",
            "false", "KPix dimensions should match the received output dimensions");
        return Fail(kCategory, BackEndFailed, "A frame of ", bounds.Width(), " x ", bounds.Height(),
                    " for a picture of ", picture.Width, " x ", picture.Height);
    }
    const SampleLayout layout = LayoutOf(picture.Format);
    // Unknown is tested on its own, or else a texture of unknown layout would match a frame of
    // unknown layout.
    if (layout == SampleLayout::Unknown || GetSampleLayout(format) != layout ||
        !kpixGetPixels(target))
        return Fail(kCategory, BackEndFailed, "A frame of ", format, " can't take the picture");
    return None;
}

// Only what is seen: drivers may pad their rows beyond the frame's. Of odd sizes the last pair of
// chroma samples, and its row, are whole ones.
CodecErrorType CopyTextureToBiPlanarSurface(const D3D11_MAPPED_SUBRESOURCE& source,
                                            const D3D11_TEXTURE2D_DESC& picture, KPixHand target) {
    const auto width = int32_t(picture.Width), height = int32_t(picture.Height);
    const int32_t sampleBytes = picture.Format == DXGI_FORMAT_P010 ? 2 : 1;
    const auto* const luma = static_cast<const uint8_t*>(source.pData);
    const auto pitch = int32_t(source.RowPitch);
    const auto found = Framework::FindFramePlanes(target, width, height);
    // The chroma plane follows the luma rows at the texture's own pitch: with a pitch of 2048 and
    // 1080 rows it starts at byte 2211840. For a width of 5 its rows take 6 bytes in NV12 and 12
    // in P010, and a height of 5 gives 3 such rows.
    const bool isCopied =
        luma && found &&
        Plexar_CopyPlane(luma, pitch, found->planes[0], found->rowBytes[0], width * sampleBytes,
                         height) == kPlexar_Success &&
        Plexar_CopyPlane(luma + ptrdiff_t(pitch) * height, pitch, found->planes[1],
                         found->rowBytes[1], (width + 1) / 2 * 2 * sampleBytes,
                         (height + 1) / 2) == kPlexar_Success;
    return isCopied ? None
                    : Fail(kCategory, CopyRefused,
                           "Invalid parameters for CopyTextureToBiPlanarSurface.");
}

} // namespace

bool FramePopulation::EnsureStagingTexture(const D3D11_TEXTURE2D_DESC& picture,
                                           ID3D11Device& device) {
    // The picture's size and format, with what a texture needs to be read by the processor:
    // staging use, read access and no binding. One slice is enough, as one is copied at a time.
    D3D11_TEXTURE2D_DESC wanted = picture;
    wanted.ArraySize = 1;
    wanted.Usage = D3D11_USAGE_STAGING;
    wanted.BindFlags = 0;
    wanted.CPUAccessFlags = D3D11_CPU_ACCESS_READ;
    wanted.MiscFlags = 0;
    // A texture of the same description is used again; another size or format makes a new one. The
    // device isn't compared, so a FramePopulation has to stay with the device of one decoder, as
    // it does in a Session.
    if (mStagingTexture) {
        D3D11_TEXTURE2D_DESC present{};
        mStagingTexture->GetDesc(&present);
        if (present == wanted)
            return true;
    }
    if (SUCCEEDED(device.CreateTexture2D(&wanted, nullptr, mStagingTexture.Receive())))
        return true;
    WENDRIX_TRACE(5, kCategory, "Error : Failed to create staging texture.");
    return false;
}

CodecErrorType FramePopulation::Populate(IMFSample* sample, KPixHand target) {
    DecodedTexture decoded;
    if (FAILED(GetTextureFromSample(sample, decoded)))
        return Fail(kCategory, Failed, "Error : Failed to retrieve texture from decoded frame.");
    D3D11_TEXTURE2D_DESC picture{};
    decoded.texture->GetDesc(&picture);
    // Checked before the device does any work, so that a refused frame costs no copy.
    if (const CodecErrorType answer = CheckTarget(target, picture); answer != None)
        return answer;

    COM::Ref<ID3D11Device> device;
    COM::Ref<ID3D11DeviceContext> context;
    // The context comes from the texture's own device, as both sides of the copy have to belong to
    // it.
    decoded.texture->GetDevice(device.Receive());
    device->GetImmediateContext(context.Receive());
    if (!EnsureStagingTexture(picture, *device))
        return BackEndFailed;
    context->CopySubresourceRegion(mStagingTexture.Get(), 0, 0, 0, 0, decoded.texture.Get(),
                                   decoded.slice, nullptr);

    static quoncore::debug::ProfileDataLog& log = MakeTimeLog("Mapping and copying time");
    // The time includes the wait in Map, which returns when the device is through with the copy.
    const quoncore::debug::CodeProfiler profiler(log);
    D3D11_MAPPED_SUBRESOURCE mapped{};
    if (FAILED(context->Map(mStagingTexture.Get(), 0, D3D11_MAP_READ, 0, &mapped)))
        return Fail(kCategory, Failed, "Error : Failed to map staging texture.");
    const CodecErrorType answer = CopyTextureToBiPlanarSurface(mapped, picture, target);
    // Whatever the answer, the texture has to be unmapped before the next picture can be copied
    // into it.
    context->Unmap(mStagingTexture.Get(), 0);
    return answer;
}

} // namespace Wendrix::MFT
