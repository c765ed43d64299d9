#pragma once

#include <functional>
#include <memory>
#include <string>

namespace qx {

// How an initialisation work tells its end. A failure ends the start at once; dropping the last reference without a
// call counts as success.
class AsyncInitializationWorkCallback {
 public:
  virtual ~AsyncInitializationWorkCallback() = default;
  // `reason` is shown to the user.
  virtual void Done(bool success, const std::string& reason = {}) = 0;
};
using InitializationWorkCallbackPtr = std::shared_ptr<AsyncInitializationWorkCallback>;

// What one thread opens at the start and closes at the end. The UI thread waits for both without running its loop, so
// no work may wait for it; what a work posts to it runs before any window opens.
struct LifespanWork {
  int thread;
  std::function<void(InitializationWorkCallbackPtr)> open;
  std::function<void()> close;
};

// Opens all at once, and runs `meanwhile` here. False: one failed, and `reason` says why.
bool OpenWorks(const std::vector<LifespanWork>& works, std::string* reason,
               const std::function<void()>& meanwhile = {});
// Closes all at once and waits for the last.
void CloseWorks(const std::vector<LifespanWork>& works);

}  // namespace qx
