// An open session and what the program has made in it.
#pragma once

#include "EncodeWorker.h"
#include "NvidiaVideoSDK/EncodeLibrary.h"
#include "NvidiaVideoSDK/nvEncodeAPI.h"

#include <map>
#include <memory>
#include <optional>

namespace NvidiaVideoSDK {

class EncodeSession {
public:
    EncodeSession(DriverGeneration driver, const NV_ENC_VERSIONS& versions)
        : mDriver(driver), mVersions(versions) {}

    // What the program has to write into its structures.
    const NV_ENC_VERSIONS& Versions() const { return mVersions; }

    NVENCSTATUS GetCaps(const NV_ENC_GUID& codec, NV_ENC_CAPS caps, int& value) const;
    NVENCSTATUS Initialize(const NV_ENC_INITIALIZE_PARAMS& parameters);

    NVENCSTATUS RegisterEvent(void* event);
    NVENCSTATUS UnregisterEvent(void* event);
    NVENCSTATUS CreateBuffer(void*& buffer);
    NVENCSTATUS DestroyBuffer(void* buffer);
    NVENCSTATUS RegisterSurface(NV_ENC_REGISTER_RESOURCE& resource);
    NVENCSTATUS UnregisterSurface(void* surface);
    NVENCSTATUS Map(NV_ENC_MAP_INPUT_RESOURCE& resource);
    NVENCSTATUS Unmap(void* mapped);

    NVENCSTATUS Encode(const NV_ENC_PIC_PARAMS& picture);
    NVENCSTATUS Lock(NV_ENC_LOCK_BITSTREAM& lock);
    NVENCSTATUS Unlock(void* buffer);

private:
    struct Surface {
        Calls::Alive alive{"registered surface"};
        FFmpegBridge::PictureView view;
        NV_ENC_BUFFER_FORMAT format;
    };
    struct MappedSurface {
        Calls::Alive alive{"mapped surface"};
        const Surface& surface;
    };

    NVENCSTATUS StartWorker(NV_ENC_BUFFER_FORMAT format);

    Calls::Alive mAlive{"encoder session"};
    const DriverGeneration mDriver;
    const NV_ENC_VERSIONS& mVersions;
    std::optional<FFmpegBridge::VideoSettings> mSettings; // empty before Initialize

    // By their addresses, which the program holds.
    AsyncEvents mEvents;
    std::map<void*, std::shared_ptr<BitstreamBuffer>> mBuffers;
    std::map<void*, std::unique_ptr<Surface>> mSurfaces;
    std::map<void*, std::unique_ptr<MappedSurface>> mMapped;

    int64_t mPicturesTaken = 0; // since the stream's beginning
    std::unique_ptr<EncodeWorker> mWorker;
};

} // namespace NvidiaVideoSDK
