#include "protocol/rorav/message_batch.h"

#include "protocol/rorav/mail_call.h"

namespace rorav {
namespace {

constexpr size_t kAtOnce = 8;  // each on a connection of its own, and two pages of a new account come at once

}  // namespace

// New ones go out several at a time, while the server still has work.
void MessageBatch::Run() {
  const bool is_busy = running_ > kAtOnce / 2;
  while (!is_busy && running_ < kAtOnce && next_ < ids_.size()) {
    const std::string& id = ids_[next_++];
    ++running_;
    MailCall call("xqpm:asyncReadMessage", ReadMessageBody(id, {}));
    call.SetToken(*token_);
    const auto request = std::make_shared<MailCallRequest>(call);
    request->SetResponse(std::make_shared<ValueResponse<ReadMessageData>>(
        [](const std::string& json, auto* result) { return ReadMessageAnswer(json, &result->value); }));
    request->Start(
        [self = shared_from_this(), &id](xqp::RequestStatus status, const std::shared_ptr<xqp::JsonResult>& result) {
          self->DidRead(id, status == xqp::RequestStatus::kSuccess, result.get());
        });
  }
  if (running_ == 0) done_(std::move(messages_));
}

void MessageBatch::DidRead(const std::string& id, bool success, xqp::JsonResult* result) {
  --running_;
  if (success) {
    messages_[id] = std::move(static_cast<ValueResult<ReadMessageData>*>(result)->value);
  } else if (result->error_domain != kMailErrorDomain || result->error_code == kInvalidSession) {
    next_ = ids_.size();
  }
  Run();
}

}  // namespace rorav
