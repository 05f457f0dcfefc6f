// A media engine in small: starts a host session, asks the library which codecs it offers and
// carries a short film through each of them. How that is done stands in Coding.cpp.
//
//     SampleHost [folder for the pictures]
#include "CodecRun.h"
#include "MovingPicture.h"
#include "OutsideCodec.h"

#include <Session/HostSession.h>
#include <Wendrix/Wendrix.h>

#include <cstdio>
#include <exception>
#include <filesystem>
#include <string>
#include <vector>

namespace {

constexpr int kWidth = 1920, kHeight = 1080, kFrames = 24;

std::string Text(Wendrix::CodecType type) {
    std::string text;
    for (int shift = 24; shift >= 0; shift -= 8)
        text += char(uint32_t(type) >> shift);
    return text;
}

const char* Text(Wendrix::CodecVendor vendor) {
    constexpr const char* kNames[] = {"NVIDIA", "Intel",       "AMD",     "Media Foundation",
                                      "-",      "MainConcept", "software"};
    return kNames[uint32_t(vendor)];
}

std::string Rate(double framesPerSecond) {
    char text[16];
    std::snprintf(text, sizeof(text), "%.0f", framesPerSecond);
    return framesPerSecond > 0 ? text : "-";
}

// The name without the trailing blank that some types have.
std::string FileName(const Offer& offer) {
    std::string name = Text(offer.type);
    name.erase(name.find_last_not_of(' ') + 1);
    return name +
           (offer.vendor == Wendrix::CodecVendor::Software
                ? ""
                : std::string("-") + Text(offer.vendor)) +
           ".png";
}

bool Show(const Offer& offer, const std::vector<Picture>& film,
          const std::filesystem::path& folder) {
    std::printf("%-5s %-11s %-9s %-11s ", Text(offer.type).c_str(), Text(offer.vendor),
                offer.compresses ? "yes" : "no", offer.decompresses ? "yes" : "no");
    try {
        const RunResult result = Run(offer, film);
        WritePng(folder / FileName(offer), *result.firstPicture);
        std::printf("%9s %9s %12zu %8.1f  %s\n", Rate(result.compressedPerSecond).c_str(),
                    Rate(result.decompressedPerSecond).c_str(), result.bytesPerFrame, result.psnr,
                    result.remark.c_str());
        return true;
    } catch (const std::exception& error) {
        std::printf("failed: %s\n", error.what());
        return false;
    }
}

} // namespace

int main(int argc, char** argv) {
    const Session::HostSession session({.terminateLibrary = Wendrix::Terminate});
    const std::filesystem::path folder = argc > 1 ? argv[1] : "pictures";
    std::filesystem::create_directories(folder);

    std::vector<Picture> film;
    for (int frame = 0; frame < kFrames; ++frame)
        film.push_back(DrawFrame(frame, kWidth, kHeight));

    std::printf("%d frames of %d x %d through every codec; the first picture of each is in %s\n\n",
                kFrames, kWidth, kHeight, folder.c_str());
    std::printf("type  vendor      compress  decompress  frames/s  frames/s  bytes a frame  PSNR\n"
                "                                        compress decompress\n");
    bool allWork = true;
    for (const Offer& offer : ListOffers())
        allWork = Show(offer, film, folder) && allWork;
    return allWork ? 0 : 1;
}
