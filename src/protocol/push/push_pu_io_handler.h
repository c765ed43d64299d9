#pragma once

#include <functional>
#include <memory>

#include "protocol/channel/pu_io_dispatcher.h"
#include "protocol/push/push_message.h"

namespace xqp {

// Puts together what the push server sends unasked. QX_MAIL.
class PushPUIOHandler final : public PUIOHandler {
 public:
  using ResultCallback = std::function<void(const std::shared_ptr<PushResult>& result)>;

  PushPUIOHandler(ResultCallback on_result, std::function<void()> on_error)
      : on_result_(std::move(on_result)), on_error_(std::move(on_error)) {}

  void OnReceive(const PU& unit) override;
  void DidPUError(int32_t code) override;

 private:
  void OnReceiveEnd();

  const ResultCallback on_result_;          // for good ones
  const std::function<void()> on_error_;    // something was lost: the channel, or what could not be read
  std::unique_ptr<PushResponse> response_;  // while only some pieces of it have come
};

}  // namespace xqp
