#pragma once

#include "JexJPEG/Records.h"

namespace JexJPEG::Impl {

// The caller's side of an image's output. Without a record nobody is asked, and stripes go wherever
// the layout says. A refusal is thrown as -350.
class ContentWriter {
public:
    ContentWriter() = default;
    explicit ContentWriter(const JexJPEGTiledContentWriter& record) : mRecord(record) {}

    void Start(uint32_t rows, uint32_t width, bool dcOnly) const;
    void Tile(const JexJPEGStripe& stripe, JexJPEGPlaneLayout& layout) const;
    // Moves the layout on to the next rows when the writer doesn't want to hear of these.
    void TileDone(const JexJPEGStripe& stripe, JexJPEGPlaneLayout& layout) const;
    void Finish() const noexcept;

private:
    JexJPEGTiledContentWriter mRecord = {};
};

// Tells the writer that its image is over, however the scope ends.
class FinishOnExit {
public:
    explicit FinishOnExit(const ContentWriter& writer) : mWriter(writer) {}
    ~FinishOnExit() { mWriter.Finish(); }
    FinishOnExit(const FinishOnExit&) = delete;
    FinishOnExit& operator=(const FinishOnExit&) = delete;

private:
    const ContentWriter& mWriter;
};

} // namespace JexJPEG::Impl
