// Decoders that have been opened outlive whoever used them: opening one takes longer than most
// frames do.
#pragma once

#include <MainConceptSDK/Bufstreams.h>
#include <quoncore/Export.h>
#include <quoncore/neverdestroyed.h>

#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

enum class MainConceptCodec : uint8_t { H264, HEVC, MPEG2 };

// Any thread may call everything here.
class QUON_API MainConceptDecoderPool {
public:
    // An idle instance that was added with this key, for the same codec; it has forgotten its
    // samples. Empty when there is none.
    std::shared_ptr<bufstream> BorrowInstance(int32_t key, MainConceptCodec codec);
    // From now on others may borrow it whenever nobody uses it.
    void AddInstance(int32_t key, std::shared_ptr<bufstream> instance);

    // For decoders: ends the use of an instance.
    void GiveBack(std::shared_ptr<bufstream> instance);
    // For the session's end. Instances at work close with their decoders.
    void Clear();

private:
    friend class MainConceptDecoderPoolAllocPending;

    struct Entry {
        int32_t key;
        std::shared_ptr<bufstream> instance;

        // Every other reference is given up under the pool's lock.
        bool IsIdle() const { return instance.use_count() == 1; }
    };

    void BeginAllocation();
    void EndAllocation();
    std::vector<Entry> TakeSurplus();

    std::mutex mMutex;
    // The one that was used last stands at the end.
    quoncore::NeverDestroyed<std::vector<Entry>> mEntries;
    int mPendingAllocations = 0;
};

// While one exists, no idle instance is closed: somebody may be about to borrow it.
class MainConceptDecoderPoolAllocPending {
public:
    explicit MainConceptDecoderPoolAllocPending(MainConceptDecoderPool& pool) : mPool(pool) {
        mPool.BeginAllocation();
    }
    ~MainConceptDecoderPoolAllocPending() { mPool.EndAllocation(); }
    MainConceptDecoderPoolAllocPending(const MainConceptDecoderPoolAllocPending&) = delete;
    MainConceptDecoderPoolAllocPending&
    operator=(const MainConceptDecoderPoolAllocPending&) = delete;

private:
    MainConceptDecoderPool& mPool;
};
