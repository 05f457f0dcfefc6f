#include "MallocHooks.h"

#include "Stream/OutputStream.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <numeric>
#include <vector>

using namespace JexJPEG::Impl;
using testing::ElementsAre;

namespace {

struct Sink {
    std::vector<uint8_t> bytes;
    std::vector<uint32_t> sizes;
    const void* last = nullptr;

    JexJPEGWriter Writer() {
        return {this,
                [](void* context, const void* data, uint32_t size, uint8_t) {
                    Sink& sink = *static_cast<Sink*>(context);
                    const auto* first = static_cast<const uint8_t*>(data);
                    sink.bytes.insert(sink.bytes.end(), first, first + size);
                    sink.sizes.push_back(size);
                    sink.last = data;
                    return true;
                },
                nullptr};
    }
};

std::vector<uint8_t> Numbers(size_t count) {
    std::vector<uint8_t> numbers(count);
    std::iota(numbers.begin(), numbers.end(), uint8_t(3));
    return numbers;
}

TEST(OutputStream, HandsLargeWritesOnAsTheyAre) {
    Sink sink;
    JPEGOutputStream stream(sink.Writer());
    const std::vector<uint8_t> small = Numbers(10), large = Numbers(100000);
    stream.Write(small.data(), 10);
    EXPECT_TRUE(sink.sizes.empty());
    stream.Write(large.data(), 100000);
    EXPECT_THAT(sink.sizes, ElementsAre(10, 100000));
    EXPECT_EQ(sink.last, large.data());
    stream.PutU16(0x1234);
    EXPECT_EQ(stream.GetByteCount(), 100012u);
    stream.Flush();
    stream.Flush(); // nothing is left
    EXPECT_THAT(sink.sizes, ElementsAre(10, 100000, 2));
    EXPECT_EQ(sink.bytes[100010], 0x12);
}

TEST(OutputStream, KeepsAllBytesUntilTheyAreDrained) {
    Sink sink;
    JPEGOutputStream target(sink.Writer());
    JPEGOutputByteStream stream;
    std::vector<uint8_t> expected;
    for (const size_t size : {1, 40000, 7, 300000, 12}) {
        const std::vector<uint8_t> part = Numbers(size);
        stream.Write(part.data(), uint32_t(size));
        stream.Flush();
        expected.insert(expected.end(), part.begin(), part.end());
    }
    EXPECT_TRUE(sink.bytes.empty());
    stream.Drain(target);
    stream.Drain(target);
    target.Flush();
    EXPECT_EQ(sink.bytes, expected);
}

} // namespace
