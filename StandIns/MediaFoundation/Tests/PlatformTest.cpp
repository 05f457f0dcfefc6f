/*
 * Checks the platform beneath the transforms: starting and stopping, attributes, buffers, the
 * registry of transforms and the device manager. Tests of starting itself call the functions one
 * by one, since each step's result matters; most of the others hold a Start. The attribute test
 * needs neither, because MakeAttributes and MakeMediaType work without a start.
 */
#include "Start.h"

#include <Calls/Calls.h>

#include <gmock/gmock.h>

#include <array>
#include <thread>

using namespace MediaFoundation;

namespace {

// Serves as an attribute key and, in one test, as a class that nobody installed.
constexpr GUID kKey = COM::ParseGuid("3C23FE40-8E2B-423E-B1D1-AF3D542FB660");

// Each activate arrives with a reference that Adopt takes over. The array itself is a separate
// allocation, so CoTaskMemFree releases it without touching the objects.
std::vector<COM::Ref<IMFActivate>> FindDecoders(const GUID& subtype) {
    const TypeInfo input{MFMediaType_Video, subtype};
    IMFActivate** activates = nullptr;
    uint32_t count = 0;
    EXPECT_EQ(MFTEnumEx(MFT_CATEGORY_VIDEO_DECODER, MFT_ENUM_FLAG_ALL, &input, nullptr, &activates,
                        &count),
              S_OK);
    std::vector<COM::Ref<IMFActivate>> found;
    for (uint32_t i = 0; i < count; ++i)
        found.push_back(COM::Ref<IMFActivate>::Adopt(activates[i]));
    CoTaskMemFree(activates);
    return found;
}

} // namespace

// Walks through one start and one end in order, trying to create things at each stage. The
// processor made in between must go on working after both COM and Media Foundation have ended.
TEST(Platform, NothingIsMadeWithoutAStartButWhatExistsLivesOn) {
    InstallTransforms();
    COM::Ref<IMFMediaType> type;
    void* transform = nullptr;
    const auto create = [&] {
        return CoCreateInstance(CLSID_VideoProcessorMFT, nullptr, CLSCTX_INPROC_SERVER,
                                IMFTransform::kId, &transform);
    };
    EXPECT_EQ(MFCreateMediaType(type.Receive()), kNotStarted);
    EXPECT_EQ(MFStartup(MF_VERSION + 1, MFSTARTUP_LITE), E_INVALIDARG);
    ASSERT_EQ(MFStartup(MF_VERSION, MFSTARTUP_LITE), S_OK);
    // Media Foundation has started by now, but creating by class id needs COM as well.
    EXPECT_EQ(create(), kNotStarted); // COM
    ASSERT_EQ(CoInitializeEx(nullptr, COINIT_MULTITHREADED), S_OK);
    ASSERT_EQ(create(), S_OK);
    const auto processor = COM::Ref<IMFTransform>::Adopt(static_cast<IMFTransform*>(transform));
    ASSERT_EQ(MFCreateMediaType(type.Receive()), S_OK);

    // COM ends on another thread than the one that started it, and the end still has to count.
    std::thread([] { CoUninitialize(); }).join();
    EXPECT_EQ(MFShutdown(), S_OK);
    EXPECT_EQ(MFShutdown(), kNotStarted);
    EXPECT_EQ(create(), kNotStarted);
    // MakeType builds on MakeMediaType, which unlike MFCreateMediaType doesn't ask for a start, so
    // this tests the processor alone.
    EXPECT_EQ(processor->SetInputType(0, MakeType(MFVideoFormat_NV12, 64, 48).Get(), 0), S_OK);
    EXPECT_EQ(processor->GetOutputAvailableType(0, 0, type.Receive()), S_OK);
    RemoveTransforms();
}

