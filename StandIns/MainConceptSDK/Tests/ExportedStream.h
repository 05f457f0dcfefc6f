// Streams as an export writes them, by the encoders of this SDK.
#pragma once

#include "TestFiles.h"

#include <Fennick/HEVCModuleLoader.h>
#include <MainConceptSDK/H264Encoder.h>
#include <MainConceptSDK/HEVCEncoder.h>

#include <TestFilms/MovingPicture.h>

// 320 × 180 at 25 pictures a second, 500 kbit/s; the fields take turns with the top one first.
h264_v_settings SmallH264();
hevc_v_settings SmallHEVC();

// So many pictures of the moving film in the form 'NV12'.
class FilmPictures {
public:
    FilmPictures(int width, int height, int count,
                 FFmpegBridge::FieldOrder fieldOrder = FFmpegBridge::FieldOrder::Progressive,
                 int noise = 0);
    FilmPictures(int width, int height, std::vector<Bytes> pictures)
        : mWidth(width), mHeight(height), mPictures(std::move(pictures)) {}

    size_t Count() const { return mPictures.size(); }
    const uint8_t* operator[](size_t index) const { return mPictures[index].data(); }
    int Width() const { return mWidth; }
    int Height() const { return mHeight; }

private:
    int mWidth, mHeight;
    std::vector<Bytes> mPictures;
};

// Either encoder.
class StreamWriter {
public:
    explicit StreamWriter(const h264_v_settings& settings);
    explicit StreamWriter(const hevc_v_settings& settings);
    ~StreamWriter();

    bool Exists() const { return mH264 || mHEVC; }
    bool Begin(bufstream& output, const mc_option* options = nullptr);
    bool Put(const void* top, int32_t rowBytes, int32_t width, int32_t height, uint32_t format);
    bool Put(const FilmPictures& film, size_t number);
    bool End(bool abort = false);

private:
    h264_encoder* mH264 = nullptr;
    Fennick::HEVCModuleLoader mModule;
    hevcenc_instance* mHEVC = nullptr;
};

// One pass, or two; all results are checked.
void Encode(const h264_v_settings& settings, const FilmPictures& film,
            const std::filesystem::path& path, int passes = 1);
void Encode(const hevc_v_settings& settings, const FilmPictures& film,
            const std::filesystem::path& path, int passes = 1);

mc_video_format FormatOf(FFmpegBridge::Ratio rate);
