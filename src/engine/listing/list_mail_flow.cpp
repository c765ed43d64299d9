/*
 * Runs one listing for a mailbox and spreads its outcome. ListNew and ListOld both go through
 * List, which queues the callback and starts DoList on the first call only. The protocol's part
 * ends in InvokeCallback, directly or by way of FinishWithError. There the notifier, the contacts
 * and the unread counts hear of the stored mails first, and then a filtered selection is posted to
 * each queued callback.
 */
#include "engine/listing/list_mail_flow.h"

#include <algorithm>

#include "engine/contacts/local_contacts_flow.h"
#include "entity/account_traits.h"
#include "model/cache/accounts.h"
#include "model/lookup/mail_util.h"
#include "model/lookup/mailbox_util.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"

namespace qx {
namespace {

bool IsAddress(const std::string& user) {
  const size_t at = user.find('@');
  return at != std::string::npos && user.find('.', at) != std::string::npos;
}

std::string FindUserAddress(int64_t account_id) {
  const cache::AccountInfoPtr account = cache::GetAccount(account_id);
  if (!account) return {};
  const std::string user = account->config.GetUserName();
  const bool is_own = !entity::TraitsOf(account->meta.type).shares_login;
  return is_own && IsAddress(user) ? user : account->meta.email;
}

// "account=7, mailbox=INBOX"
std::string Describe(const entity::Mailbox& mailbox) {
  return "account=" + std::to_string(mailbox.account_id) + ", mailbox=" + mailbox.Id;
}

}  // namespace

ListMailFlow::ListMailFlow(const entity::Mailbox& mailbox)
    : mailbox_(mailbox), user_address_(FindUserAddress(mailbox.account_id)) {}

void ListMailFlow::ListNew(const ListMailOptions& options, int filter, ListMailCallback callback) {
  List(true, options, filter, std::move(callback));
}

void ListMailFlow::ListOld(const ListMailOptions& options, int filter, ListMailCallback callback) {
  List(false, options, filter, std::move(callback));
}

void ListMailFlow::List(bool list_new, const ListMailOptions& options, int filter, ListMailCallback callback) {
  const std::string_view name = list_new ? "ListNew: " : "ListOld: ";
  // Queued before the running check, so that a later caller joins the current listing; its options
  // and filter are not looked at. It also lets a DoList that ends at once find its callback.
  if (callback) callbacks_.push_back(std::move(callback));
  if (std::exchange(running_, true)) {
    LOG(INFO) << name << Describe(mailbox_) << ", already running";
    return;
  }
  LOG(INFO) << name << Describe(mailbox_) << ", limit=" << options.limit;
  list_new_ = list_new;
  DoList(options, filter);
}

void ListMailFlow::InvokeCallback(const shared::ErrorPtr& error, const entity::MailMetas& mails, bool has_more) {
  if (error) {
    LOG(ERROR) << "Listed: " << Describe(mailbox_) << ", error=" << error;
  } else {
    LOG(INFO) << "Listed: " << Describe(mailbox_) << ", count=" << mails.size();
  }
  TellListed(mailbox_, mails, GetFacts());  // before the answers: who hears of the mails may ask for this mailbox
  // Behind TellListed, which may have raised the stamp that this call looks at. Picked mails have
  // gaps between them, so they cannot prove that all new ones were listed.
  if (!error && list_new_ && !GetFacts().picked) NewMailNotifier::GetInstance()->DidListAllNew(mailbox_);
  const entity::MailMetas shown = SelectShownMails(mails);
  ListMailResult result;
  result.has_more = has_more;
  result.cursor = GetListCursor();
  // Counts the shown mails only: with 300 and 200 shown, and one of 100 moved elsewhere by a rule,
  // this is 200. If none is shown the field keeps its default.
  if (!shown.empty()) {
    result.oldest_received = std::ranges::min(shown, {}, &entity::MailMeta::ReceivedDate)->ReceivedDate;
  }
  // The queue is emptied first, so another call finds nobody to answer twice.
  for (ListMailCallback& callback : std::exchange(callbacks_, {})) {
    shared::PostTaskToMain([callback = std::move(callback), error, shown, result] { callback(error, shown, result); });
  }
}

void ListMailFlow::TellListed(const entity::Mailbox& mailbox, const entity::MailMetas& mails,
                              const ListingFacts& facts) {
  if (mails.empty()) return;
  NewMailNotifier::GetInstance()->OnMailsListed(mailbox, mails, facts);
  RememberContactsOfListedMails(mailbox.account_id, mails);
  MailboxUtil::GetMailboxUnreads(mailbox.account_id);
}

// A mail that a rule moved from this mailbox to another was told to the observers, but is left out
// here. Starred mails lie in many mailboxes, so for them certain mailboxes are excluded instead.
entity::MailMetas ListMailFlow::SelectShownMails(const entity::MailMetas& mails) const {
  if (GetFacts().picked) return mails;
  if (mailbox_.Type == entity::kStarred) {
    return MailUtil::FilterMailsByMailbox(mails, MailboxUtil::GetStarExcludedMailboxIds(mailbox_.account_id), false);
  }
  return MailUtil::FilterMailsByMailbox(mails, {mailbox_.Id}, true);
}

void ListMailFlow::TellLists(const entity::MailMetas& mails) const {
  notify::MailNotification::GetList()->Notify(&notify::MailNotification::Observer::OnMailsUpdated, mailbox_.account_id,
                                              mails, nullptr);
  MailboxUtil::GetMailboxUnreads(mailbox_.account_id);
}

// has_more is true, so that a failure does not look like the end of the mailbox. With no mails
// TellListed returns at once.
void ListMailFlow::FinishWithError(const shared::ErrorPtr& error) {
  InvokeCallback(error, {}, true);
  Complete();
}

}  // namespace qx
