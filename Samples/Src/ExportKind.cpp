#include "Samples/ExportKind.h"

#include <algorithm>

namespace Samples {

namespace {

std::vector<ExportKind>& Registered() {
    static std::vector<ExportKind> kinds; // registrars of other files may come first
    return kinds;
}

} // namespace

ExportRegistrar::ExportRegistrar(std::initializer_list<ExportKind> kinds) {
    Registered().insert(Registered().end(), kinds);
}

std::vector<ExportKind> ExportKinds() {
    std::vector<ExportKind> kinds = Registered();
    std::erase_if(kinds,
                  [](const ExportKind& kind) { return kind.isAvailable && !kind.isAvailable(); });
    std::ranges::sort(kinds, {}, &ExportKind::name);
    return kinds;
}

} // namespace Samples
