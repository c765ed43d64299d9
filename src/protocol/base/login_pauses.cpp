#include "protocol/base/login_pauses.h"

#include <utility>

namespace mail {
namespace {

constexpr int64_t kMinuteMs = 60'000;
constexpr int64_t kFirstPauseMs = 3 * kMinuteMs;  // the server may only have been in trouble
constexpr int64_t kPauseMs = 15 * kMinuteMs;
constexpr int64_t kPauseOfUserMs = 5 * kMinuteMs;  // after the second refusal

}  // namespace

void LoginPauses::DidRefuse(Ticks now) {
  const bool is_first = refused_at_ == 0;
  if (!is_first && !std::exchange(is_tried_, false)) return;
  refusals_ = is_first || now - refused_at_ >= kPauseMs ? 1 : refusals_ + 1;
  refused_at_ = now;
  paused_until_ = now + (is_first ? kFirstPauseMs : kPauseMs);
}

bool LoginPauses::MayTry(Ticks now) {
  if (now < paused_until_) return false;
  paused_until_ = now + kFirstPauseMs;  // then another one may: this one got no answer
  is_tried_ = true;
  return true;
}

void LoginPauses::LetBeTried(Ticks now) {
  if (now - refused_at_ >= (refusals_ - 1) * kPauseOfUserMs) paused_until_ = 0;
}

}  // namespace mail
