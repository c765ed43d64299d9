#include "engine/arrival/mail_notification_flow.h"

#include <algorithm>

#include "engine/arrival/unwanted_folders.h"
#include "engine/downlink/downlink_service.h"
#include "engine/folders/folder_service.h"
#include "engine/frame/flow_manager.h"
#include "engine/frame/mail_server.h"
#include "engine/uplink/sync_uplink_loop_scheduler.h"
#include "model/cache/accounts.h"
#include "model/lookup/listable_mailbox.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/log.h"
#include "protocol/base/error_meaning.h"
#include "shared/thread_manager.h"
#include "storage/base/disk_error.h"

namespace qx {
namespace {

int GetRank(const entity::Mailbox& mailbox) {
  constexpr int kOrder[] = {entity::kInbox, entity::kSent, entity::kDrafts, entity::kUserFolder};
  return static_cast<int>(std::ranges::find(kOrder, mailbox.Type) - std::begin(kOrder));
}

// The server tells of the inbox, or there is none but it.
entity::Mailboxes GetPushedMailboxes(int64_t account) {
  return cache::SelectMailboxes(account, {entity::kInbox}, true);
}

void KeepListable(entity::Mailboxes* mailboxes) {
  std::erase_if(*mailboxes,
                [](const entity::Mailbox& mailbox) { return !mailbox.Selectable || !CanListNewMails(mailbox); });
  std::ranges::stable_sort(*mailboxes, {}, GetRank);
}

}  // namespace

void MailNotificationFlow::StartFetch(bool push, entity::Mailboxes mailboxes) {
  if (mailboxes.empty()) look_ = std::max(look_, push ? kWhereItCostsNothing : kEverywhere);
  if (push && mailboxes.empty()) mailboxes = GetPushedMailboxes(account_);
  KeepListable(&mailboxes);
  push_ |= push;
  std::erase_if(queue_, [&](const entity::Mailbox& waiting) {
    return std::ranges::find(mailboxes, waiting.Id, &entity::Mailbox::Id) != mailboxes.end();
  });
  queue_.insert(push ? queue_.begin() : queue_.end(), mailboxes.begin(), mailboxes.end());
  Next();
}

// A mailbox may answer at once, and there may be thousands.
void MailNotificationFlow::Next() {
  if (std::exchange(starting_, true)) return;
  while (StartNext()) {
  }
  starting_ = false;
  if (!looking_ && !completed() && queue_.empty() && stepping_.empty()) GoFurther();
}

bool MailNotificationFlow::StartNext() {
  if (looking_ || completed()) return false;
  const auto next =
      std::ranges::find_if(queue_, [this](const entity::Mailbox& each) { return !stepping_.contains(each.Id); });
  if (next == queue_.end() || (!stepping_.empty() && stepping_.size() >= CountAtOnce())) return false;
  const entity::Mailbox mailbox = std::move(*next);
  queue_.erase(next);
  stepping_.insert(mailbox.Id);
  BringIntoStep(mailbox, push_ ? 2 : 1,
                weak_.Bind([this, mailbox](const shared::ErrorPtr& error) { DidBringIntoStep(mailbox, error); }));
  return true;
}

size_t MailNotificationFlow::CountAtOnce() const {
  const cache::AccountMetaPtr account = cache::GetAccountMeta(account_);
  return account ? MailServer::Of(account->type)->CountMailboxesAtOnce(account_) : 1;
}

void MailNotificationFlow::DidBringIntoStep(const entity::Mailbox& mailbox, const shared::ErrorPtr& error) {
  DidHear(error);
  if (storage::IsDiskAtFault(error)) {
    FlowManager::GetInstance()->Get<MailNotificationFlowScheduler>()->FetchLater(mailbox);
  }
  stepping_.erase(mailbox.Id);
  if (!mail::IsSignInError(error)) return Next();
  LOG(WARNING) << mailbox << " Abort.";
  Finish();
}

void MailNotificationFlow::GoFurther() {
  const Look look = std::exchange(look_, kNone);
  if (look != kNone) return LookForChanges(look == kEverywhere);
  const auto did_sync = [](int64_t account, const entity::Mailboxes&, const shared::ErrorPtr& error) {
    if (!error) DeleteUnwantedFolders(account);
  };
  if (looked_everywhere_) SyncFolders(account_, 1, did_sync);
  Finish();
}

void MailNotificationFlow::DidHear(const shared::ErrorPtr& error) const {
  if (!error) FlowManager::GetInstance()->Get<SyncUplinkLoopScheduler>()->OnServerReached(account_);
}

void MailNotificationFlow::LookForChanges(bool everywhere) {
  const cache::AccountMetaPtr account = cache::GetAccountMeta(account_);
  if (!account) return Finish();
  entity::Mailboxes mailboxes = cache::GetMailboxes(account_);
  KeepListable(&mailboxes);
  looking_ = true;
  MailServer::Of(account->type)
      ->FindChangedFolders(mailboxes, everywhere, 1,
                           weak_.Bind([=, this](const shared::ErrorPtr& error, const entity::Mailboxes& changed) {
                             DidLookForChanges(everywhere, error, changed);
                           }));
}

void MailNotificationFlow::DidLookForChanges(bool everywhere, const shared::ErrorPtr& error,
                                             const entity::Mailboxes& changed) {
  looking_ = false;
  DidHear(error);
  if (error) return Finish();
  looked_everywhere_ |= everywhere;
  push_ = false;
  std::set<std::string> waiting;
  for (const entity::Mailbox& mailbox : queue_) waiting.insert(mailbox.Id);
  for (const entity::Mailbox& mailbox : changed) {
    if (waiting.insert(mailbox.Id).second) queue_.push_back(mailbox);
  }
  Next();
}

void MailNotificationFlow::Finish() {
  if (completed()) return;
  LOG(INFO) << "Finish: AccountId=" << account_;
  Complete();
}

void MailNotificationFlowScheduler::StartFetch(int64_t account, bool push, const entity::Mailboxes& mailboxes) {
  LOG(INFO) << "StartFetch: AccountId=" << account;
  MailNotificationFlow* flow = flows_.Find(account);
  if (!flow) flow = flows_.Add(account, std::make_shared<MailNotificationFlow>(account));
  flow->StartFetch(push, mailboxes);
}

// Each poll fails, too, while the disk is full, and must not begin a further row of attempts.
void MailNotificationFlowScheduler::FetchLater(const entity::Mailbox& mailbox) {
  constexpr int64_t kPauseMs = 30'000;
  if (!resting_.insert(mailbox).second) return;
  const auto fetch = [this, mailbox] {
    resting_.erase(mailbox);
    if (cache::GetAccountMeta(mailbox.account_id)) StartFetch(mailbox.account_id, false, {mailbox});
  };
  shared::PostDelayedTask(shared::QX_MAIN, weak_.Bind(fetch), kPauseMs);
}

}  // namespace qx
