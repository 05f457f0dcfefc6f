#include "EncodeSession.h"

#include "StreamSettings.h"

namespace NvidiaVideoSDK {

using FFmpegBridge::VideoCodec;

namespace {

// As keys of the maps, so that no address of the program's is followed before it is known.
template<typename Map>
auto* Find(Map& map, void* key) {
    const auto found = map.find(key);
    return found != map.end() ? &found->second : nullptr;
}

template<typename Map, typename Value>
void* Keep(Map& map, Value value) {
    void* const key = value.get();
    map.emplace(key, std::move(value));
    return key;
}

NVENCSTATUS AnswerIf(bool isDone, NVENCSTATUS failure) {
    return isDone ? NV_ENC_SUCCESS : failure;
}

FFmpegBridge::PictureView ViewSurface(const NV_ENC_REGISTER_RESOURCE& resource) {
    FFmpegBridge::BasicPicture<const uint8_t> view;
    view.format = resource.bufferFormat == NV_ENC_BUFFER_FORMAT_NV12 ? FFmpegBridge::kNV12
                                                                     : FFmpegBridge::kP010;
    view.width = int(resource.width);
    view.height = int(resource.height);
    const auto* const luma = static_cast<const uint8_t*>(resource.resourceToRegister);
    view.planes = {luma, luma + size_t(resource.pitch) * resource.height};
    view.rowSteps = {ptrdiff_t(resource.pitch), ptrdiff_t(resource.pitch)};
    return view;
}

} // namespace

NVENCSTATUS EncodeSession::GetCaps(const NV_ENC_GUID& codec, NV_ENC_CAPS caps, int& value) const {
    constexpr int kSmallestSide = 32, kLargestH264 = 4096, kLargestHEVC = 8192;
    const auto known = FindCodec(codec);
    if (!known)
        return NV_ENC_ERR_INVALID_PARAM;
    const bool isH264 = *known == VideoCodec::H264;
    switch (caps) {
    case NV_ENC_CAPS_WIDTH_MIN:
    case NV_ENC_CAPS_HEIGHT_MIN:
        value = kSmallestSide;
        return NV_ENC_SUCCESS;
    case NV_ENC_CAPS_WIDTH_MAX:
    case NV_ENC_CAPS_HEIGHT_MAX:
        value = isH264 ? kLargestH264 : kLargestHEVC;
        return NV_ENC_SUCCESS;
    case NV_ENC_CAPS_LEVEL_MIN:
        value = isH264 ? 10 : 30;
        return NV_ENC_SUCCESS;
    case NV_ENC_CAPS_LEVEL_MAX:
        value = isH264 ? 62 : 186;
        return NV_ENC_SUCCESS;
    case NV_ENC_CAPS_SUPPORT_10BIT_ENCODE:
        value = !isH264 || mDriver == DriverGeneration::V13;
        return NV_ENC_SUCCESS;
    }
    return NV_ENC_ERR_INVALID_PARAM;
}

NVENCSTATUS EncodeSession::Initialize(const NV_ENC_INITIALIZE_PARAMS& parameters) {
    if (mSettings)
        return NV_ENC_ERR_INVALID_CALL;
    if (!parameters.encodeConfig)
        return NV_ENC_ERR_INVALID_PTR;
    if (parameters.encodeConfig->version != mVersions.config)
        return NV_ENC_ERR_INVALID_VERSION;
    mSettings = ToVideoSettings(parameters, mVersions);
    return AnswerIf(mSettings.has_value(), NV_ENC_ERR_UNSUPPORTED_PARAM);
}

NVENCSTATUS EncodeSession::RegisterEvent(void* event) {
    return AnswerIf(mEvents.Register(event), NV_ENC_ERR_INVALID_EVENT);
}

NVENCSTATUS EncodeSession::UnregisterEvent(void* event) {
    return AnswerIf(mEvents.Unregister(event), NV_ENC_ERR_INVALID_EVENT);
}

NVENCSTATUS EncodeSession::CreateBuffer(void*& buffer) {
    if (!mSettings)
        return NV_ENC_ERR_ENCODER_NOT_INITIALIZED;
    buffer = Keep(mBuffers, std::make_shared<BitstreamBuffer>());
    return NV_ENC_SUCCESS;
}

NVENCSTATUS EncodeSession::DestroyBuffer(void* buffer) {
    return AnswerIf(mBuffers.erase(buffer) > 0, NV_ENC_ERR_INVALID_PARAM);
}

// The depth of H.264 shows here for the first time.
NVENCSTATUS EncodeSession::StartWorker(NV_ENC_BUFFER_FORMAT format) {
    const int bits = format == NV_ENC_BUFFER_FORMAT_NV12 ? 8 : 10;
    if (mSettings->codec == VideoCodec::H264) {
        if (bits != 8 && mDriver == DriverGeneration::V12)
            return NV_ENC_ERR_UNSUPPORTED_PARAM;
        mSettings->bits = bits;
    }
    if (mSettings->bits != bits)
        return NV_ENC_ERR_INVALID_PARAM;
    mWorker = EncodeWorker::Start(*mSettings, mEvents);
    return AnswerIf(mWorker != nullptr, NV_ENC_ERR_UNSUPPORTED_PARAM);
}

NVENCSTATUS EncodeSession::RegisterSurface(NV_ENC_REGISTER_RESOURCE& resource) {
    if (!mSettings)
        return NV_ENC_ERR_ENCODER_NOT_INITIALIZED;
    const bool isNV12 = resource.bufferFormat == NV_ENC_BUFFER_FORMAT_NV12;
    if ((!isNV12 && resource.bufferFormat != NV_ENC_BUFFER_FORMAT_YUV420_10BIT) ||
        resource.resourceType != NV_ENC_INPUT_RESOURCE_TYPE_CUDADEVICEPTR ||
        resource.bufferUsage != NV_ENC_INPUT_IMAGE || !resource.resourceToRegister ||
        resource.width != uint32_t(mSettings->width) ||
        resource.height != uint32_t(mSettings->height) ||
        resource.pitch < uint64_t(resource.width) * (isNV12 ? 1 : 2))
        return NV_ENC_ERR_INVALID_PARAM;
    if (!mWorker)
        if (const NVENCSTATUS status = StartWorker(resource.bufferFormat); status != NV_ENC_SUCCESS)
            return status;
    auto surface = std::make_unique<Surface>();
    surface->view = ViewSurface(resource);
    surface->format = resource.bufferFormat;
    resource.registeredResource = Keep(mSurfaces, std::move(surface));
    return NV_ENC_SUCCESS;
}

NVENCSTATUS EncodeSession::UnregisterSurface(void* surface) {
    for (const auto& [key, mapped] : mMapped)
        if (&mapped->surface == surface)
            return NV_ENC_ERR_INVALID_CALL;
    return AnswerIf(mSurfaces.erase(surface) > 0, NV_ENC_ERR_INVALID_PARAM);
}

NVENCSTATUS EncodeSession::Map(NV_ENC_MAP_INPUT_RESOURCE& resource) {
    const auto* const surface = Find(mSurfaces, resource.registeredResource);
    if (!surface)
        return NV_ENC_ERR_MAP_FAILED;
    resource.mappedResource =
        Keep(mMapped, std::unique_ptr<MappedSurface>(new MappedSurface{.surface = **surface}));
    return NV_ENC_SUCCESS;
}

NVENCSTATUS EncodeSession::Unmap(void* mapped) {
    return AnswerIf(mMapped.erase(mapped) > 0, NV_ENC_ERR_INVALID_PARAM);
}

NVENCSTATUS EncodeSession::Encode(const NV_ENC_PIC_PARAMS& picture) {
    if (!mWorker)
        return NV_ENC_ERR_ENCODER_NOT_INITIALIZED;
    if (picture.completionEvent && !mEvents.Has(picture.completionEvent))
        return NV_ENC_ERR_INVALID_EVENT;
    if (picture.encodePicFlags & NV_ENC_PIC_FLAG_EOS) {
        mPicturesTaken = 0;
        mWorker->Take({.completionEvent = picture.completionEvent});
        return NV_ENC_SUCCESS;
    }
    const auto* const input = Find(mMapped, picture.inputBuffer);
    const auto* const output = Find(mBuffers, picture.outputBitstream);
    if (!input || !output || (*input)->surface.format != picture.bufferFmt ||
        picture.inputWidth != uint32_t(mSettings->width) ||
        picture.inputHeight != uint32_t(mSettings->height) ||
        picture.pictureStruct != NV_ENC_PIC_STRUCT_FRAME)
        return NV_ENC_ERR_INVALID_PARAM;
    (*output)->Expect();
    mWorker->Take({(*input)->surface.view, *output, picture.completionEvent});
    return mWorker->IsHeldBack(mPicturesTaken++) ? NV_ENC_ERR_NEED_MORE_INPUT : NV_ENC_SUCCESS;
}

NVENCSTATUS EncodeSession::Lock(NV_ENC_LOCK_BITSTREAM& lock) {
    const auto* const buffer = Find(mBuffers, lock.outputBitstream);
    if (!buffer)
        return NV_ENC_ERR_INVALID_PARAM;
    switch ((*buffer)->Wait(!lock.doNotWait)) {
    case BitstreamBuffer::State::Filled:
        break;
    case BitstreamBuffer::State::Lost:
        return NV_ENC_ERR_GENERIC;
    case BitstreamBuffer::State::Empty:
    case BitstreamBuffer::State::Expected:
        return NV_ENC_ERR_INVALID_CALL;
    }
    const auto bytes = (*buffer)->Bytes();
    lock.bitstreamBufferPtr = bytes.data();
    lock.bitstreamSizeInBytes = uint32_t(bytes.size());
    return NV_ENC_SUCCESS;
}

NVENCSTATUS EncodeSession::Unlock(void* buffer) {
    return AnswerIf(mBuffers.contains(buffer), NV_ENC_ERR_INVALID_PARAM);
}

} // namespace NvidiaVideoSDK
