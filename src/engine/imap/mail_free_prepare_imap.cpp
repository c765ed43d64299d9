#include "engine/imap/mail_free_prepare_imap.h"

#include <set>

#include "engine/imap/list_mail_flow_imap.h"
#include "platform/base/log.h"
#include "storage/mail/server_ids.h"

namespace qx {

void IMAPMailFreePrepare::Run(MailSpaceCallback done) {
  done_ = std::move(done);
  if (context_->mode == MailSpaceMode::kNone) return Finish(MailSpaceResult::kFailed);
  context_->mode == MailSpaceMode::kBackUpAndDelete ? ListRemoteMails() : CollectLocalMails();
}

void IMAPMailFreePrepare::ListRemoteMails() {
  constexpr int kMost = 50;
  constexpr int kPriority = 1;
  shared::IndexSet uids;
  for (MailSpaceItem& item : entry_->items) {
    if (item.location != MailSpaceItem::kOnServer || item.state != MailSpaceItem::kSelected) continue;
    if (uids.Count() == kMost) break;
    item.state = MailSpaceItem::kInProgress;
    uids.AddIndex(storage::ParseUid(item.remote_id));
  }
  if (uids.IsEmpty()) return CollectLocalMails();
  ListByUids(entry_->mailbox, entry_->uid_validity, uids, kPriority,
             weak_.Bind([this](const shared::ErrorPtr& error, const entity::MailMetas& mails, const ListMailResult&) {
               DidListRemoteMails(error, mails);
             }));
}

void IMAPMailFreePrepare::DidListRemoteMails(const shared::ErrorPtr& error, const entity::MailMetas& mails) {
  std::set<std::string> here;
  for (const entity::MailMetaPtr& mail : mails) here.insert(mail->RemoteId);
  for (MailSpaceItem& item : entry_->items) {
    if (item.state != MailSpaceItem::kInProgress) continue;
    // One that did not come, although nothing failed, is about to be moved or deleted by the user.
    item.state = here.contains(item.remote_id) ? MailSpaceItem::kReadyToFree
                 : error                       ? MailSpaceItem::kSelected
                                               : MailSpaceItem::kSkipped;
  }
  if (!error) return ListRemoteMails();
  LOG(ERROR) << "Mails to free were not listed, " << entity::ToText(entry_->mailbox) << ": " << error;
  Finish(MailSpaceResult::kServerError);
}

void IMAPMailFreePrepare::CollectLocalMails() {
  const auto reply = [this](const MailSizeUtil::Metas& metas) {
    context_->metas.insert(context_->metas.end(), metas.begin(), metas.end());
    entry_->state = MailboxSpaceEntry::kReady;
    Finish(MailSpaceResult::kDone);
  };
  MailSizeUtil::GetMailboxMetasSize(context_->account.id, entry_->mailbox.Id, context_->after - 1, context_->before + 1,
                                    weak_.Bind(reply));
}

}  // namespace qx