// A separate thread is used so that the modes tried here don't stick to the thread that runs the
// other tests.
TEST(Platform, AThreadHasOneMode) {
    std::thread([] {
        EXPECT_EQ(CoInitializeEx(nullptr, kSingleThreaded), S_OK);
        // S_FALSE is a success and counts as a start of its own, so this thread now owes two calls
        // of CoUninitialize. The refused call after it owes none.
        EXPECT_EQ(CoInitializeEx(nullptr, kSingleThreaded), S_FALSE);
        EXPECT_EQ(CoInitializeEx(nullptr, COINIT_MULTITHREADED), kOtherMode);
        CoUninitialize();
        // One of the two starts is still open, so the mode holds; only after the next
        // CoUninitialize can the thread choose another.
        EXPECT_EQ(CoInitializeEx(nullptr, COINIT_MULTITHREADED), kOtherMode);
        CoUninitialize();
        EXPECT_EQ(CoInitializeEx(nullptr, COINIT_MULTITHREADED), S_OK);
        CoUninitialize();
    }).join();
    EXPECT_EQ(Calls::AliveCount("COM start"), 0);
}

// A single key takes values of several kinds in turn, each replacing the one before. A getter must
// refuse a kind that doesn't match and leave the caller's variable as it was, which the 9 in
// `number` shows.
TEST(Platform, AttributesGiveWhatWasSetAndNothingElse) {
    const COM::Ref<IMFAttributes> attributes = MakeAttributes();
    const std::array<uint8_t, 5> blob{1, 2, 3, 4, 5};
    std::array<uint8_t, 6> bytes{};
    uint32_t number = 9;
    uint64_t large = 9;
    void* object = nullptr;
    EXPECT_EQ(attributes->GetUINT32(kKey, &number), kNoSuchValue);
    ASSERT_EQ(attributes->SetUINT64(kKey, uint64_t(1) << 40), S_OK);
    EXPECT_EQ(attributes->GetUINT32(kKey, &number), kOtherKind);
    EXPECT_EQ(number, 9u);
    EXPECT_EQ(attributes->GetUINT64(kKey, &large), S_OK);
    EXPECT_EQ(large, uint64_t(1) << 40);
    ASSERT_EQ(attributes->SetBlob(kKey, blob.data(), blob.size()), S_OK);
    // A blob is read only with its exact length: for 5 bytes, 4 is too few, but 6 is refused as
    // well.
    EXPECT_EQ(attributes->GetBlob(kKey, bytes.data(), 4), kOtherKind);
    EXPECT_EQ(attributes->GetBlob(kKey, bytes.data(), 6), kOtherKind);
    EXPECT_EQ(attributes->GetBlob(kKey, bytes.data(), 5), S_OK);
    EXPECT_THAT(bytes, testing::ElementsAre(1, 2, 3, 4, 5, 0));

    const COM::Ref<IMFMediaType> copy = MakeMediaType();
    ASSERT_EQ(attributes->SetUnknown(kKey, copy.Get()), S_OK);
    ASSERT_EQ(attributes->GetUnknown(kKey, IMFMediaType::kId, &object), S_OK);
    EXPECT_EQ(COM::Ref<IMFMediaType>::Adopt(static_cast<IMFMediaType*>(object)), copy);
    EXPECT_EQ(attributes->GetUnknown(kKey, IMFSample::kId, &object), E_NOINTERFACE);
    ASSERT_EQ(attributes->SetUINT32(kKey, 7), S_OK);
    // The number 7 has already replaced the reference to `copy` under this key, so `copy` doesn't
    // receive itself. Deleting the item afterwards shows that the copy has values of its own.
    ASSERT_EQ(attributes->CopyAllItems(copy.Get()), S_OK);
    ASSERT_EQ(attributes->DeleteItem(kKey), S_OK);
    EXPECT_EQ(attributes->GetUINT32(kKey, &number), kNoSuchValue);
    EXPECT_EQ(copy->GetUINT32(kKey, &number), S_OK);
    EXPECT_EQ(number, 7u);
}

// Joins buffers of 3 and 2 bytes and expects the sample to hold the joined one in place of both.
TEST(Platform, BuffersOfASampleBecomeOne) {
    const Start start;
    const COM::Ref<IMFSample> sample = MakeSample(std::array<uint8_t, 3>{1, 2, 3});
    COM::Ref<IMFMediaBuffer> buffer;
    ASSERT_EQ(MakeSample(std::array<uint8_t, 2>{4, 5})->GetBufferByIndex(0, buffer.Receive()),
              S_OK);
    // The buffer was made for 2 bytes, and its length can't exceed that.
    EXPECT_EQ(buffer->SetCurrentLength(3), E_INVALIDARG);
    ASSERT_EQ(sample->AddBuffer(buffer.Get()), S_OK);
    ASSERT_EQ(sample->ConvertToContiguousBuffer(buffer.Receive()), S_OK);
    EXPECT_THAT(LockedBuffer(buffer).Content(), testing::ElementsAre(1, 2, 3, 4, 5));
    uint32_t count = 0;
    EXPECT_EQ(sample->GetBufferCount(&count), S_OK);
    EXPECT_EQ(count, 1u);
    // The temporary LockedBuffer above released its lock at the end of its statement, so there is
    // none left to undo.
    EXPECT_EQ(buffer->Unlock(), E_UNEXPECTED);
}

