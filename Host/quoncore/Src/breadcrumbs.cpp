#include "quoncore/breadcrumbs.h"
#include "quoncore/neverdestroyed.h"

#include <deque>
#include <mutex>
#include <utility>

namespace quoncore::debug::drenna {

namespace {

constexpr size_t kLongestTrail = 64;

struct Trail {
    std::mutex mutex;
    std::deque<Breadcrumb> breadcrumbs;

    static Trail& Instance() {
        static NeverDestroyed<Trail> trail;
        return *trail;
    }
};

} // namespace

void LeaveTrail(utility::Dictionary values, std::vector<void*> stack) {
    Trail& trail = Trail::Instance();
    const std::scoped_lock lock(trail.mutex);
    trail.breadcrumbs.push_back({std::move(values), std::move(stack)});
    if (trail.breadcrumbs.size() > kLongestTrail)
        trail.breadcrumbs.pop_front();
}

std::vector<Breadcrumb> GetTrail() {
    Trail& trail = Trail::Instance();
    const std::scoped_lock lock(trail.mutex);
    return {trail.breadcrumbs.begin(), trail.breadcrumbs.end()};
}

void ClearTrail() {
    Trail& trail = Trail::Instance();
    const std::scoped_lock lock(trail.mutex);
    trail.breadcrumbs.clear();
}

} // namespace quoncore::debug::drenna
