/*
 * Writes encoded pictures to a file, and in the derived class to a second one that writers share
 * through a shared_ptr. WriteNextFrame takes the bytes from the bitstream and then marks it empty.
 * Init calls the virtual Close, which also drops the second file, so InitDuplicate or
 * JoinDuplicate has to come after Init.
 */
#include "IntelVPL/Encoder/StreamWriter.h"

#include "IntelVPL/ConsolePrint.h"
#include "IntelVPL/ReturnOnError.h"

namespace Wendrix {

namespace {

mfxStatus Create(std::u16string_view path, WinServices::FileOwner& file) {
    if (path.empty())
        return ReturnOnError(MFX_ERR_NOT_INITIALIZED);
    file = WinServices::OpenFile(path, "wb+");
    return file ? MFX_ERR_NONE : MFX_ERR_NULL_PTR;
}

mfxStatus Write(std::FILE* file, const mfxBitstream& pictures) {
    const size_t written =
        std::fwrite(pictures.Data + pictures.DataOffset, 1, pictures.DataLength, file);
    return written == pictures.DataLength ? MFX_ERR_NONE : MFX_ERR_UNDEFINED_BEHAVIOR;
}

mfxStatus FlushFile(std::FILE* file) {
    // The null test comes first because fflush(nullptr) would flush all open output streams of the
    // process.
    return !file || std::fflush(file) == 0 ? MFX_ERR_NONE : MFX_ERR_UNDEFINED_BEHAVIOR;
}

} // namespace

mfxStatus CSmplBitstreamWriter::Init(std::u16string_view path) {
    Close();
    return Create(path, mFile);
}

mfxStatus CSmplBitstreamWriter::WriteNextFrame(mfxBitstream* pictures, bool isReported) {
    if (!mFile)
        return ReturnOnError(MFX_ERR_NOT_INITIALIZED);
    if (!pictures)
        return MFX_ERR_NULL_PTR;
    // After a failed write the buffer keeps its length and the picture isn't counted.
    if (const mfxStatus status = Write(mFile.get(), *pictures); status != MFX_ERR_NONE)
        return ReturnOnError(status);
    pictures->DataLength = 0;
    ++mFrameCount;
    // Reports pictures 1, 100, 200 and so on; the carriage return lets each number overwrite the
    // last.
    if (isReported && (mFrameCount == 1 || mFrameCount % 100 == 0))
        SamplePrintW(L"Frame number: %u\r", mFrameCount);
    return MFX_ERR_NONE;
}

void CSmplBitstreamWriter::Close() {
    mFile.reset();
    mFrameCount = 0;
}

mfxStatus CSmplBitstreamWriter::Flush() {
    return ReturnOnError(FlushFile(mFile.get()));
}

mfxStatus CSmplBitstreamDuplicateWriter::InitDuplicate(std::u16string_view path) {
    // Gives up this writer's share before opening, so a failure leaves no second file.
    mDuplicate.reset();
    WinServices::FileOwner file;
    const mfxStatus status = Create(path, file);
    if (file)
        mDuplicate = std::move(file);
    return status;
}

mfxStatus CSmplBitstreamDuplicateWriter::JoinDuplicate(const CSmplBitstreamDuplicateWriter* other) {
    if (!other)
        return MFX_ERR_NULL_PTR;
    if (!other->mDuplicate)
        return ReturnOnError(MFX_ERR_NOT_INITIALIZED);
    // Both now own the file, which closes when the last owner lets go. A file held here before is
    // released.
    mDuplicate = other->mDuplicate;
    return MFX_ERR_NONE;
}

mfxStatus CSmplBitstreamDuplicateWriter::WriteNextFrame(mfxBitstream* pictures, bool isReported) {
    if (!mDuplicate)
        return ReturnOnError(MFX_ERR_NOT_INITIALIZED);
    if (!pictures)
        return MFX_ERR_NULL_PTR;
    // The second file goes first, because the base class sets DataLength to 0 once it has written.
    if (const mfxStatus status = Write(mDuplicate.get(), *pictures); status != MFX_ERR_NONE)
        return ReturnOnError(status);
    return CSmplBitstreamWriter::WriteNextFrame(pictures, isReported);
}

void CSmplBitstreamDuplicateWriter::Close() {
    mDuplicate.reset();
    CSmplBitstreamWriter::Close();
}

mfxStatus CSmplBitstreamDuplicateWriter::Flush() {
    const mfxStatus status = ReturnOnError(FlushFile(mDuplicate.get()));
    // Without a second file the status is success, and the own file is still flushed.
    return status == MFX_ERR_NONE ? CSmplBitstreamWriter::Flush() : status;
}

} // namespace Wendrix
