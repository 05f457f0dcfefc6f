#include "Samples/Exporting.h"

#include <Pelmora/Pelmora.h>

#include <algorithm>
#include <cmath>
#include <numbers>

namespace Samples {

using namespace Wendrix;

namespace {

// Hands over the sound up to a time, buffer by buffer.
class SoundPusher {
public:
    SoundPusher(H26xCodec& session, const Sound& sound, size_t bufferSize)
        : mSession(session), mSound(sound), mBufferSize(bufferSize) {}

    int32_t PushUpTo(double share) {
        const auto end = size_t(share * double(mSound.size()));
        while (mPushed < end && mBufferSize > 0) {
            const size_t size = std::min(mBufferSize, mSound.size() - mPushed);
            if (const int32_t result = mSession.PushAudioBuffer(
                    reinterpret_cast<const char*>(&mSound[mPushed]), size * sizeof(float)))
                return result;
            mPushed += size;
        }
        return kExport_Success;
    }

private:
    H26xCodec& mSession;
    const Sound& mSound;
    const size_t mBufferSize; // floats
    size_t mPushed = 0;
};

int32_t RunPass(H26xCodec& session, const FilmSource& film, SoundPusher* sound) {
    const auto format = Pelmora::SDKToMorlundPixelFormat(session.FinalPixelFormat());
    for (int frame = 0; frame < film.frames; ++frame) {
        Picture picture = film.draw(frame);
        if (picture.Format() != format)
            picture = picture.ConvertedTo(format);
        if (const int32_t result = PushFrame(session, picture))
            return result;
        if (const int32_t result = sound ? sound->PushUpTo((frame + 1.0) / film.frames) : 0)
            return result;
    }
    return kExport_Success;
}

} // namespace

Sound MakeTone(double seconds, int sampleRate, int channels) {
    Sound sound(size_t(seconds * sampleRate) * size_t(channels));
    for (size_t i = 0; i < sound.size(); ++i)
        sound[i] =
            0.2f *
            float(std::sin(2 * std::numbers::pi * 440 * double(i / size_t(channels)) / sampleRate));
    return sound;
}

int32_t PushFrame(H26xCodec& session, const Picture& frame) {
    int32_t result = session.PushVideoFrameKPix(frame.Handle());
    if (result == kExport_NotThisWay)
        result = session.PushVideoFrameKPixWithRepeatCount(frame.Handle(), 1);
    if (result == kExport_NotThisWay)
        result = session.PushVideoFrame(reinterpret_cast<const char*>(frame.Row(0)),
                                        frame.RowStep(), frame.Width(), frame.Height());
    return result;
}

int32_t Export(H26xCodec& session, const H26xSettings& settings, const FilmSource& film,
               const Sound& sound, int channels) {
    if (!session.Init(settings))
        return kExport_Failed;
    SoundPusher pusher(session, sound, settings.mAudioSamplesPerBuffer * size_t(channels));
    if (!settings.mEncodeVideo)
        return session.Finish(pusher.PushUpTo(1));
    int32_t result = kExport_Success;
    for (int32_t pass = 0; pass < session.DesiredVideoPasses() && result == 0; ++pass) {
        const bool isLast = pass + 1 == session.DesiredVideoPasses();
        result = session.StartVideoPass(pass);
        if (result == kExport_Success)
            result = RunPass(session, film, isLast ? &pusher : nullptr);
    }
    return session.Finish(result);
}

} // namespace Samples
