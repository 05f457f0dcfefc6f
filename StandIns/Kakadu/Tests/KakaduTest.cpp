#include "Kakadu/Messages.h"
#include "Kakadu/RegionDecompressor.h"
#include "Kakadu/StripeCompressor.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

using namespace kdu_core;
using namespace kdu_supp;

namespace {

class MemoryTarget : public kdu_compressed_target {
public:
    bool write(const uint8_t* data, int count) override {
        bytes.insert(bytes.end(), data, data + count);
        return true;
    }
    std::vector<uint8_t> bytes;
};

class MemorySource : public kdu_compressed_source {
public:
    explicit MemorySource(std::vector<uint8_t> data) : bytes(std::move(data)) {}
    int read(uint8_t* buffer, int count) override {
        const auto first = bytes.begin() + long(position);
        const size_t size = std::min(size_t(count), bytes.size() - position);
        std::copy_n(first, size, buffer);
        position += size;
        return int(size);
    }
    std::vector<uint8_t> bytes;
    size_t position = 0;
};

constexpr int kWidth = 12, kHeight = 7;

siz_params Grey(int bits) {
    siz_params size;
    size.set("Scomponents", 0, 0, 1);
    size.set("Sdims", 0, 0, kHeight);
    size.set("Sdims", 0, 1, kWidth);
    size.set("Sprecision", 0, 0, bits);
    size.parse_string("Creversible=yes");
    size.parse_string("Ckernels=W5X3");
    return size;
}

// Texts that the SDK sends.
class Log : public kdu_message {
public:
    explicit Log(bool throws) : mThrows(throws) {}
    using kdu_message::put_text;
    void put_text(const char* part) override { text += part; }
    void flush(bool end) override {
        if (end && mThrows)
            throw std::domain_error(text);
    }
    std::string text;

private:
    const bool mThrows;
};

// What the error handler throws leaves the operation.
std::string ErrorOf(const std::function<void()>& operation) {
    Log log(true);
    kdu_customize_errors(&log);
    std::string text;
    try {
        operation();
    } catch (const std::domain_error& error) {
        text = error.what();
    }
    kdu_customize_errors(nullptr);
    return text;
}

} // namespace

TEST(Kakadu, SamplesKeepTheirPlaceAndValue) {
    std::vector<uint16_t> samples(kWidth * kHeight);
    for (size_t i = 0; i < samples.size(); ++i)
        samples[i] = uint16_t(i * 48);
    MemoryTarget target;
    kdu_codestream codestream;
    codestream.create(Grey(12), target);

    // In two stripes, from the last row in memory to the first.
    kdu_stripe_compressor compressor;
    const int offset = 0, gap = 1, rowGap = -kWidth, precision = 12;
    const uint16_t* const top = samples.data() + kWidth * (kHeight - 1);
    const auto push = [&](int firstRow, int rows) {
        return compressor.push_stripe(top + rowGap * firstRow, {&rows, &offset, &gap, &rowGap},
                                      &precision);
    };
    compressor.start(codestream);
    EXPECT_TRUE(push(0, 3));
    EXPECT_FALSE(compressor.finish()) << "rows are missing";
    EXPECT_TRUE(target.bytes.empty());
    compressor.start(codestream);
    EXPECT_TRUE(push(0, 3));
    EXPECT_FALSE(push(3, 4));
    EXPECT_TRUE(compressor.finish());
    codestream.destroy();

    MemorySource source(target.bytes);
    codestream.create(source);
    kdu_region_decompressor decompressor;
    decompressor.start(codestream, 0);
    std::vector<uint16_t> words(samples.size());
    std::vector<float> floats(samples.size());
    kdu_dims region{100, 100};
    EXPECT_TRUE(decompressor.process(words.data() + kWidth * (kHeight - 1), {&offset, gap, rowGap},
                                     region, 12));
    EXPECT_EQ(words, samples);
    EXPECT_FALSE(decompressor.process(words.data(), {&offset, gap, kWidth}, region, 12));
    region = {kWidth, 1};
    EXPECT_TRUE(decompressor.process(floats.data(), {&offset, gap, kWidth}, region, true));
    EXPECT_FLOAT_EQ(floats[1], (float(samples[kWidth * (kHeight - 1) + 1]) - 2048) / 4095);
    codestream.destroy();
}

TEST(Kakadu, ErrorsReachTheHandlerOfTheCallingThread) {
    siz_params size = Grey(8);
    EXPECT_EQ(ErrorOf([&] { size.parse_string("Cblk={64,64}"); }), "Unknown attribute Cblk");
    EXPECT_EQ(ErrorOf([&] { size.parse_string("Corder=XYZ"); }), "XYZ is no value of Corder");
    EXPECT_EQ(ErrorOf([&] { size.set("Sdims", 0, 2, 1); }), "Attribute Sdims has no such field");
    EXPECT_THROW(size.set("Sdepth", 0, 0, 1), std::runtime_error) << "without a handler";

    MemoryTarget target;
    kdu_codestream codestream;
    codestream.create(size, target);
    EXPECT_EQ(ErrorOf([&] { codestream.restart(target); }), "The codestream can't begin anew");
    codestream.destroy();

    MemorySource nothing({});
    EXPECT_EQ(ErrorOf([&] { codestream.create(nothing); }), "This is no JPEG 2000 codestream");

    kdu_thread_env threads;
    threads.create();
    std::thread([&] {
        EXPECT_EQ(ErrorOf([&] { codestream.create(size, target, &threads); }),
                  "Another thread owns the thread group");
        threads.change_group_owner_thread();
        codestream.create(size, target, &threads);
    }).join();
    codestream.destroy();
}

TEST(Kakadu, MessagesComeInLines) {
    Log log(false);
    kdu_message_formatter formatter(&log, 10);
    formatter.put_text("one two three\nfour abcdefghijklm");
    EXPECT_EQ(log.text, "one two\nthree\nfour\nabcdefghij\nklm\n");
}
