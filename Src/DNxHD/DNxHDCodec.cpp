#include "DNxHD/DNxHDCodec.h"

#include "DNxHD/DNxHDCompressor.h"
#include "DNxHD/DNxHDDecompressor.h"
#include "Wendrix/CodecFactory.h"

#include <quoncore/config.h>
#include <quoncore/utility.h>

#include <algorithm>
#include <mutex>

namespace Wendrix {

namespace DNxHDCodec {

namespace {

std::mutex gMutex;
int32_t gObjectCount = 0;

} // namespace

void InitializeSDK() {
    const std::scoped_lock lock(gMutex);
    if (++gObjectCount == 1)
        DNX_Initialize(); // when it fails, so does everything that follows
}

void FinalizeSDK() {
    const std::scoped_lock lock(gMutex);
    if (--gObjectCount == 0)
        DNX_Finalize();
}

} // namespace DNxHDCodec

namespace DNxHD {

int32_t CountThreads(int32_t wanted) {
    const auto processors = int32_t(quoncore::utility::CPUCount());
    return wanted > 0 && wanted <= processors ? wanted : std::max(processors / 2, 1);
}

} // namespace DNxHD

namespace {

void RegisterCodecs() {
    CodecFactory::RegisterCompressor(
        CodecType::DNxHD, [] { return quoncore::allocator::MakeShared<DNxHDCompressor>(); });
    CodecFactory::RegisterDecompressor(
        CodecType::DNxHD, [] { return quoncore::allocator::MakeShared<DNxHDDecompressor>(); },
        CodecVendor::Software);
}

const quoncore::config::InitializerRegistrar gRegistrar("Wendrix::DNxHDCodec", 10, RegisterCodecs);

} // namespace

} // namespace Wendrix
