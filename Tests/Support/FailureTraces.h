// The lines in which codecs tell of failures, while this lives.
#pragma once

#include <quoncore/debug.h>

#include <algorithm>
#include <initializer_list>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

class FailureTraces {
public:
    // Of everything that hosts call themselves.
    FailureTraces()
        : FailureTraces{"AnimationCodec",
                        "CanonRawCodec",
                        "CineformCodec",
                        "DemoCodec",
                        "DNxHDCodec",
                        "H26xCodec",
                        "HapCodec",
                        "IntelVPLDecoder",
                        "J2KCodec",
                        "Jpeg2000Decode",
                        "Jpeg2000Encode",
                        "JPEGCodec",
                        "MainConceptIntraDecompressor",
                        "PNGCodec",
                        "ProResCompressor",
                        "ProResDirectDecompressor",
                        "SonyRawDecoder",
                        "SonyRawGPUDecoder",
                        "Tarvel",
                        "Vossel",
                        "VPLDecoderWithMCDemux",
                        "Wendrix"} {
        for (const char* const category : {"SonyRawDecoder", "Wendrix"})
            quoncore::debug::SetTraceLevel(category, 7);
    }
    // Of these categories alone. Hardware's aren't among the others: an export tells of its
    // failures again.
    FailureTraces(std::initializer_list<std::string_view> categories)
        : mCategories(categories.begin(), categories.end()) {
        SetLevels(5);
        quoncore::debug::SetTraceSink([this](int, std::string_view, std::string_view text) {
            const std::scoped_lock lock(mMutex);
            if (!IsNews(text))
                mLines.emplace_back(text);
        });
    }
    ~FailureTraces() {
        quoncore::debug::SetTraceSink({});
        SetLevels(0);
    }
    FailureTraces(const FailureTraces&) = delete;
    FailureTraces& operator=(const FailureTraces&) = delete;

    // Those since the last call.
    std::vector<std::string> Take() {
        const std::scoped_lock lock(mMutex);
        return std::exchange(mLines, {});
    }

private:
    // Some codecs tell at the same levels of what doesn't stop them.
    static bool IsNews(std::string_view text) {
        constexpr std::string_view kNews[] = {"Processing of Arri sample is complete",
                                              "Found compatible GPU",
                                              "No compatible GPU",
                                              "Error querying GPU",
                                              "Time taken for; video",
                                              "Encoded "};
        return std::ranges::any_of(
            kNews, [text](std::string_view news) { return text.starts_with(news); });
    }
    void SetLevels(int level) const {
        for (const std::string& category : mCategories)
            quoncore::debug::SetTraceLevel(category, level);
    }

    const std::vector<std::string> mCategories;
    std::mutex mMutex;
    std::vector<std::string> mLines;
};
