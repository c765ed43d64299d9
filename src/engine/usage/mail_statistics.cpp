#include "engine/usage/mail_statistics.h"

#include "engine/usage/statistics.h"
#include "entity/mailbox.h"

namespace qx {

void CountListedMails(int64_t account_id, const entity::MailMetas& mails) {
  if (mails.empty()) return;
  const auto stat = Statistics::GetAccountStat(account_id);
  stat->recv_mails_count += mails.size();
  for (const entity::MailMetaPtr& mail : mails) {
    stat->stat_recv_receipt_count += !mail->DispositionNotifycationTos.empty();
    if (mail->Unread && mail->IsAtMe()) Statistics::IncreaseCount("stat_recv_ats_count");
  }
}

void MailReceivedStatistic(int mailbox_type, const entity::Mail& mail) {
  if (!mail.meta->Unread || mailbox_type <= 0 ||
      (mailbox_type >= entity::kDrafts && mailbox_type <= entity::kDeletedItems))
    return;
  Statistics::IncreaseCount("stat_recv_attachment_count", mail.attachments.size() + mail.huge_attachments.size());
  Statistics::IncreaseCount("stat_recv_huge_attachment_count", mail.huge_attachments.size());
  if (mail.HasCalendarContent(false)) Statistics::IncreaseCount("stat_invited_to_meeting_count");
}

void CountWrittenMail(const entity::Mail& mail) {
  const size_t huge = mail.huge_attachments.size();
  Statistics::IncreaseCount("stat_send_huge_attachment_count", huge);
  Statistics::IncreaseCount("stat_send_attachment_count", huge + mail.GetAttachmentsOfType2().size());
  Statistics::IncreaseCount("op_writemail_to_count", mail.meta->Tos.items().size());
  Statistics::IncreaseCount("op_writemail_cc_count", mail.meta->Ccs.items().size());
  Statistics::IncreaseCount("op_writemail_bcc_count", mail.meta->Bccs.items().size());
  ++Statistics::GetAccountStat(mail.meta->account_id)->send_mails_count;
}

void CountSentMail(const entity::MailMeta& mail) {
  if (!mail.DispositionNotifycationTos.empty()) ++Statistics::GetAccountStat(mail.account_id)->stat_send_receipt_count;
  if (mail.GetAts(nullptr)) Statistics::IncreaseCount("op_writemail_send_ats");
}

}  // namespace qx
