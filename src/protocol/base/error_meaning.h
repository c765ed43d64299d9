#pragma once

#include "shared/error.h"

namespace mail {

// What a failure means to the user and to whoever tries again, whatever server it came from. Texts and numbers of the
// protocols stay in the error, for the log and for windows that show them.
enum class Meaning {
  kOther,
  kNoConnection,  // the server could not be asked
  kLoginRefused,  // the password is wrong
  kRefused,       // for good
  kLater,         // now
  kFull           // there is no room for more
};
Meaning MeaningOf(const shared::Error& error);
Meaning MeaningOf(const shared::ErrorPtr& error);  // null: kOther

// The server had got what it was asked for, and its answer was lost or cannot be read: nobody knows whether it has done
// that. Who would ask again looks first what has become of it. Of an SMTP server its session tells (SendResult).
bool IsAnswerLost(const shared::Error& error);
// Of an error of an Exchange server that was asked and did not answer.
inline constexpr char kNoAnswerDomain[] = "Exchange";

// Only the user's settings or the provider's can help: who tries again and again gets the account locked.
bool IsSignInError(const shared::ErrorPtr& error);

// Whose numbers an error has.
// kExchange: HTTP's. kExchangeStatus: of the answer to a command.
enum class ErrorSource { kMailSession, kWebmailLogin, kWebmail, kChannel, kExchange, kExchangeStatus };
ErrorSource SourceOf(const shared::Error& error);

}  // namespace mail
