// A host's later sessions find the hardware that is there then, whatever the first one found.
#include "KindTest.h"

#include <Dravik/SoftwareDevice.h>
#include <Samples/Coding.h>
#include <Samples/DirectDecoder.h>
#include <Samples/MovingPicture.h>
#include <Wendrix/Wendrix.h>

#include <optional>

using namespace Wendrix;
using Samples::Kind;

namespace {

constexpr double kLeastPSNR = 30;

// The film is 322 x 178 unless the kind asks for more. Half of each side is odd, 161 and 89, which
// tries the edges of subsampled chroma.
std::vector<Picture> DrawFilmFor(const Kind& kind) {
    return Samples::DrawFilm(2, std::max(322, kind.leastWidth), std::max(178, kind.leastHeight));
}

// The check of the sizes leaves this function when it fails, so the loop never indexes past the
// shorter film; the calling test goes on.
void ExpectFilm(const std::vector<Picture>& pictures, const std::vector<Picture>& film) {
    ASSERT_EQ(pictures.size(), film.size());
    for (size_t i = 0; i < film.size(); ++i)
        EXPECT_GT(Samples::PSNR(pictures[i].ConvertedTo(film[i].Format()), film[i]), kLeastPSNR)
            << i;
}

// Of cameras, and of vendors; NvidiaMachinesTest has NVIDIA's.
std::vector<Kind> KindsThatUseHardware() {
    std::vector<Kind> kinds = Samples::Kinds();
    // What stays are kinds of other vendors than NVIDIA that need hardware or whose writer is the
    // simulated camera. The view makes == compare the text and not the pointers.
    std::erase_if(kinds, [](const Kind& kind) {
        const bool isCameras = std::string_view(kind.writer) == Samples::kSimulatedCamera;
        return kind.vendor == CodecVendor::NVIDIA || !(kind.NeedsHardware() || isCameras);
    });
    return kinds;
}

class SecondSession : public testing::Test {
protected:
    void Begin() {
        mSession.reset();
        mSession.emplace(Session::HostSession::Settings{.terminateLibrary = Terminate});
    }
    // The old session ends before its hardware goes, and the new one begins only when the new
    // hardware is there.
    void BeginOnNewHardware() {
        mSession.reset();
        // Without this, the assignment would install the new hardware while the old was still
        // there, since the right side is evaluated first.
        mHardware.clear();
        mHardware = Samples::InstallHardware();
        Begin();
    }

    // Declared before mSession, so that it is destroyed after it: the last session also ends while
    // its hardware exists.
    std::vector<Samples::InstalledHardware> mHardware;
    std::optional<Session::HostSession> mSession;
};

class SecondSessionOfCodecs : public SecondSession, public testing::WithParamInterface<Kind> {};

} // namespace

TEST_P(SecondSessionOfCodecs, DecodesOnNewHardware) {
    const Kind& kind = GetParam();
    const std::vector<Picture> film = DrawFilmFor(kind);
    Begin();
    std::shared_ptr<DecompressorBase> decompressor;
    // Asks the factory for a decompressor before any hardware is installed, so that whatever it
    // finds out now could mislead the later sessions. The answer itself doesn't matter.
    CodecFactory::MakeDecompressor(kind.type, decompressor, kind.vendor);
    const Samples::Stream stream = kind.make(film);
    if (!kind.NeedsHardware())
        ExpectFilm(Samples::Decompress(kind, stream).pictures, film);
    // Lets go of the decompressor within the session that made it, before BeginOnNewHardware ends
    // that session.
    decompressor.reset();

    for (const char* when : {"the first", "the next"}) {
        SCOPED_TRACE(when);
        BeginOnNewHardware();
        ExpectFilm(Samples::Decompress(kind, stream).pictures, film);
        if (kind.makeResident)
            ExpectFilm(Samples::ConvertResidentFrames(kind, stream, film.front().Format()).pictures,
                       film);
    }
}

INSTANTIATE_TEST_SUITE_P(, SecondSessionOfCodecs, testing::ValuesIn(KindsThatUseHardware()),
                         KindTestName);

TEST_F(SecondSession, HasDecodersOfItsOwn) {
    const std::vector<Picture> film = Samples::DrawFilm(2, 322, 178);
    Begin();
    // While this device is registered the list must be empty; it is unregistered before the loop
    // installs hardware that does have decoders.
    const auto withoutDriver = Dravik::SoftwareDevice::Register({});
    EXPECT_TRUE(Samples::DirectDecoders().empty());
    withoutDriver->Unregister();

    for (const char* when : {"the first", "the next"}) {
        SCOPED_TRACE(when);
        BeginOnNewHardware();
        const std::vector<Samples::DirectDecoder> decoders = Samples::DirectDecoders();
        EXPECT_FALSE(decoders.empty());
        for (const Samples::DirectDecoder& decoder : decoders)
            ExpectFilm(decoder.decode(film).pictures, film);
    }
}
