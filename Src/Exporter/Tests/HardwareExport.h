// A machine with encoders of all vendors, and what a test wants to have encoded there.
#pragma once

#include "Exporter/HwCodecHelpers.h"

#include <quoncore/filesupport.h>

#include <FileEncoder.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <map>
#include <memory>
#include <utility>

struct Export {
    quonmediatypes::FrameRate frameRate{quonmediatypes::kTicksPerSecond / 25};
    int32_t width = 320;
    int32_t height = 240;
    int32_t fieldType = 0;
    int32_t profile = 1;
    int32_t level = 41;
    int32_t tier = 0;
    int32_t bitrateMode = 2;
    double avgBitrate = 2;
    double maxBitrate = 4;
    bool useKeyFrameDistance = true;
    int32_t keyFrameDistance = 15;
    krSEIColorCodesRec colorCodes{};
    int32_t quality = 7;

    bool Begin(exporter::IHwAccEncVideoCodecHelper& helper) const {
        return helper.BeginEncode(frameRate, width, height, {}, fieldType, 0, profile, level, tier,
                                  bitrateMode, avgBitrate, maxBitrate, useKeyFrameDistance,
                                  keyFrameDistance, 0, &colorCodes, quality, true);
    }
    bool IsSupported(exporter::IHwAccEncVideoCodecHelper& helper) const {
        return helper.IsEncodeSettingsSupported(
            nullptr, frameRate, width, height, {}, fieldType, 0, profile, level, tier, bitrateMode,
            avgBitrate, maxBitrate, useKeyFrameDistance, keyFrameDistance, 0, &colorCodes);
    }
};

class HardwareExport : public testing::Test {
protected:
    HardwareExport();
    ~HardwareExport() override;

    FileEncoder& EncoderOf(Wendrix::CodecVendor vendor, Wendrix::HwAccCodecType codec) {
        return *mEncoders.at({vendor, codec});
    }
    FileEncoder& EncoderOf(exporter::IHwAccEncVideoCodecHelper& helper) {
        return EncoderOf(helper.GetVendor(), helper.GetCodecType());
    }

    // With an output file of its own.
    template<typename Helper>
    std::shared_ptr<Helper> Make() {
        auto helper = std::make_shared<Helper>();
        helper->SetOutputFile(false, NewOutput());
        return helper;
    }
    std::vector<std::shared_ptr<exporter::IHwAccEncVideoCodecHelper>> MakeAll();

    std::shared_ptr<quoncore::filesupport::SafeSave> NewOutput();

    const std::filesystem::path mFolder = quoncore::filesupport::Dir::TempDir().FullPath();

private:
    std::map<std::pair<Wendrix::CodecVendor, Wendrix::HwAccCodecType>, std::shared_ptr<FileEncoder>>
        mEncoders;
};
