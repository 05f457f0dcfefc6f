// Surfaces that the library makes for libvpl's sessions.
#pragma once

#include "Wendrix/Export.h"

#include <vpl/mfxvideo.h>

#include <cstdint>

namespace Wendrix {

// What an allocator is told at its start; each has a record of its own.
struct WENDRIX_API mfxAllocatorParams {
    virtual ~mfxAllocatorParams();
};

// A session gets the object itself as its table of callbacks (MFXVideoCORE_SetFrameAllocator), and
// must end before it. Any thread may call.
class WENDRIX_API MFXFrameAllocator : public mfxFrameAllocator {
public:
    MFXFrameAllocator();
    virtual ~MFXFrameAllocator();
    MFXFrameAllocator(const MFXFrameAllocator&) = delete;
    MFXFrameAllocator& operator=(const MFXFrameAllocator&) = delete;

    virtual mfxStatus Init(mfxAllocatorParams* parameters) = 0;
    virtual mfxStatus Close() = 0; // frees everything

    // The response's memory ids belong to the allocator. Hand it back to FreeFrames.
    virtual mfxStatus AllocFrames(mfxFrameAllocRequest* request,
                                  mfxFrameAllocResponse* response) = 0;
    // Gives the processor the picture's address, until UnlockFrame. Say with a ReadWriteMemId what
    // it is for: that saves a copy.
    virtual mfxStatus LockFrame(mfxMemId id, mfxFrameData* data) = 0;
    virtual mfxStatus UnlockFrame(mfxMemId id, mfxFrameData* data) = 0;
    virtual mfxStatus GetFrameHDL(mfxMemId id, mfxHDL* handle) = 0; // writes an mfxHDLPair
    virtual mfxStatus FreeFrames(mfxFrameAllocResponse* response) = 0;

    virtual mfxStatus CopyFrameFrom(mfxFrameSurface1* destination, mfxFrameSurface1* source,
                                    MFXFrameAllocator& sourceAllocator);
};

// A memory id with a remark what the picture is locked for.
//
//     const ReadWriteMemId reading(surface.Data.MemId, ReadWriteMemId::kRead);
//     allocator.LockFrame(reading.Get(), &surface.Data);
class ReadWriteMemId {
public:
    enum Access : uint8_t { kReadAndWrite = 0, kRead = 2, kWrite = 4 };

    // What a remark already says of the id is forgotten.
    ReadWriteMemId(mfxMemId id, Access access) : mId(Read(id).mId), mAccess(access) {}

    // For LockFrame and UnlockFrame, while this lives.
    mfxMemId Get() const { return mfxMemId(uintptr_t(this) | kMark); }
    // A plain id is for both.
    static ReadWriteMemId Read(mfxMemId id) {
        if (uintptr_t(id) & kMark)
            return *reinterpret_cast<const ReadWriteMemId*>(uintptr_t(id) & ~kMark);
        return ReadWriteMemId(id);
    }

    mfxMemId GetPlainId() const { return mId; }
    bool IsRead() const { return mAccess == kReadAndWrite || mAccess & kRead; }
    bool IsWrite() const { return mAccess == kReadAndWrite || mAccess & kWrite; }

private:
    static constexpr uintptr_t kMark = uintptr_t(1) << 63; // no address and no id has it

    explicit ReadWriteMemId(mfxMemId id) : mId(id) {}

    mfxMemId mId;
    Access mAccess = kReadAndWrite;
};

} // namespace Wendrix
