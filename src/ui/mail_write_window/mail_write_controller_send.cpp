/*
 * Hands a copy of the written mail to the outbox, or to the drafts if it has a delivery time that
 * its kind of account cannot keep by itself. The controller's mail is copied first, so that what
 * is stored and sent does not change with the page. Statistics are counted only once the mail has
 * been stored, and the caller hears whether that worked, not whether the mail was delivered.
 */
#include "engine/sending/mail_send_service.h"
#include "engine/usage/mail_statistics.h"
#include "engine/usage/statistics.h"
#include "entity/account_traits.h"
#include "entity/part_kinds.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "ui/base/main_window_base.h"
#include "ui/mail_write_window/mail_write_controller.h"

namespace ui {
namespace {

void CountMail(MailWriteType type, const entity::Mail& mail) {
  // Indexed by the value of the type, so the names must keep the order of MailWriteType.
  // MeetingChange has no name here and is left out below.
  constexpr const char* kTypes[] = {"op_writemail_type_normal",   "op_writemail_type_reply",
                                    "op_writemail_type_replyall", "op_writemail_type_forward",
                                    "op_writemail_type_edit",     "op_writemail_type_reedit"};
  const auto count = [](const char* key, size_t number) {
    if (number != 0) qx::Statistics::IncreaseCount(key, static_cast<int>(number));
  };
  const size_t listed =
      std::ranges::count(mail.attachments, entity::kListedFile, &entity::MailAttachment::AttachmentType);
  count("stat_send_huge_attachment_count", mail.huge_attachments.size());
  // Huge files count in both numbers: 2 huge and 3 listed ones give 2 above and 5 here.
  count("stat_send_attachment_count", mail.huge_attachments.size() + listed);
  count("op_writemail_to_count", mail.meta->Tos.items().size());
  count("op_writemail_cc_count", mail.meta->Ccs.items().size());
  count("op_writemail_bcc_count", mail.meta->Bccs.items().size());
  if (type != MailWriteType::MeetingChange) qx::Statistics::IncreaseCount(kTypes[static_cast<int>(type)]);
}

}  // namespace

void MailWriteController::Send(Callback handed_over) {
  const std::shared_ptr<entity::Mail> copy = CopyForStoring();
  LOG(INFO) << "SendMail: Send mail start: account id: " << copy->meta->account_id
            << " attachment count: " << copy->attachments.size();
  const bool later = copy->meta->IsScheduleDelivery();
  // A mail with a delivery time keeps the dates it has.
  if (!later) copy->meta->OrigDate = copy->meta->ReceivedDate = platform::NowMs();
  if (later && !entity::TraitsOf(copy->meta->account_kind).sends_at_time) {
    return qx::SaveDraft(false, copy, association_, ToWeakCallback([=, type = type_](const entity::MailPtr& stored) {
                           if (stored) CountMail(type, *copy);
                           handed_over(stored != nullptr);
                         }));
  }
  // This callback is not a weak one: it must queue the mail for sending even if the controller is
  // gone. So it works on copies of the type and the association and must not touch members.
  qx::SaveMailToOutbox(copy, association_, [=, type = type_, links = association_](const entity::MailPtr& queued) {
    if (queued) {
      CountMail(type, *copy);
      qx::CountWrittenMail(*queued);
      MainWindowBase* const main_window = GetMainWindow();
      if (MailTabPage* const page = main_window ? main_window->GetMailPage() : nullptr) page->OnSendingStarted();
      qx::SendMail(queued, links, {}, {});  // also when the window has gone meanwhile
    } else {
      LOG(ERROR) << "DoSendMail Send mail failed";
    }
    handed_over(queued != nullptr);
  });
}

}  // namespace ui
