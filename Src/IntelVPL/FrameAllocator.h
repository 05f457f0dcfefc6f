#pragma once

#include "Wendrix/MFXFrameAllocator.h"

#include <list>
#include <mutex>

namespace Wendrix {

// Knows which responses are in use. A decoder asks for its surfaces itself before the session does,
// and both must get the same ones.
class BaseFrameAllocator : public MFXFrameAllocator {
public:
    mfxStatus Close() override;
    mfxStatus AllocFrames(mfxFrameAllocRequest* request, mfxFrameAllocResponse* response) override;
    mfxStatus FreeFrames(mfxFrameAllocResponse* response) override;

protected:
    virtual mfxStatus CheckRequestType(const mfxFrameAllocRequest* request) const;
    virtual mfxStatus ReleaseResponse(mfxFrameAllocResponse* response) = 0;
    virtual mfxStatus AllocImpl(const mfxFrameAllocRequest& request,
                                mfxFrameAllocResponse* response) = 0;

private:
    // What a shared response is found by.
    struct PictureKind {
        uint32_t fourCC = 0;
        uint16_t width = 0, height = 0;
        uint16_t cropWidth = 0, cropHeight = 0;

        bool operator==(const PictureKind&) const = default;
    };
    struct UniqueResponse {
        mfxFrameAllocResponse response;
        PictureKind kind;
        uint32_t references = 1;
    };

    static PictureKind GetKind(const mfxFrameInfo& info);
    mfxStatus ShareDecoderFrames(const mfxFrameAllocRequest& request,
                                 mfxFrameAllocResponse* response);

    std::mutex mLock;
    std::list<mfxFrameAllocResponse> mInternalResponses;
    std::list<UniqueResponse> mExternalResponses;
};

} // namespace Wendrix
