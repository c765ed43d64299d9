#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "protocol/channel/response.h"

namespace rorav {

inline constexpr char kMailErrorDomain[] = "RORAV Mail Error Domain";
inline constexpr char kLoginErrorDomain[] = "RORAV Login Error Domain";

// The codes of `kMailErrorDomain`.
enum MailErrorCode : int32_t {
  kServiceNotLocated = 1,
  kSecondLoginNeeded = 2,
  kInvalidSession = 3,
  kMailNotFound = 4,
  kPartNotFound = 5,
  kInvalidAccount = 6,
  kVerifyCodeNeeded = 7,
  kWrongVerifyCode = 8,
  kRecipientRefused = 9,  // error_message: a JSON list of the recipients
  kAccountServiceRefused = 10,
  kFolderNotFound = 11,
  kTooManyFolders = 13,
  kParentNotFound = 14,
  kFolderExists = 15,
  kInvalidFolderName = 16,
  kInvalidFolderId = 17,
  kInvalidParent = 18,
  kForbidden = 19,
  kHasSubfolders = 20,
  kFolderHasMails = 21,
  kRecalledMailNotFound = 23,
  kRecallUnsupported = 24,
  kMailTooOld = 25,
  kTransferFailed = 26,
  kSenderAddressRefused = 27,  // the IP address
  kSenderBarred = 28,
  kTooManyMailsToday = 29,
  kTooManyMails = 30,  // in a short time
  kTooManyRecipientsToday = 31,
  kTooManyRecipients = 32,  // in a short time
  kTooFrequent = 33,
  kContentRefused = 34,
  kOnlyToAdministrator = 35,
  kTooManyRecipientsInMail = 36,
  kRejected = 37,
  kInvalidSendDate = 38,
  kNoScheduledSending = 39,
  kUnknownFailure = 40,
};

// Reads the server's word from a result text, such as {"code":"FA_MAIL_NOT_FOUND"}, into the result. True: a success.
bool ParseMailResult(xqp::JsonResult* result, std::string_view text);
int32_t MapMtaCode(int32_t mta_code);

// The base of all readers of webmail answers: see xqp::Response for how one is written. After its GetResult the result
// has the server's own error code, also when the unit was refused.
class MailResponseSerializer : public xqp::Response {
 public:
  using Response::Response;
  std::shared_ptr<xqp::JsonResult> GetResult() override;

 protected:
  bool OnUnit(const xqp::PU& unit) final;
  bool OnChunkedUnit(const xqp::PU& unit) final;

 private:
  void ReadMailHeaders(const xqp::PU& unit);  // they stand in the first piece of an answer alone
  void KeepRefusal(const xqp::PU& unit);

  bool has_result_ = false;   // the server says that it tells the outcome
  std::string result_text_;   // JSON
  std::string failure_text_;  // the body of a refused unit
};

}  // namespace rorav
