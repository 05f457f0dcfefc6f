/*
 * Connects OpenJPEG to memory and to the error reports. Streams read from a span or append to a
 * vector through callbacks, and CodecErrors gathers what the codec says until a caller finds that
 * an operation failed and calls Report. Streams and codecs keep plain pointers to these objects,
 * which must stay in place and outlive them.
 */
#include "OpenJPEG.h"

#include "Reports.h"

#include <algorithm>
#include <cstring>

namespace kdu_core {

namespace {

constexpr size_t kStreamBuffer = 64 * 1024;
// OpenJPEG's sign for the end of the data; a count of 0 wouldn't say that.
constexpr auto kStreamEnd = OPJ_SIZE_T(-1);

OPJ_SIZE_T Read(void* buffer, OPJ_SIZE_T count, void* data) {
    auto& bytes = *static_cast<std::span<const uint8_t>*>(data);
    if (bytes.empty())
        return kStreamEnd;
    count = std::min(count, bytes.size());
    std::memcpy(buffer, bytes.data(), count);
    // The caller's span shrinks from the front and thus is the reading position itself.
    bytes = bytes.subspan(count);
    return count;
}

OPJ_OFF_T Skip(OPJ_OFF_T count, void* data) {
    auto& bytes = *static_cast<std::span<const uint8_t>*>(data);
    if (count < 0 || size_t(count) > bytes.size())
        return -1;
    bytes = bytes.subspan(size_t(count));
    return count;
}

OPJ_SIZE_T Write(void* buffer, OPJ_SIZE_T count, void* data) {
    auto& bytes = *static_cast<std::vector<uint8_t>*>(data);
    const auto* const first = static_cast<const uint8_t*>(buffer);
    bytes.insert(bytes.end(), first, first + count);
    return count;
}

} // namespace

void CodecErrors::ListenTo(opj_codec_t* codec) {
    // Only collects, as an exception must not pass through the library's C code. The lock is there
    // because the codec's worker threads may report too.
    const auto keep = [](const char* text, void* data) {
        auto& errors = *static_cast<CodecErrors*>(data);
        const std::scoped_lock lock(errors.mMutex);
        errors.mText += text;
    };
    opj_set_error_handler(codec, keep, this);
    opj_set_warning_handler(
        codec, [](const char* text, void*) { ReportWarning(text); }, nullptr);
}

void CodecErrors::Report(const char* otherwise) const {
    std::string text;
    {
        // The text is copied so that the handler runs without the lock.
        const std::scoped_lock lock(mMutex);
        text = mText;
    }
    ReportError(text.empty() ? otherwise : text);
}

void SetThreads(opj_codec_t* codec, int threads, uint64_t pixels) {
    constexpr uint64_t kWorthThreads = 256 * 256;
    // Images below 65536 pixels, such as 255 x 256, stay on the calling thread.
    if (threads > 1 && pixels >= kWorthThreads)
        opj_codec_set_threads(codec, threads);
}

StreamOwner ReadFrom(std::span<const uint8_t>& bytes) {
    StreamOwner stream(opj_stream_create(kStreamBuffer, OPJ_TRUE));
    // Hands over the address of the span, not a copy. Without a function to free it, the caller
    // remains its owner.
    opj_stream_set_user_data(stream.get(), &bytes, nullptr);
    opj_stream_set_user_data_length(stream.get(), bytes.size());
    opj_stream_set_read_function(stream.get(), Read);
    opj_stream_set_skip_function(stream.get(), Skip);
    return stream;
}

StreamOwner WriteTo(std::vector<uint8_t>& bytes) {
    StreamOwner stream(opj_stream_create(kStreamBuffer, OPJ_FALSE));
    opj_stream_set_user_data(stream.get(), &bytes, nullptr);
    opj_stream_set_write_function(stream.get(), Write);
    return stream;
}

} // namespace kdu_core
