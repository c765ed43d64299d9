#pragma once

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

}  // namespace platform
