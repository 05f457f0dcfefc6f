// The host's frames into a file of H.264 or HEVC, by a session of the runtime on an Intel GPU.
#pragma once

#include "IntelVPL/Encoder/EncodeParams.h"
#include "IntelVPL/Encoder/EncodeTasks.h"
#include "IntelVPL/Encoder/EncodingParameters.h"
#include "IntelVPL/Encoder/EncodingSurfaces.h"
#include "IntelVPL/Encoder/FileWriters.h"
#include "IntelVPL/Encoder/FrameLoading.h"
#include "IntelVPL/RuntimeSession.h"
#include "IntelVPL/SurfaceImages.h"
#include "Wendrix/HwAccEncVideoCodecHelper.h"
#include "Wendrix/IVFA.h"
#include "Wendrix/MFXFrameAllocator.h"

#include <vpl/mfxvideo++.h>

#include <cstdint>
#include <memory>

namespace Wendrix {

// Init, InitializePushEncoding, any number of PushFrame, EndEncoding, Close: each object encodes
// once, for one thread at a time. Negative statuses are failures. Up to twelve pictures are on
// their way at once, so that the failure of one may be the answer to a later call.
class CEncodingPipeline {
public:
    CEncodingPipeline();
    ~CEncodingPipeline(); // drops what is on its way
    CEncodingPipeline(const CEncodingPipeline&) = delete;
    CEncodingPipeline& operator=(const CEncodingPipeline&) = delete;

    // Whether a session can be opened on this machine: 2 or 0. The first answer holds, whatever
    // later calls ask for, until it is forgotten. Any thread may call.
    static uint32_t GetModeAvailabilityOnCurrentDevice(uint32_t implementation, int32_t memoryType);
    static void ForgetModeAvailability();

    void NoOp() {}
    uint32_t m_NumViews = 0; // set it before Init, for multi-view coding

    mfxStatus Init(const EncodeParams* parameters); // after a failure, Close
    // Begins the stream anew, with a key picture. Drops what is on its way.
    mfxStatus ResetMFXComponents();
    mfxStatus InitializePushEncoding();
    void PrintInfo() const;

    // Throws quoncore::config::NullPtrException when there is no frame behind the handle.
    mfxStatus PushFrame(const EncodeFrameRef& frame);
    // Success: the file has all pictures.
    mfxStatus EndEncoding();
    void Close();

private:
    // The steps of a start.
    mfxStatus OpenSession(const mfxVersion& needed, mfxVersion& version);
    uint16_t QueryPlatformCodeName() const;
    mfxStatus CreateAllocator(uint32_t fourCC);
    std::shared_ptr<IVFA> FindFrameCopier(uint32_t fourCC) const;
    mfxStatus CheckSize() const;
    mfxStatus AllocFrames();
    void MapSurfaces();
    IntelVPL::EncodingSurfaces& LoadedSurfaces() {
        return m_VppComponent ? m_VppSurfaces : m_EncSurfaces;
    }
    void DeleteFrames();

    // The steps of a push.
    mfxStatus LoadFrame(mfxFrameSurface1& surface, KPixHand frame);
    mfxStatus LoadNextFrame(mfxFrameSurface1& surface, KPixHand frame);
    mfxStatus LoadNextFrameUsingIntelGPU(const mfxFrameSurface1& surface, KPixHand frame);
    mfxStatus Process(mfxFrameSurface1* frame);
    mfxStatus Encode(mfxFrameSurface1* picture, mfxSyncPoint processed = nullptr);
    mfxStatus GetFreeTask(EncTask** task);
    mfxStatus AllocateSufficientBuffer(mfxBitstream& buffer);

    IntelVPL::FileWriters m_Writers;
    std::shared_ptr<IntelD3D11Context> m_D3D11Context;
    std::shared_ptr<MFXFrameAllocator> m_Allocator;
    IntelVPL::RuntimeSession m_Session{"IntelEncoder"};
    IntelVPL::EncodingParameters m_Params;
    std::unique_ptr<MFXVideoENCODE> m_EncComponent;
    std::unique_ptr<MFXVideoVPP> m_VppComponent; // only where pictures change their size
    IntelVPL::EncodingSurfaces m_EncSurfaces, m_VppSurfaces;
    CEncTaskPool m_TaskPool;

    const bool m_UseCLFrameCopy;
    std::shared_ptr<IVFA> m_IVFA; // empty where the processor loads all frames
    std::unique_ptr<IntelVPL::SurfaceImages> m_SurfaceCLImages;
    IntelVPL::FrameLoader m_FrameLoader;

    uint32_t m_MemType = SYSTEM_MEMORY; // the caller's word for it: surfaces are Direct3D 11's
    bool m_IsMultiView = false;
    uint16_t m_CurrentViewId = 0;
};

} // namespace Wendrix
