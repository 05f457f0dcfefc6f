#include "NvidiaVideoSDK/EncodeLibrary.h"

#include "EncodeSession.h"
#include "StreamSettings.h"

#include <new>

namespace NvidiaVideoSDK {

namespace {

// How every entry of a session begins: it is counted, and knows no other generation's structures.
template<typename Record, typename Operation>
NVENCSTATUS Enter(const char* entry, void* encoder, Record* record,
                  uint32_t NV_ENC_VERSIONS::*version, const Operation& operation) {
    if (const auto failure = Calls::Enter(entry, NV_ENC_ERR_GENERIC))
        return NVENCSTATUS(*failure);
    if (!encoder || !record)
        return NV_ENC_ERR_INVALID_PTR;
    auto& session = *static_cast<EncodeSession*>(encoder);
    if (record->version != session.Versions().*version)
        return NV_ENC_ERR_INVALID_VERSION;
    try {
        return operation(session);
    } catch (const std::bad_alloc&) {
        return NV_ENC_ERR_OUT_OF_MEMORY;
    }
}

// For entries that take a handle alone.
NVENCSTATUS EnterWith(const char* entry, void* encoder, void* handle,
                      NVENCSTATUS (EncodeSession::*operation)(void*)) {
    if (const auto failure = Calls::Enter(entry, NV_ENC_ERR_GENERIC))
        return NVENCSTATUS(*failure);
    if (!encoder || !handle)
        return NV_ENC_ERR_INVALID_PTR;
    return (static_cast<EncodeSession*>(encoder)->*operation)(handle);
}

// Null when the driver is older than the program.
const NV_ENC_VERSIONS* FindVersions(DriverGeneration driver, uint32_t NV_ENC_VERSIONS::*word,
                                    uint32_t version) {
    if (version == NV_ENC_VERSIONS_12.*word)
        return &NV_ENC_VERSIONS_12;
    if (driver == DriverGeneration::V13 && version == NV_ENC_VERSIONS_13.*word)
        return &NV_ENC_VERSIONS_13;
    return nullptr;
}

template<DriverGeneration kDriver>
NVENCSTATUS OpenEncodeSessionEx(NV_ENC_OPEN_ENCODE_SESSION_EX_PARAMS* parameters, void** encoder) {
    if (const auto failure = Calls::Enter("nvEncOpenEncodeSessionEx", NV_ENC_ERR_GENERIC))
        return NVENCSTATUS(*failure);
    if (!parameters || !encoder)
        return NV_ENC_ERR_INVALID_PTR;
    const auto* const versions =
        FindVersions(kDriver, &NV_ENC_VERSIONS::api, parameters->apiVersion);
    if (!versions || parameters->version != versions->openSession)
        return NV_ENC_ERR_INVALID_VERSION;
    if (parameters->deviceType != NV_ENC_DEVICE_TYPE_CUDA || !parameters->device)
        return NV_ENC_ERR_INVALID_DEVICE;
    *encoder = new (std::nothrow) EncodeSession(kDriver, *versions);
    return *encoder ? NV_ENC_SUCCESS : NV_ENC_ERR_OUT_OF_MEMORY;
}

NVENCSTATUS GetEncodeCaps(void* encoder, NV_ENC_GUID codec, NV_ENC_CAPS_PARAM* query, int* value) {
    return Enter("nvEncGetEncodeCaps", encoder, query, &NV_ENC_VERSIONS::caps,
                 [&](EncodeSession& session) {
                     return value ? session.GetCaps(codec, query->capsToQuery, *value)
                                  : NV_ENC_ERR_INVALID_PTR;
                 });
}

NVENCSTATUS GetEncodePresetConfig(void* encoder, NV_ENC_GUID codec, NV_ENC_GUID preset,
                                  NV_ENC_PRESET_CONFIG* config) {
    return Enter("nvEncGetEncodePresetConfig", encoder, config, &NV_ENC_VERSIONS::presetConfig,
                 [&](EncodeSession& session) {
                     const uint32_t version = session.Versions().config;
                     if (config->presetCfg.version != version)
                         return NV_ENC_ERR_INVALID_VERSION;
                     const auto found = MakePreset(preset);
                     if (!found || !FindCodec(codec))
                         return NV_ENC_ERR_UNSUPPORTED_PARAM;
                     config->presetCfg = *found;
                     config->presetCfg.version = version;
                     return NV_ENC_SUCCESS;
                 });
}

NVENCSTATUS InitializeEncoder(void* encoder, NV_ENC_INITIALIZE_PARAMS* parameters) {
    return Enter("nvEncInitializeEncoder", encoder, parameters, &NV_ENC_VERSIONS::initialize,
                 [&](EncodeSession& session) { return session.Initialize(*parameters); });
}

NVENCSTATUS DestroyEncoder(void* encoder) {
    if (const auto failure = Calls::Enter("nvEncDestroyEncoder", NV_ENC_ERR_GENERIC))
        return NVENCSTATUS(*failure);
    if (!encoder)
        return NV_ENC_ERR_INVALID_PTR;
    delete static_cast<EncodeSession*>(encoder);
    return NV_ENC_SUCCESS;
}

NVENCSTATUS RegisterAsyncEvent(void* encoder, NV_ENC_EVENT_PARAMS* event) {
    return Enter(
        "nvEncRegisterAsyncEvent", encoder, event, &NV_ENC_VERSIONS::event,
        [&](EncodeSession& session) { return session.RegisterEvent(event->completionEvent); });
}

NVENCSTATUS UnregisterAsyncEvent(void* encoder, NV_ENC_EVENT_PARAMS* event) {
    return Enter(
        "nvEncUnregisterAsyncEvent", encoder, event, &NV_ENC_VERSIONS::event,
        [&](EncodeSession& session) { return session.UnregisterEvent(event->completionEvent); });
}

NVENCSTATUS CreateBitstreamBuffer(void* encoder, NV_ENC_CREATE_BITSTREAM_BUFFER* buffer) {
    return Enter(
        "nvEncCreateBitstreamBuffer", encoder, buffer, &NV_ENC_VERSIONS::createBitstream,
        [&](EncodeSession& session) { return session.CreateBuffer(buffer->bitstreamBuffer); });
}

NVENCSTATUS DestroyBitstreamBuffer(void* encoder, void* buffer) {
    return EnterWith("nvEncDestroyBitstreamBuffer", encoder, buffer, &EncodeSession::DestroyBuffer);
}

NVENCSTATUS RegisterResource(void* encoder, NV_ENC_REGISTER_RESOURCE* resource) {
    return Enter("nvEncRegisterResource", encoder, resource, &NV_ENC_VERSIONS::registerResource,
                 [&](EncodeSession& session) { return session.RegisterSurface(*resource); });
}

NVENCSTATUS UnregisterResource(void* encoder, void* resource) {
    return EnterWith("nvEncUnregisterResource", encoder, resource,
                     &EncodeSession::UnregisterSurface);
}

NVENCSTATUS MapInputResource(void* encoder, NV_ENC_MAP_INPUT_RESOURCE* resource) {
    return Enter("nvEncMapInputResource", encoder, resource, &NV_ENC_VERSIONS::mapInput,
                 [&](EncodeSession& session) { return session.Map(*resource); });
}

NVENCSTATUS UnmapInputResource(void* encoder, void* mapped) {
    return EnterWith("nvEncUnmapInputResource", encoder, mapped, &EncodeSession::Unmap);
}

NVENCSTATUS EncodePicture(void* encoder, NV_ENC_PIC_PARAMS* picture) {
    return Enter("nvEncEncodePicture", encoder, picture, &NV_ENC_VERSIONS::picture,
                 [&](EncodeSession& session) { return session.Encode(*picture); });
}

NVENCSTATUS LockBitstream(void* encoder, NV_ENC_LOCK_BITSTREAM* lock) {
    return Enter("nvEncLockBitstream", encoder, lock, &NV_ENC_VERSIONS::lockBitstream,
                 [&](EncodeSession& session) { return session.Lock(*lock); });
}

NVENCSTATUS UnlockBitstream(void* encoder, void* buffer) {
    return EnterWith("nvEncUnlockBitstream", encoder, buffer, &EncodeSession::Unlock);
}

template<DriverGeneration kDriver>
NVENCSTATUS CreateInstance(NV_ENCODE_API_FUNCTION_LIST* list) {
    if (const auto failure = Calls::Enter("NvEncodeAPICreateInstance", NV_ENC_ERR_GENERIC))
        return NVENCSTATUS(*failure);
    if (!list)
        return NV_ENC_ERR_INVALID_PTR;
    if (!FindVersions(kDriver, &NV_ENC_VERSIONS::functionList, list->version))
        return NV_ENC_ERR_INVALID_VERSION;
    *list = {
        .version = list->version,
        .nvEncOpenEncodeSessionEx = OpenEncodeSessionEx<kDriver>,
        .nvEncGetEncodeCaps = GetEncodeCaps,
        .nvEncGetEncodePresetConfig = GetEncodePresetConfig,
        .nvEncInitializeEncoder = InitializeEncoder,
        .nvEncDestroyEncoder = DestroyEncoder,
        .nvEncRegisterAsyncEvent = RegisterAsyncEvent,
        .nvEncUnregisterAsyncEvent = UnregisterAsyncEvent,
        .nvEncCreateBitstreamBuffer = CreateBitstreamBuffer,
        .nvEncDestroyBitstreamBuffer = DestroyBitstreamBuffer,
        .nvEncRegisterResource = RegisterResource,
        .nvEncUnregisterResource = UnregisterResource,
        .nvEncMapInputResource = MapInputResource,
        .nvEncUnmapInputResource = UnmapInputResource,
        .nvEncEncodePicture = EncodePicture,
        .nvEncLockBitstream = LockBitstream,
        .nvEncUnlockBitstream = UnlockBitstream,
    };
    return NV_ENC_SUCCESS;
}

} // namespace

quoncore::utility::ModuleEntries EncodeLibraryEntries(DriverGeneration driver) {
    NvEncodeAPICreateInstanceFunction* const create = driver == DriverGeneration::V13
                                                          ? CreateInstance<DriverGeneration::V13>
                                                          : CreateInstance<DriverGeneration::V12>;
    return {{"NvEncodeAPICreateInstance", reinterpret_cast<void*>(create)}};
}

} // namespace NvidiaVideoSDK
