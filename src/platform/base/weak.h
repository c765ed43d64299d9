#pragma once

#include <memory>
#include <type_traits>
#include <utility>

namespace platform {

// Member of an object that hands out callbacks: a bound one does nothing once the object is gone.
// Carry it to any thread, but call it on the object's own.
class WeakBinder {
 public:
  WeakBinder() = default;
  WeakBinder(const WeakBinder&) = delete;
  WeakBinder& operator=(const WeakBinder&) = delete;

  // Same arguments and result; dead: a default result.
  template <class F>
  auto Bind(F callable) {
    return Bound<F>{token(), std::move(callable)};
  }
  // Expires with the object or Invalidate.
  std::weak_ptr<const void> token() {
    in_use_ = true;
    return alive_;
  }
  // Everything bound so far is dead; later ones live.
  void Invalidate() {
    alive_ = std::make_shared<char>();
    in_use_ = false;
  }
  // Something was bound since, and not invalidated.
  bool in_use() const { return in_use_; }

 private:
  template <class F>
  struct Bound {
    std::weak_ptr<const void> alive;
    F callable;
    template <class... Args>
    auto operator()(Args&&... args) -> std::invoke_result_t<F&, Args...> {
      if (alive.expired()) return std::invoke_result_t<F&, Args...>();
      return callable(std::forward<Args>(args)...);
    }
  };

  std::shared_ptr<const void> alive_ = std::make_shared<char>();
  bool in_use_ = false;
};

}  // namespace platform
