/*
 * Checks when a pool whose one surface is taken waits for its return and when it gives up. A
 * second Take succeeds if a thread releases the picture after 100 ms, and has to come back empty
 * where the runtime is still at work on it.
 */
#include "IntelVPL/Decoder/SurfacePool.h"

#include "IntelVPL/BusyWait.h"
#include "IntelVPL/Decoder/SessionUse.h"

#include <gtest/gtest.h>

#include <thread>

using namespace Wendrix::IntelVPL;

// A machine that is only busy gets more time than a runtime that keeps its surfaces.
TEST(SurfacePool, PicturesThatWaitForAThreadAreWaitedFor) {
    // The variable outlives the test, so its old value is kept and put back at the end.
    const int passes = surfacePasses.exchange(1);
    const struct {
        const char* name;
        bool isAwaited, isFinished;
    } cases[]{{"nobody has asked for it yet", false, false},
              {"the runtime works on it", true, false},
              {"it is to be copied", true, true}};
    for (const auto& [name, isAwaited, isFinished] : cases) {
        SCOPED_TRACE(name);
        const SessionUse session;
        const BusyWait limit;
        const auto take = [&](SurfacePool& pool) {
            return pool.Take(session, limit, [] { return false; });
        };
        SurfacePool pool;
        pool.Add({});
        ASSERT_EQ(take(pool), 0u);
        mfxFrameSurface1* const picture = &pool.At(0);
        pool.PutBack(0, picture);
        if (isAwaited)
            pool.BeginWait();
        if (isFinished)
            pool.EndWait(picture);
        const bool isRuntimeSlow = isAwaited && !isFinished;
        // Declared after the pool and outside the condition: it runs during the second Take and is
        // joined before the pool is destroyed.
        std::jthread thread;
        if (!isRuntimeSlow)
            thread = std::jthread([&] {
                std::this_thread::sleep_for(std::chrono::milliseconds(100));
                pool.Release(picture);
            });
        EXPECT_EQ(take(pool).has_value(), !isRuntimeSlow);
    }
    surfacePasses = passes;
}
