#include "Wendrix/EncoderManager.h"

#include <quoncore/neverdestroyed.h>
#include <quoncore/threads.h>

#include <list>
#include <mutex>
#include <utility>

namespace Wendrix {

using quoncore::classref::InterfaceRef;

namespace {

struct ManagerState {
    quoncore::threads::RecursiveMutex mutex;
    std::list<std::shared_ptr<Encoder>, quoncore::allocator::STLAllocator<std::shared_ptr<Encoder>>>
        encoders;
    InterfaceRef<EncoderManager> current;
    InterfaceRef<EncoderManager> created; // once a process; Terminate only drops the current one
};

ManagerState& State() {
    static quoncore::NeverDestroyed<ManagerState> state;
    return *state;
}

} // namespace

int32_t Encoder::Initialize() {
    return 0;
}
int32_t Encoder::Terminate() {
    return 0;
}
HwAccCodecType EncoderH264::GetCodecType() {
    return HwAccCodecType::H264;
}
HwAccCodecType EncoderHEVC::GetCodecType() {
    return HwAccCodecType::HEVC;
}

EncoderManager::EncoderManager() = default;
EncoderManager::~EncoderManager() = default;

void* EncoderManager::QueryInterface(std::string_view interfaceName) {
    return interfaceName == kInterfaceName ? this : nullptr;
}

InterfaceRef<EncoderManager> EncoderManager::Instance() {
    ManagerState& state = State();
    const std::scoped_lock lock(state.mutex);
    if (!state.created) {
        const auto manager = quoncore::allocator::MakeShared<EncoderManager>();
        quoncore::classref::ClassWatcher::AddObject(manager);
        state.created = manager;
    }
    if (!state.current)
        state.current = state.created;
    return state.current;
}

void EncoderManager::Initialize() {}

void EncoderManager::RegisterEncoder(std::shared_ptr<Encoder> encoder) {
    if (!encoder || encoder->Initialize() < 0)
        return;
    ManagerState& state = State();
    const std::scoped_lock lock(state.mutex);
    state.encoders.push_back(std::move(encoder));
}

std::shared_ptr<Encoder> EncoderManager::GetEncoder(CodecVendor vendor, HwAccCodecType codec) {
    ManagerState& state = State();
    const std::scoped_lock lock(state.mutex);
    for (const std::shared_ptr<Encoder>& encoder : state.encoders)
        if (encoder->GetCodecType() == codec && encoder->IsAvailable() &&
            encoder->GetVendor() == vendor)
            return encoder;
    return nullptr;
}

void EncoderManager::Terminate() {
    ManagerState& state = State();
    const std::scoped_lock lock(state.mutex);
    for (const std::shared_ptr<Encoder>& encoder : state.encoders)
        encoder->Terminate();
    state.encoders.clear();
    state.current.Reset();
}

void EncoderManager::DeleteInstance() {
    ManagerState& state = State();
    const std::scoped_lock lock(state.mutex);
    if (state.current)
        Terminate();
}

} // namespace Wendrix
