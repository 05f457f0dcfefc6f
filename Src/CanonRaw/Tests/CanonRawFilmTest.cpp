// A film with edges: through the camera and back. The codec keeps the SDK until the process ends.
#include "CodecTest.h"

#include <OwnProcess.h>
#include <Samples/Coding.h>
#include <Samples/MovingPicture.h>

using CanonRawFilm = CodecTest;

TEST_F(CanonRawFilm, LooksLikeTheOriginal) {
    RunInOwnProcess([] {
        const std::vector<Picture> film = Samples::DrawFilm(1, 1920, 1080);
        for (const Samples::Kind& kind : Samples::KindsOf(Wendrix::CodecType::CanonRaw)) {
            const Samples::DecodedFilm decoded = Samples::Decompress(kind, kind.make(film));
            ASSERT_EQ(decoded.pictures.size(), film.size());
            for (size_t i = 0; i < film.size(); ++i)
                EXPECT_GE(Samples::PSNR(
                              decoded.pictures[i].ConvertedTo(quonmediatypes::kPixelFormat_bgra),
                              film[i]),
                          44)
                    << kind.name;
        }
    });
}
