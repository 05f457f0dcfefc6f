#include "Entry.h"

#include <quoncore/neverdestroyed.h>

#include <mutex>
#include <unordered_map>

namespace OpenCLSharing {

namespace {

struct References {
    std::mutex lock;
    std::unordered_multimap<const void*, Calls::Alive> held;
};

References& GetReferences() {
    static quoncore::NeverDestroyed<References> references;
    return *references;
}

void Add(const void* object, const char* kind) {
    References& references = GetReferences();
    const std::lock_guard guard(references.lock);
    references.held.emplace(object, kind);
}

} // namespace

void AddReference(cl_context context) {
    Add(context, "OpenCL context");
}
void AddReference(cl_command_queue queue) {
    Add(queue, "OpenCL queue");
}
void AddReference(cl_program program) {
    Add(program, "OpenCL program");
}
void AddReference(cl_kernel kernel) {
    Add(kernel, "OpenCL kernel");
}
void AddReference(cl_mem bufferOrImage) {
    Add(bufferOrImage, "OpenCL memory");
}
void AddReference(cl_event event) {
    Add(event, "OpenCL event");
}

bool DropReference(const void* object) {
    References& references = GetReferences();
    const std::lock_guard guard(references.lock);
    const auto found = references.held.find(object);
    if (found == references.held.end())
        return false;
    references.held.erase(found);
    return true;
}

} // namespace OpenCLSharing
