/*
 * Measures one mailbox into its entry. Run hands an unmeasured entry to DoRun; another goes
 * straight to AddLocalMails, whose answer from the store adds the local items and ends the run.
 */
#include "engine/care/mailbox_space_getter.h"

#include <algorithm>

#include "engine/frame/mail_server.h"
#include "storage/mail/server_ids.h"

namespace qx {

std::shared_ptr<MailboxSpaceGetter> MailboxSpaceGetter::Create(MailSpaceContext* context, MailboxSpaceEntry* entry) {
  auto made = MailServer::Of(context->account.kind)->MakeSpaceGetter(context, entry);
  return made.flow ? std::move(made.flow) : std::make_shared<DefaultMailboxSpaceGetter>(context, entry);
}

void MailboxSpaceGetter::Run(MailSpaceCallback done) {
  done_ = std::move(done);
  entry_->state == MailboxSpaceEntry::kNotMeasured ? DoRun() : AddLocalMails();
}

// The store leaves out what came exactly at a bound.
void MailboxSpaceGetter::AddLocalMails() {
  // With after 1000 and before 2000 it asks for 999 to 2001, and so gets mails of 1000 and 2000 as
  // well.
  MailSizeUtil::GetMailboxMetasSize(context_->account.id, entry_->mailbox.Id, context_->after - 1, context_->before + 1,
                                    weak_.Bind([this](const MailSizeUtil::Metas& metas) { DidReadLocalMails(metas); }));
}

void MailboxSpaceGetter::DidReadLocalMails(const MailSizeUtil::Metas& metas) {
  const bool listed = IsServerListed();
  // Without a server list the stored mails are what the run will free, so they are gathered here.
  // With one, mails that have a remote id are skipped below, since they would count twice.
  if (!listed) context_->metas.insert(context_->metas.end(), metas.begin(), metas.end());
  for (const entity::MailSizeMetaPtr& meta : metas) {
    const bool on_server = storage::IsValidRemoteId(meta->RemoteId);
    if (listed && on_server) continue;
    // A negative size counts as 0; cast to unsigned, -1 would become 18446744073709551615.
    entry_->items.push_back({.remote_id = meta->RemoteId,
                             .size = static_cast<uint64_t>(std::max<int64_t>(meta->Size, 0)),
                             .location = on_server ? MailSpaceItem::kOnBoth : MailSpaceItem::kHere,
                             .state = MailSpaceItem::kReadyToFree});
  }
  Finish(MailSpaceResult::kDone);
}

void DefaultMailboxSpaceGetter::DoRun() {
  // Set before the manager looks again, so that it doesn't measure this entry twice. kReady also
  // skips PrepareEntry, which is for kMeasured.
  entry_->state = MailboxSpaceEntry::kReady;
  AddLocalMails();
}

}  // namespace qx
