#include <Samples/Coding.h>

namespace {

using namespace Samples;
using Wendrix::CodecType;

const KindRegistrar gKinds{
    {.name = "Demo",
     .type = CodecType::Demo,
     .make = [](const auto& film) { return Compress(CodecType::Demo, film); },
     .onlyCopies = true}};

} // namespace
