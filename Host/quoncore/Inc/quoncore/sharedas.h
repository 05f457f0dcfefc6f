// The base of objects that can hand out shared pointers to themselves under any of their types.
#pragma once

#include "quoncore/Export.h"

#include <memory>

namespace quoncore::utility {

namespace detail {

// Travels as a shared context: whoever receives one finds out with std::dynamic_pointer_cast what
// it is.
class QUON_API SharedAsVirtualBase : public std::enable_shared_from_this<SharedAsVirtualBase> {
public:
    SharedAsVirtualBase() = default;
    SharedAsVirtualBase(const SharedAsVirtualBase&) = delete;
    SharedAsVirtualBase& operator=(const SharedAsVirtualBase&) = delete;
    virtual ~SharedAsVirtualBase();
};

} // namespace detail

class QUON_API EnableSharedAs : public virtual detail::SharedAsVirtualBase {
public:
    // Not usable in constructors and destructors: without an owner it raises std::bad_weak_ptr.
    template<typename T>
    std::shared_ptr<T> SharedAs() {
        return std::dynamic_pointer_cast<T>(shared_from_this());
    }
};

} // namespace quoncore::utility
