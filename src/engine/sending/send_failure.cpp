/*
 * Turns the error of a failed sending into what the user is told: a reason, details, a page of the
 * failure window and a kind. DescribeSendFailure lets DescribeByServer choose a table by the
 * source of the error, because the same number means different things in different protocols.
 * Describe then searches that table and falls back on the words of the server's answer. Doubt
 * travels inside the error, as a mark in user_info: AddDoubt sets it, IsInDoubt reads it, and
 * DescribeSendFailure lets it override the reason, details and kind that were found.
 */
#include "engine/sending/send_failure.h"

#include <algorithm>
#include <span>

#include "platform/base/ascii.h"
#include "protocol/base/error_code.h"
#include "protocol/base/error_meaning.h"
#include "protocol/rorav/mail_response.h"
#include "shared/text.h"

namespace qx {
namespace {

// A row with this code matches whatever error comes, so it must be the last of its table: rows
// behind it would not be reached.
constexpr uint32_t kAnyCode = ~0u;
constexpr char kDoubt[] = "in doubt";  // in place of what an error tells the user

// A row that leaves out its fourth value keeps kOtherFailure. The code is compared without the
// category, so a row means something only in the table of its own source.
struct Reason {
  uint32_t code;
  const char* text;
  int page;
  entity::SendFailureKind kind = entity::kOtherFailure;
};

constexpr char kNoConnection[] = "原因：服务器连接失败，请稍后重试";
constexpr char kBusy[] = "原因：服务器繁忙";
constexpr char kWrongLogin[] = "原因：帐号或密码错误，请检查帐号密码或手动修改发信服务器设置";
constexpr char kNoServer[] = "原因：没有设置发信服务器，请在帐号设置中填写";
constexpr char kNoSuchRecipient[] = "原因：收件人地址不存在";
constexpr char kTooLarge[] = "原因：邮件太大，发信服务器不接受，请减少附件或图片后重新发送";
constexpr char kTooMany[] = "原因：发送邮件数量超过限制，请明天再试";

constexpr uint32_t Code(mail::ErrorCode code) {
  return static_cast<uint32_t>(code);
}
// The first matching row wins. There is no kAnyCode row here, so a code that is not listed gets
// its text from FormatGenericError.
constexpr Reason kSMTPReasons[] = {
    {kNoSendingServer, kNoServer, SendFailure::kServerConnection, entity::kServerMissing},
    {Code(mail::ErrorCode::Connection), kNoConnection, SendFailure::kServerConnection, entity::kServerMissing},
    // What stands between, as in a hotel, may answer in its place.
    {Code(mail::ErrorCode::Parse), kNoConnection, SendFailure::kServerConnection, entity::kServerMissing},
    {Code(mail::ErrorCode::TLSNotAvailable), kNoConnection, SendFailure::kServerConnection, entity::kServerMissing},
    {Code(mail::ErrorCode::Certificate), "原因：发信服务器的证书无效", SendFailure::kServerConnection,
     entity::kServerMissing},
    {Code(mail::ErrorCode::SystemBusy), kBusy, SendFailure::kServerConnection, entity::kServerMissing},
    {Code(mail::ErrorCode::TooOften), kBusy, SendFailure::kServerConnection, entity::kServerMissing},
    {Code(mail::ErrorCode::Authentication), kWrongLogin, SendFailure::kServerConnection, entity::kLoginRefused},
    {Code(mail::ErrorCode::QXAuthConfined), kWrongLogin, SendFailure::kServerConnection, entity::kLoginRefused},
    {Code(mail::ErrorCode::AddressUnavailable), kNoSuchRecipient, SendFailure::kInvalidRecipient},
    {Code(mail::ErrorCode::AuthenticationRequired), "原因：服务器验证失败", SendFailure::kServerConnection},
    {Code(mail::ErrorCode::File), "原因：附件错误", SendFailure::kInvalidAttachment},
    {Code(mail::ErrorCode::Memory), "原因：内存不足", SendFailure::kOther},
    {Code(mail::ErrorCode::TooLarge), kTooLarge, SendFailure::kRejectedWithEdit},
};

constexpr Reason kWebmailLoginReasons[] = {
    {1, kWrongLogin, SendFailure::kServerConnection, entity::kLoginRefused},
    {5, "原因：帐号登录超时", SendFailure::kServerConnection, entity::kServerMissing},
    {7, "原因：帐号认证过于频繁", SendFailure::kServerConnection},
    {8, kBusy, SendFailure::kServerConnection, entity::kServerMissing},
};
// The text of kRecipientRefused is continued by DescribeWebmail, which appends the refused
// addresses to it.
constexpr Reason kWebmailReasons[] = {
    {rorav::kServiceNotLocated, kNoConnection, SendFailure::kServerConnection, entity::kServerMissing},
    {rorav::kSecondLoginNeeded, "原因：触发检验码导致失败", SendFailure::kServerConnection},
    {rorav::kInvalidSession, "原因：服务器验证失败", SendFailure::kServerConnection},
    {rorav::kMailNotFound, "原因：原邮件不存在", SendFailure::kServerConnection},
    {rorav::kPartNotFound, "原因：附件不存在", SendFailure::kInvalidAttachment},
    {rorav::kInvalidAccount, "原因：发信帐号已失效", SendFailure::kServerConnection},
    {rorav::kVerifyCodeNeeded, "原因：操作频繁导致发送失败", SendFailure::kVerifyCode},
    {rorav::kWrongVerifyCode, "原因：操作频繁导致发送失败", SendFailure::kVerifyCodeAgain},
    {rorav::kRecipientRefused, kNoSuchRecipient, SendFailure::kInvalidRecipient},
    {rorav::kSenderAddressRefused, "原因：IP地址异常，请求被拒绝", SendFailure::kRejectedWithAppeal},
    {rorav::kSenderBarred, "原因：帐号已被禁止发信，请进行申诉", SendFailure::kRejectedWithAppeal},
    {rorav::kTooManyMailsToday, kTooMany, SendFailure::kRejected},
    {rorav::kTooManyMails, "原因：短时间发信过多，请稍后重试", SendFailure::kRejected},
    {rorav::kTooManyRecipientsToday, "原因：今日发送对象过多，请明天再试", SendFailure::kRejected},
    {rorav::kTooManyRecipients, "原因：短时间发送对象过多，请稍候重试", SendFailure::kRejected},
    {rorav::kTooFrequent, "原因：操作过于频繁，请求被拒绝", SendFailure::kRejected},
    {rorav::kContentRefused, "原因：邮件含敏感内容，请求被拒绝", SendFailure::kRejectedWithEdit},
    {rorav::kOnlyToAdministrator, "原因：只能发送邮件给系统管理员", SendFailure::kRejected},
    {rorav::kTooManyRecipientsInMail, "原因：收件人数量超过限制，请减少后重试", SendFailure::kRejectedWithEdit},
    {rorav::kRejected, "原因：邮件被服务器拒绝，请进行申诉", SendFailure::kRejectedWithAppeal},
    {rorav::kInvalidSendDate, "原因：定时发送时间无效，请修改发送时间", SendFailure::kSchedule},
    {rorav::kNoScheduledSending, "原因：权限不足, 无法使用定时发信功能", SendFailure::kSchedule},
};
// Code 2 has to stand before kAnyCode, or a timeout would be told as a plain connection failure.
constexpr Reason kChannelReasons[] = {
    {2, "原因：服务器连接超时", SendFailure::kServerConnection, entity::kServerMissing},
    {kAnyCode, kNoConnection, SendFailure::kServerConnection, entity::kServerMissing},
};

// The last row catches the other codes, so FormatGenericError does not run for this table, and the
// server's own description reaches the user in the details.
constexpr Reason kExchangeReasons[] = {
    {115, kTooMany, SendFailure::kRejected},
    {116, kNoSuchRecipient, SendFailure::kInvalidRecipient},
    {119, kNoSuchRecipient, SendFailure::kInvalidRecipient},
    {122, kTooLarge, SendFailure::kRejectedWithEdit},
    {kAnyCode, "原因：服务器没有接受邮件", SendFailure::kOther},
};

// Without the codes before it: "550 5.7.1 Not allowed".
std::string_view GetWords(std::string_view line) {
  // With "550 5.7.1 Not allowed", the first round drops "550", the second "5.7.1", and the third
  // stops at "Not", which has letters. A line of codes alone ends up empty: an empty word is no
  // code, and that ends the loop.
  for (;;) {
    const std::string_view word = line.substr(0, line.find(' '));
    const bool is_code =
        word.find_first_not_of("0123456789.-") == word.npos && (word.size() == 3 || std::ranges::count(word, '.') == 2);
    if (!is_code) return line;
    line = shared::TrimAscii(line.substr(word.size()));
  }
}

// What a server answers may help; what the client says of itself is for its log.
std::string FormatGenericError(const shared::Error& error) {
  std::string answer;
  // A description that is just the name of the error's code brings no words of the server, so it
  // is not shown as its answer.
  const bool is_answer = error.category == shared::Error::kNet &&
                         error.description != mail::ErrorName(static_cast<mail::ErrorCode>(error.code));
  for (const std::string_view line : shared::SplitAndTrim(error.description, '\n')) {
    const std::string_view words = GetWords(line);
    // A reply of several lines may repeat its codes in each, so they are stripped line by line.
    // Lines with nothing left are skipped, and no empty line gets into the answer.
    if (is_answer && !words.empty()) answer.append(answer.empty() ? "" : "\n").append(words);
  }
  return answer.empty() ? "原因：发送没有完成，请重试" : "原因：服务器没有接受邮件：" + answer;
}

SendFailure Describe(std::span<const Reason> reasons, const shared::Error& error) {
  const auto found = std::ranges::find_if(
      reasons, [&](const Reason& reason) { return reason.code == error.code || reason.code == kAnyCode; });
  // Page and kind keep their defaults here, kOther and kOtherFailure.
  if (found == reasons.end()) return {.reason = FormatGenericError(error)};
  return {.reason = found->text, .page = found->page, .kind = found->kind};
}

std::string InBrackets(std::string_view address) {
  while (address.ends_with('\r') || address.ends_with('\n')) address.remove_suffix(1);
  std::string text(address);
  if (!text.starts_with('<')) text.insert(0, "<");
  if (!text.ends_with('>')) text += '>';
  return text;
}

// One address, or a JSON list of quoted ones.
std::string FormatWebmailAddresses(const std::string& user_info) {
  const size_t at = user_info.find('@');
  if (at == std::string::npos || user_info.find('.', at) == std::string::npos) return InBrackets(user_info);
  std::string text = user_info;
  bool opens = true;
  for (char& c : text) {
    if (c == '"') c = std::exchange(opens, !opens) ? '<' : '>';
  }
  const size_t begin = text.find('<');
  if (begin == std::string::npos) return InBrackets(text);
  return text.substr(begin, text.size() - begin - 1);
}

SendFailure DescribeSMTP(const shared::Error& error) {
  SendFailure failure = Describe(kSMTPReasons, error);
  // The reason for this code ends with the word for a recipient's address that does not exist, and
  // the description is appended as that address.
  if (error.code == Code(mail::ErrorCode::AddressUnavailable)) failure.reason += InBrackets(error.description);
  failure.details = error.description;
  return failure;
}

SendFailure DescribeWebmail(const shared::Error& error, std::span<const Reason> reasons) {
  SendFailure failure = Describe(reasons, error);
  // The table is compared by its address, not by its rows, because the same number in the login or
  // channel table would have nothing to do with recipients.
  const bool names_recipients = reasons.data() == kWebmailReasons && error.code == rorav::kRecipientRefused;
  if (names_recipients) failure.reason += FormatWebmailAddresses(error.user_info);
  failure.details = error.user_info;
  return failure;
}

// The code is that of HTTP.
SendFailure DescribeActiveSync(const shared::Error& error) {
  SendFailure failure;
  // Single codes are tested before the ranges they lie in: 503 before the 5xx, 401 and 429 before
  // the 4xx. 451 is told like a 5xx although it is a 4xx. So 502 leads to the page of the server
  // settings, while 404 keeps the default page.
  if (error.code == 503 || error.code == 429) {
    failure = {.reason = "原因：连接数过多", .page = SendFailure::kServerConnection, .kind = entity::kServerMissing};
  } else if (error.code == 401) {
    failure = {.reason = "原因：帐号或密码错误", .page = SendFailure::kServerConnection, .kind = entity::kLoginRefused};
  } else if (error.code == 451 || (error.code >= 500 && error.code < 600)) {
    // It was there, and may have stumbled over this very mail.
    failure = {.reason = kNoConnection, .page = SendFailure::kServerConnection};
  } else if (error.code >= 400 && error.code < 500) {
    failure.reason = "原因：客户端请求失败";
  } else {
    failure.reason = FormatGenericError(error);
  }
  failure.details = error.description;
  return failure;
}

SendFailure DescribeByServer(const shared::Error& error) {
  // Sources without a case of their own, such as SMTP, end in the default. The channel shares
  // DescribeWebmail because its details, too, are taken from user_info.
  switch (mail::SourceOf(error)) {
    case mail::ErrorSource::kWebmailLogin:
      return DescribeWebmail(error, kWebmailLoginReasons);
    case mail::ErrorSource::kWebmail:
      return DescribeWebmail(error, kWebmailReasons);
    case mail::ErrorSource::kChannel:
      return DescribeWebmail(error, kChannelReasons);
    case mail::ErrorSource::kExchange:
      return DescribeActiveSync(error);
    case mail::ErrorSource::kExchangeStatus: {
      SendFailure failure = Describe(kExchangeReasons, error);
      failure.details = error.description;
      return failure;
    }
    default:
      return DescribeSMTP(error);
  }
}

}  // namespace

shared::ErrorPtr AddDoubt(const shared::ErrorPtr& error) {
  if (!error) return error;
  // The mark goes on a copy, since other holders of the pointer still see the plain error. Code
  // and description stay as they were, so the table lookup works for the copy as well; the former
  // user_info is lost.
  auto doubtful = std::make_shared<shared::Error>(*error);
  doubtful->user_info = kDoubt;
  return doubtful;
}

bool IsInDoubt(const shared::ErrorPtr& error) {
  return error && error->user_info == kDoubt;
}

SendFailure DescribeSendFailure(const shared::Error& error) {
  SendFailure failure = DescribeByServer(error);
  // With the mark, user_info holds no text for the user, so the details come from the description,
  // whatever the protocol. The page found by the table is kept.
  if (error.user_info != kDoubt) return failure;
  failure.kind = entity::kInDoubt;
  failure.reason = kUnconfirmedReason;
  failure.details = error.description;
  return failure;
}

SendFailureWindows& GetSendFailureWindows() {
  // Made at the first call and shared by whoever fills the functions and whoever calls them.
  static SendFailureWindows windows;
  return windows;
}

}  // namespace qx
