// For those who are given a pipe's reading side and want its messages, too.
#pragma once

#include "MainConceptSDK/Bufstreams.h"

namespace MainConceptSDK {

class PipeReader : public bufstream {
public:
    virtual bufstream_pipe& Writer() = 0;
};

} // namespace MainConceptSDK
