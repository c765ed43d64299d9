/*
 * Collects the ids of the mails that a whole list stands for, beyond the rows that are loaded.
 * Read notes the last mail id, waits behind pending changes and then has ReadIds gather, filter
 * and sort the ids on the database thread; is_read_ is set once that is done. ids_ and newest_,
 * which has one mail for each conversation, are sorted for binary searches. Most getters compare
 * them with what the mailboxes hold at the time of the call. Contains is the one that looks at
 * is_read_; the others need a finished read.
 */
#include "ui/mail_page/whole_list.h"

#include <algorithm>
#include <limits>
#include <unordered_map>

#include "engine/uplink/changes_in_parts.h"
#include "model/lookup/flow_types.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/mailbox_util.h"
#include "shared/thread_manager.h"
#include "storage/mail/mail_meta_provider.h"

namespace ui {
namespace {

constexpr int kAll = std::numeric_limits<int>::max();

}  // namespace

std::vector<int64_t> GetSortedMailIds(const MailInfos& rows) {
  // The account of a mail is dropped here, so ids from rows of different accounts can't be told
  // apart afterwards.
  std::vector<cache::MailId> mails;
  for (const MailInfoPtr& row : rows) row->AppendMailIds(&mails);
  std::vector<int64_t> ids(mails.size());
  std::ranges::transform(mails, ids.begin(), &cache::MailId::mail_id);
  std::ranges::sort(ids);
  return ids;
}

// `sorted_ids` must be ascending for the binary search. The result goes mailbox by mailbox, the
// newest first in each: 3, 5, 9 asked of a mailbox with 2, 3, 9 gives 9, 3. Ids no longer in these
// mailboxes drop out. An empty mailbox id or an account without a provider adds nothing.
std::vector<int64_t> SelectMailsIn(int64_t account, const std::vector<std::string>& mailboxes,
                                   const std::vector<int64_t>& sorted_ids) {
  std::vector<int64_t> selected;
  storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(account);
  for (const std::string& mailbox : mailboxes) {
    std::vector<int64_t> present;  // the oldest first
    if (provider && !mailbox.empty()) provider->GetMailIdsOfMailbox(mailbox, &present);
    std::ranges::reverse(present);
    std::ranges::copy_if(present, std::back_inserter(selected),
                         [&](int64_t id) { return std::ranges::binary_search(sorted_ids, id); });
  }
  return selected;
}

// Behind the changes that are still being made, as the pages of the list: what is leaving is none of it.
std::shared_ptr<const WholeList> WholeList::Read(const entity::Mailbox& mailbox, int filter, bool conversations,
                                                 const MailInfos& listed, const MailIds& hidden) {
  Source source{.filter = filter};
  // A `sent` that isn't empty is also the mark by which ReadIds and ReadConversations know that
  // conversations are wanted.
  if (conversations) source.sent = cache::GetMailboxByType(mailbox.account_id, entity::kSent).Id;
  if (mailbox.Type == entity::kStarred) {
    source.without_stars = qx::MailboxUtil::GetStarExcludedMailboxIds(mailbox.account_id);
  }
  const std::shared_ptr<WholeList> list(new WholeList(mailbox, std::move(source)));
  // Posted before the wait for the changes, so that mails stored in the meantime, with higher ids,
  // stay out. The tasks share ownership of the list, which keeps it alive if the caller drops it
  // early.
  shared::PostTaskToDb([list] {
    storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(list->mailbox_.account_id);
    if (provider) list->last_id_ = provider->GetLastMailId();
  });
  // With a filter or among starred mails, rows on the screen may hold mails that the query doesn't
  // return, so they are handed to ReadIds. Otherwise none are passed.
  const bool may_list_others = filter != 0 || mailbox.Type == entity::kStarred;
  const auto begin = [list, listed = may_list_others ? listed : MailInfos(), hidden] {
    const auto read = [list, listed, hidden] {
      list->ReadIds(listed, hidden);
      return true;
    };
    shared::PostTaskForResult(shared::QX_DB, read, [list](bool) { list->is_read_ = true; });
  };
  qx::ChangesInParts::GetInstance()->RunBehind(begin, mailbox);
  return list;
}

void WholeList::ReadIds(const MailInfos& listed, const MailIds& hidden) {
  storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(mailbox_.account_id);
  if (!provider) return;
  if (mailbox_.Type == entity::kStarred) {
    entity::MailMetas mails;
    provider->GetStarredMails(source_.without_stars, 0, kAll, source_.filter, &mails);
    for (const entity::MailMetaPtr& mail : mails) ids_.push_back(mail->LocalId);
  } else if (source_.filter == 0 && source_.sent.empty()) {
    // newest_ stays empty on this path, and GetNewestIds then falls back to ids_: each mail stands
    // for itself.
    provider->GetMailIdsOfMailbox(mailbox_.Id, &ids_);
  } else {
    ReadConversations();
  }
  AddListed(listed);
  entity::MailMetas unread, starred;
  // One mail is enough to know whether there are any. Both questions concern the mailbox as it is,
  // without source_.filter.
  provider->GetMailsOfMailbox(mailbox_.Id, 0, 1, qx::kUnreadMails, &unread);
  provider->GetMailsOfMailbox(mailbox_.Id, 0, 1, qx::kStarredMails, &starred);
  has_unread_ = !unread.empty();
  has_starred_ = !starred.empty() || mailbox_.Type == entity::kStarred;
  // This follows AddListed, so late and hidden mails from the listed rows go as well. The sorting
  // comes last because the binary searches rely on it.
  std::erase_if(ids_, [&](int64_t id) { return id > last_id_ || hidden.contains({mailbox_.account_id, id}); });
  std::ranges::sort(ids_);
  std::ranges::sort(newest_);
}

// Those with a mail that the filter accepts, whole. Of one mail each when there are no conversations.
void WholeList::ReadConversations() {
  storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(mailbox_.account_id);
  std::vector<storage::ConversationRow> rows, members;
  provider->GetConversationRows(mailbox_.Id, 0, kAll, source_.filter, &rows);
  std::unordered_map<std::string, std::pair<int64_t, int64_t>> newest;  // date and id, by conversation
  const auto is_late = [this](const storage::ConversationRow& row) { return row.mail_id > last_id_; };
  std::erase_if(rows, is_late);
  const auto add = [&](const storage::ConversationRow& row) {
    ids_.push_back(row.mail_id);
    auto& best = newest[row.key];
    // Pairs compare by date and then by id: of (100, 7) and (100, 9), the second stays.
    best = std::max(best, {row.received_date, row.mail_id});
  };
  for (const storage::ConversationRow& row : rows) {
    // A mail without a key is its own newest. Were it put under the empty key, all such mails
    // would count as one conversation.
    if (!source_.sent.empty() && !row.key.empty()) {
      add(row);
    } else {
      ids_.push_back(row.mail_id);
      newest_.push_back(row.mail_id);
    }
  }
  std::vector<std::string> others;
  if (!source_.sent.empty()) others.push_back(source_.sent);
  // With a filter, `rows` has just the accepted mails, so the mailbox is read again without it to
  // complete their conversations. `known` keeps those already taken from being added twice.
  if (!source_.sent.empty() && source_.filter != 0) others.push_back(mailbox_.Id);
  std::unordered_set<int64_t> known(ids_.begin(), ids_.end());
  for (const std::string& mailbox : others) {
    provider->GetConversationRows(mailbox, 0, kAll, 0, &members);
    std::erase_if(members, is_late);
    for (const storage::ConversationRow& row : members) {
      if (newest.contains(row.key) && known.insert(row.mail_id).second) add(row);
    }
  }
  for (const auto& [key, mail] : newest) newest_.push_back(mail.second);
}

void WholeList::AddListed(const MailInfos& rows) {
  std::unordered_set<int64_t> known(ids_.begin(), ids_.end());
  for (const MailInfoPtr& row : rows) {
    const std::vector<cache::MailId> mails = row->GetMailIds();  // the newest first
    // Decided before the ids are inserted. If one mail of the row is known, its conversation
    // already has a newest mail and must not get a second.
    const bool is_new = std::ranges::none_of(mails, [&](const auto& mail) { return known.contains(mail.mail_id); });
    for (const cache::MailId& mail : mails) {
      if (known.insert(mail.mail_id).second) ids_.push_back(mail.mail_id);
    }
    if (is_new && mailbox_.Type != entity::kStarred) newest_.push_back(mails.front().mail_id);
  }
}

std::vector<std::string> WholeList::GetMailboxes() const {
  // Starred mails aren't tied to one mailbox, so there is none to look in, and SelectPresent
  // returns their ids unchecked.
  if (mailbox_.Type == entity::kStarred) return {};
  return {mailbox_.Id, source_.sent};
}

bool WholeList::Contains(const cache::MailId& mail) const {
  return is_read_ && mail.account_id == mailbox_.account_id && std::ranges::binary_search(ids_, mail.mail_id);
}

std::vector<int64_t> WholeList::SelectPresent(const std::vector<int64_t>& ids) const {
  return mailbox_.Type == entity::kStarred ? ids : SelectMailsIn(mailbox_.account_id, GetMailboxes(), ids);
}

std::vector<int64_t> WholeList::GetMailIds() const {
  return SelectPresent(ids_);
}

std::vector<int64_t> WholeList::GetOwnMailIds() const {
  return SelectMailsIn(mailbox_.account_id, {mailbox_.Id}, ids_);
}

std::vector<int64_t> WholeList::GetNewestIds() const {
  return SelectPresent(newest_.empty() ? ids_ : newest_);
}

entity::MailMetas WholeList::GetMails() const {
  entity::MailMetas mails;
  storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(mailbox_.account_id);
  if (provider) provider->GetMailMetasByIds(GetMailIds(), &mails);
  std::ranges::stable_sort(mails, std::greater(), &entity::MailMeta::ReceivedDate);
  return mails;
}

}  // namespace ui
