/*
 * Measures what a mailbox holds on an IMAP server: lists all UIDs, fetches dates and sizes in
 * batches, compares the UIDs with those stored here, and hands over to AddLocalMails. The steps
 * share entry_, whose items go from listed to measuring and then to selected or skipped, and whose
 * uid_validity ties the fetches to the listing. When the store has another UIDVALIDITY, the
 * mailbox is bound anew and all starts over, once. Each failure ends in Finish.
 */
#include "engine/imap/mailbox_space_getter_imap.h"

#include <map>

#include "engine/frame/flow_manager.h"
#include "engine/imap/rebind_mailbox_flow.h"
#include "model/lookup/session_info.h"
#include "platform/base/log.h"
#include "protocol/base/operation_manager.h"
#include "shared/thread_manager.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/server_ids.h"

namespace qx {
namespace {

constexpr int kPriority = 2;

}  // namespace

// The folder is set with the UIDVALIDITY of the entry, which is 0 for the search and the listed
// one for the fetches of dates.
template <class Operation>
std::shared_ptr<Operation> IMAPMailboxSpaceGetter::MakeOperation() {
  if (const mail::SessionInfoPtr info = CreateReceivingSessionInfo(context_->account.id)) {
    auto operation = std::make_shared<Operation>(info, kPriority);
    operation->SetFolder(entry_->mailbox.Id, entry_->uid_validity);
    return operation;
  }
  LOG(ERROR) << "Error config " << entity::ToText(entry_->mailbox);
  entry_->state = MailboxSpaceEntry::kFailed;
  Finish(MailSpaceResult::kFailed);
  return nullptr;
}

void IMAPMailboxSpaceGetter::GetRemoteUIDs() {
  // This runs a second time after a rebind. Items of the first pass would stand beside the new
  // ones, and the old UIDVALIDITY would be asked for again.
  entry_->uid_validity = 0;
  entry_->items.clear();
  const auto operation = MakeOperation<mail::IMAPSearchOperation>();
  if (!operation) return;
  operation->SetExpression({.uids = shared::IndexSet::CreateWithRange(shared::MakeFullRange())});
  operation->SetCallback(weak_.Bind([this](const shared::ErrorPtr& error, const mail::UidResult& found) {
    if (error) {
      LOG(ERROR) << "Get remote uids error " << entity::ToText(entry_->mailbox) << ": " << error;
      return Finish(MailSpaceResult::kServerError);
    }
    entry_->uid_validity = found.uid_validity;
    for (shared::IndexSetIterator uid(found.uids); uid.Next();) {
      entry_->items.push_back({.remote_id = std::to_string(uid.value())});
    }
    FetchInternalDate();
  }));
  mail::GetIMAPOperationManager()->Add(operation);
}

void IMAPMailboxSpaceGetter::FetchInternalDate() {
  constexpr int kMost = 1000;
  shared::IndexSet uids;
  int count = 0;
  for (MailSpaceItem& item : entry_->items) {
    if (item.state != MailSpaceItem::kListed || count == kMost) continue;
    item.state = MailSpaceItem::kMeasuring;
    uids.AddIndex(storage::ParseUid(item.remote_id));
    ++count;
  }
  // With 2500 listed items the rounds take 1000, 1000 and 500; the fourth finds none and goes on
  // to the stored ids. An empty mailbox gets there at once.
  if (count == 0) return GetExistRemoteUIDs();
  const auto operation = MakeOperation<mail::IMAPFetchInternalDatesOperation>();
  if (!operation) return;
  operation->SetIndexes(uids);
  operation->SetCallback(weak_.Bind([this](const shared::ErrorPtr& error, const mail::DatesResult& dates) {
    if (!error) return DidFetchInternalDate(dates);
    LOG(ERROR) << "Get remote uids error " << entity::ToText(entry_->mailbox) << ": " << error;
    Finish(MailSpaceResult::kServerError);
  }));
  mail::GetIMAPOperationManager()->Add(operation);
}

// A message of which the server told nothing may be of any date: it is left alone.
void IMAPMailboxSpaceGetter::DidFetchInternalDate(const mail::DatesResult& dates) {
  std::map<std::string, mail::DatesResult::Entry> by_uid;
  for (const mail::DatesResult::Entry& entry : dates.entries) by_uid[std::to_string(entry.uid)] = entry;
  for (MailSpaceItem& item : entry_->items) {
    if (item.state != MailSpaceItem::kMeasuring) continue;
    const auto found = by_uid.find(item.remote_id);
    // Skipped is set first and selected only at the end, so an item without an entry, or with a
    // date of 0 or less, stays skipped. No item is left measuring or taken twice, which is why the
    // rounds come to an end.
    item.state = MailSpaceItem::kSkipped;
    if (found == by_uid.end() || found->second.internal_date <= 0) continue;
    item.received = found->second.internal_date;
    item.size = found->second.size;
    const bool in_period = item.received >= context_->after && item.received <= context_->before;
    if (in_period) item.state = MailSpaceItem::kSelected;
  }
  FetchInternalDate();
}

void IMAPMailboxSpaceGetter::GetExistRemoteUIDs() {
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [mailbox = entry_->mailbox] { return ReadLocalIds(mailbox); },
      weak_.Bind([this](const LocalIds& local) { DidReadLocalIds(local); }));
  if (!posted) DidReadLocalIds({});
}

IMAPMailboxSpaceGetter::LocalIds IMAPMailboxSpaceGetter::ReadLocalIds(const entity::Mailbox& mailbox) {
  storage::MailMetaProvider* const mails = storage::GetMailMetaProvider(mailbox.account_id);
  LocalIds local;
  // Both reads must succeed: ids without the UIDVALIDITY they belong to could not be compared with
  // those of the server.
  local.read = mails && mails->GetRemoteIdsOfMailbox(mailbox.Id, &local.remote_ids) &&
               storage::GetMailboxProvider(mailbox.account_id)->GetUidValidity(mailbox.Id, &local.uid_validity);
  return local;
}

void IMAPMailboxSpaceGetter::DidReadLocalIds(const LocalIds& local) {
  if (!local.read) return Finish(MailSpaceResult::kFailed);
  // The mailbox was never listed, or the server has rebuilt it: the stored ids name other messages.
  if (local.uid_validity != entry_->uid_validity) {
    // The first mismatch sets rebound_ and rebinds; a second one ends in a server error. Otherwise
    // a server whose value changes with each listing would keep this going round forever.
    if (std::exchange(rebound_, true)) return Finish(MailSpaceResult::kServerError);
    const auto reply = weak_.Bind(
        [this](const shared::ErrorPtr& error) { error ? Finish(MailSpaceResult::kServerError) : GetRemoteUIDs(); });
    return FlowManager::GetInstance()->Get<RebindMailboxFlowScheduler>()->Run(entry_->mailbox, kPriority, reply);
  }
  for (MailSpaceItem& item : entry_->items) {
    if (local.remote_ids.contains(item.remote_id)) item.location = MailSpaceItem::kOnBoth;
  }
  entry_->state = MailboxSpaceEntry::kMeasured;
  AddLocalMails();
}

}  // namespace qx
