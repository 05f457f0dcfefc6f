#pragma once

#include "quoncore/Export.h"

#include <stdexcept>

namespace quoncore::config {

class QUON_API NullPtrException : public std::runtime_error {
public:
    NullPtrException();
};

[[noreturn]] QUON_API void DoThrowNullPtrException();

} // namespace quoncore::config
