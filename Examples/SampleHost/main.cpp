// A media engine in small: starts a host session and carries a short film through every codec of
// the library, and exports a longer one with a tone. How a host calls a codec stands in
// Samples/Src/Coding.cpp, how it exports in Samples/Src/Exporting.cpp.
#include "CodecRun.h"

#include <Samples/ExportKind.h>
#include <Samples/Machine.h>
#include <Samples/MovingPicture.h>
#include <Session/HostSession.h>
#include <Wendrix/EncoderManager.h>
#include <Wendrix/Wendrix.h>

#include <cmath>
#include <cstdio>
#include <exception>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace {

// Every picture of the film and of the exports has this size. kFrames must stay above 0, since
// main takes film.front() as the original.
constexpr int kWidth = 1920, kHeight = 1080, kFrames = 24;

constexpr char kUsage[] =
    "Carries a short film through every codec of the library and prints a table: how fast, how\n"
    "small, and how near to the original. Then exports a film with a tone into files to play.\n\n"
    "    SampleHost [--no-hardware] [folder]\n\n"
    "folder         where the first picture of each codec and the films go (default: pictures)\n"
    "--no-hardware  as on a machine without graphics cards\n";

// The defaults are what a run without arguments uses, and kUsage repeats the name of the folder,
// so change both together.
struct Options {
    bool asksForHelp = false;
    bool hasHardware = true;
    std::filesystem::path folder = "pictures";
};

// Empty when they can't be understood.
std::optional<Options> Parse(int argc, char** argv) {
    Options options;
    // Set by the first argument that is no option. A second one finds it true in std::exchange and
    // makes Parse give up, as does an unknown word with a dash, which is tested first and so never
    // counts as a folder.
    bool hasFolder = false;
    for (int i = 1; i < argc; ++i) {
        const std::string_view argument = argv[i];
        if (argument == "--help" || argument == "-h")
            options.asksForHelp = true;
        else if (argument == "--no-hardware")
            options.hasHardware = false;
        else if (argument.starts_with('-') || std::exchange(hasFolder, true))
            return std::nullopt;
        else
            options.folder = argument;
    }
    return options;
}

// One decimal below 10, none from there on: 7.26 gives "7.3" and 240.4 gives "240". A rate of 0 or
// less gives "-".
std::string Rate(double framesPerSecond) {
    char text[16];
    std::snprintf(text, sizeof(text), "%.*f", framesPerSecond < 10 ? 1 : 0, framesPerSecond);
    return framesPerSecond > 0 ? text : "-";
}

// Two pictures without any difference have an infinite ratio, which would otherwise print as "inf
// dB".
std::string Quality(double psnr) {
    char text[16];
    std::snprintf(text, sizeof(text), "%.1f dB", psnr);
    return std::isinf(psnr) ? "identical" : text;
}

std::string Bytes(size_t count) {
    return count > 0 ? std::to_string(count) : "-";
}

// Whatever is no letter or digit becomes a dash, so that no dot or slash of a name can lead out of
// the folder: "HEVC written by AMD" gives "HEVC-written-by-AMD.png". Names that differ only in
// such characters would share a file.
std::string FileName(std::string name) {
    for (char& character : name)
        if (!std::isalnum(uint8_t(character)))
            character = '-';
    return name + ".png";
}

// False, and a word to the user, when no pictures can be written there.
bool StartFolder(const std::filesystem::path& folder, const Samples::Picture& original) {
    // Writing the original is also the test of the folder: a place that can't be written ends the
    // program here, before the first codec runs. An existing folder is no error.
    try {
        std::filesystem::create_directories(folder);
        Samples::WritePng(folder / "Original.png", original);
        return true;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "No place for pictures: %s\n", error.what());
        return false;
    }
}

// The widths 32, 9, 11 and 14 are those of the rows that Show prints; change them in both places.
// The empty strings pad the columns that have no text.
void PrintHead(const std::filesystem::path& folder) {
    std::printf("%d frames of %d x %d through every codec; the first picture of each is in %s,\n"
                "beside Original.png\n\n"
                "%-32s%9s %11s %14s   %s\n%-32s%9s %11s\n",
                kFrames, kWidth, kHeight, folder.c_str(), "", "compress", "decompress",
                "bytes a frame", "to the original", "", "frames/s", "frames/s");
}

// One row of the table; `run` carries the film. False when that failed.
bool Show(const std::string& name, const std::filesystem::path& folder,
          const std::function<RunResult()>& run) {
    // The name goes out before the work starts, flushed because the line isn't complete yet. So a
    // user sees which codec is running, and which one it was if the program dies in it.
    std::printf("%-32s", name.c_str());
    std::fflush(stdout);
    try {
        const RunResult result = run();
        // Inside the try block, so a picture that can't be written counts as a failure of this
        // row, like an exception from the codec itself. The rest of the table still follows.
        Samples::WritePng(folder / FileName(name), result.firstPicture);
        std::printf("%9s %11s %14s   %-10s %s\n", Rate(result.compressedPerSecond).c_str(),
                    Rate(result.decompressedPerSecond).c_str(), Bytes(result.bytesPerFrame).c_str(),
                    Quality(result.psnr).c_str(), result.remark.c_str());
        return true;
    } catch (const std::exception& error) {
        std::printf("failed: %s\n", error.what());
        return false;
    }
}

