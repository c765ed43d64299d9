/*
 * Reads and changes the entries of listed mails, which are kept in one cache per account. Each
 * call finds the account's cache first and passes over accounts that have none. Entries are copied
 * out, changed and written back with UpdateEntry. The two ready flags are set by GetMailState and
 * cleared by the MarkToPreload methods, which makes a mail due for preloading again.
 */
#include "ui/mail_commands/mail_list_cache_util.h"

#include "engine/people/promotion_filter.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"

namespace ui {
namespace {

template <class F>
void ChangeEntries(int64_t account, const std::set<int64_t>& mails, const F& change) {
  cache::MailListCache* const listed = cache::GetMailListCache(account);
  if (!listed) return;
  for (const int64_t id : mails) {
    cache::MailListEntry entry = listed->FindEntry(id);
    // An entry without meta means that the mail is not cached; writing it back would create an
    // empty one.
    if (!entry.meta) continue;
    change(&entry);
    listed->UpdateEntry(entry);
  }
}

}  // namespace

void MailListCacheUtil::ClearAll() {
  for (const int64_t account : cache::GetAccountIds()) {
    if (cache::MailListCache* listed = cache::GetMailListCache(account)) listed->Clear();
  }
}

cache::MailListEntry MailListCacheUtil::GetMailState(const cache::MailId& mail, bool mark_inline, bool mark_content) {
  cache::MailListCache* const listed = cache::GetMailListCache(mail.account_id);
  const cache::MailListEntry found = listed ? listed->FindEntry(mail.mail_id) : cache::MailListEntry();
  // Nothing is written when the wanted flags are set already.
  const bool changes = (mark_inline && !found.inline_ready) || (mark_content && !found.content_ready);
  if (found.meta && changes) {
    // The marks go into a copy, so the caller still sees the old flags. With content_ready false
    // and mark_content true, the first call returns false and stores true; the next returns true.
    // So just one caller finds the mail unprepared.
    cache::MailListEntry marked = found;
    marked.inline_ready |= mark_inline;
    marked.content_ready |= mark_content;
    listed->UpdateEntry(marked);
  }
  return found;
}

entity::MailMetaPtr MailListCacheUtil::GetMailMeta(const cache::MailId& mail) {
  const cache::MailListCache* const listed = cache::GetMailListCache(mail.account_id);
  return listed ? listed->GetMail(mail.mail_id) : nullptr;
}

entity::MailMetas MailListCacheUtil::GetMailMetas(const std::vector<cache::MailId>& mails) {
  entity::MailMetas metas;
  metas.reserve(mails.size());
  const cache::MailListCache* listed = nullptr;
  int64_t account = 0;
  for (const cache::MailId& mail : mails) {
    // The cache is looked up again only when the account changes: mails of accounts 1, 1, 2 need
    // two lookups. Mixed accounts work too, with more of them.
    if (mail.account_id != account) listed = cache::GetMailListCache(account = mail.account_id);
    // Mails not cached are left out, so the result may be shorter than `mails` and positions need
    // not match.
    if (entity::MailMetaPtr meta = listed ? listed->GetMail(mail.mail_id) : nullptr) metas.push_back(std::move(meta));
  }
  return metas;
}

void MailListCacheUtil::AddMails(const entity::MailMetas& mails) {
  std::map<int64_t, entity::MailMetas> accounts;
  // Grouped first, so that each account's cache gets its mails in one call.
  for (const entity::MailMetaPtr& mail : mails) accounts[mail->account_id].push_back(mail);
  for (const auto& [account, added] : accounts) {
    if (cache::MailListCache* listed = cache::GetMailListCache(account)) listed->AddMails(added);
  }
}

void MailListCacheUtil::CheckPromotions(entity::MailMetas* mails) {
  qx::PromotionFilter::GetInstance()->CheckMails(mails);
}

void MailListCacheUtil::MarkContentToPreload(int64_t account, const std::set<int64_t>& mails) {
  // The next GetMailState that marks content reports it as not ready again.
  ChangeEntries(account, mails, [](cache::MailListEntry* entry) { entry->content_ready = false; });
}

void MailListCacheUtil::MarkInlineToPreload(int64_t account, const std::set<int64_t>& mails) {
  ChangeEntries(account, mails, [](cache::MailListEntry* entry) { entry->inline_ready = false; });
}

}  // namespace ui
