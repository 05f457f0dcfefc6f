// A byte source for tests: delivers at most "portion" bytes a call, and fails on demand.
#pragma once

#include "JexJPEG/Records.h"

#include <algorithm>
#include <cstdint>
#include <vector>

struct ByteSource {
    std::vector<uint8_t> bytes;
    uint32_t portion = UINT32_MAX;
    uint32_t failAt = UINT32_MAX; // the call, counted from 0, that answers false
    bool saysEndWithSuccess = false;
    uint32_t position = 0;
    uint32_t reads = 0;

    JexJPEGReader Reader() { return {this, Skip, Read, nullptr}; }

    static bool Skip(void* context, uint32_t count) {
        ByteSource& self = *static_cast<ByteSource*>(context);
        if (count > self.bytes.size() - self.position)
            return false;
        self.position += count;
        return true;
    }

    static bool Read(void* context, void* buffer, uint32_t count, uint32_t* delivered) {
        ByteSource& self = *static_cast<ByteSource*>(context);
        if (self.reads++ == self.failAt)
            return false;
        const uint32_t left = uint32_t(self.bytes.size()) - self.position;
        *delivered = std::min({count, left, self.portion});
        std::copy_n(self.bytes.data() + self.position, *delivered, static_cast<uint8_t*>(buffer));
        self.position += *delivered;
        return *delivered > 0 || self.saysEndWithSuccess;
    }
};
