#pragma once

#include <functional>

#include "platform/system/session.h"

namespace qx {

// Ends the client with the desktop session, or when somebody asks the process to end, and lets the session wait until
// everything is saved. UI thread, as long as its loop lives.
class SessionEndMonitor final : public platform::SessionObserver {
 public:
  explicit SessionEndMonitor(std::function<void()> quit);
  ~SessionEndMonitor() override;

  bool ending() const { return ending_; }
  void Hold();  // from now on the session waits for Release
  void Release();

 private:
  void OnSaveRequested() override;
  void OnSessionEnding() override;

  const std::function<void()> quit_;
  bool ending_ = false;
};

}  // namespace qx
