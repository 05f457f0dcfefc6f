// Files that encoded streams go to. One thread at a time.
#pragma once

#include <vpl/mfxvideo.h>
#include <WinServices/OpenFile.h>

#include <cstdint>
#include <cstdio>
#include <memory>
#include <string_view>

namespace Wendrix {

class CSmplBitstreamWriter {
public:
    CSmplBitstreamWriter() = default;
    virtual ~CSmplBitstreamWriter() = default; // closes the file
    CSmplBitstreamWriter(const CSmplBitstreamWriter&) = delete;
    CSmplBitstreamWriter& operator=(const CSmplBitstreamWriter&) = delete;

    // Creates the file or empties it. MFX_ERR_NOT_INITIALIZED without a name, MFX_ERR_NULL_PTR when
    // the file can't be opened.
    virtual mfxStatus Init(std::u16string_view path);
    // Writes what the buffer holds, and leaves it empty. With `isReported` the console learns of
    // the first picture and of every hundredth. MFX_ERR_UNDEFINED_BEHAVIOR when not all was
    // written.
    virtual mfxStatus WriteNextFrame(mfxBitstream* pictures, bool isReported);
    virtual void Close();
    // A full disk may show only here: MFX_ERR_UNDEFINED_BEHAVIOR when bytes that were written
    // before are lost. Success without a file.
    virtual mfxStatus Flush();

    uint32_t GetFrameCount() const { return mFrameCount; } // since Init

private:
    uint32_t mFrameCount = 0;
    WinServices::FileOwner mFile;
};

// Writes every picture into a second file too, which several writers can share.
class CSmplBitstreamDuplicateWriter final : public CSmplBitstreamWriter {
public:
    mfxStatus WriteNextFrame(mfxBitstream* pictures, bool isReported) override;
    void Close() override;
    mfxStatus Flush() override;

    mfxStatus InitDuplicate(std::u16string_view path); // answers as Init
    // Into the other's second file. MFX_ERR_NOT_INITIALIZED when it has none.
    mfxStatus JoinDuplicate(const CSmplBitstreamDuplicateWriter* other);

private:
    std::shared_ptr<std::FILE> mDuplicate;
};

} // namespace Wendrix
