#pragma once
#include <any>
#include <concepts>
#include <memory>
#include <string_view>
#include <type_traits>

#include "ui/state/entity.h"
#include "ui/state/task.h"
#include "ui/theme.h"

namespace zelk::ui {

class Application;
class Window;

// What views, listeners and finished work may ask for while they run.
class Context {
public:
    explicit Context(std::weak_ptr<Window> window = {}) : window_(std::move(window)) {}

    const Theme& theme() const;
    // The window that is drawn or was clicked; null when work came back that belongs to none, or it closed.
    std::shared_ptr<Window> window() const { return window_.lock(); }
    // Views run again for the next frame: for what moves by itself. Animations don't need it.
    void next_frame() const;
    // False when nothing should move: the end state shows at once.
    bool motion() const;
    int64_t now_ms() const;  // the time by which timers go

    // A value kept for the element with this name as long as one is drawn; gone with it, and its tasks too.
    // Only while views run, and in their listeners.
    template <std::default_initializable S>
    S& state(std::string_view id) const {
        std::shared_ptr<void>& slot = kept(id, typeid(S));
        if (!slot) slot = std::make_shared<S>();
        return *static_cast<S*>(slot.get());
    }

protected:
    std::shared_ptr<void>& kept(std::string_view id, const std::type_info& type) const;
    std::weak_ptr<Window> window_;
};

// All windows run their views before the next frame.
void redraw();

// The context of an entity: its own changes, and listeners that find their way back to it.
template <typename T>
class Cx : public Context {
public:
    Cx(const Entity<T>& self, Context context) : Context(std::move(context)), self_(self.weak()) {}

    Weak<T> weak() const { return self_; }

    // The state changed: windows are drawn anew, observers are told. Any number of calls makes one frame.
    void notify() const {
        if (Entity<T> self = self_.lock()) self.cell().listening.tell({});
        redraw();
    }
    // Tells those who subscribed to this type of event.
    template <typename E>
    void emit(E event) const {
        if (Entity<T> self = self_.lock()) self.cell().listening.tell(std::any(std::move(event)));
    }

    // A listener for any event: f(T&, Cx<T>&), or with the event's own arguments after these two. When the
    // entity is gone it does nothing.
    template <typename F>
    auto listen(F f) const {
        return [self = self_, window = window_, f = std::move(f)](auto&&... args) mutable {
            Entity<T> entity = self.lock();
            if (!entity) return;
            Cx cx(entity, Context(window));
            call(f, entity.cell().value, cx, std::forward<decltype(args)>(args)...);
        };
    }

    // Calls f(T&, Cx<T>&) after each change of the other entity.
    template <typename O, typename F>
    [[nodiscard]] Subscription observe(const Entity<O>& other, F f) const {
        return other.cell().listening.add([back = listen(std::move(f))](const std::any& event) mutable {
            if (!event.has_value()) back();
        });
    }
    // Calls f(T&, Cx<T>&, const E&) for each event of that type.
    template <typename E, typename O, typename F>
    [[nodiscard]] Subscription subscribe(const Entity<O>& other, F f) const {
        return other.cell().listening.add([back = listen(std::move(f))](const std::any& event) mutable {
            if (const E* known = std::any_cast<E>(&event)) back(*known);
        });
    }

    // `work(const Cancel&)` on a worker; its result comes back as done(T&, Cx<T>&, result) in one update.
    template <typename Work, typename Done>
    [[nodiscard]] Task run(Work work, Done done) const {
        using R = std::invoke_result_t<Work&, const Cancel&>;
        return run_in_background([work = std::move(work), back = listen(std::move(done))](
                                     const Cancel& stop) mutable -> std::function<void()> {
            if constexpr (std::is_void_v<R>) {
                work(stop);
                return [back = std::move(back)]() mutable { back(); };
            } else {
                auto result = std::make_shared<R>(work(stop));
                return [back = std::move(back), result]() mutable { back(std::move(*result)); };
            }
        });
    }
    template <typename F>
    [[nodiscard]] Task after(std::chrono::milliseconds time, F f) const {
        return ui::after(time, listen(std::move(f)));
    }
    template <typename F>
    [[nodiscard]] Task every(std::chrono::milliseconds time, F f) const {
        return ui::every(time, listen(std::move(f)));
    }

private:
    template <typename F, typename... Args>
    static void call(F& f, T& value, Cx& cx, Args&&... args) {
        if constexpr (std::is_invocable_v<F&, T&, Cx&, Args...>)
            f(value, cx, std::forward<Args>(args)...);
        else
            f(value, cx);
    }
    Weak<T> self_;
};

template <typename T>
template <typename F>
decltype(auto) Entity<T>::update(F&& f) const {
    Entity keep = *this;  // the update may drop the last handle
    Cx<T> cx(keep, Context());
    return f(keep.cell_->value, cx);
}

}  // namespace zelk::ui
