#include "protocol/rorav/mail_response.h"

#include <algorithm>

#include "platform/base/log.h"
#include "shared/json.h"

namespace rorav {
namespace {

struct NamedCode {
  std::string_view name;
  MailErrorCode code;
};

constexpr NamedCode kServerCodes[] = {
    {"FA_NEED_AUTH2", kSecondLoginNeeded},
    {"FA_INVALID_SESSION", kInvalidSession},
    {"FA_MTA_RCPT_ERROR", kRecipientRefused},
    {"FA_MAIL_NOT_FOUND", kMailNotFound},
    {"FS_MS0259", kMailNotFound},
    {"FS_MS0257", kMailNotFound},
    {"FS_UD0108", kMailNotFound},
    {"FA_PART_NOT_FOUND", kPartNotFound},
    {"FA_NEED_VERIFY_CODE", kVerifyCodeNeeded},
    {"FA_INVALID_VERIFY_CODE", kWrongVerifyCode},
    {"FA_INVALID_ACCOUNT", kInvalidAccount},
    {"FA_FOLDER_NOT_FOUND", kFolderNotFound},
    {"FA_OVERFLOW", kTooManyFolders},
    {"FA_PARENT_NOT_FOUND", kParentNotFound},
    {"FA_NAME_EXISTS", kFolderExists},
    {"FA_NAME_INVALID", kInvalidFolderName},
    {"FA_ID_NOT_FOUND", kInvalidFolderId},
    {"FA_INVALID_PARENT", kInvalidParent},
    {"FA_FORBIDDEN", kForbidden},
    {"FA_HAS_CHILD", kHasSubfolders},
    {"FA_HAS_MAIL", kFolderHasMails},
    {"FA_UNSUPPORT_RECALL", kRecallUnsupported},
    {"FA_MAIL_EXPIRED", kMailTooOld},
    {"FS_MTA0002", kTransferFailed},
    {"FA_INVALID_DATE", kInvalidSendDate},
};

constexpr std::pair<int32_t, MailErrorCode> kMtaCodes[] = {
    {4512, kContentRefused},
    {5510, kSenderAddressRefused},
    {5511, kSenderBarred},
    {5520, kTooManyMailsToday},
    {5521, kTooManyMails},
    {5522, kTooFrequent},
    {5530, kTooManyRecipientsToday},
    {5531, kTooManyRecipients},
    {5532, kTooManyRecipientsInMail},
    {5540, kContentRefused},
    {5550, kRejected},
    {5910, kContentRefused},
    {5911, kOnlyToAdministrator},
};

int32_t MapServerCode(const std::string& name, const shared::Json& answer) {
  if (name == "FA_MTA_REJECTED") return MapMtaCode(answer.Get("mtaCode", int32_t{0}));
  const auto* const found = std::ranges::find(kServerCodes, std::string_view(name), &NamedCode::name);
  return found == std::end(kServerCodes) ? kUnknownFailure : found->code;
}

}  // namespace

int32_t MapMtaCode(int32_t mta_code) {
  const auto* const found = std::ranges::find(kMtaCodes, mta_code, &std::pair<int32_t, MailErrorCode>::first);
  return found == std::end(kMtaCodes) ? kUnknownFailure : found->second;
}

bool ParseMailResult(xqp::JsonResult* result, std::string_view text) {
  if (text == R"({"code":"S_OK"})") return true;  // most are
  const shared::Json answer = shared::JsonRead(text);
  const std::string code = answer.Get("code", std::string());
  if (code == "S_OK" || code == "S_PARTIAL_OK" || code == "200") return true;
  result->success = false;
  result->error_domain = kMailErrorDomain;
  if (code.empty()) {
    LOG(ERROR) << "MailReponse unknown failure, " << text;
    result->error_code = kUnknownFailure;
    return false;
  }
  LOG(ERROR) << "MailReponse failure, " << text;
  result->error_code = MapServerCode(code, answer);
  result->error_message = text;
  if (result->error_code == kRecipientRefused) {
    const shared::Json* const refused = answer.Find("errorRcpts");
    if (refused && refused->IsArray()) result->error_message = shared::JsonWrite(*refused);
  }
  return false;
}

std::shared_ptr<xqp::JsonResult> MailResponseSerializer::GetResult() {
  auto result = Response::GetResult();
  if (!result_text_.empty()) {
    ParseMailResult(result.get(), result_text_);
  } else if (!result->success && !failure_text_.empty()) {
    ParseMailResult(result.get(), failure_text_);
  }
  return result;
}

bool MailResponseSerializer::OnUnit(const xqp::PU& unit) {
  ReadMailHeaders(unit);
  if (Response::OnUnit(unit)) return true;
  KeepRefusal(unit);
  return false;
}

bool MailResponseSerializer::OnChunkedUnit(const xqp::PU& unit) {
  ReadMailHeaders(unit);
  if (Response::OnChunkedUnit(unit)) return true;
  KeepRefusal(unit);
  return false;
}

void MailResponseSerializer::ReadMailHeaders(const xqp::PU& unit) {
  const std::string* const kind = unit.FindHeader(xqp::ExtHeader::kResultKind);
  if (!kind || kind->size() != 1) return;
  has_result_ = kind->front() == 0;
  const std::string* const text = has_result_ ? unit.FindHeader(xqp::ExtHeader::kResult) : nullptr;
  if (text) result_text_ = *text;
}

void MailResponseSerializer::KeepRefusal(const xqp::PU& unit) {
  if (has_result_) failure_text_ = unit.body;
}

}  // namespace rorav