// Recognizes reused memory by a byte left in it. Each write drops its buffer on return, so the
// next one of that size can get the same memory while `wanted` is held.
TEST(Platform, MemoryWaitsForTheNextBufferOfItsSizeWhileItIsWanted) {
    const Start start;
    constexpr uint32_t kSize = 1 << 20;
    const auto write = [](uint8_t value) { // and what stood there before
        COM::Ref<IMFMediaBuffer> buffer;
        EXPECT_EQ(MFCreateMemoryBuffer(kSize, buffer.Receive()), S_OK);
        const LockedBuffer locked(buffer);
        return std::exchange(locked.Room()[kSize / 2], value);
    };
    const std::shared_ptr<void> wanted = KeepBufferMemory(kSize);
    // Its result is ignored, as nothing is known of the first buffer's content. The next write
    // must find the 77, and the one after it the 78.
    write(77);
    EXPECT_EQ(write(78), 77);
    EXPECT_EQ(write(79), 78);
}

TEST(Platform, TransformsAreFoundByInputInTheOrderOfTheirInstallation) {
    const Start start;
    constexpr GUID kOther = COM::ParseGuid("01ABE299-3C17-4739-9A82-FC9F2B4AA292");
    // Start has installed the regular transforms already, so this one comes second. Its maker
    // returns nothing, which lets the test tell the two apart: activating it fails with E_FAIL.
    InstallTransform({kOther, MFT_CATEGORY_VIDEO_DECODER, {MFVideoFormat_HEVC}, [] {
                          return COM::Ref<IMFTransform>();
                      }});
    const auto decoders = FindDecoders(MFVideoFormat_HEVC);
    ASSERT_EQ(decoders.size(), 2u);
    EXPECT_EQ(FindDecoders(MFVideoFormat_H264).size(), 1u);
    EXPECT_EQ(FindDecoders(MFVideoFormat_NV12).size(), 0u);
    void* transform = nullptr;
    EXPECT_EQ(decoders[1]->ActivateObject(IMFTransform::kId, &transform), E_FAIL);
    ASSERT_EQ(decoders[0]->ActivateObject(IMFTransform::kId, &transform), S_OK);
    static_cast<IMFTransform*>(transform)->Release();
    EXPECT_EQ(CoCreateInstance(kKey, nullptr, CLSCTX_INPROC_SERVER, IMFTransform::kId, &transform),
              kUnknownClass);
}

TEST(Platform, ADeviceManagerWantsItsTokenBack) {
    const Start start;
    COM::Ref<IMFDXGIDeviceManager> manager, other;
    uint32_t token = 0, otherToken = 0;
    ASSERT_EQ(MFCreateDXGIDeviceManager(&token, manager.Receive()), S_OK);
    ASSERT_EQ(MFCreateDXGIDeviceManager(&otherToken, other.Receive()), S_OK);
    // An attribute store stands in for a device here, since the manager is asked only to keep an
    // object and give it back by interface.
    const COM::Ref<IMFAttributes> device = MakeAttributes();
    void* found = nullptr;
    EXPECT_EQ(manager->GetDevice(IMFAttributes::kId, &found), kNoDevice);
    // Another manager's token is refused. The device is accepted next with the token that came
    // with this manager.
    EXPECT_EQ(manager->ResetDevice(device.Get(), otherToken), E_INVALIDARG);
    EXPECT_EQ(manager->ResetDevice(device.Get(), token), S_OK);
    ASSERT_EQ(manager->GetDevice(IMFAttributes::kId, &found), S_OK);
    static_cast<IMFAttributes*>(found)->Release();
}
