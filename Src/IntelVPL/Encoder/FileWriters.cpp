/*
 * Opens the writers for one or two views and keeps them as shared pointers, so that both views can
 * write through the same one. New writers are built in locals and reach the members only once
 * everything has opened, so a failed Init leaves the earlier ones in place. Flush and Close then
 * work on whatever the members hold, which may be nothing.
 */
#include "IntelVPL/Encoder/FileWriters.h"

#include "IntelVPL/Encoder/PipelineTrace.h"
#include "IntelVPL/ReturnOnError.h"

#include <utility>

namespace Wendrix::IntelVPL {

namespace {

mfxStatus Open(const std::u16string& file, std::shared_ptr<CSmplBitstreamWriter>& writer) {
    writer = std::make_shared<CSmplBitstreamWriter>();
    return ReturnOnError(writer->Init(file));
}

} // namespace

mfxStatus FileWriters::Init(std::span<const std::u16string> files, bool hasFileForEachView) {
    TracePipelineEncode("InitFileWriters: Start");
    if (files.empty())
        return ReturnOnError(MFX_ERR_NOT_INITIALIZED);
    if (hasFileForEachView && files.size() == 3)
        return InitDuplicates(files);
    std::shared_ptr<CSmplBitstreamWriter> first, second;
    if (const mfxStatus status = Open(files[0], first))
        return status;
    // One name: both pointers own the same writer, so the file is opened just once.
    if (hasFileForEachView && files.size() == 1)
        second = first;
    if (hasFileForEachView && files.size() == 2)
        if (const mfxStatus status = Open(files[1], second))
            return status;
    mFirst = std::move(first);
    mSecond = std::move(second);
    TracePipelineEncode("InitFileWriters: End");
    return MFX_ERR_NONE;
}

mfxStatus FileWriters::InitDuplicates(std::span<const std::u16string> files) {
    const auto first = std::make_shared<CSmplBitstreamDuplicateWriter>();
    const auto second = std::make_shared<CSmplBitstreamDuplicateWriter>();
    if (const mfxStatus status = first->Init(files[0]))
        return status;
    if (const mfxStatus status = first->InitDuplicate(files[2]))
        return status;
    if (const mfxStatus status = second->Init(files[1]))
        return status;
    // The second view joins the file that the first writer has opened from files[2], so
    // InitDuplicate has to come before.
    if (const mfxStatus status = second->JoinDuplicate(first.get()))
        return status;
    mFirst = first;
    mSecond = second;
    TracePipelineEncode("InitFileWriters: End");
    return MFX_ERR_NONE;
}

mfxStatus FileWriters::Flush() {
    mfxStatus result = MFX_ERR_NONE;
    // A failure of the first writer doesn't keep the second from being flushed. A shared writer is
    // flushed twice.
    for (CSmplBitstreamWriter* const writer : {First(), Second()})
        if (const mfxStatus status = writer ? writer->Flush() : MFX_ERR_NONE; !result)
            result = status;
    return result;
}

void FileWriters::Close() {
    TracePipelineEncode("FreeFileWriters(): Start");
    mFirst.reset();
    mSecond.reset();
    TracePipelineEncode("FreeFileWriters(): End");
}

} // namespace Wendrix::IntelVPL
