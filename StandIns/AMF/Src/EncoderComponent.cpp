/*
 * Puts an encode session behind the AMF component interface. Init and ReInit turn the current
 * properties into a plan and open a session from it; SubmitInput, QueryOutput and Drain pass their
 * calls on to that session, and Terminate drops it. Once past Enter, all but Init and Terminate
 * answer AMF_WRONG_STATE without a session, and Init does so when there is one. Threads share the
 * session pointer: each call copies it under the mutex, then works on its copy without the lock.
 */
#include "EncoderComponent.h"

#include "ComponentBase.h"
#include "EncoderProperties.h"
#include "EncodeSession.h"

namespace AMFRuntime {

using namespace FFmpegBridge;

namespace {

// Either side of an H.264 picture may reach 4096 and of an HEVC one 8192, so 7680x4320 is for HEVC
// only.
SizeRange RangeOf(VideoCodec codec) {
    const int32_t largest = codec == VideoCodec::H264 ? 4096 : 8192;
    return {{16, 16}, {largest, largest}};
}

class EncoderComponent final : public ComponentBase {
public:
    EncoderComponent(AMFRef<AMFContext> context, VideoCodec codec)
        : ComponentBase("Encoder", RangeOf(codec), DescribeEncoder(codec)),
          mContext(std::move(context)), mCodec(codec) {}

    AMFResult Init(AMFSurfaceFormat format, int32_t width, int32_t height) override;
    AMFResult ReInit(int32_t width, int32_t height) override;
    AMFResult Terminate() override;
    AMFResult Drain() override;
    AMFResult SubmitInput(AMFData* data) override;
    AMFResult QueryOutput(AMFData** data) override;

private:
    using SessionPointer = std::shared_ptr<EncodeSession>; // whoever calls one keeps it meanwhile

    SessionPointer Session();
    AMFResult Begin(AMFSurfaceFormat format, int32_t width, int32_t height);
    void Replace(SessionPointer session);

    Calls::Alive mAlive{"AMF encoder"};
    const AMFRef<AMFContext> mContext;
    const VideoCodec mCodec;

    std::mutex mMutex; // guards the pointer
    SessionPointer mSession;
};

EncoderComponent::SessionPointer EncoderComponent::Session() {
    const std::lock_guard lock(mMutex);
    return mSession;
}

// The former one ends without the lock.
void EncoderComponent::Replace(SessionPointer session) {
    const std::lock_guard lock(mMutex);
    // The parameter leaves with the old session and is destroyed after the lock guard, so a
    // session that takes long to end doesn't block others who want the pointer.
    mSession.swap(session);
}

AMFResult EncoderComponent::Init(AMFSurfaceFormat format, int32_t width, int32_t height) {
    if (const auto answer = Enter("Init"))
        return *answer;
    return Session() ? AMF_WRONG_STATE : Begin(format, width, height);
}

AMFResult EncoderComponent::ReInit(int32_t width, int32_t height) {
    if (const auto answer = Enter("ReInit"))
        return *answer;
    const SessionPointer session = Session();
    // The input format stays that of the running session. Properties that meanwhile went from 8 to
    // 10 bits therefore end in AMF_NOT_SUPPORTED.
    return session ? Begin(session->Input(), width, height) : AMF_WRONG_STATE;
}

AMFResult EncoderComponent::Begin(AMFSurfaceFormat format, int32_t width, int32_t height) {
    auto plan = PlanStream(mCodec, mProperties);
    if (!plan || !mSizes.Holds(width, height))
        return AMF_INVALID_ARGUMENT;
    plan->settings.width = width;
    plan->settings.height = height;
    // The surface format has to match the bit depth: NV12 for 8 bits, P010 for more.
    SessionPointer session = format == plan->Input() ? EncodeSession::Open(*plan) : nullptr;
    if (!session)
        return AMF_NOT_SUPPORTED;
    // Reached on success only, so a failed ReInit leaves the former session in place.
    Replace(std::move(session));
    return AMF_OK;
}

AMFResult EncoderComponent::Terminate() {
    if (const auto answer = Enter("Terminate"))
        return *answer;
    Replace(nullptr);
    return AMF_OK;
}

AMFResult EncoderComponent::Drain() {
    if (const auto answer = Enter("Drain"))
        return *answer;
    const SessionPointer session = Session();
    return session ? session->Drain() : AMF_WRONG_STATE;
}

AMFResult EncoderComponent::SubmitInput(AMFData* data) {
    if (const auto answer = Enter("SubmitInput"))
        return *answer;
    const SessionPointer session = Session();
    if (!session)
        return AMF_WRONG_STATE;
    // Surface answers to an id of its own, which is how the runtime's surfaces are told from other
    // data.
    auto frame = AMFRef<AMFData>(data).As<Surface>();
    return frame ? session->Submit(std::move(frame)) : AMF_INVALID_ARGUMENT;
}

AMFResult EncoderComponent::QueryOutput(AMFData** data) {
    *data = nullptr;
    if (const auto answer = Enter("QueryOutput"))
        return *answer;
    const SessionPointer session = Session();
    return session ? session->Query(data) : AMF_WRONG_STATE;
}

} // namespace

AMFRef<AMFComponent> MakeEncoderComponent(AMFRef<AMFContext> context, VideoCodec codec) {
    return Make<EncoderComponent>(std::move(context), codec);
}

} // namespace AMFRuntime
