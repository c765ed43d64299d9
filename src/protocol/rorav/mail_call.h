#pragma once

#include <functional>
#include <memory>
#include <string>
#include <utility>

#include "protocol/rorav/mail_request.h"
#include "protocol/rorav/mail_response.h"

namespace rorav {

// A function of the webmail server that takes JSON, and whose answer is read as a whole. Most are such.
struct MailCall : MailRequestParam {
  MailCall(std::string function, std::string body) : function(std::move(function)), body(std::move(body)) {}

  std::string function;
  std::string body;
};

class MailCallRequest final : public MailRequest {
 public:
  explicit MailCallRequest(const MailCall& call) : MailRequest(call.function, call), body_(call.body) {}

 private:
  std::string GetBody() const override { return body_; }

  const std::string body_;
};

template <class T>
struct ValueResult : xqp::JsonResult {
  T value{};
};

// Reads the body of a good answer into a T, on QX_MAIL.
template <class T>
class ValueResponse final : public MailResponseSerializer {
 public:
  // False: the body is not what it should be. It may also make the result a failure itself.
  using Reader = std::function<bool(const std::string& body, ValueResult<T>* result)>;

  explicit ValueResponse(Reader reader) : reader_(std::move(reader)) {}

  std::shared_ptr<xqp::JsonResult> GetResult() override {
    auto result = std::static_pointer_cast<ValueResult<T>>(MailResponseSerializer::GetResult());
    if (!result->success || reader_(body(), result.get())) return result;
    return MakeError(xqp::kResponseParseErrorDomain, 1);
  }

 private:
  std::shared_ptr<xqp::JsonResult> NewResult() const override { return std::make_shared<ValueResult<T>>(); }

  const Reader reader_;
};

}  // namespace rorav
