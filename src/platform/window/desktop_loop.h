#pragma once

#include <functional>
#include <memory>

namespace platform {

class QtLoop;

// Makes the calling thread the UI thread. Once in a process, after the exit manager, which keeps Qt's application
// object until all singletons are gone.
class DesktopLoop {
 public:
  DesktopLoop();
  ~DesktopLoop();
  bool ok() const;  // false: no display

 private:
  std::unique_ptr<QtLoop> loop_;
};

// What the exit manager does at the end, for a process that ends without it: also hands what was copied over to the
// desktop.
void LeaveDesktop();

// When the display ends before us, Qt ends the process at its next event, and nothing returns to the loop. `end` runs
// then, on the UI thread, and gets some seconds; loops in it run tasks, but no events of windows.
void SetDisplayEnd(std::function<void()> end);

}  // namespace platform
