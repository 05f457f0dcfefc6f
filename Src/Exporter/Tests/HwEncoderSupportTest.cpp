#include "HardwareExport.h"

#include "Wendrix/EncoderManager.h"

#include <limits>
#include <thread>

using namespace exporter;
using Wendrix::CodecVendor;
using Wendrix::HwAccCodecType;

TEST_F(HardwareExport, EachSetOfSettingsIsTriedOnce) {
    for (const auto& helper : MakeAll()) {
        FileEncoder& encoder = EncoderOf(*helper);
        Export film{.level = 51};
        EXPECT_TRUE(film.IsSupported(*helper));
        EXPECT_EQ(encoder.EncodesStarted(), 1) << "H.264 and HEVC have answers of their own";
        EXPECT_EQ(encoder.Settings()->mAvgBitrate, 2048);
        film.quality = 30;
        encoder.faults.failsStart = true;
        EXPECT_TRUE(film.IsSupported(*helper));

        film.avgBitrate = 2.5;
        EXPECT_FALSE(film.IsSupported(*helper));
        EXPECT_TRUE(helper->IsAvailable());
        encoder.faults.failsStart = false;
        EXPECT_FALSE(film.IsSupported(*helper));
        film.bitrateMode = 3; // two passes
        EXPECT_FALSE(film.IsSupported(*helper));
        film.avgBitrate = std::numeric_limits<double>::quiet_NaN();
        EXPECT_FALSE(film.IsSupported(*helper));
        EXPECT_EQ(encoder.EncodesStarted(), 1);
    }
    EXPECT_TRUE(std::filesystem::is_empty(mFolder));
}

TEST_F(HardwareExport, WhatCantBeTriedNowCountsAsSupported) {
    const auto helper = Make<AMFH264HwCodecHelper>();
    FileEncoder& encoder = EncoderOf(*helper);
    encoder.faults.refusesSettings = true;
    const Export film{.level = 50};
    std::thread([&] { EXPECT_TRUE(film.IsSupported(*helper)); }).join();
    encoder.faults.isBusy = true;
    EXPECT_TRUE(film.IsSupported(*helper));
    encoder.faults.isBusy = false;
    EXPECT_FALSE(film.IsSupported(*helper)) << "neither answer was kept";

    encoder.faults.isBusy = true;
    AMFH264HwCodecHelper late;
    EXPECT_FALSE(film.IsSupported(late)) << "it found no encoder";
    EXPECT_FALSE(late.IsAvailable());
}

TEST_F(HardwareExport, TheNextSessionsEncodersAreTriedAnew) {
    const Export film;
    EncoderOf(CodecVendor::NVIDIA, HwAccCodecType::H264).faults.refusesSettings = true;
    EXPECT_FALSE(film.IsSupported(*Make<nVidiaH264HwCodecHelper>()));
    Wendrix::EncoderManager::Terminate();
    Wendrix::EncoderManager::RegisterEncoder(
        std::make_shared<FileEncoder>(CodecVendor::NVIDIA, HwAccCodecType::H264));
    EXPECT_TRUE(film.IsSupported(*Make<nVidiaH264HwCodecHelper>()));
}
