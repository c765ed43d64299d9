#include "engine/listing/new_mail_notifier.h"

#include "engine/people/promotion_filter.h"
#include "entity/account_traits.h"
#include "model/lookup/mail_util.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/mailbox_util.h"
#include "model/settings/config_service_manager.h"
#include "model/settings/sys_setting.h"
#include "platform/base/time.h"
#include "shared/thread_manager.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/mail_meta_provider.h"

namespace qx {
namespace {

using Observer = notify::MailNotification::Observer;

notify::MailNotification* GetObservers() {
  return notify::MailNotification::GetList();
}

entity::MailMetas SelectUnread(const entity::MailMetas& mails) {
  entity::MailMetas unread;
  std::ranges::copy_if(mails, std::back_inserter(unread), [](const auto& mail) { return mail->Unread; });
  return unread;
}

// Advertising in the inbox is shown in an entry of its own, and does not interrupt the user.
entity::MailMetas LeaveOutPromotion(int64_t account, entity::MailMetas mails) {
  const bool aggregates = config::GetSysSetting().AggregationPromotion;
  const std::string inbox = cache::GetMailboxByType(account, entity::kInbox).Id;
  std::erase_if(mails, [&](const auto& mail) {
    return aggregates && mail->Mailbox == inbox && PromotionFilter::GetInstance()->CheckMail(mail);
  });
  return mails;
}

// The newest of these mailboxes, up to `before` (ms). QX_DB.
int64_t ReadNewestDate(int64_t account, const std::vector<std::string>& mailboxes, int64_t before) {
  constexpr int64_t kDay = 86'400'000;  // none is there, and no zone is further ahead than that
  storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(account);
  int64_t newest = 0;
  for (const std::string& mailbox : mailboxes) {
    entity::MailMetas mails;
    if (!provider || !provider->GetMailsOfMailbox(mailbox, before, 1, 0, &mails)) return before;
    if (!mails.empty()) newest = std::max(newest, mails.front()->ReceivedDate);
  }
  return newest > 0 ? newest : before - kDay;
}

}  // namespace

bool NewMailNotifier::Stamp::IsBefore(const entity::MailMeta& mail) const {
  return mail.ReceivedDate > date || (mail.ReceivedDate == date && of_a_mail);
}

// One mail with a date in the future must not silence all that come until then.
void NewMailNotifier::Stamp::Raise(const entity::MailMeta& mail) {
  constexpr int64_t kClocksDiffer = 60'000;  // ms
  if (mail.ReceivedDate <= date || mail.ReceivedDate > platform::NowMs() + kClocksDiffer) return;
  *this = {mail.ReceivedDate, true};
}

NewMailNotifier::NewMailNotifier() {
  account_events_.OnAccountAdded = [this](const entity::AccountMeta& account) {
    added_after_[account.id] = platform::NowMs() - platform::ProcessStartMs();
  };
  account_events_.OnAccountRemoved = [this](const entity::AccountMeta& account) { DidRemoveAccount(account.id); };
}

void NewMailNotifier::DidRemoveAccount(int64_t account) {
  std::erase_if(stamps_, [&](const auto& entry) { return entry.first.account_id == account; });
  std::erase_if(news_, [&](const entity::MailKey& mail) { return mail.account_id == account; });
}

NewMailNotifier::Stamp NewMailNotifier::FindStamp(const MailboxKey& mailbox) const {
  if (const auto found = stamps_.find(mailbox); found != stamps_.end()) return found->second;
  const auto added = added_after_.find(mailbox.account_id);
  const int64_t known_since = platform::ProcessStartMs() + (added == added_after_.end() ? 0 : added->second);
  return {known_since / 1000 * 1000};
}

void NewMailNotifier::OnMailsListed(const entity::Mailbox& listed, const entity::MailMetas& mails,
                                    const ListingFacts& facts) {
  if (mails.empty()) return;
  Groups all;
  for (const entity::MailMetaPtr& mail : mails) all[mail->Mailbox].push_back(mail);
  Announce(listed, SelectNews(listed, mails, facts.picked));
  if (!facts.told) {
    for (const auto& [mailbox, group] : all) {
      GetObservers()->Notify(&Observer::OnMailsUpdated, listed.account_id, group, facts.conversations);
    }
  }
  PrefetchContents(listed, mails);
}

// A mail of another folder that comes here later is older than the newest of the inbox, and no news.
void NewMailNotifier::DidListAllNew(const entity::Mailbox& listed) {
  const int64_t known = GetStamp(listed);
  if (storage::IsStarredMailbox(listed.Id) || (HasStamp(listed) && known <= platform::NowMs())) return;
  const std::string inbox = cache::GetMailboxByType(listed.account_id, entity::kInbox).Id;
  const auto read = [=, account = listed.account_id, id = listed.Id] {
    return ReadNewestDate(account, {id, inbox}, known);
  };
  shared::PostTaskForResult(shared::QX_DB, read, weak_.Bind([=, this, mailbox = MailboxKey(listed)](int64_t newest) {
    if (newest < known && GetStamp(mailbox) == known) SetStamp(mailbox, newest);  // else one was announced meanwhile
  }));
}

// Each mail is to be found by its text, and read without a connection. The user will open one of the newest first.
void NewMailNotifier::PrefetchContents(const entity::Mailbox& listed, entity::MailMetas mails) const {
  const entity::AccountTraits& traits = entity::TraitsOf(listed.account_kind);
  if (traits.lists_whole_mails || !prefetch_) return;
  // One that a rule moves comes with the listing of its new mailbox.
  const bool any_mailbox = storage::IsStarredMailbox(listed.Id) || traits.keeps_ids;
  std::erase_if(mails, [&](const entity::MailMetaPtr& mail) {
    return mail->Summary || !mail->BelongsToServer() || (!any_mailbox && mail->Mailbox != listed.Id);
  });
  MailUtil::SortMailsByDate(&mails, true);
  if (!mails.empty()) prefetch_(mails);
}

NewMailNotifier::Groups NewMailNotifier::SelectNews(const entity::Mailbox& listed, const entity::MailMetas& mails,
                                                    bool picked) {
  const bool starred = storage::IsStarredMailbox(listed.Id);
  const Stamp of_listed = FindStamp(listed);
  Stamp newest = of_listed;
  Groups news;
  for (const entity::MailMetaPtr& mail : mails) {
    const bool is_new = FindStamp({listed.account_id, mail->Mailbox}).IsBefore(*mail);
    if (is_new && (!starred || of_listed.IsBefore(*mail)) && news_.insert(mail->key()).second) {
      news[mail->Mailbox].push_back(mail);
    }
    if (!picked) newest.Raise(*mail);
  }
  // A date of this clock is not kept: it moves with the clock when that is set right.
  if (newest.date != of_listed.date || stamps_.contains(listed)) stamps_[listed] = newest;
  if (!entity::TraitsOf(listed.account_kind).keeps_folders) {  // no other one is listed
    for (const auto& [mailbox, group] : news) stamps_[{listed.account_id, mailbox}] = newest;
  }
  return news;
}

void NewMailNotifier::Announce(const entity::Mailbox& listed, const Groups& news) {
  entity::MailMetas reminded;
  for (const auto& [id, mails] : news) {
    const entity::Mailbox mailbox = cache::GetMailboxById(listed.account_id, id);
    if (mailbox.Id.empty()) continue;
    if (windows_.show_tip) windows_.show_tip(mailbox, SelectUnread(mails));
    if (MailboxUtil::IsRemindEnabled(mailbox)) reminded.insert(reminded.end(), mails.begin(), mails.end());
    GetObservers()->Notify(&Observer::OnNewMails, mailbox, mails);
  }
  // Also for mails that a rule has moved: the listing of their new mailbox will not call them news again.
  if (!reminded.empty() && windows_.announce) {
    const entity::MailMetas unread = SelectUnread(LeaveOutPromotion(listed.account_id, reminded));
    if (!unread.empty()) windows_.announce(listed.account_id, unread);
  }
}

bool HasNotifiedStamp(int64_t account, const std::string& mailbox) {
  return NewMailNotifier::GetInstance()->HasStamp({account, mailbox});
}

int64_t GetNotifiedStamp(int64_t account, const std::string& mailbox) {
  return NewMailNotifier::GetInstance()->GetStamp({account, mailbox});
}

void SetNotifiedStamp(int64_t account, const std::string& mailbox, int64_t stamp) {
  NewMailNotifier::GetInstance()->SetStamp({account, mailbox}, stamp);
}

}  // namespace qx
