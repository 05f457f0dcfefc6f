#include "FFmpegBridge/DecodingOrder.h"

#include "Film.h"

#include <condition_variable>
#include <mutex>
#include <queue>
#include <thread>

using namespace FFmpegBridge;

namespace {

const char* const kFilms[] = {
    "-c:v libx264 -pix_fmt yuv420p -bf 2 -x264-params slices=4:keyint=12",
    "-c:v libx265 -pix_fmt yuv420p10le -x265-params log-level=none:slices=3:keyint=12",
};

class PictureQueue {
public:
    void Push(std::optional<Picture> picture) {
        const std::lock_guard lock(mMutex);
        mPictures.push(std::move(picture));
        mReady.notify_one();
    }
    std::optional<Picture> Pop() {
        std::unique_lock lock(mMutex);
        mReady.wait(lock, [this] { return !mPictures.empty(); });
        std::optional<Picture> picture = std::move(mPictures.front());
        mPictures.pop();
        return picture;
    }

private:
    std::mutex mMutex;
    std::condition_variable mReady;
    std::queue<std::optional<Picture>> mPictures;
};

// The decoder works on the next samples while another thread still reads the pictures before.
TEST(DecodersThreadsTest, PicturesAreReadWhileOthersAreDecoded) {
    for (const char* const coding : kFilms) {
        const Film film = MakeFilm(coding, "mp4", "", "testsrc2=s=320x192:r=25:d=1");
        auto play = [&] {
            PictureQueue pictures;
            std::thread decoding([&] {
                const auto inOrder = DecodingOrder::Open(
                    {.codec = film.codec, .extradata = film.extradata, .threads = 3}, 3);
                const auto decoder =
                    Decoder::Open({.codec = film.codec, .extradata = film.extradata, .threads = 2});
                std::vector<std::span<const uint8_t>> all;
                for (const FilmSample& sample : film.samples)
                    all.emplace_back(sample.bytes);
                for (size_t at = 0; at < all.size(); ++at) {
                    const FilmSample& sample = film.samples[at];
                    pictures.Push(
                        inOrder->Decode(all[at], sample.time, std::span(all).subspan(at + 1))
                            .picture);
                    decoder->Send(sample.bytes, sample.time);
                    while (std::optional<Picture> picture = decoder->Receive())
                        pictures.Push(std::move(picture));
                }
                decoder->Drain();
                while (std::optional<Picture> picture = decoder->Receive())
                    pictures.Push(std::move(picture));
                pictures.Push(std::nullopt);
            });
            size_t count = 0;
            while (const std::optional<Picture> picture = pictures.Pop()) {
                ++count;
                EXPECT_TRUE(PlaneBytes(picture->view) == film.pictures.at(picture->time));
            }
            decoding.join();
            EXPECT_EQ(count, 2 * film.samples.size());
        };
        std::vector<std::thread> players;
        for (int player = 0; player < 3; ++player)
            players.emplace_back(play);
        for (std::thread& player : players)
            player.join();
    }
}

} // namespace
