/*
 * Implements MovieFixer on top of BoxFile: open, find all tables, rename each to free space,
 * close. Exceptions end here and become the negative answer.
 */
#include "Brolly/Brolly.h"

#include "BoxFile.h"

#include <quoncore/allocator.h>

#include <filesystem>
#include <vector>

namespace QT {

namespace {

class FileFixer final : public MovieFixer {
public:
    void* QueryInterface(std::string_view interfaceName) override {
        return interfaceName == kInterfaceName ? static_cast<MovieFixer*>(this) : nullptr;
    }

    int32_t RedactSdtpTable(const std::u16string& path) override {
        constexpr int32_t kFailed = -1;
        try {
            BoxFile file{std::filesystem::path(path)};
            std::vector<uint64_t> tables;
            if (!FindDependencyTables(file, tables))
                return kFailed;
            // The search has gone through the whole movie by now, so one that turns out broken
            // near its end hasn't been touched.
            for (const uint64_t place : tables)
                if (!file.SetType(place, kBox_Free))
                    return kFailed;
            // Closed by hand, since some file systems report a failed write only then and the
            // destructor would drop that answer.
            return file.Close() ? 0 : kFailed;
        } catch (const std::exception&) { // a name that is no text, or no memory
            return kFailed;
        }
    }
};

} // namespace

quoncore::classref::InterfaceRef<MovieFixer> MakeFixer() {
    return quoncore::allocator::MakeShared<FileFixer>();
}

} // namespace QT
