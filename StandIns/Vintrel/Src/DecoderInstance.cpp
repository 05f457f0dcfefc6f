#include "DecoderInstance.h"

namespace Vintrel {

using namespace FFmpegBridge;

const char* CodecName(MainConceptCodec codec) {
    switch (codec) {
    case MainConceptCodec::H264:
        return "h264";
    case MainConceptCodec::HEVC:
        return "hevc";
    case MainConceptCodec::MPEG2:
        return "mpeg2video";
    }
    return "";
}

Decoder* DecoderInstance::SingleSamples() {
    if (!mSingleSamples)
        mSingleSamples = Decoder::Open({.codec = CodecName(mCodec), .threads = mThreads});
    return mSingleSamples.get();
}

DecodingOrder* DecoderInstance::SamplesInOrder(int pictures) {
    if (!mSamplesInOrder)
        mSamplesInOrder =
            DecodingOrder::Open({.codec = CodecName(mCodec), .threads = mThreads}, pictures);
    else if (pictures != 1)
        mSamplesInOrder->SetPictures(pictures);
    return mSamplesInOrder.get();
}

void DecoderInstance::Flush() {
    if (mSingleSamples)
        mSingleSamples->Flush();
    if (mSamplesInOrder)
        mSamplesInOrder->Flush();
}

} // namespace Vintrel
