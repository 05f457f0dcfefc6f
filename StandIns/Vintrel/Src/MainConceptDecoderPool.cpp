#include "Vintrel/MainConceptDecoderPool.h"

#include "DecoderInstance.h"
#include "Vintrel/MainConceptDecoder.h"

#include <quoncore/config.h>

#include <algorithm>

using Vintrel::DecoderInstance;

namespace {

// The key of callers that don't tell their clips apart. An opened decoder remembers things of its
// stream, such as colours and fields, that the next one may not name.
constexpr int32_t kNoClip = 0;

} // namespace

std::shared_ptr<bufstream> MainConceptDecoderPool::BorrowInstance(int32_t key,
                                                                  MainConceptCodec codec) {
    if (Calls::Enter("MainConceptDecoderPool::BorrowInstance"))
        return nullptr;
    if (key == kNoClip)
        return nullptr;
    const std::scoped_lock lock(mMutex);
    const auto idle = std::ranges::find_if(*mEntries, [&](const Entry& entry) {
        return entry.key == key && entry.IsIdle() &&
               static_cast<const DecoderInstance&>(*entry.instance).Codec() == codec;
    });
    return idle != mEntries->end() ? idle->instance : nullptr;
}

void MainConceptDecoderPool::AddInstance(int32_t key, std::shared_ptr<bufstream> instance) {
    const std::scoped_lock lock(mMutex);
    mEntries->push_back({key, std::move(instance)});
}

void MainConceptDecoderPool::GiveBack(std::shared_ptr<bufstream> instance) {
    static_cast<DecoderInstance&>(*instance).Flush();
    std::vector<Entry> surplus; // closes when the lock is free again
    const std::scoped_lock lock(mMutex);
    const auto entry = std::ranges::find(*mEntries, instance, &Entry::instance);
    if (entry == mEntries->end()) {
        surplus.push_back({kNoClip, std::move(instance)});
        return;
    }
    if (entry->key == kNoClip) {
        surplus.push_back(std::move(*entry));
        mEntries->erase(entry);
        return;
    }
    instance.reset();
    std::rotate(entry, entry + 1, mEntries->end());
    surplus = TakeSurplus();
}

void MainConceptDecoderPool::Clear() {
    std::vector<Entry> all;
    const std::scoped_lock lock(mMutex);
    all.swap(*mEntries);
}

void MainConceptDecoderPool::BeginAllocation() {
    const std::scoped_lock lock(mMutex);
    ++mPendingAllocations;
}

void MainConceptDecoderPool::EndAllocation() {
    std::vector<Entry> surplus;
    const std::scoped_lock lock(mMutex);
    --mPendingAllocations;
    surplus = TakeSurplus();
}

// An open decoder keeps the memory of its pictures.
std::vector<MainConceptDecoderPool::Entry> MainConceptDecoderPool::TakeSurplus() {
    constexpr ptrdiff_t kMostIdle = 4;
    std::vector<Entry> surplus;
    if (mPendingAllocations > 0)
        return surplus;
    ptrdiff_t tooMany = std::ranges::count_if(*mEntries, &Entry::IsIdle) - kMostIdle;
    for (auto entry = mEntries->begin(); tooMany > 0 && entry != mEntries->end();) {
        if (!entry->IsIdle()) {
            ++entry;
            continue;
        }
        surplus.push_back(std::move(*entry));
        entry = mEntries->erase(entry);
        --tooMany;
    }
    return surplus;
}

namespace {

// Open decoders have threads.
const quoncore::config::InitializerRegistrar gRegistrar(
    "Vintrel", 4, [] {}, [] { MainConceptDecoder::sDecoderPool.Clear(); });

} // namespace
