#pragma once

#include <memory>
#include <type_traits>
#include <utility>

namespace quoncore {

// A move-only callable that runs at most once; its captures are destroyed right after the run.
class OneTimeFunction {
public:
    OneTimeFunction() = default;

    template<typename Function>
    requires(!std::is_same_v<std::decay_t<Function>, OneTimeFunction> &&
             std::is_invocable_v<std::decay_t<Function>&>) OneTimeFunction(Function&& function)
        : mCallable(std::make_unique<Callable<std::decay_t<Function>>>(
              std::forward<Function>(function))) {}

    explicit operator bool() const { return mCallable != nullptr; }

    void operator()() {
        const std::unique_ptr<CallableBase> callable = std::move(mCallable);
        if (callable)
            callable->Run();
    }

private:
    struct CallableBase {
        virtual ~CallableBase() = default;
        virtual void Run() = 0;
    };
    template<typename Function>
    struct Callable final : CallableBase {
        explicit Callable(Function&& f) : function(std::move(f)) {}
        explicit Callable(const Function& f) : function(f) {}
        void Run() override { function(); }
        Function function;
    };

    std::unique_ptr<CallableBase> mCallable;
};

} // namespace quoncore
