/*
 * Finds the ids of all mails in a list that the user selected as a whole, including rows that were
 * never listed. Read notes the last mail id, waits behind the running changes, fills the id
 * vectors on QX_DB and then reports back. There are three sets: ids_ for all mails of the rows,
 * here_ for those the list itself holds, and newest_ for one mail per row. They are a snapshot, so
 * the getters for QX_DB compare them with the folders again before handing ids out, except for the
 * starred list.
 */
#include "ui/mail_commands/whole_list.h"

#include <algorithm>
#include <limits>
#include <unordered_map>

#include "engine/uplink/changes_in_parts.h"
#include "model/lookup/flow_types.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/mailbox_util.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/sync_provider.h"

namespace ui {
namespace {

constexpr int kAll = std::numeric_limits<int>::max();

// Of sorted ids those whose mails lie in one of these folders, by folder, and the newest first.
std::vector<int64_t> SelectMailsIn(int64_t account, const std::vector<std::string>& mailboxes,
                                   const std::vector<int64_t>& sorted_ids) {
  std::vector<int64_t> selected;
  const storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  for (const std::string& mailbox : mailboxes) {
    // GetMailboxes gives an empty name for the sent folder when the list has no conversations.
    if (!storage || mailbox.empty()) continue;
    std::vector<int64_t> present;  // the oldest first
    storage->mailmeta_provider()->GetMailIdsOfMailbox(storage->sync_provider()->GetPresentMailbox(mailbox), &present);
    // The order is newest first within a folder, but the folders follow one another; a caller who
    // needs one order over both has to sort, as GetMails does.
    std::ranges::reverse(present);
    std::ranges::copy_if(present, std::back_inserter(selected),
                         [&](int64_t id) { return std::ranges::binary_search(sorted_ids, id); });
  }
  return selected;
}

}  // namespace

std::vector<int64_t> GetMailIdsHere(const entity::Mailbox& mailbox, const MailInfos& rows, const WholeList* whole) {
  // The snapshot knows rows that were never listed, so it takes precedence over the rows given.
  if (whole) return whole->GetMailIds(RowPart::kHere);
  std::vector<cache::MailId> mails;
  for (const MailInfoPtr& row : rows) row->AppendMailIds(&mails, RowPart::kHere);
  std::vector<int64_t> ids(mails.size());
  std::ranges::transform(mails, ids.begin(), &cache::MailId::mail_id);
  return SelectPresentMails(mailbox, std::move(ids));
}

std::vector<int64_t> SelectPresentMails(const entity::Mailbox& mailbox, std::vector<int64_t> ids) {
  // SelectMailsIn looks each id up by binary search and would miss some in an unsorted list. The
  // order of the result comes from the folder, not from this sort.
  std::ranges::sort(ids);
  return SelectMailsIn(mailbox.account_id, {mailbox.Id}, ids);
}

// Behind the changes that are still being made, as the pages of the list: what is leaving is none of it.
std::shared_ptr<const WholeList> WholeList::Read(const entity::Mailbox& mailbox, int filter, bool conversations,
                                                 MailModel::GatherCallback gather, const MailInfos& listed,
                                                 const MailIds& hidden, std::function<void()> did_read) {
  Source source{.filter = filter, .gather = std::move(gather), .hidden = hidden};
  if (conversations) source.sent = cache::GetMailboxByType(mailbox.account_id, entity::kSent).Id;
  if (mailbox.Type == entity::kStarred) {
    source.without_stars = qx::MailboxUtil::GetStarExcludedMailboxIds(mailbox.account_id);
  }
  const std::shared_ptr<WholeList> list(new WholeList(mailbox, std::move(source)));
  // Noted before waiting for the changes, so that a mail arriving meanwhile gets a higher id and
  // IsLeftOut drops it: with last id 50, mail 51 is not selected.
  shared::PostTaskToDb([list] {
    storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(list->mailbox_.account_id);
    if (provider) list->last_id_ = provider->GetLastMailId();
  });
  // Under a filter or among the stars a row can still show although its mail no longer qualifies,
  // so the store alone would miss it. A plain list needs no such addition.
  const bool may_list_others = filter != 0 || mailbox.Type == entity::kStarred;
  const auto begin = [list, did_read, listed = may_list_others ? listed : MailInfos()] {
    const auto read = [list, listed] {
      list->ReadIds(listed);
      return true;
    };
    shared::PostTaskForResult(shared::QX_DB, read, [list, did_read](bool) {
      // Set after ReadIds has filled the vectors; until then the accessors don't look at them. It
      // is also set when the account has no storage, and then the list is simply empty.
      list->is_read_ = true;
      did_read();
    });
  };
  qx::ChangesInParts::GetInstance()->RunBehind(begin, mailbox);
  return list;
}

void WholeList::ReadIds(const MailInfos& listed) {
  const storage::AccountStorage* const storage = storage::GetAccountStorage(mailbox_.account_id);
  if (!storage) return;
  storage::MailMetaProvider* const provider = storage->mailmeta_provider();
  const std::string mailbox = storage->sync_provider()->GetPresentMailbox(mailbox_.Id);
  if (mailbox_.Type == entity::kStarred) {
    entity::MailMetas mails;
    provider->GetStarredMails(source_.without_stars, 0, kAll, source_.filter, &mails);
    for (const entity::MailMetaPtr& mail : mails) here_.push_back(mail->LocalId);
    // Starred mails come from many folders and each is its own row. newest_ stays empty, which
    // makes GetNewestIds use ids_.
    ids_ = here_;
  } else if (source_.filter == 0 && source_.sent.empty() && !source_.gather) {
    // Without filter, conversations or gathering each mail is a row, so the ids suffice and no row
    // has to be built.
    provider->GetMailIdsOfMailbox(mailbox, &here_);
    ids_ = here_;
  } else {
    ReadRows(mailbox);
  }
  AddListed(listed);
  entity::MailMetas unread, starred;
  // One mail is enough to know that there are some. The filter of the list plays no part here.
  provider->GetMailsOfMailbox(mailbox, 0, 1, qx::kUnreadMails, &unread);
  provider->GetMailsOfMailbox(mailbox, 0, 1, qx::kStarredMails, &starred);
  has_unread_ = !unread.empty();
  has_starred_ = !starred.empty() || mailbox_.Type == entity::kStarred;
  for (std::vector<int64_t>* const ids : {&ids_, &here_}) {
    // Done after AddListed, so that hidden mails among the listed rows go too. The sorting is what
    // Contains and SelectMailsIn rely on.
    std::erase_if(*ids, [this](int64_t id) { return IsLeftOut(id); });
    std::ranges::sort(*ids);
  }
  std::ranges::sort(newest_);
}

// As the list makes them. Each mail that the filter accepts brings its conversation, but for those that are gathered:
// an answer to one of them belongs to no row.
void WholeList::ReadRows(const std::string& own_mailbox) {
  storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(mailbox_.account_id);
  std::unordered_map<int64_t, MailModel::Gathering> gathered;
  if (source_.gather) {
    provider->VisitForGathering(own_mailbox, [&](const entity::MailMeta& mail) {
      MailModel::Gathering row = source_.gather(mail);
      if (row.first != kMailRow) gathered.emplace(mail.LocalId, std::move(row));
    });
  }
  // A gathered mail belongs to its gathering, not to its conversation. The others go by
  // conversation key, or by an empty key if the list has no conversations.
  const auto find_row = [&](const storage::ConversationRow& mail) {
    const auto row = gathered.find(mail.mail_id);
    return row != gathered.end() ? row->second : MailModel::Gathering(kMailRow, source_.sent.empty() ? "" : mail.key);
  };
  const auto read = [&](const std::string& mailbox, int filter) {
    std::vector<storage::ConversationRow> mails;
    provider->GetConversationRows(mailbox, 0, kAll, filter, &mails);
    std::erase_if(mails, [this](const storage::ConversationRow& mail) { return IsLeftOut(mail.mail_id); });
    return mails;
  };
  using Newest = std::unordered_map<std::string, std::pair<int64_t, int64_t>>;  // date and id, by key
  // Indexed by row type, so the same key in two types still makes two rows.
  Newest newest[kRuleCollection + 1];
  std::unordered_set<int64_t> known;
  const auto add = [&](const storage::ConversationRow& mail, const MailModel::Gathering& row) {
    // With a filter the own folder is read twice, and a mail must count once.
    if (!known.insert(mail.mail_id).second) return;
    ids_.push_back(mail.mail_id);
    const auto& [type, key] = row;
    if (type == kMailRow && key.empty()) return newest_.push_back(mail.mail_id);
    auto& best = newest[type][key];
    // Pairs compare by date and then by id: of {100, 7} and {100, 9} mail 9 stands for the row.
    best = std::max(best, {mail.received_date, mail.mail_id});
  };
  std::unordered_set<std::string> accepted;  // conversations
  // The first pass decides which rows exist, and it alone fills here_.
  for (const storage::ConversationRow& mail : read(own_mailbox, source_.filter)) {
    add(mail, find_row(mail));
    here_.push_back(mail.mail_id);
    if (source_.filter != 0) accepted.insert(mail.key);
  }
  std::vector<std::string> others;
  if (!source_.sent.empty()) others.push_back(source_.sent);
  // The filter picks conversations, but their other members come along. With an unread filter,
  // unread mail 5, read mail 3 and sent mail 4 of one conversation all get into ids_, while here_
  // has just 5.
  if (!source_.sent.empty() && source_.filter != 0) others.push_back(own_mailbox);
  for (const std::string& mailbox : others) {
    for (const storage::ConversationRow& mail : read(mailbox, 0)) {
      const MailModel::Gathering row = find_row(mail);
      // No new row arises in this pass: a plain mail needs a conversation that already has one, a
      // mail gathered by rule needs an accepted conversation, and other gatherings take no more
      // members.
      const bool is_member = row.first == kMailRow ? newest[kMailRow].contains(mail.key)
                                                   : row.first == kRuleCollection && accepted.contains(mail.key);
      if (is_member && !mail.key.empty()) add(mail, row);
    }
  }
  for (const Newest& rows : newest) {
    for (const auto& [key, mail] : rows) newest_.push_back(mail.second);
  }
}

void WholeList::AddListed(const MailInfos& rows) {
  std::unordered_set<int64_t> known(ids_.begin(), ids_.end()), known_here(here_.begin(), here_.end());
  for (const MailInfoPtr& row : rows) {
    const std::vector<cache::MailId> mails = row->GetMailIds();  // the newest first
    // Must be worked out before the loop below adds the row's own mails to known. A row that
    // shares a mail with the store's result already has its newest mail.
    const bool is_new = std::ranges::none_of(mails, [&](const auto& mail) { return known.contains(mail.mail_id); });
    for (const cache::MailId& mail : mails) {
      if (known.insert(mail.mail_id).second) ids_.push_back(mail.mail_id);
    }
    for (const cache::MailId& mail : row->GetMailIds(RowPart::kHere)) {
      if (known_here.insert(mail.mail_id).second) here_.push_back(mail.mail_id);
    }
    if (is_new && mailbox_.Type != entity::kStarred) newest_.push_back(mails.front().mail_id);
  }
}

std::vector<std::string> WholeList::GetMailboxes() const {
  if (mailbox_.Type == entity::kStarred) return {};
  return {mailbox_.Id, source_.sent};
}

bool WholeList::Contains(const cache::MailId& mail, RowPart part) const {
  // is_read_ comes first, as QX_DB may still be writing the vectors before that.
  return is_read_ && mail.account_id == mailbox_.account_id &&
         std::ranges::binary_search(GetKnownIds(part), mail.mail_id);
}

std::vector<int64_t> WholeList::SelectPresent(const std::vector<int64_t>& ids) const {
  // The starred list has no folders to check against, so its ids come back as they were read, in
  // order of id.
  return mailbox_.Type == entity::kStarred ? ids : SelectMailsIn(mailbox_.account_id, GetMailboxes(), ids);
}

std::vector<int64_t> WholeList::GetMailIds(RowPart part) const {
  return SelectPresent(GetKnownIds(part));
}

std::vector<int64_t> WholeList::GetNewestIds() const {
  return SelectPresent(newest_.empty() ? ids_ : newest_);
}

entity::MailMetas WholeList::GetMails(RowPart part) const {
  entity::MailMetas mails;
  storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(mailbox_.account_id);
  if (provider) provider->GetMailMetasByIds(GetMailIds(part), &mails);
  // Needed because the ids come folder by folder, or by id for stars.
  std::ranges::stable_sort(mails, std::greater(), &entity::MailMeta::ReceivedDate);
  return mails;
}

}  // namespace ui
