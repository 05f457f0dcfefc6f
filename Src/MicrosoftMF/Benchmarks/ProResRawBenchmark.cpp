// Frames of 4096 x 2160 into the host's floats, beside decoder and debayer called directly.
#include <Dravik/ProResRawUtils.h>
#include <MediaFoundation/Platform.h>
#include <MediaFoundation/ProResRaw.h>
#include <Samples/Coding.h>
#include <Samples/MovingPicture.h>
#include <Session/HostSession.h>
#include <SpeedRatio.h>

#include <stdexcept>

using namespace MediaFoundation::ProResRaw;
using namespace Samples;

namespace {

constexpr int kWidth = 4096, kHeight = 2160;

void Check(bool works) {
    if (!works)
        throw std::runtime_error("a transform refuses its work");
}

// As it comes: sample in, sample out.
class Transform final : public Dravik::ProResRawUtils::MFTransform {
public:
    Transform(const GUID& classId, const GUID& input, const GUID& output) {
        Init(classId, input, output, kWidth, kHeight, kWidth, kHeight);
        Check(InitializeSession() && SendStartMessage());
    }

    void EndSession() override {}
    bool Startup() override { return true; }

    COM::Ref<IMFSample> Process(const Frame& frame) {
        Check(SendInput(frame.data(), uint32_t(frame.size())));
        return Fetch();
    }
    COM::Ref<IMFSample> Process(IMFSample& sample) {
        Check(mTransform->ProcessInput(0, &sample, 0) == S_OK);
        return Fetch();
    }

private:
    COM::Ref<IMFSample> Fetch() {
        COM::Ref<IMFSample> sample;
        Dravik::ProResRawUtils::CreateIMFSampleWithMediaBuffer(mOutputBufferSize, sample);
        MediaFoundation::OutputBuffer output{.sample = sample.Get()};
        uint32_t status = 0;
        Check(mTransform->ProcessOutput(0, 1, &output, &status) == S_OK);
        return sample;
    }
};

} // namespace

int main() {
    const Session::HostSession session;
    Check(CoInitializeEx(nullptr, COINIT_MULTITHREADED) >= 0 &&
          MFStartup(MF_VERSION, MFSTARTUP_LITE) == S_OK);
    PrintSpeedHeader("ours", "transforms");
    for (const Kind& kind : KindsOf(Wendrix::CodecType::ProResRAW)) {
        const Stream stream = kind.make(DrawFilm(1, kWidth, kHeight));
        const Frame& frame = stream.frames.front();
        BegunDecompressor decompressor(kind, stream);
        const Picture picture(decompressor.Format(), kWidth, kHeight);
        Transform decoder(kDecoder, kAprn, kBp16), debayer(kDebayer, kBp16, kDeveloped);
        PrintSpeedRatio(
            kind.name.c_str(),
            [&] { Check(decompressor.Decode(frame, picture) == Wendrix::CodecErrorType::None); },
            [&] { debayer.Process(*decoder.Process(frame)); });
    }
}
