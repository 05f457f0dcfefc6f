// COM, Media Foundation and all transforms, while it lives.
#pragma once

#include "MediaFoundation/LockedBuffer.h"
#include "MediaFoundation/Transforms.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <span>

class Start {
public:
    Start() {
        MediaFoundation::InstallTransforms();
        // Any success will do, as COM answers S_FALSE when the thread has already started it in
        // this mode.
        EXPECT_GE(CoInitializeEx(nullptr, COINIT_MULTITHREADED), 0);
        EXPECT_EQ(MFStartup(MF_VERSION, MFSTARTUP_LITE), S_OK);
    }
    // Undoes the constructor in reverse, so the transforms stay installed until Media Foundation
    // and COM have ended.
    ~Start() {
        EXPECT_EQ(MFShutdown(), S_OK);
        CoUninitialize();
        MediaFoundation::RemoveTransforms();
    }
    // A copy would end everything a second time.
    Start(const Start&) = delete;
    Start& operator=(const Start&) = delete;
};

// CoCreateInstance hands over a reference, which Adopt takes without adding another.
template<class Interface>
COM::Ref<Interface> Create(const GUID& classId) {
    void* object = nullptr;
    EXPECT_EQ(CoCreateInstance(classId, nullptr, CLSCTX_INPROC_SERVER, Interface::kId, &object),
              S_OK);
    return COM::Ref<Interface>::Adopt(static_cast<Interface*>(object));
}

// Sets only what a video type must have; stride, aperture and sample size are left for the reader
// to assume.
inline COM::Ref<IMFMediaType> MakeType(const GUID& subtype, uint32_t width, uint32_t height) {
    COM::Ref<IMFMediaType> type = MediaFoundation::MakeMediaType();
    type->SetGUID(MF_MT_MAJOR_TYPE, MFMediaType_Video);
    type->SetGUID(MF_MT_SUBTYPE, subtype);
    type->SetUINT64(MF_MT_FRAME_SIZE, uint64_t(width) << 32 | height);
    return type;
}

// The length is set explicitly because a new buffer counts as empty, however much room it has. An
// empty span gives a sample with an empty buffer.
inline COM::Ref<IMFSample> MakeSample(std::span<const uint8_t> bytes) {
    COM::Ref<IMFSample> sample;
    COM::Ref<IMFMediaBuffer> buffer;
    EXPECT_EQ(MFCreateSample(sample.Receive()), S_OK);
    EXPECT_EQ(MFCreateMemoryBuffer(uint32_t(bytes.size()), buffer.Receive()), S_OK);
    EXPECT_EQ(sample->AddBuffer(buffer.Get()), S_OK);
    const MediaFoundation::LockedBuffer locked(buffer);
    std::ranges::copy(bytes, locked.Room().begin());
    EXPECT_EQ(buffer->SetCurrentLength(uint32_t(bytes.size())), S_OK);
    return sample;
}
