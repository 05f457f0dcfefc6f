#include "StatisticsStream.h"

#include <FFmpegBridge/VideoEncoder.h>
#include <quoncore/string.h>

#include <filesystem>
#include <new>

namespace MainConceptSDK {

StatisticsStream::~StatisticsStream() {
    FFmpegBridge::RemoveStatistics(mFile);
}

bool StatisticsStream::HasNotes() const {
    return std::filesystem::exists(mFile);
}

const StatisticsStream* FindStatistics(const mc_option* options) {
    for (; options && options->id != 0; ++options)
        if (options->id == kOptionStatistics)
            return dynamic_cast<const StatisticsStream*>(static_cast<bufstream*>(options->value));
    return nullptr;
}

// Programs hand over the path of the stream itself.
bufstream* OpenStatistics(std::u16string_view path) try {
    if (Calls::Enter("OpenStatistics"))
        return nullptr;
    return new StatisticsStream(quoncore::string::UTF16ToUTF8(path) + ".statistics");
} catch (const std::bad_alloc&) {
    return nullptr;
}

} // namespace MainConceptSDK
