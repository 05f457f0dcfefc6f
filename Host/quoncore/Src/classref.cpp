#include "quoncore/classref.h"
#include "quoncore/neverdestroyed.h"

#include <algorithm>
#include <mutex>
#include <typeindex>
#include <unordered_map>
#include <vector>

namespace quoncore::classref {

UnknownBase::~UnknownBase() = default;
Unknown::~Unknown() = default;

namespace {

struct WatchedType {
    std::vector<std::weak_ptr<Unknown>> objects;
    size_t forgetAt = 16; // a weak reference keeps the object's memory, so dead ones have to go

    size_t CountAndForget() {
        std::erase_if(objects, [](const auto& object) { return object.expired(); });
        forgetAt = std::max<size_t>(16, 2 * objects.size());
        return objects.size();
    }
};

struct Watcher {
    std::mutex mutex;
    std::unordered_map<std::type_index, WatchedType> types;

    static Watcher& Instance() {
        static NeverDestroyed<Watcher> watcher;
        return *watcher;
    }
};

} // namespace

void ClassWatcher::AddObject(const std::shared_ptr<Unknown>& object) {
    if (!object)
        return;
    Watcher& watcher = Watcher::Instance();
    const std::scoped_lock lock(watcher.mutex);
    WatchedType& type = watcher.types[object->GetTypeInfo()];
    type.objects.push_back(object);
    if (type.objects.size() >= type.forgetAt)
        type.CountAndForget();
}

size_t ClassWatcher::CountObjects(const std::type_info& type) {
    Watcher& watcher = Watcher::Instance();
    const std::scoped_lock lock(watcher.mutex);
    const auto found = watcher.types.find(type);
    return found == watcher.types.end() ? 0 : found->second.CountAndForget();
}

} // namespace quoncore::classref
