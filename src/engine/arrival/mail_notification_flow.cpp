#include "engine/arrival/mail_notification_flow.h"

#include <algorithm>

#include "engine/frame/flow_manager.h"
#include "engine/listing/list_mail_flow_scheduler.h"
#include "engine/listing/mail_list_service.h"
#include "model/lookup/listable_mailbox.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/log.h"
#include "protocol/base/error_meaning.h"

namespace qx {
namespace {

int GetRank(const entity::Mailbox& mailbox) {
  constexpr int kOrder[] = {entity::kInbox, entity::kSent, entity::kDrafts, entity::kUserFolder};
  const auto* const found = std::ranges::find(kOrder, mailbox.Type);
  return found == std::end(kOrder) ? 0 : static_cast<int>(found - kOrder) + 1;
}

entity::Mailboxes GetPushedMailboxes(int64_t account) {
  entity::Mailboxes mailboxes = cache::SelectMailboxes(account, {entity::kInbox, entity::kSent}, true);
  for (const entity::Mailbox& mailbox : cache::GetRemindMailboxes(account)) {
    if (mailbox.Type != entity::kInbox && mailbox.Type != entity::kSent) mailboxes.push_back(mailbox);
  }
  return mailboxes;
}

}  // namespace

entity::Mailboxes MailNotificationFlow::ChooseMailboxes(bool push, entity::Mailboxes mailboxes) const {
  if (mailboxes.empty()) {
    mailboxes = push ? GetPushedMailboxes(account_)
                     : cache::SelectMailboxes(
                           account_, {entity::kInbox, entity::kDrafts, entity::kSent, entity::kUserFolder}, true);
    if (mailboxes.empty()) LOG(WARNING) << "StartFetch: Won't notify any mailbox";
  }
  std::erase_if(mailboxes, [](const entity::Mailbox& mailbox) { return !CanListNewMails(mailbox); });
  std::ranges::stable_sort(mailboxes, {}, GetRank);
  return mailboxes;
}

void MailNotificationFlow::StartFetch(bool push, const entity::Mailboxes& mailboxes) {
  LOG(INFO) << "StartFetch: AccountId=" << account_;
  push_ = push;
  for (entity::Mailbox& mailbox : ChooseMailboxes(push, mailboxes)) queue_.push_back(std::move(mailbox));
  FetchNext();
}

void MailNotificationFlow::AddPush(const entity::Mailboxes& mailboxes) {
  push_ = true;
  const entity::Mailboxes pushed = ChooseMailboxes(true, mailboxes);
  std::erase_if(queue_, [&](const entity::Mailbox& waiting) {
    return std::ranges::find(pushed, waiting.Id, &entity::Mailbox::Id) != pushed.end();
  });
  queue_.insert(queue_.begin(), pushed.begin(), pushed.end());
}

void MailNotificationFlow::FetchNext() {
  if (queue_.empty()) return Finish();
  const entity::Mailbox mailbox = std::move(queue_.front());
  queue_.pop_front();
  // A listing that runs may have looked before the mail came. Then one of our own follows it.
  const bool is_late = push_ && FlowManager::GetInstance()->Get<ListMailFlowScheduler>()->IsListingNew(mailbox);
  ListNewMails(mailbox, {}, 0, push_ ? 2 : 1,
               weak_.Bind([=, this](const shared::ErrorPtr& error, const entity::MailMetas&, const ListMailResult&) {
                 if (is_late && !error) queue_.push_front(mailbox);
                 DidListMailbox(mailbox, error);
               }));
}

void MailNotificationFlow::DidListMailbox(const entity::Mailbox& mailbox, const shared::ErrorPtr& error) {
  if (mail::IsSignInError(error)) {
    LOG(WARNING) << mailbox << " Abort.";
    return Finish();
  }
  FetchNext();
}

void MailNotificationFlow::Finish() {
  if (completed()) return;
  LOG(INFO) << "Finish: AccountId=" << account_;
  Complete();
}

void MailNotificationFlowScheduler::StartFetch(int64_t account, bool push, const entity::Mailboxes& mailboxes) {
  if (MailNotificationFlow* const running = flows_.Find(account)) {
    LOG(INFO) << "StartFetch: Already running, account_id=" << account;
    if (push) running->AddPush(mailboxes);
    return;
  }
  flows_.Add(account, std::make_shared<MailNotificationFlow>(account))->StartFetch(push, mailboxes);
}

}  // namespace qx
