#include "protocol/base/login_pauses.h"

#include <utility>

#include "platform/base/time.h"

namespace mail {
namespace {

constexpr int64_t kMinuteMs = 60'000;
constexpr int64_t kFirstPauseMs = 3 * kMinuteMs;  // the server may only have been in trouble
constexpr int64_t kPauseMs = 15 * kMinuteMs;
constexpr int64_t kPauseOfUserMs = 5 * kMinuteMs;  // after the second refusal

}  // namespace

void LoginPauses::DidRefuse() {
  if (refusals_ > 0 && !std::exchange(is_tried_, false)) return;
  ++refusals_;
  refused_at_ = platform::TicksMs();
  paused_until_ = refused_at_ + (refusals_ == 1 ? kFirstPauseMs : kPauseMs);
}

bool LoginPauses::MayTry() {
  if (platform::TicksMs() < paused_until_) return false;
  paused_until_ = platform::TicksMs() + kPauseMs;
  is_tried_ = true;
  return true;
}

void LoginPauses::LetBeTried() {
  if (platform::TicksMs() - refused_at_ >= (refusals_ - 1) * kPauseOfUserMs) paused_until_ = 0;
}

}  // namespace mail
