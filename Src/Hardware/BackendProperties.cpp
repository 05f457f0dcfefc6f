#include "Hardware/BackendProperties.h"

namespace Wendrix {

using quoncore::classref::InterfaceRef;

InterfaceRef<Morlund::IProperties> GetBackendProperties(InterfaceRef<Morlund::IBackend> backend) {
    return quoncore::classref::Query<Morlund::IProperties>(backend);
}

} // namespace Wendrix
