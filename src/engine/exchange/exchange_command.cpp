#include "engine/exchange/exchange_command.h"

#include "engine/accounts/heard_logins.h"
#include "engine/accounts/refused_logins.h"
#include "engine/exchange/exchange_account.h"
#include "engine/exchange/exchange_repairs.h"
#include "engine/frame/flow_scheduler.h"
#include "platform/base/log.h"
#include "protocol/base/error_code.h"
#include "protocol/base/error_meaning.h"
#include "shared/thread_manager.h"

namespace qx {
namespace {

constexpr int kMostRepeats = 4;
constexpr char kHttpDomain[] = "Exchange Http Error";

// Of any command, from protocol 14.0 on; before that it is HTTP's 449.
bool WantsNewPolicy(int status) {
  return status >= 142 && status <= 144;
}

}  // namespace

void ExchangeCommand::Send() {
  server_ = GetExchangeServer(account_);
  has_answered_ = false;
  if (!server_) {
    // Never during Run.
    shared::PostTaskToMain(weak_.Bind([this] { Fail(MakeNoAccountError("qx::ExchangeCommand")); }));
    return;
  }
  const shared::ErrorPtr refusal =
      may_log_in_ ? nullptr : RefusedLogins::GetInstance()->FindRefusal(account_, server_->pass);
  if (refusal) {
    shared::PostTaskToMain(weak_.Bind([this, refusal] {
      const auto fail = fail_;  // it may delete this
      fail(refusal);
    }));
    return;
  }
  may_log_in_ = true;
  send_(server_);
  request_->SetErrorHandler(this);
  request_->Start();
}

std::function<void(bool repaired)> ExchangeCommand::ThenRepeat(const shared::ErrorPtr& error) {
  return weak_.Bind([this, error](bool repaired) { repaired ? Send() : Fail(error); });
}

bool ExchangeCommand::IsAccepted(int status) {
  if (!WantsNewPolicy(status) || repeats_++ >= kMostRepeats) {
    HearReach(account_, nullptr);
    HearLogin(account_, true);  // a Ping that waits begins anew then, and may have been this
    return true;
  }
  const shared::ErrorPtr error = as::CreateStatusError(as::StatusOf::kGlobal, status);
  ExchangeRepairs::GetInstance()->ReProvision(account_, server_, ThenRepeat(error));
  return false;
}

void ExchangeCommand::DidFail(const shared::ErrorPtr& error) {
  if (!error) return Fail(shared::MakeNetError(0, "Net", "Exchange.Parse error"));
  if (error->domain != kHttpDomain) {  // a status of the server's
    if (IsAccepted(static_cast<int>(error->code))) Fail(error);
    return;
  }
  // Servers end connections that they have kept, and a request that is on its way then gets no answer.
  if (!has_answered_ && std::exchange(may_come_twice_, false)) return Send();
  if (has_answered_) return Fail(error);
  // Without an answer the code says nothing.
  const char* const domain = error->user_info == as::kNeverSent ? kNeverSentDomain : mail::kNoAnswerDomain;
  Fail(mail::MakeMailError(domain, mail::ErrorCode::Connection, error->description));
}

void ExchangeCommand::Fail(const shared::ErrorPtr& error) {
  // With another password somebody has only been too late.
  const as::ServerPtr server = GetExchangeServer(account_);
  const bool is_refused = error->domain == kHttpDomain && error->code == 401;
  if (is_refused && server && server->pass == server_->pass) {
    RefusedLogins::GetInstance()->DidRefuse(account_, server->pass, error);
    HearLogin(account_, false);
  }
  if (mail::MeaningOf(error) == mail::Meaning::kNoConnection) HearReach(account_, error);
  const auto fail = fail_;  // it may delete this
  fail(error);
}

bool ExchangeCommand::HandleHttpError(const http::Fetcher& fetcher) {
  const int code = fetcher.code();
  const shared::ErrorPtr error = as::CreateStatusError(as::StatusOf::kHttp, code);
  has_answered_ = true;
  if (repeats_ >= kMostRepeats) {
    LOG(ERROR) << "Exchange.Server return error http code frequently. We shouldn't retry..";
    return false;
  }
  ExchangeRepairs* const repairs = ExchangeRepairs::GetInstance();
  const std::string location = fetcher.GetHeader("X-MS-Location");
  switch (code) {
    case 449:
      ++repeats_;
      repairs->ReProvision(account_, server_, ThenRepeat(error));
      return true;
    case 451:
      ++repeats_;
      if (location.empty()) {
        repairs->InterruptedAutodiscover(account_, server_, ThenRepeat(error));
      } else {
        repairs->OnLocationChanged(account_, server_, location, ThenRepeat(error));
      }
      return true;
    case 401:
    case 403:
    case 500:
      ++repeats_;
      repairs->InterruptedAutodiscover(account_, server_, ThenRepeat(error));
      return true;
    case 503:
      LOG(WARNING) << "Exchange.ActiveSync 503 (too many connections?). Retry after: "
                   << fetcher.GetHeader("Retry-After");
      return false;
    default:
      return false;
  }
}

}  // namespace qx
