// A stream that counts the access units on their way to another one.
#pragma once

#include <MainConceptSDK/Bufstreams.h>

#include <cstdint>

namespace Vintrel {

struct AccessUnitNotes {
    uint64_t count = 0;
    uint64_t bytes = 0;
    uint32_t largest = 0;
    int64_t firstTime = 0; // 27 MHz
    int64_t lastTime = 0;
};

class NotedStream final : public bufstream {
public:
    explicit NotedStream(bufstream& output) : mOutput(output) {}

    const AccessUnitNotes& Notes() const { return mNotes; }

    uint8_t* request(uint32_t size) override { return mOutput.request(size); }
    uint32_t confirm(uint32_t size) override { return mOutput.confirm(size); }
    uint32_t read(uint8_t* to, uint32_t size) override { return mOutput.read(to, size); }
    bool seek(int64_t position) override { return mOutput.seek(position); }
    int32_t auxinfo(uint32_t id, const void* record, uint32_t size) override;
    // The other stream's owner ends and frees it.
    int32_t done(bool) override { return 0; }
    void free() override {}

private:
    bufstream& mOutput;
    AccessUnitNotes mNotes;
};

} // namespace Vintrel
