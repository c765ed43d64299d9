#include "protocol/rorav/request_wrapper.h"

#include "platform/base/log.h"
#include "platform/base/task_runner.h"

namespace rorav {

RequestWrapperBase::RequestWrapperBase(std::shared_ptr<RequestContext> context, std::shared_ptr<MailRequestParam> param,
                                       std::shared_ptr<xqp::Response> response)
    : context_(std::move(context)), param_(std::move(param)), response_(std::move(response)) {}

void RequestWrapperBase::Start(ErrorCallback on_error, CompletionCallback on_success) {
  on_error_ = std::move(on_error);
  on_success_ = std::move(on_success);
  RequestToken();
}

void RequestWrapperBase::RequestToken() {
  if (!context_) return DoError(shared::MakeLogicError(0, "Logical", "rorav request without context"));
  context_->GetTokenProvider()->GetTokenInfo(
      context_->GetAccountId(), [self = shared_from_this()](const TokenInfoPtr& token, const shared::ErrorPtr& error) {
        self->OnToken(token, error);
      });
}

void RequestWrapperBase::OnToken(const TokenInfoPtr& token, const shared::ErrorPtr& error) {
  if (error || !token) return DoError(error ? error : MakeInvalidSessionError("no token"));
  param_->SetToken(*token);
  if (!param_->HasSession(token->cookie_mode)) return DoError(MakeInvalidSessionError("the token lacks a value"));
  // What a web login gives has no place in a request for mails. The server would refuse the session, and each call
  // would end in a new login.
  if (token->cookie_mode && param_->service == xqp::kMailService) {
    return DoError(shared::MakeLogicError(0, "Logical", "a web login has no mail session"));
  }
  Send();
}

void RequestWrapperBase::Send() {
  if (param_->service == xqp::kHugeAttachmentService) param_->host.clear();
  const auto request = MakeRequest();
  request->SetResponse(response_);
  request->Start(
      [self = shared_from_this()](xqp::RequestStatus status, const std::shared_ptr<xqp::JsonResult>& result) {
        self->DoComplete(status, result);
      });
}

void RequestWrapperBase::DoComplete(xqp::RequestStatus status, const std::shared_ptr<xqp::JsonResult>& result) {
  if (status == xqp::RequestStatus::kSuccess) return on_success_(result);
  DoError(std::make_shared<shared::Error>(shared::Error::kNet, result->error_code, result->error_domain, "",
                                          result->error_message));
}

void RequestWrapperBase::DoError(shared::ErrorPtr error) {
  if (context_ && error->domain == kMailErrorDomain && error->code == kInvalidSession) {
    LOG(WARNING) << "Clean invalid token";
    context_->GetTokenProvider()->Invalidate(context_->GetAccountId());
  }
  platform::TaskRunner::Current()->Post([on_error = on_error_, error = std::move(error)] { on_error(error); });
}

}  // namespace rorav
