#pragma once

#include "Wendrix/CodecTypes.h"
#include "Wendrix/Encoder.h"
#include "Wendrix/Export.h"

#include <quoncore/classref.h>

#include <memory>
#include <string_view>

namespace Wendrix {

// The hardware encoders that work on this machine, in the order of their registration. All
// functions may be called from any thread. An encoder is asked for its type, vendor and
// availability, and terminated, under the manager's lock: it must not call back from there.
class WENDRIX_API EncoderManager final : public quoncore::classref::Unknown {
public:
    static constexpr std::string_view kInterfaceName = "Wendrix::EncoderManager";

    EncoderManager();
    ~EncoderManager() override;

    static quoncore::classref::InterfaceRef<EncoderManager> Instance();
    static void Initialize();

    // Initialises the encoder and keeps it when that succeeds.
    static void RegisterEncoder(std::shared_ptr<Encoder> encoder);

    // The first free encoder of this vendor and codec; empty when there is none.
    static std::shared_ptr<Encoder> GetEncoder(CodecVendor vendor, HwAccCodecType codec);

    // Terminates and forgets every encoder.
    static void Terminate();
    static void DeleteInstance();

    void* QueryInterface(std::string_view interfaceName) override;
};

} // namespace Wendrix
