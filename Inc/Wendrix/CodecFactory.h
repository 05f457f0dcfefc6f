// The single place where codecs are found. All functions may be called from any thread.
#pragma once

#include "Wendrix/CodecTypes.h"
#include "Wendrix/CompressorBase.h"
#include "Wendrix/DecompressorBase.h"
#include "Wendrix/Export.h"

#include <functional>
#include <memory>

namespace Wendrix::CodecFactory {

using CompressorMaker = std::function<std::shared_ptr<CompressorBase>()>;
using DecompressorMaker = std::function<std::shared_ptr<DecompressorBase>()>;

// The first registration of a key stays in force.
WENDRIX_API void RegisterCompressor(CodecType type, CompressorMaker maker);
WENDRIX_API void RegisterDecompressor(CodecType type, DecompressorMaker maker, CodecVendor vendor);

// Whether a codec is registered for exactly this key. The built-in 'demo' and 'png ' are not.
WENDRIX_API bool IsCompressorAvailable(CodecType type);
WENDRIX_API bool IsDecompressorAvailable(CodecType type, CodecVendor vendor);

// Answers Failed with an empty pointer when there is no such codec or it can't be initialised. No
// other vendor is tried. Exceptions of the codec reach the caller; the pointer is empty then.
WENDRIX_API CodecErrorType MakeCompressor(CodecType type, std::shared_ptr<CompressorBase>& output);
WENDRIX_API CodecErrorType MakeDecompressor(CodecType type,
                                            std::shared_ptr<DecompressorBase>& output,
                                            CodecVendor vendor);

} // namespace Wendrix::CodecFactory
