#pragma once

#include <cstdint>

namespace mail {

// When a login may be tried again that its server has refused. Servers lock an account after about five refusals in ten
// minutes.
class LoginPauses {
 public:
  void DidRefuse();   // those that were under way with the first one do not count
  bool MayTry();      // true: who asks tries it, and the others wait for what comes of that
  void LetBeTried();  // at once, because the user wants something of the server; but not again and again

 private:
  bool is_tried_ = false;     // again
  int refusals_ = 0;          // one after the other
  int64_t refused_at_ = 0;    // ticks
  int64_t paused_until_ = 0;  // likewise
};

}  // namespace mail
