#include "quoncore/exceptions.h"

namespace quoncore::config {

NullPtrException::NullPtrException() : std::runtime_error("Null pointer") {}

void DoThrowNullPtrException() {
    throw NullPtrException();
}

} // namespace quoncore::config
