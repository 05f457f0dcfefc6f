#include "Framework/CodecUtilities.h"

#include <Dravik/KernelArguments.h>

#include <algorithm>
#include <charconv>
#include <cstring>

namespace Wendrix {

using quoncore::classref::InterfaceRef;

std::string BoolToString(bool value) {
    return value ? "true" : "false";
}

bool IsDebugSwitchEnabled(quoncore::debug::DebugDatabase& database, std::string_view key,
                          const bool& defaultValue) {
    return database.GetEntry(key, BoolToString(defaultValue)) == "true";
}

int GetDebugIntValue(quoncore::debug::DebugDatabase& database, std::string_view key,
                     const int& defaultValue) {
    const std::string text = database.GetEntry(key, std::to_string(defaultValue));
    int value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    return error == std::errc() ? value : 0;
}

InterfaceRef<Morlund::IProperties> GetBackendProperties(InterfaceRef<Morlund::IBackend> backend) {
    return quoncore::classref::Query<Morlund::IProperties>(backend);
}

InterfaceRef<Tarvel::IVideoFrameMemoryAccess>
QueryVideoFrameMemoryAccess(const InterfaceRef<Pelmora::IVideoFrame>& frame) {
    return quoncore::classref::Query<Tarvel::IVideoFrameMemoryAccess>(frame);
}

InterfaceRef<Tarvel::ICompletionEventVideoFrame>
QueryCompletionEventFrame(const InterfaceRef<Pelmora::IVideoFrame>& frame) {
    return quoncore::classref::Query<Tarvel::ICompletionEventVideoFrame>(frame);
}

uint32_t GetBytesPerPixel(quonmediatypes::PixelFormat format) {
    return quonmediatypes::GetBytesPerPixel(format);
}

void SetGPUKernelArgument(std::shared_ptr<Dravik::KernelArguments> arguments, int32_t& status,
                          uint32_t value) {
    if (status >= 0 && arguments)
        status = arguments->Push(&value, sizeof(value), alignof(uint32_t));
}

bool IsNonReferenceH264Frame(const void* data, int size) {
    constexpr int kSmallestFrame = 100;
    constexpr int kLastSearchedOffset = 50;
    constexpr uint8_t kStartCode[4] = {0, 0, 0, 1};
    if (!data || size < kSmallestFrame)
        return false;

    const auto* bytes = static_cast<const uint8_t*>(data);
    const auto unitType = [](uint8_t header) { return header & 0x1F; };
    int type = unitType(bytes[4]);
    int position = 0; // the unit's header stands 4 bytes on
    while (type >= 6 && type <= 10 && position + 6 < size && position < kLastSearchedOffset) {
        position = std::max(position, 3) + 1;
        if (std::memcmp(bytes + position, kStartCode, sizeof(kStartCode)) == 0)
            type = unitType(bytes[position + 4]);
    }
    return type == 1 && position + 6 < size && (bytes[position + 4] & 0x60) == 0;
}

std::ostream& EndLineCRLF(std::ostream& stream) {
    return stream << "\r\n" << std::flush;
}

} // namespace Wendrix
