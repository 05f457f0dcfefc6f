// Where an encode's stream goes: one file, or several for two views.
#pragma once

#include "IntelVPL/Encoder/StreamWriter.h"

#include <memory>
#include <span>
#include <string>

namespace Wendrix::IntelVPL {

class FileWriters {
public:
    // With a file for each view: one name is for both views together, two are one each, and a third
    // gets both besides. Otherwise only the first counts. A name is needed.
    mfxStatus Init(std::span<const std::u16string> files, bool hasFileForEachView);
    mfxStatus Flush(); // the first failure
    void Close();

    // Null when there is none; the second view may share the first one's.
    CSmplBitstreamWriter* First() const { return mFirst.get(); }
    CSmplBitstreamWriter* Second() const { return mSecond.get(); }

private:
    mfxStatus InitDuplicates(std::span<const std::u16string> files);

    std::shared_ptr<CSmplBitstreamWriter> mFirst, mSecond;
};

} // namespace Wendrix::IntelVPL
