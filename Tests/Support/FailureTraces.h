// The lines in which codecs tell of failures, while this lives.
#pragma once

#include <quoncore/debug.h>

#include <algorithm>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

class FailureTraces {
public:
    FailureTraces() {
        SetLevels(true);
        quoncore::debug::SetTraceSink([this](int, std::string_view, std::string_view text) {
            const std::scoped_lock lock(mMutex);
            if (!IsNews(text))
                mLines.emplace_back(text);
        });
    }
    ~FailureTraces() {
        quoncore::debug::SetTraceSink({});
        SetLevels(false);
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
                                              "Found compatible GPU", "No compatible GPU",
                                              "Error querying GPU", "Time taken for; video"};
        return std::ranges::any_of(
            kNews, [text](std::string_view news) { return text.starts_with(news); });
    }
    static void SetLevels(bool isOn) {
        constexpr std::pair<const char*, int> kCategories[] = {{"AnimationCodec", 5},
                                                               {"CanonRawCodec", 5},
                                                               {"CineformCodec", 5},
                                                               {"DemoCodec", 5},
                                                               {"DNxHDCodec", 5},
                                                               {"H26xCodec", 5},
                                                               {"HapCodec", 5},
                                                               {"IntelVPLDecoder", 5},
                                                               {"J2KCodec", 5},
                                                               {"Jpeg2000Decode", 5},
                                                               {"Jpeg2000Encode", 5},
                                                               {"JPEGCodec", 5},
                                                               {"MainConceptIntraDecompressor", 5},
                                                               {"PNGCodec", 5},
                                                               {"ProResCompressor", 5},
                                                               {"ProResDirectDecompressor", 5},
                                                               {"SonyRawDecoder", 7},
                                                               {"SonyRawGPUDecoder", 5},
                                                               {"Tarvel", 5},
                                                               {"Vossel", 5},
                                                               {"VPLDecoderWithMCDemux", 5},
                                                               {"Wendrix", 7}};
        for (const auto& [category, level] : kCategories)
            quoncore::debug::SetTraceLevel(category, isOn ? level : 0);
    }

    std::mutex mMutex;
    std::vector<std::string> mLines;
};
