#pragma once

#include <cstdint>
#include <set>

#include "model/cache/mail_list_cache.h"

// The mail list's way to the caches of listed mails. What is not cached reads as an empty entry and is
// never made by a mark. UI thread.
namespace ui {

class MailListCacheUtil {
 public:
  static void ClearAll();  // of all accounts
  // The entry as it was. A mark says that the preloader has the mail now.
  static cache::MailListEntry GetMailState(const cache::MailId& mail, bool mark_inline, bool mark_content);
  static entity::MailMetaPtr GetMailMeta(const cache::MailId& mail);               // null
  static entity::MailMetas GetMailMetas(const std::vector<cache::MailId>& mails);  // those that are cached
  static void AddMails(const entity::MailMetas& mails);                            // one that is there stays as it is
  static void CheckPromotions(entity::MailMetas* mails);                           // marks advertising
  static void MarkContentToPreload(int64_t account, const std::set<int64_t>& mails);
  static void MarkInlineToPreload(int64_t account, const std::set<int64_t>& mails);
};

}  // namespace ui
