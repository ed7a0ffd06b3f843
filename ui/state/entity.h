#pragma once
#include <any>
#include <functional>
#include <memory>
#include <utility>

namespace zelk::ui {

template <typename T>
class Cx;

// The ends of a listening: it goes on as long as this is kept.
class Subscription {
public:
    Subscription() = default;
    explicit Subscription(std::shared_ptr<void> life) : life_(std::move(life)) {}

private:
    std::shared_ptr<void> life_;
};

// What stands beside a value in its entity: who wants to hear of changes and events. They are told when the
// outermost update is over, so no listener finds a state half changed.
class Listening {
public:
    using Listener = std::function<void(const std::any& event)>;  // an empty event: the value changed
    Subscription add(Listener listener);
    void tell(std::any event);  // later, once, if it is the same change

private:
    struct Ears;
    std::shared_ptr<Ears> ears_;  // none: nobody listens
};

template <typename T>
class Weak;

template <typename T>
struct EntityCell {
    template <typename... Args>
    explicit EntityCell(Args&&... args) : value(std::forward<Args>(args)...) {}
    T value;
    Listening listening;
};

// A plain value that lives as long as some handle owns it, and belongs to the thread of the windows. Views
// read it, listeners and finished work change it by `update`, and whoever observes it hears of that.
template <typename T>
class Entity {
public:
    using Cell = EntityCell<T>;

    template <typename... Args>
    static Entity make(Args&&... args) {
        return Entity(std::make_shared<Cell>(std::forward<Args>(args)...));
    }
    Entity() = default;  // owns nothing: only to be assigned to
    explicit Entity(std::shared_ptr<Cell> cell) : cell_(std::move(cell)) {}

    const T& operator*() const { return cell_->value; }
    const T* operator->() const { return &cell_->value; }
    explicit operator bool() const { return cell_ != nullptr; }
    bool operator==(const Entity&) const = default;

    // Runs f(T&, Cx<T>&) and answers what it answers. Inside another update it runs at once, too.
    template <typename F>
    decltype(auto) update(F&& f) const;

    Weak<T> weak() const { return Weak<T>(cell_); }
    // The value, owned by this entity: for interfaces that the value implements.
    std::shared_ptr<T> shared() const { return std::shared_ptr<T>(cell_, &cell_->value); }
    Cell& cell() const { return *cell_; }

private:
    std::shared_ptr<Cell> cell_;
};

// Doesn't keep the value alive. To update a dead one does nothing.
template <typename T>
class Weak {
public:
    Weak() = default;
    explicit Weak(const std::shared_ptr<EntityCell<T>>& cell) : cell_(cell) {}
    Entity<T> lock() const { return Entity<T>(cell_.lock()); }
    template <typename F>
    void update(F&& f) const {
        if (Entity<T> entity = lock()) entity.update(std::forward<F>(f));
    }

private:
    std::weak_ptr<EntityCell<T>> cell_;
};

}  // namespace zelk::ui
