/*
 * Gathers units into one PushResponse until it is finished or refuses a unit, then hands on what
 * was read.
 */
#include "protocol/push/push_pu_io_handler.h"

#include "platform/base/log.h"

namespace xqp {

void PushPUIOHandler::OnReceive(const PU& unit) {
  if (!response_) response_ = std::make_unique<PushResponse>();
  if (!response_->OnPU(unit) || response_->IsFinished()) OnReceiveEnd();
}

void PushPUIOHandler::OnReceiveEnd() {
  const auto result = std::static_pointer_cast<PushResult>(response_->GetResult());
  // Dropped before the callback runs, so the next unit starts a new response.
  response_.reset();
  if (result->success) return on_result_(result);
  LOG(ERROR) << "PushPUIOHandler receive failure. " << result->error_domain << ", code " << result->error_code;
}

void PushPUIOHandler::DidPUError(int32_t code) {
  LOG(ERROR) << "PushPUIOHandler channel error: " << code;
  response_.reset();  // the rest of it will never come
  on_error_();
}

}  // namespace xqp
