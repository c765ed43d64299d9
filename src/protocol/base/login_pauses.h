#pragma once

#include <cstdint>

#include "platform/base/time.h"

namespace mail {

// When a login may be tried again that its server has refused. Servers lock an account after about five refusals in ten
// minutes.
class LoginPauses {
 public:
  using Ticks = int64_t;
  void DidRefuse(Ticks now = platform::TicksMs());  // those that were under way with the first one do not count
  // True: who asks tries it, and the others wait for what comes of that.
  bool MayTry(Ticks now = platform::TicksMs());
  // At once, because the user wants something of the server; but not again and again.
  void LetBeTried(Ticks now = platform::TicksMs());

 private:
  bool is_tried_ = false;  // again
  int refusals_ = 0;       // one soon after the other
  Ticks refused_at_ = 0;   // 0: never
  Ticks paused_until_ = 0;
};

}  // namespace mail
