// Which hardware encoders can serve an export.
#pragma once

#include "Wendrix/CodecTypes.h"
#include "Wendrix/Export.h"
#include "Wendrix/HwAccEncVideoCodecHelper.h"

#include <memory>
#include <vector>

namespace exporter {

using HwCodecHelperList = std::vector<std::shared_ptr<IHwAccEncVideoCodecHelper>>;

// Build one for each export: it looks at preferences, switches and encoders when it is made. One
// thread at a time.
class WENDRIX_API HwAccEncCodecManager {
public:
    HwAccEncCodecManager();
    ~HwAccEncCodecManager();
    HwAccEncCodecManager(const HwAccEncCodecManager&) = delete;
    HwAccEncCodecManager& operator=(const HwAccEncCodecManager&) = delete;

    // Replaces the list by helpers whose encoder is free now, in the order in which they are to be
    // tried: NVIDIA, AMD, Intel. They outlive the manager.
    void GetAvailableEncoders(Wendrix::HwAccCodecType type, HwCodecHelperList& helpers) const;

private:
    HwCodecHelperList mHelpers;
};

} // namespace exporter
