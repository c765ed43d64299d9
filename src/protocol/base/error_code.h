#pragma once

#include <cstdint>
#include <string>

#include "shared/error.h"

namespace mail {

// The numbers are compared and shown elsewhere; they never change.
enum class ErrorCode : uint32_t {
  None = 0,
  Connection = 1,
  TLSNotAvailable = 2,
  Parse = 3,
  Certificate = 4,
  Authentication = 5,
  GmailIMAPNotEnabled = 6,
  GmailExceededBandwidthLimit = 7,
  GmailTooManySimultaneousConnections = 8,
  MobileMeMoved = 9,
  YahooUnavailable = 10,
  NonExistantFolder = 11,
  Rename = 12,
  Delete = 13,
  Create = 14,
  Subscribe = 15,
  Append = 16,
  Copy = 17,
  Expunge = 18,
  Fetch = 19,
  Idle = 20,
  Cancelled = 21,
  UidValidityChanged = 22,
  Store = 23,
  Search = 24,
  AddressUnavailable = 28,
  Send = 30,
  AuthenticationRequired = 31,
  FetchMessageList = 32,
  File = 35,
  Memory = 36,
  GmailApplicationSpecificPasswordRequired = 41,
  IdleNotEnabled = 43,
  NoValidServerFound = 44,
  LoginAgain = 45,
  System = 46,
  SystemBusy = 47,
  NeedsContactAdministrator = 48,
  HasForbidden = 49,
  TooOften = 50,
  PassChanged = 51,
  QXAuthConfined = 52,
  TooLarge = 53,  // the mail, for the server
  MailboxFull = 54,
};

std::string ErrorName(ErrorCode code);  // "Connection"; "Unknown" for a number without a name

// What callbacks get: category Net, the code, the domain "IMAP", "POP3" or "SMTP", and as description the server's
// text, or the code's name when there is none. Null for None.
shared::ErrorPtr MakeMailError(const std::string& domain, ErrorCode code, const std::string& text = {});
ErrorCode CodeOf(const shared::ErrorPtr& error);  // of an operation's answer; null: None

}  // namespace mail
