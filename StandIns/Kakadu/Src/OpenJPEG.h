// OpenJPEG's objects with their owners, and its messages.
#pragma once

#include <openjpeg.h>

#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <vector>

namespace kdu_core {

template<auto kDestroy>
struct Destroyer {
    template<typename T>
    void operator()(T* object) const {
        kDestroy(object);
    }
};
using CodecOwner = std::unique_ptr<opj_codec_t, Destroyer<opj_destroy_codec>>;
using StreamOwner = std::unique_ptr<opj_stream_t, Destroyer<opj_stream_destroy>>;
using ImageOwner = std::unique_ptr<opj_image_t, Destroyer<opj_image_destroy>>;

// Keeps the codec's errors, which may come from its threads, until the caller's thread reports
// them.
class CodecErrors {
public:
    void ListenTo(opj_codec_t* codec);
    [[noreturn]] void Report(const char* otherwise) const;

private:
    mutable std::mutex mMutex;
    std::string mText;
};

// OpenJPEG starts its threads anew for each image: small ones are done before that.
void SetThreads(opj_codec_t* codec, int threads, uint64_t pixels);

StreamOwner ReadFrom(std::span<const uint8_t>& bytes); // which shrink to what hasn't been read
StreamOwner WriteTo(std::vector<uint8_t>& bytes);

} // namespace kdu_core
