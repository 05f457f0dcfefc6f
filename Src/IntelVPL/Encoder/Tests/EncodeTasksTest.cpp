/*
 * Tests the pool that hands out tasks for encoded pictures and writes them to a file in order,
 * without any encoder. A test takes a task with GetFreeTask, fills its bitstream and sync point
 * itself, and lets SynchronizeFirstTask wait for the oldest one and write it. The waiting is
 * answered by Calls, so a test decides whether a picture is done, lost or stuck. The last two
 * tests look at growing bitstream buffers and at the search for a free surface.
 */
#include "IntelVPL/Encoder/EncodeTasks.h"

#include "IntelVPL/BusyWait.h"
#include "IntelVPL/RuntimeSession.h"
#include "IVFAMachine.h"
#include "Wendrix/ConsoleOutput.h"

#include <Calls/Calls.h>
#include <CodecTest.h>

#include <cstring>
#include <random>

using namespace Wendrix;
using namespace Wendrix::IntelVPL;

namespace {

constexpr char kSync[] = "MFXVideoCORE_SyncOperation";
constexpr uint32_t kTasks = 12, kBufferSize = 64;

// No operation stands behind such a handle, so it serves just where Calls answers kSync.
mfxSyncPoint Point(uintptr_t number) {
    return reinterpret_cast<mfxSyncPoint>(number);
}

// Nothing checks the room here: a text longer than the buffer has to be preceded by
// ExtendMfxBitstream. The sync point is what marks the task as taken; without it the pool may hand
// out the same task again.
void Fill(EncTask& task, const std::string& text) {
    std::memcpy(task.Bitstream.Data, text.data(), text.size());
    task.Bitstream.DataLength = mfxU32(text.size());
    task.EncSyncPoint = Point(1);
}

// Pictures are done as soon as somebody waits for them.
class EncodeTasksTest : protected IVFAMachine, public testing::Test {
protected:
    EncodeTasksTest() {
        SetConsoleOutput([](std::string_view) {});
        EXPECT_EQ(mSession.Load(1, &mContext), MFX_ERR_NONE);
        EXPECT_EQ(mSession.Open(), MFX_ERR_NONE);
        Finish(MFX_ERR_NONE);
    }
    ~EncodeTasksTest() override { SetConsoleOutput(nullptr); }

    // Reset comes first, as it drops the earlier answers and sets the call counts back to zero.
    // TheFirstFailureStays relies on both.
    static void Finish(mfxStatus result) {
        Calls::Reset();
        Calls::Fail(kSync, {.count = Calls::kEvery}, result);
    }

    // A failed ASSERT leaves just this helper, and the test goes on behind the call.
    void Open(std::u16string_view path, uint32_t tasks = kTasks) {
        ASSERT_EQ(mWriter.Init(path), MFX_ERR_NONE);
        ASSERT_EQ(mPool.Init(mSession.Get(), &mWriter, tasks, kBufferSize), MFX_ERR_NONE);
    }

