/*
 * Gives the base class's virtual destructor its single out-of-line definition.
 */
#include "quoncore/sharedas.h"

namespace quoncore::utility::detail {

SharedAsVirtualBase::~SharedAsVirtualBase() = default;

} // namespace quoncore::utility::detail
