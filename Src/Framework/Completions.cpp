#include "Framework/Completions.h"

#include <deque>
#include <exception>
#include <functional>

namespace Wendrix::Framework {

namespace {

// A completion on this thread, with those that wait for its end.
struct Running {
    explicit Running(const DecompressorBase& caller) : decompressor(&caller), outer(innermost) {
        innermost = this;
    }
    ~Running() { innermost = outer; }
    Running(const Running&) = delete;
    Running& operator=(const Running&) = delete;

    const DecompressorBase* const decompressor; // which may be gone meanwhile
    Running* const outer;
    std::deque<std::function<void()>> waiting;

    static thread_local Running* innermost;
};
constinit thread_local Running* Running::innermost = nullptr;

} // namespace

void Complete(const DecompressorBase& decompressor, const DecompressorBase::Completion& completion,
              CodecErrorType answer, KPixHand frame) {
    for (Running* other = Running::innermost; other; other = other->outer)
        if (other->decompressor == &decompressor) {
            other->waiting.push_back([=] { completion(answer, frame); });
            return;
        }
    Running running(decompressor);
    std::exception_ptr thrown; // the first one: the host hears of the other frames all the same
    running.waiting.push_back([&] { completion(answer, frame); });
    for (; !running.waiting.empty(); running.waiting.pop_front())
        try {
            running.waiting.front()();
        } catch (...) {
            if (!thrown)
                thrown = std::current_exception();
        }
    if (thrown)
        std::rethrow_exception(thrown);
}

} // namespace Wendrix::Framework
