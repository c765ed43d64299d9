/*
 * Writes new send states to the mail list of the account and to the current search, where they
 * have the mail.
 */
#include "model/cache/send_status_cache.h"

#include "model/cache/cache_manager.h"
#include "model/cache/mail_list_cache.h"
#include "model/cache/search_mail_cache.h"

namespace cache {

void SendStatusCache::UpdateSendStatus(const std::map<MailId, int64_t>& states) {
  for (const auto& [id, state] : states) {
    if (MailListCache* mails = GetMailListCache(id.account_id)) {
      // This is a copy and must be written back; a search result is shared and changes in place.
      MailListEntry entry = mails->FindEntry(id.mail_id);
      entry.send_state = state;
      mails->UpdateEntry(entry);
    }
    if (const SearchResultPtr result = GetSearchMailCache()->FindResult(id)) result->send_state = state;
  }
}

}  // namespace cache
