#include "protocol/base/error_meaning.h"

#include <algorithm>

#include "protocol/base/error_code.h"

namespace mail {
namespace {

constexpr std::pair<std::string_view, ErrorSource> kDomains[] = {
    {"RORAV Login Error Domain", ErrorSource::kWebmailLogin},
    {"RORAV Mail Error Domain", ErrorSource::kWebmail},
    {"XQPChannelErrorDomain", ErrorSource::kChannel},
    {"Exchange Http Error", ErrorSource::kExchange}};

Meaning OfMailSession(ErrorCode code) {
  using enum ErrorCode;
  switch (code) {
    case Connection:
      return Meaning::kNoConnection;
    case Authentication:
    case QXAuthConfined:
      return Meaning::kLoginRefused;
    case GmailExceededBandwidthLimit:
    case GmailTooManySimultaneousConnections:
    case YahooUnavailable:
    case SystemBusy:
    case TooOften:
      return Meaning::kLater;
    case MailboxFull:
      return Meaning::kFull;
    case NonExistantFolder:
    case Rename:
    case Delete:
    case Create:
    case Subscribe:
    case Append:
    case Copy:
    case Expunge:
    case Store:
    case AddressUnavailable:
    case Send:
    case TooLarge:
    case HasForbidden:
      return Meaning::kRefused;
    default:
      return Meaning::kOther;
  }
}

Meaning OfWebmailLogin(uint32_t code) {
  if (code == 1) return Meaning::kLoginRefused;
  return code == 5 || code == 7 || code == 8 ? Meaning::kLater : Meaning::kOther;  // too slow, too often, busy
}

Meaning OfWebmail(uint32_t code) {
  if (code == 1) return Meaning::kNoConnection;
  if (code == 13) return Meaning::kFull;  // of folders
  if (code >= 29 && code <= 33) return Meaning::kLater;
  return code >= 9 ? Meaning::kRefused : Meaning::kOther;
}

// The code is that of HTTP.
Meaning OfExchange(uint32_t code) {
  if (code == 401) return Meaning::kLoginRefused;
  if (code == 429 || code == 503) return Meaning::kLater;
  if (code == 507) return Meaning::kFull;
  return code >= 400 && code < 500 && code != 451 ? Meaning::kRefused : Meaning::kNoConnection;
}

// Below 100 they mean something else for each command.
Meaning OfExchangeStatus(uint32_t code) {
  constexpr uint32_t kTryLater = 111, kMailboxFull = 113, kOffline = 114, kTooManySent = 115, kLocked = 133;
  if (code == kTryLater || code == kOffline || code == kTooManySent || code == kLocked) return Meaning::kLater;
  if (code == kMailboxFull) return Meaning::kFull;
  return code > 100 ? Meaning::kRefused : Meaning::kOther;
}

Meaning MeaningOfCode(const shared::Error& error) {
  switch (SourceOf(error)) {
    case ErrorSource::kWebmailLogin:
      return OfWebmailLogin(error.code);
    case ErrorSource::kWebmail:
      return OfWebmail(error.code);
    case ErrorSource::kChannel:
      return Meaning::kNoConnection;
    case ErrorSource::kExchange:
      return OfExchange(error.code);
    case ErrorSource::kExchangeStatus:
      return OfExchangeStatus(error.code);
    default:
      return OfMailSession(static_cast<ErrorCode>(error.code));
  }
}

}  // namespace

ErrorSource SourceOf(const shared::Error& error) {
  const auto found = std::ranges::find(kDomains, error.domain, [](const auto& domain) { return domain.first; });
  if (found != std::end(kDomains)) return found->second;
  const bool is_status = error.domain.starts_with("Exchange ") && error.domain.ends_with(" Status");
  return is_status ? ErrorSource::kExchangeStatus : ErrorSource::kMailSession;
}

// The numbers of a database or of the system mean otherwise. What was no answer of a server tells of the login at most.
Meaning MeaningOf(const shared::Error& error) {
  if (error.category == shared::Error::kDatabase || error.category == shared::Error::kSystem) return Meaning::kOther;
  const Meaning meaning = MeaningOfCode(error);
  return error.category == shared::Error::kNet || meaning == Meaning::kLoginRefused ? meaning : Meaning::kOther;
}

Meaning MeaningOf(const shared::ErrorPtr& error) {
  return error ? MeaningOf(*error) : Meaning::kOther;
}

bool IsAnswerLost(const shared::Error& error) {
  constexpr uint32_t kTimedOut = 2, kUndecodable = 3, kClosed = 4, kBroken = 8;  // of the channel
  constexpr uint32_t kBadGateway = 502, kGatewayTimeout = 504;                   // a relay has lost it
  const uint32_t code = error.code;
  switch (SourceOf(error)) {
    case ErrorSource::kChannel:
      return code == kTimedOut || code == kUndecodable || code == kClosed || code == kBroken;
    case ErrorSource::kExchange:
      return code == kBadGateway || code == kGatewayTimeout;
    case ErrorSource::kExchangeStatus:
      return code == 0;  // there is none
    default:
      return error.domain == kNoAnswerDomain;
  }
}

bool IsSignInError(const shared::ErrorPtr& error) {
  if (error && SourceOf(*error) == ErrorSource::kMailSession) return shared::IsSignInError(error);
  return MeaningOf(error) == Meaning::kLoginRefused;
}

}  // namespace mail
