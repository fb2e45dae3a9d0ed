// The two kinds of callable that the system services take: a borrowed one and an owned one.
#pragma once

#include <cstddef>
#include <memory>
#include <type_traits>
#include <utility>

namespace nyxel::sys {

template <class Signature>
class FunctionRef;

/// Borrows a callable for the length of a call. It never allocates.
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

/// Owns a piece of deferred work. Unlike std::function it takes callables that can only be moved.
class Task {
public:
    /// For work that is ready long before anybody submits it, which then takes no memory.
    class Body {
    public:
        virtual ~Body() = default;
        /// Is called once. From then on the object belongs to itself: it deletes itself, or waits for its next turn.
        virtual void run() = 0;

    private:
        friend class TaskList;
        std::unique_ptr<Body> next_;
    };

    explicit Task(std::unique_ptr<Body> body) : body_(std::move(body)) {}
    template <class F>
        requires(!std::is_same_v<F, Task> && std::is_invocable_v<F&>)
    Task(F work) : body_(std::make_unique<Holder<F>>(std::move(work))) {}

    /// Runs the work and then releases what it captured.
    void run() { body_.release()->run(); }

private:
    friend class TaskList;

    template <class F>
    struct Holder final : Body {
        explicit Holder(F&& work) : work(std::move(work)) {}
        void run() override {
            const std::unique_ptr<Holder> self(this);
            work();
        }
        F work;
    };

    std::unique_ptr<Body> body_;
};

/// In the order that they came. It never allocates.
class TaskList {
public:
    TaskList() = default;
    TaskList(const TaskList&) = delete;
    ~TaskList() {
        while (!empty()) {
            pop();
        }
    }

    bool empty() const { return size_ == 0; }
    size_t size() const { return size_; }
    void push(Task task) {
        Task::Body* const body = task.body_.get();
        (empty() ? first_ : last_->next_) = std::move(task.body_);
        last_ = body;
        ++size_;
    }
    Task pop() {
        --size_;
        std::unique_ptr<Task::Body> next = std::move(first_->next_);
        return Task(std::exchange(first_, std::move(next)));
    }

private:
    std::unique_ptr<Task::Body> first_;
    Task::Body* last_ = nullptr;
    size_t size_ = 0;
};

}  // namespace nyxel::sys
