#include "engine/accounts/account_verifier.h"

#include "engine/accounts/account_loading.h"
#include "model/lookup/session_info.h"
#include "platform/base/log.h"
#include "protocol/base/operation_manager.h"
#include "protocol/imap/imap_operations.h"
#include "protocol/pop/pop_operations.h"

namespace qx {
namespace {

constexpr int kOperationPriority = 3;

// With the typed password only: a token would open the account whatever was typed.
template <class Config>
Config WithPassword(const Config& stored, const std::string& password) {
  Config config = stored;
  config.verifyMethod = 0;
  config.pass = password;
  return config;
}

}  // namespace

void AccountVerifier::Verify(Callback done) {
  done_ = std::move(done);
  const entity::AccountConfig& config = account_.config;
  if (password_.empty()) {
    ReportResult(kWrongPassword);
  } else if (password_ == config.GetPassword()) {
    ReportResult(kVerified);
  } else if (config.Type == entity::kImap && config.IMAPServerConfig) {
    VerifyIMAP();
  } else if (config.Type == entity::kPop && config.POPServerConfig) {
    VerifyPOP();
  } else {
    LOG(ERROR) << "There is no login check for " << LogAccountKey(account_.meta.key());
    ReportResult(kOtherFailure);
  }
}

void AccountVerifier::VerifyIMAP() {
  auto operation = std::make_shared<mail::IMAPCheckAccountOperation>(
      CreateIMAPSessionInfo(WithPassword(*account_.config.IMAPServerConfig, password_)), kOperationPriority);
  operation->SetCallback(
      weak_.Bind([this](const shared::ErrorPtr& error, mail::Nothing) { DidVerifyOperation(error); }));
  mail::GetIMAPOperationManager()->Add(std::move(operation));
}

void AccountVerifier::VerifyPOP() {
  auto operation = std::make_shared<mail::POPCheckAccountOperation>(
      CreatePOPSessionInfo(WithPassword(*account_.config.POPServerConfig, password_)), kOperationPriority);
  operation->SetCallback(
      weak_.Bind([this](const shared::ErrorPtr& error, mail::Nothing) { DidVerifyOperation(error); }));
  mail::GetPOPOperationManager()->Add(std::move(operation));
}

void AccountVerifier::DidVerifyOperation(const shared::ErrorPtr& error) {
  switch (mail::CodeOf(error)) {
    case mail::ErrorCode::None:
      return ReportResult(kVerified);
    case mail::ErrorCode::Connection:
      return ReportResult(kNetworkFailure);
    case mail::ErrorCode::Authentication:
      return ReportResult(kWrongPassword);
    default:
      return ReportResult(kOtherFailure);
  }
}

void AccountVerifier::ReportResult(Result result) {
  if (const Callback done = std::exchange(done_, nullptr)) done(result == kVerified, result);
}

}  // namespace qx
