/*
 * Runs the freeing of old mails as a chain of steps that come back to GoOn, which picks the next
 * one from the states of the entries in context_. Mailboxes are measured one after another, then
 * the totals are reported; once Execute was called, the measured ones are prepared and the mails
 * freed. Prepare and Execute store their callbacks and start the chain if it stands still; a
 * running chain finds them when it gets there.
 */
#include "engine/care/mail_space_manager.h"

#include <algorithm>

#include "engine/care/mail_backup_manager.h"
#include "engine/frame/mail_server.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/mail/server_ids.h"

namespace qx {

MailSpaceManager::MailSpaceManager(const entity::AccountKey& account, const entity::Mailboxes& mailboxes, int64_t after,
                                   int64_t before)
    : context_{.account = account, .after = after, .before = before} {
  for (const entity::Mailbox& mailbox : mailboxes) context_.entries.push_back({.mailbox = mailbox});
  MailBackupManager::GetInstance()->Suspend(account);
}

MailSpaceManager::~MailSpaceManager() {
  MailBackupManager::GetInstance()->Resume(context_.account);
}

void MailSpaceManager::Prepare(Prepared prepared) {
  prepared_ = std::move(prepared);
  if (!running_) GoOn();
}

int MailSpaceManager::CountMails(MailSpaceMode mode) const {
  int count = 0;
  for (const MailboxSpaceEntry& entry : context_.entries) {
    count += static_cast<int>(std::ranges::count_if(entry.items, [mode](const MailSpaceItem& item) {
      // A mail that is only here takes no room on the server, so kBackUpAndDelete has nothing to
      // free; kDelete counts it too.
      return item.Counts() && (mode == MailSpaceMode::kDelete || item.location != MailSpaceItem::kHere);
    }));
  }
  return count;
}

void MailSpaceManager::Execute(MailSpaceMode mode, MailFreeDelete::Progress progress, MailSpaceCallback executed) {
  context_.mode = mode;
  progress_ = std::move(progress);
  executed_ = std::move(executed);
  if (!running_) GoOn();
}

MailboxSpaceEntry* MailSpaceManager::FindEntry(MailboxSpaceEntry::State state) {
  const auto found = std::ranges::find(context_.entries, state, &MailboxSpaceEntry::state);
  return found == context_.entries.end() ? nullptr : &*found;
}

void MailSpaceManager::GoOn() {
  running_ = true;
  // A getter has to move its entry out of kNotMeasured before it answers kDone, or this would find
  // the same entry again and again.
  if (MailboxSpaceEntry* entry = FindEntry(MailboxSpaceEntry::kNotMeasured)) return Measure(entry);
  if (prepared_) ReportPrepared(MailSpaceResult::kDone);
  // Cleared before the posted report runs, so an Execute called from there starts the chain again.
  if (!executed_) return void(running_ = false);
  if (MailboxSpaceEntry* entry = FindEntry(MailboxSpaceEntry::kMeasured)) return PrepareEntry(entry);
  if (context_.mode == MailSpaceMode::kNone) return ReportExecuted(MailSpaceResult::kFailed);
  context_.mode == MailSpaceMode::kBackUpAndDelete ? BackUpAndDelete() : Delete();
}

void MailSpaceManager::Measure(MailboxSpaceEntry* entry) {
  LOG(INFO) << "Prepare size start " << entity::ToText(entry->mailbox);
  // From the second mailbox on this runs inside the callback of the previous getter and may
  // destroy it. Finish has taken the callback out of the getter before calling it, so the callback
  // outlives that.
  getter_ = MailboxSpaceGetter::Create(&context_, entry);
  getter_->Run(weak_.Bind([this](MailSpaceResult result) {
    if (result == MailSpaceResult::kDone) return GoOn();
    running_ = false;
    if (prepared_) ReportPrepared(result);
    if (executed_) ReportExecuted(result);
  }));
}

void MailSpaceManager::PrepareEntry(MailboxSpaceEntry* entry) {
  LOG(INFO) << "Prepare metas start " << entity::ToText(entry->mailbox);
  auto made = MailServer::Of(context_.account.kind)->MakeFreePrepare(&context_, entry);
  if (!made.flow) return ReportExecuted(MailSpaceResult::kFailed);
  preparer_ = std::move(made.flow);
  preparer_->Run(weak_.Bind(
      [this](MailSpaceResult result) { result == MailSpaceResult::kDone ? GoOn() : ReportExecuted(result); }));
}

void MailSpaceManager::BackUpAndDelete() {
  // Kept from an earlier Execute that failed: it goes on with the next mail instead of starting
  // over.
  if (flow_) return flow_->FreeNext();
  flow_ = MailServer::Of(context_.account.kind)->MakeFreeFlow(context_.account).flow;
  if (!flow_) return ReportExecuted(MailSpaceResult::kFailed);
  std::vector<entity::MailSizeMetaPtr> mails;
  std::ranges::copy_if(context_.metas, std::back_inserter(mails),
                       [](const auto& mail) { return storage::IsValidRemoteId(mail->RemoteId); });
  // Looks up progress_ at the time of the call, because Start happens once and a later Execute
  // brings a new callback.
  const auto progress = [this](uint64_t freed, uint64_t total) { progress_(freed, total); };
  flow_->Start(mails, progress, [this](const shared::ErrorPtr& error) {
    LOG(INFO) << "Execute backup and delete mails finish " << error;
    // A server error wins; without one, a single entry in kFailed makes the whole result kFailed,
    // although the flow has ended well.
    const bool left_out = FindEntry(MailboxSpaceEntry::kFailed);
    ReportExecuted(error      ? MailSpaceResult::kServerError
                   : left_out ? MailSpaceResult::kFailed
                              : MailSpaceResult::kDone);
  });
}

void MailSpaceManager::Delete() {
  if (!deleter_) deleter_ = MailServer::Of(context_.account.kind)->MakeFreeDelete(&context_).flow;
  if (!deleter_) return ReportExecuted(MailSpaceResult::kFailed);
  deleter_->Start(progress_, [this](MailSpaceResult result) { ReportExecuted(result); });
}

void MailSpaceManager::ReportPrepared(MailSpaceResult result) {
  // With counted mails of 100 bytes kHere, 200 kOnBoth and 300 kOnServer, total is 600 and server
  // 500. After a failed measuring these are the sums of what was listed so far.
  uint64_t total = 0, server = 0;
  for (const MailboxSpaceEntry& entry : context_.entries) {
    for (const MailSpaceItem& item : entry.items) {
      if (!item.Counts()) continue;
      total += item.size;
      if (item.location != MailSpaceItem::kHere) server += item.size;
    }
  }
  LOG(INFO) << "Prepare result " << static_cast<int>(result);
  // A task of its own: the caller may end the manager, or ask for more.
  shared::PostTaskToMain(weak_.Bind(
      [prepared = std::exchange(prepared_, nullptr), result, total, server] { prepared(result, total, server); }));
}

void MailSpaceManager::ReportExecuted(MailSpaceResult result) {
  LOG(INFO) << "Execute result " << static_cast<int>(result);
  // Comes before the report, as its receiver may call Execute again.
  running_ = false;
  shared::PostTaskToMain(weak_.Bind([executed = std::exchange(executed_, nullptr), result] { executed(result); }));
}

}  // namespace qx
