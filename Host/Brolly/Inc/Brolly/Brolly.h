// Mends QuickTime and MP4 files in place.
#pragma once

#include "quoncore/classref.h"
#include "quoncore/Export.h"

#include <cstdint>
#include <string>

namespace QT {

class QUON_API MovieFixer : public quoncore::classref::Unknown {
public:
    static constexpr std::string_view kInterfaceName = "QT::MovieFixer";

    // Turns every table of dependencies between samples ('sdtp') into free space. 0, also when
    // there is none; negative when the file can't be written or isn't a movie: then it stays as it
    // was.
    virtual int32_t RedactSdtpTable(const std::u16string& path) = 0;
};

QUON_API quoncore::classref::InterfaceRef<MovieFixer> MakeFixer();

} // namespace QT
