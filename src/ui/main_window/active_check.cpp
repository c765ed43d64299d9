/*
 * Start runs the callback at once if a period has passed, else after its rest; DoTimer then arms
 * itself anew.
 */
#include "ui/main_window/active_check.h"

#include <cstdlib>

#include "platform/base/time.h"

namespace ui {

ActiveCheck::ActiveCheck(int64_t period_ms) : period_ms_(period_ms), last_run_ms_(platform::NowMs()) {}

void ActiveCheck::Start() {
  if (!callback_) return;
  // Absolute, as the clock may be set back. With the default period, 50 s passed leave 130 s.
  const int64_t passed = std::abs(platform::NowMs() - last_run_ms_);
  if (passed >= period_ms_) return DoTimer();
  timer_.Start(period_ms_ - passed, [this] { DoTimer(); });
}

void ActiveCheck::DoTimer() {
  last_run_ms_ = platform::NowMs();
  timer_.Start(period_ms_, [this] { DoTimer(); });
  callback_();
}

}  // namespace ui
