#pragma once

#include <memory>
#include <type_traits>
#include <utility>

#include "platform/base/check.h"

namespace platform {

namespace internal {

// For the checks of WeakBinder. A thread keeps its number, and nobody gets it again.
int GetThreadNumber();
// Ends the process on another thread than `home`, which runs. 0: there is none yet.
void CheckHome(int home, std::source_location from = std::source_location::current());

}  // namespace internal

// Member of an object that hands out callbacks: a bound one does nothing once the object is gone.
//
// Carry it to any thread, but call it on the object's own: any other may see the object end between the look whether
// it lives and the call. That thread is the first to bind, and the one to destroy the object; in the builds of the
// tests it ends the process with the names of both when another one binds, calls or destroys. A dead callback may be
// called anywhere, and once the thread has ended, everybody may do everything.
class WeakBinder {
 public:
  WeakBinder() = default;
  ~WeakBinder() {
    if (kChecked) internal::CheckHome(*home_);
  }
  WeakBinder(const WeakBinder&) = delete;
  WeakBinder& operator=(const WeakBinder&) = delete;

  // Same arguments and result; dead: a default result.
  template <class F>
  auto Bind(F callable) {
    Use();
    return Bound<F>{home_, std::move(callable)};
  }
  // Expires with the object or Invalidate. Any thread may ask it whether an answer is still wanted.
  std::weak_ptr<const void> token() {
    Use();
    return home_;
  }
  // Everything bound so far is dead; later ones live.
  void Invalidate() {
    if (kChecked) internal::CheckHome(*home_);
    home_ = std::make_shared<int>(0);
    in_use_ = false;
  }
  // Something was bound since, and not invalidated.
  bool in_use() const { return in_use_; }

 private:
  template <class F>
  struct Bound {
    std::weak_ptr<const int> home;
    F callable;
    template <class... Args>
    auto operator()(Args&&... args) -> std::invoke_result_t<F&, Args...> {
      if (home.expired()) return std::invoke_result_t<F&, Args...>();
      if (kChecked) {
        if (const auto living = home.lock()) internal::CheckHome(*living);
      }
      return callable(std::forward<Args>(args)...);
    }
  };

  void Use() {
    if (kChecked) {
      if (!in_use_) *home_ = internal::GetThreadNumber();
      internal::CheckHome(*home_);
    }
    in_use_ = true;
  }

  std::shared_ptr<int> home_ = std::make_shared<int>(0);  // lives as long as the object; the number is for the checks
  bool in_use_ = false;
};

}  // namespace platform
