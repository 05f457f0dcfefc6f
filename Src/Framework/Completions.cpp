#include "Framework/Completions.h"

#include <deque>
#include <exception>
#include <functional>
#include <memory>

#include <cxxabi.h>

namespace Wendrix::Framework {

namespace {

// A completion on this thread, with those that wait for its end.
struct Running {
    explicit Running(const DecompressorBase& caller)
        : decompressor(&caller), owner(caller.weak_from_this()), outer(innermost) {
        innermost = this;
    }
    ~Running() { innermost = outer; }
    Running(const Running&) = delete;
    Running& operator=(const Running&) = delete;

    // The decompressor may be gone meanwhile, and another one have come to its address.
    bool IsOf(const DecompressorBase& other) const {
        const auto otherOwner = other.weak_from_this();
        return decompressor == &other && !owner.owner_before(otherOwner) &&
               !otherOwner.owner_before(owner);
    }

    const DecompressorBase* const decompressor;
    const std::weak_ptr<const void> owner;
    Running* const outer;
    std::deque<std::function<void()>> waiting;

    static thread_local Running* innermost;
};
constinit thread_local Running* Running::innermost = nullptr;

} // namespace

// What ends a thread is an exception without an object: sanitizers take catching it for an error.
__attribute__((no_sanitize("null"))) void Complete(const DecompressorBase& decompressor,
                                                   const DecompressorBase::Completion& completion,
                                                   CodecErrorType answer, KPixHand frame) {
    for (Running* other = Running::innermost; other; other = other->outer)
        if (other->IsOf(decompressor)) {
            other->waiting.push_back([=] { completion(answer, frame); });
            return;
        }
    Running running(decompressor);
    std::exception_ptr thrown; // the first one: the host hears of the other frames all the same
    running.waiting.push_back([&] { completion(answer, frame); });
    for (; !running.waiting.empty(); running.waiting.pop_front())
        try {
            running.waiting.front()();
        } catch (const abi::__forced_unwind&) {
            throw; // the completion has ended its thread
        } catch (...) {
            if (!thrown)
                thrown = std::current_exception();
        }
    if (thrown)
        std::rethrow_exception(thrown);
}

} // namespace Wendrix::Framework
