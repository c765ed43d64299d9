#pragma once

#include <functional>
#include <memory>

#include "protocol/rorav/mail_request.h"
#include "protocol/rorav/mail_response.h"
#include "protocol/rorav/request_context.h"

namespace rorav {

// Runs one webmail call: gets the account's token, sends the request, makes an error of what fails, and has a token
// that the server refused confirmed anew. Answers one of the two callbacks, once, in a task of the thread that started
// it; it lives until then.
class RequestWrapperBase : public std::enable_shared_from_this<RequestWrapperBase> {
 public:
  using ErrorCallback = std::function<void(const shared::ErrorPtr& error)>;
  using CompletionCallback = std::function<void(const std::shared_ptr<xqp::JsonResult>& result)>;

  virtual ~RequestWrapperBase() = default;
  void Start(ErrorCallback on_error, CompletionCallback on_success);

 protected:
  // context: null for an account without webmail, which is an error.
  RequestWrapperBase(std::shared_ptr<RequestContext> context, std::shared_ptr<MailRequestParam> param,
                     std::shared_ptr<xqp::Response> response);
  virtual std::shared_ptr<xqp::Request> MakeRequest() = 0;  // once the parameter has its token

 private:
  // The steps, in the order in which they run.
  void RequestToken();
  void OnToken(const TokenInfoPtr& token, const shared::ErrorPtr& error);
  void Send();
  void DoComplete(xqp::RequestStatus status, const std::shared_ptr<xqp::JsonResult>& result);
  void DoError(shared::ErrorPtr error);

  const std::shared_ptr<RequestContext> context_;
  const std::shared_ptr<MailRequestParam> param_;
  const std::shared_ptr<xqp::Response> response_;
  ErrorCallback on_error_;
  CompletionCallback on_success_;
};

template <class Request, class Param, class Serializer>
class RequestWrapper final : public RequestWrapperBase {
 public:
  RequestWrapper(std::shared_ptr<RequestContext> context, std::shared_ptr<Param> param,
                 std::shared_ptr<Serializer> response)
      : RequestWrapperBase(std::move(context), param, std::move(response)), param_(std::move(param)) {}

 private:
  std::shared_ptr<xqp::Request> MakeRequest() override { return std::make_shared<Request>(*param_); }

  const std::shared_ptr<Param> param_;
};

}  // namespace rorav
