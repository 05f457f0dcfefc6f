#include "CodedFrame.h"

#include <Calls/Calls.h>
#include <Dravik/OpenCL.h>
#include <quoncore/neverdestroyed.h>
#include <quoncore/utility.h>
#include <RawCamera/CameraColor.h>
#include <RawCamera/MosaicCoder.h>
#include <RawCamera/WorkerTeam.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <emmintrin.h>
#include <exception>
#include <memory>
#include <mutex>
#include <new>
#include <string>

namespace SonyRawSDK {
namespace {

using namespace sony_raw_dev;
using RawCamera::Mosaic;
using RawCamera::WorkerTeam;

std::mutex gLastControlMutex;
RawDevControl5 gLastControl;

constexpr int32_t kWordsOfPixel = 4;
constexpr int32_t kFinerBits = 16 - kBits; // so that averages of samples lose nothing

// How often the mosaic is halved; negative for unknown scales.
int32_t HalvingsOf(DecodeScale scale) {
    constexpr DecodeScale kScales[] = {DecodeScale::Full, DecodeScale::Half, DecodeScale::Quarter,
                                       DecodeScale::Eighth, DecodeScale::Sixteenth};
    const auto* const found = std::ranges::find(kScales, scale);
    return found == std::end(kScales) ? -1 : int32_t(found - kScales);
}

// B G R X from 0 to 32768, of R G B from 0 to 1.
void WritePixels(const float* rgb, int32_t count, uint16_t* words) {
    // Words up to 32768 don't fit signed ones, which is all that SSE2 packs.
    const __m128i middle = _mm_set1_epi32(32768);
    for (int32_t i = 0; i < count; ++i, rgb += 3, words += kWordsOfPixel) {
        const __m128 colors = _mm_setr_ps(rgb[2], rgb[1], rgb[0], 1);
        const __m128 limited = _mm_min_ps(_mm_max_ps(colors, _mm_setzero_ps()), _mm_set1_ps(1));
        const __m128i values = _mm_cvtps_epi32(_mm_mul_ps(limited, _mm_set1_ps(32768)));
        const __m128i packed = _mm_packs_epi32(_mm_sub_epi32(values, middle), _mm_setzero_si128());
        _mm_storel_epi64(reinterpret_cast<__m128i*>(words),
                         _mm_xor_si128(packed, _mm_set1_epi16(-32768)));
    }
}

class Decoder final : public RawDev {
public:
    int32_t reserved1() override { return Refuse("no such operation"); }
    int32_t reserved2() override { return reserved1(); }
    int32_t reserved4() override { return reserved1(); }
    int32_t reserved6() override { return reserved1(); }
    int32_t reserved8() override { return reserved1(); }
    int32_t reserved12() override { return reserved1(); }
    int32_t reserved13() override { return reserved1(); }
    int32_t reserved14() override { return reserved1(); }
    int32_t reserved15() override { return reserved1(); }
    int32_t reserved16() override { return reserved1(); }
    int32_t reserved17() override { return reserved1(); }
    int32_t reserved18() override { return reserved1(); }
    int32_t reserved19() override { return reserved1(); }
    int32_t reserved21() override { return reserved1(); }

    int32_t getBitstreamType(const void* frame, size_t size, uint32_t* type) override {
        return Answer("RawDev.getBitstreamType", [&] {
            const auto coded = ReadFrame({static_cast<const uint8_t*>(frame), frame ? size : 0});
            if (!coded)
                return Refuse("the data are no frame");
            *type = coded->type;
            return 0;
        });
    }

    int32_t isGPUSupported(int32_t, _cl_device_id* device, bool* isSupported) override {
        return Answer("RawDev.isGPUSupported", [&] {
            const auto openCL = Dravik::LoadOpenCL();
            cl_device_type type = 0;
            if (!openCL || !device ||
                openCL->clGetDeviceInfo(device, CL_DEVICE_TYPE, sizeof(type), &type, nullptr) !=
                    CL_SUCCESS)
                return Refuse("no such device");
            *isSupported = (type & CL_DEVICE_TYPE_GPU) != 0;
            return 0;
        });
    }

    int32_t getGeometry(const RawDevControl5*, Geometry* geometry) override {
        return Answer("RawDev.getGeometry", [&] {
            *geometry = {};
            if (mTeam) {
                geometry->width = uint32_t(mSize.width);
                geometry->height = uint32_t(mSize.height);
            }
            return 0;
        });
    }

    int32_t init(const RawDevControl5* control) override {
        return Answer("RawDev.init", [&] {
            {
                const std::scoped_lock lock(gLastControlMutex);
                gLastControl = *control;
            }
            const PictureSize full = SizeOfType(control->bitStreamType);
            const int32_t halvings = HalvingsOf(control->scale);
            if (mTeam)
                return Refuse("already initialized");
            if (full.width == 0)
                return Refuse("unknown bit stream type");
            if (halvings < 0)
                return Refuse("unknown scale");
            const auto processors = int32_t(quoncore::utility::CPUCount());
            const int32_t threads = control->decoderThreads;
            mTeam = std::make_unique<WorkerTeam>(threads < 1 ? processors
                                                             : std::min(threads, processors));
            mType = control->bitStreamType;
            mHalvings = halvings;
            mSize = {full.width >> halvings, full.height >> halvings};
            return 0;
        });
    }

