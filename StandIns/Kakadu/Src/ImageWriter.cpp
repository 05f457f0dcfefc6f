/*
 * Turns parameters and samples into a finished codestream with OpenJPEG. CreateImage lays out the
 * components from the parameters; once the caller has filled in the samples, EncodeImage
 * translates the parameters into encoder settings, codes into memory and then edits the header.
 * The edits add what the encoder isn't asked for: the profile is overwritten in place, and the
 * registration segment is inserted, its size having been taken off the byte limit beforehand.
 */
#include "ImageWriter.h"

#include "MainHeader.h"
#include "Reports.h"

#include <algorithm>
#include <bit>
#include <climits>
#include <cmath>

namespace kdu_core {

namespace {

constexpr int kBroadcast = 6; // of Sprofile
// What OpenJPEG leaves out when it keeps a limit: the tile-part's header, and the end marker.
constexpr int64_t kUncountedBytes = 16;

// OpenJPEG wants at least one sample in the smallest resolution.
int CountResolutions(const opj_image_t& image) {
    constexpr int kMost = 6;
    const uint32_t shortSide = std::min(image.x1, image.y1);
    // The bit width is one more than the number of halvings that leave a whole sample: 20 rows
    // give 5 resolutions, the smallest of them 20 / 16, and 1080 rows would give 11 but are held
    // to 6.
    return std::min(kMost, int(std::bit_width(shortSide)));
}

void SetPrecincts(const siz_params& parameters, opj_cparameters_t& settings) {
    // Records beyond the number of resolutions are ignored. Field 0 is the rows and so the height,
    // field 1 the width.
    settings.res_spec =
        std::min(parameters.get_num_records("Cprecincts"), int(settings.numresolution));
    if (settings.res_spec > 0)
        settings.csty |= 1; // the header tells their sizes
    for (int i = 0; i < settings.res_spec; ++i) {
        settings.prch_init[i] = int(parameters.get("Cprecincts", i, 0));
        settings.prcw_init[i] = int(parameters.get("Cprecincts", i, 1));
    }
}

opj_cparameters_t SettingsOf(const siz_params& parameters, const opj_image_t& image) {
    constexpr OPJ_PROG_ORDER kOrders[] = {OPJ_LRCP, OPJ_RLCP, OPJ_RPCL, OPJ_PCRL, OPJ_CPRL};
    opj_cparameters_t settings;
    opj_set_default_encoder_parameters(&settings);
    // Corder is stored as a number that indexes this table, so the table has to keep the order
    // LRCP, RLCP, RPCL, PCRL, CPRL; 2 gives RPCL.
    settings.prog_order = kOrders[int(parameters.get("Corder", 0, 0))];
    settings.irreversible = parameters.get("Creversible", 0, 0) == 0;
    settings.tcp_numlayers = 1;
    settings.cp_disto_alloc = 1;
    // The colour transform mixes the first three components sample by sample, so they need equal
    // widths. With 4:2:2 the second and third have a dx of 2, and it stays off.
    settings.tcp_mct = image.numcomps >= 3 && image.comps[1].dx == 1 && image.comps[2].dx == 1;
    settings.numresolution = CountResolutions(image);
    SetPrecincts(parameters, settings);
    return settings;
}

// Where each component's samples lie between the first one's.
std::vector<uint8_t> RegistrationSegment(const siz_params& parameters, uint32_t components) {
    if (parameters.get_num_records("CRGoffset") == 0)
        return {};
    std::vector<uint8_t> segment;
    const auto put16 = [&](int value) {
        segment.push_back(uint8_t(value >> 8));
        segment.push_back(uint8_t(value));
    };
    put16(int(Segment::Registration));
    // The length counts itself but not the marker: 14 for three components, which makes 16 bytes
    // in all.
    put16(int(2 + 4 * components));
    // Offsets are written in 65536ths of the sample distance, so 0.5 becomes 32768, the bytes 80
    // 00.
    for (int i = 0; i < int(components); ++i)
        for (const int field : {1, 0}) // columns first
            put16(int(std::lround(parameters.get("CRGoffset", i, field) * 65536)));
    return segment;
}

// What OpenJPEG writes no value for: the broadcast profiles, with their level.
void MarkProfile(const siz_params& parameters, std::vector<uint8_t>& codestream) {
    if (parameters.get("Sprofile", 0, 0) != kBroadcast)
        return;
    // The capabilities follow the start marker, the size segment's marker and its length, two
    // bytes each.
    constexpr size_t kCapabilities = 6;
    codestream.at(kCapabilities) = parameters.get("Sbroadcast", 0, 2) != 0 ? 3 : 1;
    codestream.at(kCapabilities + 1) = uint8_t(parameters.get("Sbroadcast", 0, 0));
}

} // namespace

ImageOwner CreateImage(const siz_params& parameters) {
    const auto count = uint32_t(parameters.get("Scomponents", 0, 0));
    const auto width = uint32_t(parameters.get("Sdims", 0, 1));
    std::vector<opj_image_cmptparm_t> components(count);
    for (uint32_t i = 0; i < count; ++i) {
        opj_image_cmptparm_t& component = components[i];
        component.w = uint32_t(parameters.get("Sdims", int(i), 1));
        component.h = uint32_t(parameters.get("Sdims", int(i), 0));
        // Rounded up, so that an odd width works too: 1919 columns with a component of 960 give 2,
        // as 1920 do. The component's width must not be 0.
        component.dx = (width + component.w - 1) / component.w;
        component.dy = 1;
        component.prec = uint32_t(parameters.get("Sprecision", int(i), 0));
        component.sgnd = parameters.get("Ssigned", int(i), 0) != 0;
    }
    ImageOwner image(opj_image_create(count, components.data(), OPJ_CLRSPC_UNSPECIFIED));
    if (!image)
        ReportError("No memory for the image");
    image->x1 = width;
    image->y1 = components[0].h;
    return image;
}

std::vector<uint8_t> EncodeImage(opj_image_t& image, const siz_params& parameters,
                                 int64_t maximumBytes, int threads) {
    const std::vector<uint8_t> registration = RegistrationSegment(parameters, image.numcomps);
    opj_cparameters_t settings = SettingsOf(parameters, image);
    // When both limits are given, the smaller one counts.
    if (const auto bytes = int64_t(parameters.get("Creslengths", 0, 0)); bytes > 0)
        maximumBytes = maximumBytes > 0 ? std::min(maximumBytes, bytes) : bytes;
    // Makes room for what is added outside OpenJPEG's count: a limit of 100000 with three
    // registered components leaves 100000 - 16 - 16 = 99968. At least 1 is passed on, because 0
    // would mean no limit.
    if (maximumBytes > 0)
        settings.max_cs_size = int(std::clamp<int64_t>(
            maximumBytes - int64_t(registration.size()) - kUncountedBytes, 1, INT_MAX));

    // Declared before the codec and so destroyed after it, as the codec keeps a pointer to it.
    CodecErrors errors;
    const CodecOwner codec(opj_create_compress(OPJ_CODEC_J2K));
    errors.ListenTo(codec.get());
    std::vector<uint8_t> codestream;
    const StreamOwner stream = WriteTo(codestream);
    if (!opj_setup_encoder(codec.get(), &settings, &image))
        errors.Report("The parameters can't be coded");
    SetThreads(codec.get(), threads, uint64_t(image.x1) * image.y1);
    if (!opj_start_compress(codec.get(), &image, stream.get()) ||
        !opj_encode(codec.get(), stream.get()) || !opj_end_compress(codec.get(), stream.get()))
        errors.Report("The image can't be coded");

    MarkProfile(parameters, codestream);
    // Goes in just before the first tile-part, where the main header ends. Tile-part lengths count
    // from their own marker, so the shift doesn't make them wrong.
    codestream.insert(codestream.begin() + ptrdiff_t(FindSegment(codestream, Segment::TilePart)),
                      registration.begin(), registration.end());
    return codestream;
}

} // namespace kdu_core
