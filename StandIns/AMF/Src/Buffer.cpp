/*
 * Copies a caller's bytes into the buffer's own storage when they leave host memory.
 */
#include "Buffer.h"

namespace AMFRuntime {

AMFResult Buffer::Convert(AMFMemoryType type) {
    if (type != AMF_MEMORY_HOST && mOwn.data() != mBytes.data()) {
        mOwn.assign(mBytes.begin(), mBytes.end());
        mBytes = mOwn;
    }
    return AMF_OK;
}

} // namespace AMFRuntime
