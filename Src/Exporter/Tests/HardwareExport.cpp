#include "HardwareExport.h"

#include "Wendrix/EncoderManager.h"

#include <Morlund/Backend.h>
#include <Pelmora/Pelmora.h>

using namespace exporter;
using Wendrix::CodecVendor;
using Wendrix::HwAccCodecType;

HardwareExport::HardwareExport() {
    Morlund::SetBackend(Morlund::CreateBackend());
    Pelmora::ForceGPUAcceleration(true);
    for (const CodecVendor vendor : {CodecVendor::Intel, CodecVendor::AMD, CodecVendor::NVIDIA})
        for (const HwAccCodecType codec : {HwAccCodecType::HEVC, HwAccCodecType::H264}) {
            const auto encoder = std::make_shared<FileEncoder>(vendor, codec);
            mEncoders[{vendor, codec}] = encoder;
            Wendrix::EncoderManager::RegisterEncoder(encoder);
        }
}

HardwareExport::~HardwareExport() {
    Wendrix::EncoderManager::Terminate();
    Pelmora::ForceGPUAcceleration({});
    quoncore::filesupport::Dir::RemoveTempDir();
}

std::vector<std::shared_ptr<IHwAccEncVideoCodecHelper>> HardwareExport::MakeAll() {
    return {Make<nVidiaH264HwCodecHelper>(), Make<nVidiaHEVCHwCodecHelper>(),
            Make<AMFH264HwCodecHelper>(),    Make<AMFHEVCHwCodecHelper>(),
            Make<VplH264HwCodecHelper>(),    Make<VplHEVCHwCodecHelper>()};
}

std::shared_ptr<quoncore::filesupport::SafeSave> HardwareExport::NewOutput() {
    return std::make_shared<quoncore::filesupport::SafeSave>(mFolder / "film.m4v");
}