// Gives a kind up to two rows: one for the film in ordinary memory and, if the kind has
// makeResident and there is hardware, one "on a GPU". Kinds that need hardware are left out
// without it and don't count as failures.
bool ShowCodecs(const Options& options, const std::vector<Samples::Picture>& film) {
    // Here and in the functions below, the call stands left of `&& allWork`. The other way round,
    // the first failure would keep all later rows from running.
    bool allWork = true;
    for (const Samples::Kind& kind : Samples::Kinds()) {
        if (options.hasHardware || !kind.NeedsHardware())
            allWork = Show(kind.name, options.folder, [&] { return Run(kind, film); }) && allWork;
        if (options.hasHardware && kind.makeResident)
            allWork = Show(kind.name + ", on a GPU", options.folder,
                           [&] { return RunResident(kind, film); }) &&
                      allWork;
    }
    return allWork;
}

// Those that the encoder manager holds: none without hardware.
bool ShowEncoders(const Options& options, const std::vector<Samples::Picture>& film) {
    using enum Wendrix::HwAccCodecType;
    // Each vendor is asked for both codecs, so up to six rows follow. An encoder that the manager
    // doesn't hold comes back null and is passed over without counting as a failure.
    constexpr std::pair<Wendrix::CodecVendor, const char*> kVendors[] = {
        {Wendrix::CodecVendor::NVIDIA, "NVIDIA"},
        {Wendrix::CodecVendor::AMD, "AMD"},
        {Wendrix::CodecVendor::Intel, "Intel"}};
    bool allWork = true;
    for (const auto& [vendor, vendorName] : kVendors)
        for (const auto& [codec, codecName] : {std::pair{H264, "H.264"}, {HEVC, "HEVC"}})
            if (const auto encoder = Wendrix::EncoderManager::GetEncoder(vendor, codec))
                allWork = Show(std::string(codecName) + " written by " + vendorName, options.folder,
                               [&] { return Run(*encoder, film); }) &&
                          allWork;
    return allWork;
}

bool ShowDirectDecoders(const Options& options, const std::vector<Samples::Picture>& film) {
    const std::vector<Samples::DirectDecoder> decoders = Samples::DirectDecoders();
    // The heading would stand above nothing if there were no such decoders.
    if (!decoders.empty())
        std::printf("\nDecoders that the codec factory doesn't offer\n\n");
    bool allWork = true;
    for (const Samples::DirectDecoder& decoder : decoders)
        allWork = Show(decoder.name, options.folder, [&] { return Run(decoder, film); }) && allWork;
    return allWork;
}

// Like Show, but for a file: the name is flushed first, then the path or the reason of the failure
// completes the line.
bool ShowExport(const Samples::ExportKind& kind, const std::filesystem::path& folder) {
    // 72 frames, three times as many as the codecs get. They are drawn when the writer asks for
    // them, so this function never holds the film as a whole.
    constexpr int kExportFrames = 3 * 24;
    std::printf("%-32s", kind.name.c_str());
    std::fflush(stdout);
    const std::filesystem::path file = folder / kind.fileName;
    try {
        kind.write(file, {kExportFrames,
                          [](int frame) { return Samples::DrawFrame(frame, kWidth, kHeight); }});
        std::printf("%s\n", file.c_str());
        return true;
    } catch (const std::exception& error) {
        std::printf("failed: %s\n", error.what());
        return false;
    }
}

bool ShowExports(const std::filesystem::path& folder) {
    const std::vector<Samples::ExportKind> kinds = Samples::ExportKinds();
    if (!kinds.empty())
        std::printf("\nFilms to play, with a tone\n\n");
    bool allWork = true;
    for (const Samples::ExportKind& kind : kinds)
        allWork = ShowExport(kind, folder) && allWork;
    return allWork;
}

} // namespace

// Returns 0 when everything worked or help was asked for, 1 when the folder or any row failed, and
// 2 when the arguments can't be understood. In that last case the usage goes to the error output,
// so that it doesn't mix with results.
int main(int argc, char** argv) {
    const std::optional<Options> options = Parse(argc, argv);
    if (!options || options->asksForHelp) {
        std::fputs(kUsage, options ? stdout : stderr);
        return options ? 0 : 2;
    }

    // Hardware has to be there when the codecs register themselves.
    const auto hardware = options->hasHardware ? Samples::InstallHardware()
                                               : std::vector<Samples::InstalledHardware>();
    // Declared after `hardware` and before `film`: locals go in reverse order, so the pictures are
    // freed within the session, and the session ends while the hardware is still installed.
    const Session::HostSession session({.terminateLibrary = Wendrix::Terminate});
    const std::vector<Samples::Picture> film = Samples::DrawFilm(kFrames, kWidth, kHeight);
    if (!StartFolder(options->folder, film.front()))
        return 1;
    PrintHead(options->folder);
    // Kept in variables rather than joined by &&, so that a failure in one group doesn't skip the
    // next.
    const bool codecsWork = ShowCodecs(*options, film);
    const bool encodersWork = ShowEncoders(*options, film);
    const bool directDecodersWork = ShowDirectDecoders(*options, film);
    // ShowExports comes first in the condition for the same reason: behind a false value it would
    // not be called.
    return ShowExports(options->folder) && directDecodersWork && encodersWork && codecsWork ? 0 : 1;
}
