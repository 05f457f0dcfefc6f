// What the pool lends out: libavcodec's decoders for one codec, each opened when it is needed.
#pragma once

#include "Vintrel/MainConceptDecoderPool.h"

#include <FFmpegBridge/Decoder.h>
#include <FFmpegBridge/DecodingOrder.h>

#include <Calls/Calls.h>

namespace Vintrel {

const char* CodecName(MainConceptCodec codec); // as libavcodec calls it

class DecoderInstance : public bufstream {
public:
    DecoderInstance(MainConceptCodec codec, int threads) : mCodec(codec), mThreads(threads) {}

    MainConceptCodec Codec() const { return mCodec; }

    // For samples that need no others. Null when libavcodec lacks the codec, as below.
    FFmpegBridge::Decoder* SingleSamples();
    // For all others; there is none for MPEG-2. So many HEVC pictures are decoded side by side, or
    // as many as before when that is 1.
    FFmpegBridge::DecodingOrder* SamplesInOrder(int pictures);

    void Flush();

private:
    Calls::Alive mAlive{"MainConcept decoder"};
    const MainConceptCodec mCodec;
    const int mThreads;
    std::unique_ptr<FFmpegBridge::Decoder> mSingleSamples;
    std::unique_ptr<FFmpegBridge::DecodingOrder> mSamplesInOrder;
};

} // namespace Vintrel
