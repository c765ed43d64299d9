#include "protocol/base/error_code.h"

#include <algorithm>

namespace mail {

std::string ErrorName(ErrorCode code) {
  static constexpr std::pair<ErrorCode, const char*> kNames[] = {
      {ErrorCode::None, "None"},
      {ErrorCode::Connection, "Connection"},
      {ErrorCode::TLSNotAvailable, "TLSNotAvailable"},
      {ErrorCode::Parse, "Parse"},
      {ErrorCode::Certificate, "Certificate"},
      {ErrorCode::Authentication, "Authentication"},
      {ErrorCode::GmailIMAPNotEnabled, "GmailIMAPNotEnabled"},
      {ErrorCode::GmailExceededBandwidthLimit, "GmailExceededBandwidthLimit"},
      {ErrorCode::GmailTooManySimultaneousConnections, "GmailTooManySimultaneousConnections"},
      {ErrorCode::MobileMeMoved, "MobileMeMoved"},
      {ErrorCode::YahooUnavailable, "YahooUnavailable"},
      {ErrorCode::NonExistantFolder, "NonExistantFolder"},
      {ErrorCode::Rename, "Rename"},
      {ErrorCode::Delete, "Delete"},
      {ErrorCode::Create, "Create"},
      {ErrorCode::Subscribe, "Subscribe"},
      {ErrorCode::Append, "Append"},
      {ErrorCode::Copy, "Copy"},
      {ErrorCode::Expunge, "Expunge"},
      {ErrorCode::Fetch, "Fetch"},
      {ErrorCode::Idle, "Idle"},
      {ErrorCode::Cancelled, "Cancelled"},
      {ErrorCode::UidValidityChanged, "UidValidityChanged"},
      {ErrorCode::Store, "Store"},
      {ErrorCode::Search, "Search"},
      {ErrorCode::AddressUnavailable, "AddressUnavailable"},
      {ErrorCode::Send, "Send"},
      {ErrorCode::TooLarge, "TooLarge"},
      {ErrorCode::MailboxFull, "MailboxFull"},
      {ErrorCode::AuthenticationRequired, "AuthenticationRequired"},
      {ErrorCode::FetchMessageList, "FetchMessageList"},
      {ErrorCode::File, "File"},
      {ErrorCode::Memory, "Memory"},
      {ErrorCode::GmailApplicationSpecificPasswordRequired, "GmailApplicationSpecificPasswordRequired"},
      {ErrorCode::IdleNotEnabled, "IdleNotEnabled"},
      {ErrorCode::NoValidServerFound, "NoValidServerFound"},
      {ErrorCode::LoginAgain, "LoginAgain"},
      {ErrorCode::System, "System"},
      {ErrorCode::SystemBusy, "SystemBusy"},
      {ErrorCode::NeedsContactAdministrator, "NeedsContactAdministrator"},
      {ErrorCode::HasForbidden, "HasForbidden"},
      {ErrorCode::TooOften, "TooOften"},
      {ErrorCode::PassChanged, "PassChanged"},
      {ErrorCode::QXAuthConfined, "QXAuthConfined"},
  };
  const auto found = std::ranges::find(kNames, code, [](const auto& entry) { return entry.first; });
  return found == std::end(kNames) ? "Unknown" : found->second;
}

shared::ErrorPtr MakeMailError(const std::string& domain, ErrorCode code, const std::string& text) {
  if (code == ErrorCode::None) return nullptr;
  return shared::MakeNetError(static_cast<uint32_t>(code), domain, text.empty() ? ErrorName(code) : text);
}

ErrorCode CodeOf(const shared::ErrorPtr& error) {
  return error ? static_cast<ErrorCode>(error->code) : ErrorCode::None;
}

}  // namespace mail
