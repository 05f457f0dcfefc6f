// Where a first pass leaves its notes for the second.
#pragma once

#include "MainConceptSDK/Bufstreams.h"
#include "MainConceptSDK/EncoderOptions.h"

#include <Calls/Calls.h>

#include <string>

namespace MainConceptSDK {

// The encoders write the files themselves.
class StatisticsStream final : public bufstream {
public:
    explicit StatisticsStream(std::string file) : mFile(std::move(file)) {}
    ~StatisticsStream() override;

    const std::string& File() const { return mFile; }
    bool HasNotes() const; // a first pass has begun

private:
    Calls::Alive mAlive{"bufstream"};
    const std::string mFile;
};

// Null without the option.
const StatisticsStream* FindStatistics(const mc_option* options);

} // namespace MainConceptSDK