    bool isInitialized() override { return mTeam != nullptr; }

    int32_t decode(const void* frame, uint32_t size, const Output* output) override {
        return Answer("RawDev.decode", [&] {
            if (!mTeam)
                return Refuse("not initialized");
            const auto coded = ReadFrame({static_cast<const uint8_t*>(frame), frame ? size : 0});
            if (!coded)
                return Refuse("the data are no frame");
            if (coded->type != mType)
                return Refuse("the frame has another bit stream type");
            if (!output->pixels ||
                output->size < uint64_t(mSize.width) * mSize.height * kWordsOfPixel * 2)
                return Refuse("no room for the picture");
            const std::optional<Mosaic> mosaic = DecodeSamples(*coded);
            if (!mosaic)
                return Refuse("the frame is damaged");
            Develop(*mosaic, static_cast<uint16_t*>(output->pixels));
            return 0;
        });
    }

    int32_t getErrorText(char* text, uint32_t capacity) override {
        if (!text || capacity == 0)
            return -1;
        const size_t length = std::min<size_t>(mErrorText.size(), capacity - 1);
        std::copy_n(mErrorText.data(), length, text);
        text[length] = 0;
        return 0;
    }

    int32_t deInit() override {
        return Answer("RawDev.deInit", [&] {
            mTeam.reset();
            return 0;
        });
    }

private:
    int32_t Refuse(const char* text) {
        mErrorText = text;
        return -1;
    }

    template<typename Operation>
    int32_t Answer(const char* entry, const Operation& operation) {
        if (const auto failure = Calls::Enter(entry)) {
            mErrorText = std::string(entry) + " failed";
            return int32_t(*failure);
        }
        try {
            return operation();
        } catch (const std::exception& exception) {
            return Refuse(exception.what());
        }
    }

    std::optional<Mosaic> DecodeSamples(const CodedFrame& frame) {
        const int32_t width = frame.size.width, height = frame.size.height;
        Mosaic mosaic{width, height, RawCamera::ColorFilter::RGGB, {}};
        mosaic.samples.resize(size_t(width) * height);
        std::atomic<bool> isWhole{true};
        mTeam->Run(int32_t(frame.strips.size()), [&](int32_t strip, size_t) {
            const int32_t top = strip * kStripRows, rows = std::min(kStripRows, height - top);
            uint16_t* const samples = mosaic.samples.data() + size_t(top) * width;
            if (!RawCamera::DecodeMosaic(frame.strips[size_t(strip)], kBits, samples, width, width,
                                         rows))
                isWhole = false;
            for (size_t i = 0; i < size_t(rows) * width; ++i)
                samples[i] = uint16_t(samples[i] << kFinerBits);
        });
        if (!isWhole)
            return std::nullopt;
        for (int32_t i = 0; i < mHalvings; ++i)
            mosaic = RawCamera::HalveMosaic(mosaic);
        return mosaic;
    }

    void Develop(const Mosaic& mosaic, uint16_t* pixels) {
        static quoncore::NeverDestroyed<const RawCamera::ColorConversion> conversion(
            RawCamera::kSonySLog3, RawCamera::kRec709);
        constexpr int32_t kRowsOfJob = 16;
        const int32_t jobs = (mosaic.height + kRowsOfJob - 1) / kRowsOfJob;
        const size_t rowValues = size_t(mosaic.width) * 3;
        std::vector<uint16_t> samples(rowValues * mTeam->Size()); // a row for each thread
        std::vector<float> colors(rowValues * mTeam->Size());
        mTeam->Run(jobs, [&](int32_t job, size_t thread) {
            uint16_t* const rgb = samples.data() + rowValues * thread;
            float* const row = colors.data() + rowValues * thread;
            const int32_t end = std::min((job + 1) * kRowsOfJob, mosaic.height);
            for (int32_t y = job * kRowsOfJob; y < end; ++y) {
                RawCamera::DevelopRows(mosaic, y, 1, rgb, ptrdiff_t(rowValues));
                for (size_t i = 0; i < rowValues; ++i)
                    row[i] = float(rgb[i]) * (1.f / float(((1 << kBits) - 1) << kFinerBits));
                conversion->Convert(row, size_t(mosaic.width));
                WritePixels(row, mosaic.width,
                            pixels + size_t(mosaic.height - 1 - y) * mosaic.width * kWordsOfPixel);
            }
        });
    }

    const Calls::Alive mAlive{"Sony RAW decoder"};
    std::unique_ptr<WorkerTeam> mTeam; // while initialized
    uint32_t mType = 0;
    int32_t mHalvings = 0;
    PictureSize mSize;
    std::string mErrorText;
};

} // namespace

RawDevControl5 LastControl() {
    const std::scoped_lock lock(gLastControlMutex);
    return gLastControl;
}

} // namespace SonyRawSDK

sony_raw_dev::RawDev* createSonyRawDev() {
    return Calls::Enter("createSonyRawDev") ? nullptr : new (std::nothrow) SonyRawSDK::Decoder;
}

void destroySonyRawDev(sony_raw_dev::RawDev* decoder) {
    delete static_cast<SonyRawSDK::Decoder*>(decoder);
}
