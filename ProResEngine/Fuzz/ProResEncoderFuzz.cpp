// Sources of any size, stride, layout and content. The picture lies in memory of just its size, so
// that a read outside it is seen.
#include "Syntax/PixelFormats.h"

#include "ProResEngine/ProResEncoder.h"

#include <cstdlib>
#include <fuzzer/FuzzedDataProvider.h>
#include <vector>

namespace {

// The last entry is none of the codecs that ProResFrameSettings lists, so that unknown codes are
// tried too.
constexpr uint32_t kCodecs[] = {FourCharCode("apco"), FourCharCode("apcs"), FourCharCode("apcn"),
                                FourCharCode("apch"), FourCharCode("ap4h"), FourCharCode("ap4x"),
                                FourCharCode("????")};

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    // Lives through all inputs, which saves starting threads each time and lets an encoder meet
    // changing sizes and codecs. Its properties persist as well, so "fmat" is set anew for each
    // input.
    static ProResEncoderHandle* encoder = ProResEncoder::Create(2, nullptr);

    FuzzedDataProvider input(data, size);
    // Braces evaluate from left to right, which fixes the order in which the input is consumed.
    // Interlace mode 3 lies outside the documented range.
    const ProResFrameSettings settings = {input.PickValueInArray(kCodecs),
                                          input.ConsumeIntegralInRange<uint32_t>(0, 3),
                                          input.ConsumeBool()};
    const auto& layout = input.PickValueInArray(ProResPixelFormat::kDescriptions);
    const uint32_t width = input.ConsumeIntegralInRange<uint32_t>(0, 200);
    const uint32_t height = input.ConsumeIntegralInRange<uint32_t>(0, 200);
    const uint32_t matrix = input.ConsumeIntegralInRange<uint32_t>(0, 10);
    ProResEncoder::SetProperty(encoder, FourCharCode("fmat"), 4, &matrix);

    const size_t usedRowBytes = size_t(ProResPixelFormat::MinRowBytes(layout.format, width));
    const size_t stride = usedRowBytes + input.ConsumeIntegralInRange<size_t>(0, 40);
    const bool bottomUp = input.ConsumeBool();
    // A draw of 9 takes away three quarters of the stride, which makes rows overlap: 400 becomes
    // 100.
    const size_t missing = input.ConsumeIntegralInRange<uint32_t>(0, 9) == 9 ? 3 * stride / 4 : 0;
    // The last row ends without padding. Without rows one byte remains, so that there is still an
    // address to pass.
    std::vector<uint8_t> pixels(height ? stride * (height - 1) + usedRowBytes : 1);
    const std::vector<uint8_t> content = input.ConsumeRemainingBytes<uint8_t>();
    // Content repeats until the picture is full, each repetition shifted by 0 to 6: with 10 bytes,
    // pixel byte 25 is content[5] + 2. Empty content leaves zeros and never reaches the modulo.
    for (size_t i = 0; i < pixels.size() && !content.empty(); ++i)
        pixels[i] = uint8_t(content[i % content.size()] + i / content.size() % 7);

    // Bottom-up pictures start at the row that lies last in memory and step backwards.
    const int32_t rowBytes = int32_t(stride - missing);
    const ProResSourceFrame source = {
        pixels.data() + (bottomUp && height ? size_t(rowBytes) * (height - 1) : 0),
        bottomUp ? -rowBytes : rowBytes, layout.format, width, height};

    uint32_t capacity;
    ProResEncoder::GetFrameBufferSize(settings.codec, settings.hasAlpha, width, height, &capacity,
                                      nullptr);
    std::vector<uint8_t> output(capacity);
    int32_t written = 0;
    // Refusing the input is a valid outcome. Success has to report at least 164 bytes and no more
    // than the output holds.
    if (ProResEncoder::EncodeFrame(encoder, &settings, &source, output.data(), int32_t(capacity),
                                   &written, nullptr) == 0 &&
        (written < 164 || uint32_t(written) > capacity))
        std::abort();
    return 0;
}
