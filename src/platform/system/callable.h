// FunctionRef borrows a callable, and Task owns one.
#pragma once

#include <memory>
#include <type_traits>
#include <utility>

namespace nyxel::sys {

template <class Signature>
class FunctionRef;

/// A non-owning reference to a callable, meant for parameters. It never allocates.
template <class Result, class... Arguments>
class FunctionRef<Result(Arguments...)> {
public:
    template <class F>
        requires(!std::is_same_v<std::remove_cvref_t<F>, FunctionRef> &&
                 std::is_invocable_r_v<Result, F&, Arguments...>)
    FunctionRef(F&& callable)
        : callable_(const_cast<void*>(static_cast<const void*>(std::addressof(callable)))),
          invoke_([](void* target, Arguments... arguments) -> Result {
              return static_cast<Result>(
                  (*static_cast<std::remove_reference_t<F>*>(target))(std::forward<Arguments>(arguments)...));
          }) {}

    Result operator()(Arguments... arguments) const {
        return invoke_(callable_, std::forward<Arguments>(arguments)...);
    }

private:
    void* callable_;
    Result (*invoke_)(void*, Arguments...);
};

/// Owns a piece of deferred work. Unlike std::function, it takes callables that cannot be copied.
class Task {
public:
    template <class F>
        requires(!std::is_same_v<F, Task> && std::is_invocable_v<F&>)
    Task(F work) : work_(std::make_unique<Holder<F>>(std::move(work))) {}

    /// Runs the work and destroys it. Call this only once.
    void run() { std::exchange(work_, nullptr)->run(); }

private:
    struct Work {
        virtual ~Work() = default;
        virtual void run() = 0;
    };
    template <class F>
    struct Holder final : Work {
        explicit Holder(F&& work) : work(std::move(work)) {}
        void run() override { work(); }
        F work;
    };

    std::unique_ptr<Work> work_;
};

}  // namespace nyxel::sys
