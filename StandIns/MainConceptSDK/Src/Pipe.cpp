#include "PipeReader.h"

#include <Calls/Calls.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <deque>
#include <memory>
#include <mutex>
#include <new>
#include <thread>

namespace MainConceptSDK {

namespace {

// A reader that takes nothing for so long has died.
constexpr std::chrono::seconds kLongestPause{60};

// Memory comes chunk by chunk, when it is needed. A request lies in one chunk, so the end of a
// chunk may stay empty.
class Pipe final : public bufstream_pipe {
public:
    Pipe(uint32_t totalSize, uint32_t chunkSize)
        : mChunkSize(chunkSize), mMostChunks(totalSize / chunkSize), mReader(*this) {}

    uint8_t* request(uint32_t size) override {
        if (size > mChunkSize)
            return nullptr;
        std::unique_lock lock(mMutex);
        if (mChunks.empty() || size > mChunkSize - mChunks.back().written) {
            if (!WaitForRoom(lock))
                return nullptr;
            mChunks.push_back(NewChunk());
        }
        mIsRequested = true;
        return mChunks.back().memory.get() + mChunks.back().written;
    }

    uint32_t confirm(uint32_t size) override {
        const std::scoped_lock lock(mMutex);
        if (!mIsRequested || size > mChunkSize - mChunks.back().written)
            return 0;
        mIsRequested = false;
        mChunks.back().written += size;
        return size;
    }

    int32_t auxinfo(uint32_t id, const void* record, uint32_t size) override {
        return mSink ? mSink(mReader, id, record, size) : 0;
    }

    bufstream* reader() override { return &mReader; }
    void SetSink(Sink sink) override { mSink = std::move(sink); }

private:
    struct Chunk {
        std::unique_ptr<uint8_t[]> memory;
        uint32_t written = 0;
        uint32_t read = 0;
    };

    class Reader final : public PipeReader {
    public:
        explicit Reader(Pipe& pipe) : mPipe(pipe) {}

        bufstream_pipe& Writer() override { return mPipe; }

        uint32_t read(uint8_t* to, uint32_t size) override { return mPipe.Read(to, size); }
        int32_t done(bool) override {
            mPipe.EndReading();
            return 0;
        }
        void free() override {} // with its pipe

    private:
        Pipe& mPipe;
    };

    uint32_t LargestRequest() const override { return mChunkSize; }

    Chunk NewChunk() {
        if (mSpare)
            return {std::move(mSpare)};
        return {std::make_unique_for_overwrite<uint8_t[]>(mChunkSize)};
    }

    // Waiting helps only while somebody else reads.
    bool WaitForRoom(std::unique_lock<std::mutex>& lock) {
        const auto isRead = [this] {
            return mReadingThread != std::thread::id() &&
                   mReadingThread != std::this_thread::get_id();
        };
        while (mChunks.size() == mMostChunks) {
            const uint64_t before = mReadBytes;
            const auto hasChanged = [&] { return mReadBytes != before || !isRead(); };
            if (!isRead() || !mProgress.wait_for(lock, kLongestPause, hasChanged))
                return false;
        }
        return true;
    }

    uint32_t Read(uint8_t* to, uint32_t size) {
        const std::scoped_lock lock(mMutex);
        mReadingThread = std::this_thread::get_id();
        uint32_t done = 0;
        while (done < size && !mChunks.empty()) {
            Chunk& chunk = mChunks.front();
            const uint32_t piece = std::min(size - done, chunk.written - chunk.read);
            std::memcpy(to + done, chunk.memory.get() + chunk.read, piece);
            done += piece;
            chunk.read += piece;
            if (chunk.read < chunk.written || (mIsRequested && mChunks.size() == 1))
                break;
            mSpare = std::move(chunk.memory);
            mChunks.pop_front();
        }
        mReadBytes += done;
        mProgress.notify_one();
        return done;
    }

    void EndReading() {
        const std::scoped_lock lock(mMutex);
        mReadingThread = {};
        mProgress.notify_one();
    }

    Calls::Alive mAlive{"bufstream"};
    const uint32_t mChunkSize;
    const size_t mMostChunks;
    Reader mReader;
    Sink mSink; // set before the first message

    std::mutex mMutex;
    std::condition_variable mProgress;
    std::deque<Chunk> mChunks;
    std::unique_ptr<uint8_t[]> mSpare;
    bool mIsRequested = false; // the writer writes into the last chunk
    std::thread::id mReadingThread;
    uint64_t mReadBytes = 0;
};

} // namespace

bufstream_pipe* NewPipe(uint32_t totalSize, uint32_t chunkSize) try {
    if (chunkSize == 0 || totalSize < chunkSize || Calls::Enter("NewPipe"))
        return nullptr;
    return new Pipe(totalSize, chunkSize);
} catch (const std::bad_alloc&) {
    return nullptr;
}

} // namespace MainConceptSDK
