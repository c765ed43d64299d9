/*
 * Prepares one mailbox for being freed. When its mails are to be backed up first, those that are
 * only on the server are listed in batches, and ListRemoteMails and DidListRemoteMails call each
 * other until none is selected. Then the metas of the local mails are added to the shared context
 * and the entry becomes ready.
 */
#include "engine/care/mail_free_prepare.h"

#include <unordered_set>

#include "platform/base/log.h"

namespace qx {

void MailFreePrepare::Run(MailSpaceCallback done) {
  done_ = std::move(done);
  if (context_->mode == MailSpaceMode::kNone) return Finish(MailSpaceResult::kFailed);
  context_->mode == MailSpaceMode::kBackUpAndDelete ? ListRemoteMails() : CollectLocalMails();
}

void MailFreePrepare::ListRemoteMails() {
  constexpr size_t kMost = 50;
  std::vector<std::string> remote_ids;
  for (MailSpaceItem& item : entry_->items) {
    if (item.location != MailSpaceItem::kOnServer || item.state != MailSpaceItem::kSelected) continue;
    // Of 120 selected mails, 50, 50 and 20 are asked for; the fourth call finds none and goes on
    // to the local mails.
    if (remote_ids.size() == kMost) break;
    item.state = MailSpaceItem::kInProgress;
    remote_ids.push_back(item.remote_id);
  }
  if (remote_ids.empty()) return CollectLocalMails();
  List(remote_ids, weak_.Bind([this](const shared::ErrorPtr& error, const entity::MailMetas& mails) {
    DidListRemoteMails(error, mails);
  }));
}

void MailFreePrepare::DidListRemoteMails(const shared::ErrorPtr& error, const entity::MailMetas& mails) {
  std::unordered_set<std::string> here;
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

void MailFreePrepare::CollectLocalMails() {
  const auto reply = [this](const MailSizeUtil::Metas& metas) {
    context_->metas.insert(context_->metas.end(), metas.begin(), metas.end());
    entry_->state = MailboxSpaceEntry::kReady;
    Finish(MailSpaceResult::kDone);
  };
  // The span is one wider at both ends: for 100 to 200 it asks with 99 and 201.
  MailSizeUtil::GetMailboxMetasSize(context_->account.id, entry_->mailbox.Id, context_->after - 1, context_->before + 1,
                                    weak_.Bind(reply));
}

}  // namespace qx
