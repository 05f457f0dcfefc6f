// What the JPEG 2000 compressor and decompressor share: the SDK's messages and its codestreams.
#pragma once

#include <Kakadu/Codestream.h>

#include <utility>

namespace Wendrix::Kakadu {

// Trace categories.
inline constexpr char kEncoding[] = "Jpeg2000Encode";
inline constexpr char kDecoding[] = "Jpeg2000Decode";

// Warnings stay silent, and an error becomes a std::exception with its text that leaves the SDK's
// operation. For the whole process; every codec sets the same.
void InstallMessageHandlers();

// Brings the group to this number of workers beside the calling thread, which becomes its owner.
void StartThreadGroup(kdu_core::kdu_thread_env& threads, int workers);

// Destroys the codestream that it holds.
class CodestreamOwner {
public:
    CodestreamOwner() = default;
    CodestreamOwner(CodestreamOwner&& other) noexcept : mHandle(std::exchange(other.mHandle, {})) {}
    CodestreamOwner& operator=(CodestreamOwner&& other) noexcept {
        std::swap(mHandle, other.mHandle);
        return *this;
    }
    ~CodestreamOwner() { mHandle.destroy(); }

    kdu_core::kdu_codestream* operator->() { return &mHandle; }
    const kdu_core::kdu_codestream* operator->() const { return &mHandle; }
    kdu_core::kdu_codestream Get() const { return mHandle; }

private:
    kdu_core::kdu_codestream mHandle;
};

} // namespace Wendrix::Kakadu
