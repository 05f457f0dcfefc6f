#pragma once

#include "Wendrix/CodecTypes.h"

#include <COM/Ref.h>
#include <Direct3D11/D3D11.h>
#include <KrSDK/KrSDK.h>
#include <MediaFoundation/Samples.h>

namespace Wendrix::MFT {

// Brings decoded pictures from their textures into the host's frames. One thread at a time.
class FramePopulation {
public:
    // Writes nothing unless the frame has the picture's format and exactly its size.
    CodecErrorType Populate(IMFSample* decoded, KPixHand target);

private:
    bool EnsureStagingTexture(const D3D11_TEXTURE2D_DESC& picture, ID3D11Device& device);

    COM::Ref<ID3D11Texture2D> mStagingTexture; // one picture that the processor can read
};

} // namespace Wendrix::MFT
