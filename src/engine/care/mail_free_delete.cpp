/*
 * Empties the mailboxes of a prepared context in two stages: the server's mails first, mailbox by
 * mailbox, then the rows here. The states in the shared context carry the progress. CloseEntry
 * marks what the server has deleted, and DeleteLocalMails reads these marks to decide which rows
 * may go. An error from the server ends the run with its mailbox still open, so another Start
 * takes it up there and passes over the closed ones.
 */
#include "engine/care/mail_free_delete.h"

#include <algorithm>
#include <optional>
#include <set>

#include "engine/server_ids/vanished_mails.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/server_ids.h"

namespace qx {
namespace {

// QX_DB. What the user has moved to another folder meanwhile stays there.
std::optional<std::vector<int64_t>> SelectUnmoved(int64_t account, const MailSizeUtil::Metas& metas) {
  storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(account);
  std::vector<int64_t> unmoved;
  for (const entity::MailSizeMetaPtr& meta : metas) {
    entity::MailMetas mail;  // none: deleted meanwhile
    // A failed read must not look like an empty answer: nullopt ends the flow with a failure,
    // while an empty list just means that no row is left to delete.
    if (!provider || !provider->GetMailMetasByIds({meta->LocalId}, &mail)) return std::nullopt;
    if (!mail.empty() && mail[0]->Mailbox == meta->Mailbox) unmoved.push_back(meta->LocalId);
  }
  return unmoved;
}

bool IsOnServer(const MailSpaceItem& item) {
  return item.location != MailSpaceItem::kHere && item.IsToFree();
}

std::vector<std::string> GetServerItems(const MailboxSpaceEntry& entry) {
  std::vector<std::string> remote_ids;
  for (const MailSpaceItem& item : entry.items) {
    if (IsOnServer(item)) remote_ids.push_back(item.remote_id);
  }
  return remote_ids;
}

// Its mails are still on the server.
bool IsOpen(const MailboxSpaceEntry& entry) {
  return entry.state == MailboxSpaceEntry::kMeasured || entry.state == MailboxSpaceEntry::kReady;
}

}  // namespace

void MailFreeDelete::Start(Progress progress, MailSpaceCallback done) {
  progress_ = std::move(progress);
  done_ = std::move(done);
  ReportProgress();
  DeleteNextMailbox();
}

void MailFreeDelete::DeleteNextMailbox() {
  const auto open = std::ranges::find_if(context_->entries, IsOpen);
  if (open == context_->entries.end()) return DeleteLocalMails();
  // The entry is held by its address until the server answers, so context_->entries must not grow
  // or shrink meanwhile.
  const auto did_delete = [this, entry = &*open](const shared::ErrorPtr& error) {
    if (error) {
      LOG(ERROR) << "Delete remote mails error " << entity::ToText(entry->mailbox) << ": " << error;
      return Finish(MailSpaceResult::kServerError);
    }
    // Closing comes first: DeleteNextMailbox takes the first open entry and would otherwise find
    // this one again.
    CloseEntry(entry);
    DeleteNextMailbox();
  };
  const std::vector<std::string> remote_ids = GetServerItems(*open);
  remote_ids.empty() ? did_delete(nullptr) : DeleteOnServer(*open, remote_ids, weak_.Bind(did_delete));
}

void MailFreeDelete::CloseEntry(MailboxSpaceEntry* entry) {
  for (MailSpaceItem& item : entry->items) {
    if (IsOnServer(item)) item.state = MailSpaceItem::kFreed;
  }
  entry->state = MailboxSpaceEntry::kServerDone;
  ReportProgress();
}

void MailFreeDelete::DeleteLocalMails() {
  // An id counts only together with its mailbox: when 7 was freed in one mailbox, a mail 7 in
  // another is not.
  std::set<std::pair<std::string, std::string>> freed;  // mailbox and id
  for (const MailboxSpaceEntry& entry : context_->entries) {
    for (const MailSpaceItem& item : entry.items) {
      if (item.state == MailSpaceItem::kFreed) freed.emplace(entry.mailbox.Id, item.remote_id);
    }
  }
  // What came after the measuring is still on the server, and the user has not been asked about it.
  MailSizeUtil::Metas metas = context_->metas;
  // A mail without a valid remote id passes, as there was nothing to delete on the server. One
  // with a valid id must be among the freed.
  std::erase_if(metas, [&](const entity::MailSizeMetaPtr& meta) {
    return storage::IsValidRemoteId(meta->RemoteId) && !freed.contains({meta->Mailbox, meta->RemoteId});
  });
  auto reply = weak_.Bind([this](const std::optional<std::vector<int64_t>>& mails) {
    if (mails) return RemoveLocalMails(*mails);
    LOG(ERROR) << "The mails to delete cannot be read.";
    Finish(MailSpaceResult::kFailed);
  });
  // The list is copied into the task, which runs on the database thread while the context stays
  // with the UI thread.
  const auto select = [account = context_->account.id, metas] { return SelectUnmoved(account, metas); };
  if (!shared::PostTaskForResult(shared::QX_DB, select, reply)) reply(std::nullopt);
}

void MailFreeDelete::RemoveLocalMails(const std::vector<int64_t>& mails) {
  RemoveMailsHere(context_->account.id, mails, weak_.Bind([this](const shared::ErrorPtr& error) {
    if (error) {
      LOG(ERROR) << "Delete local mails error " << error;
      return Finish(MailSpaceResult::kFailed);
    }
    // Items with a place on the server were marked in CloseEntry; those that are just here become
    // free with this step.
    for (MailboxSpaceEntry& entry : context_->entries) {
      for (MailSpaceItem& item : entry.items) {
        if (item.IsToFree() && item.location == MailSpaceItem::kHere) item.state = MailSpaceItem::kFreed;
      }
    }
    ReportProgress();
    // After a failure a mailbox may have been left out.
    const bool all = std::ranges::none_of(
        context_->entries, [](const MailboxSpaceEntry& entry) { return entry.state == MailboxSpaceEntry::kFailed; });
    Finish(all ? MailSpaceResult::kDone : MailSpaceResult::kFailed);
  }));
}

void MailFreeDelete::ReportProgress() const {
  uint64_t freed = 0, total = 0;
  for (const MailboxSpaceEntry& entry : context_->entries) {
    for (const MailSpaceItem& item : entry.items) {
      // Skipped items count on neither side: with 10 bytes freed, 20 still selected and 5 skipped,
      // this reports 10 of 30.
      if (item.state == MailSpaceItem::kSkipped) continue;
      total += item.size;
      if (item.state == MailSpaceItem::kFreed) freed += item.size;
    }
  }
  progress_(freed, total);
}

}  // namespace qx
