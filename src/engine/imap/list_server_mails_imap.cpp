#include "engine/imap/list_server_mails_imap.h"

#include "engine/imap/list_mail_flow_imap.h"
#include "engine/imap/search_server_flow_imap.h"
#include "model/lookup/mailbox_cache_util.h"
#include "storage/mail/server_ids.h"

namespace qx {

// After a rebuild of the mailbox the UIDs of an earlier search name other messages.
bool ListServerMailsImap::AreIdsValid(uint32_t uid_validity) const {
  return uid_validity != 0 && uid_validity == SearchServerFlowImap::GetSearchedUidValidity({account_, mailbox_});
}

void ListServerMailsImap::ListServer(const std::vector<std::string>& missing, uint32_t uid_validity) {
  shared::IndexSet uids;
  for (const std::string& id : missing) {
    if (const uint32_t uid = storage::ParseUid(id); uid != 0) uids.AddIndex(uid);
  }
  ListByUids(cache::GetMailboxById(account_, mailbox_), uid_validity, uids, priority_,
             weak_.Bind([this](const shared::ErrorPtr& error, const entity::MailMetas& mails, const ListMailResult&) {
               Finish(error, mails);
             }));
}

}  // namespace qx
