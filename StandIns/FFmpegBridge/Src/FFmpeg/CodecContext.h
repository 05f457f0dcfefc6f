// Opens a decoder of libavcodec.
#pragma once

#include "FFmpeg/FFmpegObjects.h"
#include "FFmpegBridge/Decoder.h"

namespace FFmpegBridge {

// By its own name, or by the name of what it decodes.
const AVCodec* FindDecoder(const std::string& name);

// Not opened yet, so that the caller can add to it; null without such a decoder or without memory.
CodecContextOwner MakeDecoderContext(const CodecSettings& settings);

// A copy of the bytes with the margin behind them that FFmpeg reads beyond the end; null when there
// are none or too many. The packet ends with so many bytes of set bits more.
PacketOwner MakePacket(std::span<const uint8_t> bytes, int64_t time, size_t setBytes = 0);

// Before samples from elsewhere, also of another stream.
void Restart(AVCodecContext& context);

// Opens another decoder in its place, for what libavcodec keeps through a restart. So behind a
// damaged picture of H.264: where a slice without arithmetic coding breaks off within a macroblock,
// what had been read of it is added to a later picture. `sets` are the parameter sets that samples
// have brought.
void Renew(CodecContextOwner& codec, std::span<const uint8_t> sets);

} // namespace FFmpegBridge
