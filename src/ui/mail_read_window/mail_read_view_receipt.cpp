/*
 * Answers a mail's request for a read receipt: it records a refusal, or builds a receipt and sends
 * it. Sending runs through a chain, partly by callbacks: the language is chosen from the mail, the
 * page is asked for the text in that language, the sender is filled in from the account, and the
 * receipt goes to the send manager. Only the mail's key travels along the chain, so the mail is
 * looked up in the model again at the end.
 */
#include "engine/sending/read_receipt.h"
#include "engine/sending/send_failure.h"
#include "model/cache/accounts.h"
#include "platform/base/log.h"
#include "shared/json.h"
#include "shared/text.h"
#include "ui/mail_read_window/mail_read_view_controller.h"
#include "ui/sending/send_mail_error_window.h"
#include "ui/utils/mail_window_util.h"
#include "ui/webview/page_script.h"

namespace ui {

using shared::Json;

namespace {

// The page hears the state by itself. A server may want a code to be typed first.
void SendReceipt(const qx::ReadReceipt& receipt, const entity::MailMetaPtr& mail) {
  // The callback holds its own copies of the receipt and the mail pointer, because the answer
  // comes when the caller's variables are gone.
  qx::SendReadReceiptManager::GetInstance()->Send(receipt, [receipt, mail](const shared::ErrorPtr& error) {
    if (!error || !mail) return;
    const qx::SendFailure failure = qx::DescribeSendFailure(*error);
    // Only the two failures that a typed code can cure open a window here; the others end at this
    // line.
    if (failure.page != qx::SendFailure::kVerifyCode && failure.page != qx::SendFailure::kVerifyCodeAgain) return;
    SendMailErrorWindow* const window = ShowSendMailErrorWindow(failure.page, {.subject = mail->Subject,
                                                                               .details = failure.details,
                                                                               .text = failure.reason,
                                                                               .account = mail->account_id,
                                                                               .mail = mail->LocalId});
    if (!window) return;
    // The retry sends a copy of the same receipt with the code added. It goes through SendReceipt
    // again, so a code that is refused opens the window once more.
    window->SetRetryCallback([receipt, mail](const std::string& code) {
      qx::ReadReceipt again = receipt;
      again.verify_code = code;
      SendReceipt(again, mail);
    });
  });
}

}  // namespace

// Only this sends one: the user has chosen so in the page.
void MailReadViewController::AnswerReadReceipt(const Json& request, const Query& query) {
  entity::MailKey mail;
  if (!MailReadViewHelper::ParseMailKey(request, &mail)) return query->Failure(-1, "get param failed.");
  // The page is answered before the work starts: success means that the request was understood,
  // not that a receipt has gone out.
  query->Success();
  request.Get("noSend", false) ? qx::SetReadReceiptState(mail, qx::kReceiptDeclined) : SendReadReceipt(mail);
}

void MailReadViewController::SendReadReceipt(const entity::MailKey& key) {
  const entity::MailMetaPtr mail = model_->FindMail(key);
  if (!mail) return;
  const bool has_summary = mail->Summary && !mail->Summary->empty();
  // The cheapest evidence comes first. Subject "Re: 会议" settles Chinese at once; subject "Hello"
  // leaves it to the summary, if there is one; with no summary the helper has to find out, and its
  // answer comes by callback.
  if (shared::ContainsCjk(mail->Subject)) return GetReceiptContent(key, true);
  if (has_summary) return GetReceiptContent(key, shared::ContainsCjk(*mail->Summary));
  qx::SendReadReceiptHelper::CheckIncludeChinese(
      key, ToWeakCallback([this, key](bool chinese) { GetReceiptContent(key, chinese); }));
}

void MailReadViewController::GetReceiptContent(const entity::MailKey& mail, bool chinese) {
  Json request = Json::MakeObject();
  request.Set("language", chinese ? "chs" : "en");
  // The ids go as strings, since a script number holds integers exactly only up to 2^53.
  request.Set("accountId", std::to_string(mail.account_id));
  request.Set("mailId", std::to_string(mail.mail_id));
  ExecuteScriptWithResultCallback(WebAppCall("getReadReceiptContent", shared::JsonWrite(request)),
                                  ToWeakCallback([=, this](bool ok, const std::string& text) {
                                    std::string content;
                                    // A failed call and an answer without "content" end alike:
                                    // nothing is sent and the mail's receipt is marked as failed.
                                    if (ok && shared::JsonRead(text).Get("content", &content)) {
                                      return DoSendReadReceipt(mail, chinese, content);
                                    }
                                    LOG(ERROR) << "The page gives no text for a receipt";
                                    qx::SetReadReceiptState(mail, qx::kReceiptFailed);
                                  }),
                                  MakeWebReadyKey(mail.account_id, mail.mail_id));
}

void MailReadViewController::DoSendReadReceipt(const entity::MailKey& mail, bool chinese, const std::string& content) {
  const cache::AccountInfoPtr account = cache::GetAccount(mail.account_id);
  // The comma makes the whole expression void, so that logging and leaving fit in one return.
  if (!account) return LOG(ERROR) << "DoSendReadReceipt: Get Account failed.", void();
  qx::ReadReceipt receipt{.mail = mail, .sender = {"", account->meta.email}, .html = content, .chinese = chinese};
  bool is_alias = false;
  GetSenderDisplayName(mail.account_id, receipt.sender.mail, &receipt.sender.name, &is_alias);
  // The mail may have left the model while the page was working. The receipt is sent even so, but
  // with a null mail SendReceipt offers no window for a code.
  SendReceipt(receipt, model_->FindMail(mail));
}

}  // namespace ui