    // Without the flush, the last bytes could still be in the writer's buffer and the second
    // stream wouldn't see them.
    std::string Written() {
        mWriter.Flush();
        std::ifstream file(mFile.Path(), std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    // The order matters: mPath is made from mFile, and the pool, which is given the session and
    // the writer, is destroyed before them.
    const TemporaryFile mFile{".h264", {}};
    const std::u16string mPath = std::filesystem::path(mFile.Path()).u16string();
    IntelD3D11Context mContext{nullptr};
    RuntimeSession mSession{"Test"};
    CSmplBitstreamWriter mWriter;
    CEncTaskPool mPool;
};

} // namespace

// Against a plain queue: what went in first comes out first, whichever tasks are free meanwhile.
TEST_F(EncodeTasksTest, PicturesLeaveInTheirOrder) {
    Open(mPath);
    // A fixed seed, so each run takes the same steps. About 45 of 100 steps add a picture (three
    // quarters of 60) and 40 try to remove one, so the queue tends to fill up.
    std::minstd_rand random(1);
    std::string expected;
    int pictures = 0;
    uint32_t waiting = 0;
    for (int step = 0; step < 2000; ++step) {
        EncTask* task = nullptr;
        if (random() % 100 < 60) {
            const mfxStatus status = mPool.GetFreeTask(&task);
            ASSERT_EQ(status, waiting < kTasks ? MFX_ERR_NONE : MFX_ERR_NOT_FOUND);
            // A task left without a sync point is still free, so it isn't counted as waiting and
            // the next request must succeed.
            if (status != MFX_ERR_NONE || random() % 4 == 0) // the encoder holds a picture back
                continue;
            // The space keeps "1 2" apart from "12".
            const std::string text = std::to_string(pictures++) + ' ';
            Fill(*task, text);
            expected += text;
            ++waiting;
        } else {
            ASSERT_EQ(mPool.SynchronizeFirstTask(), waiting > 0 ? MFX_ERR_NONE : MFX_ERR_NOT_FOUND);
            // Subtracts 1 or 0, so the unsigned count can't wrap around when the queue is empty.
            waiting -= waiting > 0;
        }
    }
    while (mPool.SynchronizeFirstTask() == MFX_ERR_NONE)
        ;
    EXPECT_EQ(Written(), expected);
    EXPECT_GT(pictures, 500);
}

TEST_F(EncodeTasksTest, TwoWritersTakeTurns) {
    const TemporaryFile other(".h264", {});
    CSmplBitstreamWriter second;
    ASSERT_EQ(mWriter.Init(mPath), MFX_ERR_NONE);
    ASSERT_EQ(second.Init(std::filesystem::path(other.Path()).u16string()), MFX_ERR_NONE);
    // Two writers need an even number of tasks: 3 are refused, and the same pool can then be set
    // up with 4.
    EXPECT_EQ(mPool.Init(mSession.Get(), &mWriter, 3, kBufferSize, &second),
              MFX_ERR_UNDEFINED_BEHAVIOR);
    ASSERT_EQ(mPool.Init(mSession.Get(), &mWriter, 4, kBufferSize, &second), MFX_ERR_NONE);
    for (const char* text : {"1", "2", "3", "4"}) {
        EncTask* task = nullptr;
        ASSERT_EQ(mPool.GetFreeTask(&task), MFX_ERR_NONE);
        Fill(*task, text);
    }
    while (mPool.SynchronizeFirstTask() == MFX_ERR_NONE)
        ;
    // Pictures 1 and 3 go to the first writer, 2 and 4 to the second.
    EXPECT_EQ(Written(), "13");
    EXPECT_EQ(second.GetFrameCount(), 2u);
}

// What follows a gap can't be decoded, and a sync point is gone once it was waited for.
TEST_F(EncodeTasksTest, TheFirstFailureStays) {
    // "finish" is what the runtime says to the wait, "answer" what the pool makes of it. A wait
    // that ends with the picture still in execution counts as a failed device. /dev/full can be
    // opened, but writing to it fails.
    const struct {
        const char* name;
        std::u16string path;
        mfxStatus finish, answer;
    } cases[] = {
        {"the disk is full", u"/dev/full", MFX_ERR_NONE, MFX_ERR_UNDEFINED_BEHAVIOR},
        {"the picture is lost", mPath, MFX_ERR_ABORTED, MFX_ERR_ABORTED},
        {"the GPU hangs", mPath, MFX_WRN_IN_EXECUTION, MFX_ERR_DEVICE_FAILED},
        {"the GPU is gone", mPath, MFX_ERR_DEVICE_LOST, MFX_ERR_DEVICE_LOST},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.name);
        Finish(one.finish);
        // Two of three tasks get filled, so a free one remains, and a refusal by GetFreeTask below
        // comes from the failure and not from a full pool.
        Open(one.path, 3);
        for (int i = 0; i < 2; ++i) {
            EncTask* task = nullptr;
            ASSERT_EQ(mPool.GetFreeTask(&task), MFX_ERR_NONE);
            // Larger than what a stream keeps to itself.
            ASSERT_EQ(ExtendMfxBitstream(&task->Bitstream, 1 << 20), MFX_ERR_NONE);
            Fill(*task, std::string(1 << 20, 'x'));
        }
        EXPECT_EQ(mPool.SynchronizeFirstTask(), one.answer);
        // From here on a wait would succeed, so the same answer again shows that the pool
        // remembers it. The count starts at zero too, which proves below that nobody waits any
        // more.
        Finish(MFX_ERR_NONE);
        EncTask* task = nullptr;
        EXPECT_EQ(mPool.GetFreeTask(&task), one.answer);
        EXPECT_EQ(mPool.SynchronizeFirstTask(), one.answer);
        EXPECT_EQ(Calls::CallCount(kSync), 0u);
        // A picture whose wait succeeded but whose writing failed doesn't count either.
        EXPECT_EQ(mWriter.GetFrameCount(), 0u);
        // Closing forgets the failure, so the next case can open the same writer and pool.
        mPool.Close();
        EXPECT_EQ(mPool.GetFreeTask(&task), MFX_ERR_NOT_INITIALIZED);
    }
    Open(mPath); // and the next encode works
    EncTask* task = nullptr;
    ASSERT_EQ(mPool.GetFreeTask(&task), MFX_ERR_NONE);
    Fill(*task, "next");
    EXPECT_EQ(mPool.SynchronizeFirstTask(), MFX_ERR_NONE);
    EXPECT_EQ(Written(), "next");
}

TEST_F(EncodeTasksTest, AStepBeforeMayKnowWhyAPictureIsLost) {
    Open(mPath);
    EncTask* task = nullptr;
    ASSERT_EQ(mPool.GetFreeTask(&task), MFX_ERR_NONE);
    Fill(*task, "x");
    task->DependentVppSyncPoints = {Point(2), Point(3)};
    Calls::Reset();
    // The picture's own wait says just that it was aborted. The pool then asks the steps the
    // picture depends on; the second of them reports the hang, and this more telling answer is the
    // one to return.
    Calls::Fail(kSync, {}, MFX_ERR_ABORTED);
    Calls::Fail(kSync, {.call = 2}, MFX_ERR_NONE);
    Calls::Fail(kSync, {.call = 3}, MFX_ERR_GPU_HANG);
    EXPECT_EQ(mPool.SynchronizeFirstTask(), MFX_ERR_GPU_HANG);
}

TEST(Bitstreams, GrowWithWhatIsInThem) {
    mfxBitstream buffer{};
    EXPECT_EQ(InitMfxBitstream(&buffer, 0), MFX_ERR_NOT_INITIALIZED);
    ASSERT_EQ(InitMfxBitstream(&buffer, 8), MFX_ERR_NONE);
    std::memcpy(buffer.Data, "..data..", 8);
    buffer.DataOffset = 2;
    buffer.DataLength = 4;
    const mfxU8* const before = buffer.Data;
    // The new size must exceed the old one: 8 for 8 is refused and leaves the buffer as it was.
    EXPECT_EQ(ExtendMfxBitstream(&buffer, 8), MFX_ERR_UNSUPPORTED);
    EXPECT_EQ(buffer.Data, before);
    // Growing also moves the content to the front: the four bytes at offset 2 are at offset 0
    // afterwards.
    ASSERT_EQ(ExtendMfxBitstream(&buffer, 16), MFX_ERR_NONE);
    EXPECT_EQ(buffer.MaxLength, 16u);
    EXPECT_EQ(buffer.DataOffset, 0u);
    EXPECT_EQ(std::memcmp(buffer.Data, "data", buffer.DataLength), 0);
    WipeMfxBitstream(&buffer);
    EXPECT_EQ(buffer.Data, nullptr);
    EXPECT_EQ(buffer.MaxLength, 0u);
}

TEST(FreeSurfaces, AreAwaitedOnlySoLong) {
    mfxFrameSurface1 surfaces[3]{};
    surfaces[0].Data.Locked = surfaces[1].Data.Locked = 1;
    EXPECT_EQ(GetFreeSurfaceIndex(surfaces, 3), 2);
    EXPECT_EQ(GetFreeSurfaceIndex(nullptr, 3), kNoSurface);
    EXPECT_EQ(GetFreeSurfaceIndex(surfaces, 0), kNoSurface);
    // Both of the first two surfaces are locked, so the search waits until the limit is over. The
    // limit is shared, so it is made short for this one call and then put back.
    const auto usual = busyLimit.exchange(std::chrono::milliseconds(1));
    EXPECT_EQ(GetFreeSurfaceIndex(surfaces, 2), kNoSurface);
    busyLimit = usual;
}
