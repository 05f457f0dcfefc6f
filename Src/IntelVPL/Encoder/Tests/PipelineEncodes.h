// Encodes straight through the pipeline, on a machine with an Intel GPU.
#pragma once

#include "IntelVPL/Encoder/EncodingPipeline.h"
#include "IVFAMachine.h"

#include <Calls/Calls.h>
#include <EncodeTools.h>

#include <functional>
#include <string>

using Wendrix::CEncodingPipeline;
using Wendrix::EncodeParams;

class PipelineTest : protected IVFAMachine, public testing::Test {
protected:
    using Frame = Samples::Picture; // not the bridge's

    // With one thread, so that a film gives the same stream each time.
    explicit PipelineTest(const VPLRuntime::IntelMachineSettings& machine = {.mostThreads = 1});
    ~PipelineTest() override;

    // A small film, into `path`.
    EncodeParams MakeParams(uint32_t codec) const;

    // As the host's exporters hand it over: the film's picture with this number.
    static Frame DrawFrame(const EncodeParams& params, int number);
    static mfxStatus Push(CEncodingPipeline& pipeline, const Frame& frame) {
        return pipeline.PushFrame({frame.Handle()});
    }

    // From Init to Close; the first status that isn't 0. `disturb` is called before each picture.
    static mfxStatus Encode(const EncodeParams& params, int pictures,
                            const std::function<void(int number)>& disturb = {});

    Bytes ReadStream() const;
    // The pictures' numbers, as FFmpeg decodes them.
    std::vector<int> ReadNumbers(const EncodeParams& params) const;

private:
    TemporaryFile mFile{".bin", {}};

protected:
    const std::string path = mFile.Path();
    std::string console; // what the pipeline printed
};

std::vector<int> Count(int pictures); // 0, 1, 2
