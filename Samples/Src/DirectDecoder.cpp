#include "Samples/DirectDecoder.h"

#include <utility>

namespace Samples {

namespace {

std::vector<DirectDecoder>& Registered() {
    static std::vector<DirectDecoder> decoders; // registrars of other files may come first
    return decoders;
}

} // namespace

DirectDecoderRegistrar::DirectDecoderRegistrar(DirectDecoder decoder) {
    Registered().push_back(std::move(decoder));
}

std::vector<DirectDecoder> DirectDecoders() {
    std::vector<DirectDecoder> decoders = Registered();
    std::erase_if(decoders, [](const DirectDecoder& decoder) { return !decoder.isAvailable(); });
    return decoders;
}

} // namespace Samples
