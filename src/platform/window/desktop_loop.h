#pragma once

namespace platform {
// Makes the calling thread the UI thread. Once in a process.
class DesktopLoop {
 public:
  DesktopLoop();
  ~DesktopLoop();
  bool ok() const;  // false: no display
};
}  // namespace platform
