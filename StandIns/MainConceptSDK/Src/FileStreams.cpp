#include "MainConceptSDK/Bufstreams.h"

#include <Calls/Calls.h>
#include <WinServices/OpenFile.h>

#include <algorithm>
#include <memory>
#include <new>
#include <vector>

namespace MainConceptSDK {

namespace {

class FileWriter final : public bufstream {
public:
    FileWriter(WinServices::FileOwner file, uint32_t bufferSize)
        : mFile(std::move(file)), mBuffer(std::max(bufferSize, 1u)) {
        std::setvbuf(mFile.get(), nullptr, _IONBF, 0);
    }

    uint8_t* request(uint32_t size) override {
        if (size > mBuffer.size() || !mFile)
            return nullptr;
        if (size > mBuffer.size() - mUsed && !Flush())
            return nullptr;
        return mHasFailed ? nullptr : mBuffer.data() + mUsed;
    }

    uint32_t confirm(uint32_t size) override {
        if (mHasFailed || size > mBuffer.size() - mUsed)
            return 0;
        mUsed += size;
        return size;
    }

    bool seek(int64_t position) override {
        if (!Flush())
            return false;
        mHasFailed = fseeko(mFile.get(), position, SEEK_SET) != 0;
        return !mHasFailed;
    }

    int32_t done(bool) override {
        Flush();
        if (mFile && std::fclose(mFile.release()) != 0)
            mHasFailed = true;
        return mHasFailed ? 1 : 0;
    }

private:
    uint32_t LargestRequest() const override { return uint32_t(mBuffer.size()); }

    bool Flush() {
        if (!mFile)
            return false;
        if (!mHasFailed)
            mHasFailed = Calls::Enter("FileWriter::Flush").has_value() ||
                         std::fwrite(mBuffer.data(), 1, mUsed, mFile.get()) != mUsed;
        mUsed = 0;
        return !mHasFailed;
    }

    Calls::Alive mAlive{"bufstream"};
    WinServices::FileOwner mFile;
    std::vector<uint8_t> mBuffer;
    size_t mUsed = 0;
    bool mHasFailed = false;
};

class FileReader final : public bufstream {
public:
    FileReader(WinServices::FileOwner file, uint32_t bufferSize) : mFile(std::move(file)) {
        std::setvbuf(mFile.get(), nullptr, _IOFBF, std::max(bufferSize, 1u));
    }

    uint32_t read(uint8_t* to, uint32_t size) override {
        return mFile ? uint32_t(std::fread(to, 1, size, mFile.get())) : 0;
    }
    bool seek(int64_t position) override {
        return mFile && fseeko(mFile.get(), position, SEEK_SET) == 0;
    }
    int32_t done(bool) override {
        mFile.reset();
        return 0;
    }

private:
    Calls::Alive mAlive{"bufstream"};
    WinServices::FileOwner mFile;
};

template<class Stream>
bufstream* Open(std::u16string_view path, const char* mode, uint32_t bufferSize) try {
    WinServices::FileOwner file = WinServices::OpenFile(path, mode);
    return file ? new Stream(std::move(file), bufferSize) : nullptr;
} catch (const std::bad_alloc&) {
    return nullptr;
}

} // namespace

bufstream* OpenFileWriter(std::u16string_view path, uint32_t bufferSize) {
    if (Calls::Enter("OpenFileWriter"))
        return nullptr;
    return Open<FileWriter>(path, "wb", bufferSize);
}

bufstream* OpenMP4Output(std::u16string_view path, uint32_t bufferSize) {
    if (Calls::Enter("OpenMP4Output"))
        return nullptr;
    return Open<FileWriter>(path, "wb", bufferSize);
}

bufstream* OpenFileReader(std::u16string_view path, uint32_t bufferSize) {
    if (Calls::Enter("OpenFileReader"))
        return nullptr;
    return Open<FileReader>(path, "rb", bufferSize);
}

} // namespace MainConceptSDK
