#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "entity/mail.h"
#include "entity/mailbox.h"
#include "shared/error.h"
#include "storage/mail/server_ids.h"

namespace qx {

struct SavedMails {
  shared::ErrorPtr error;  // also when some could be stored
  entity::MailMetas mails;
  entity::MailMetas added;                  // of these, those that were not stored before
  std::vector<storage::ServerPlace> given;  // ids for cache::TakeRemoteIds
};

// Stores mails that were listed on a server, applies the user's rules to them, and queues them for the search index;
// they are answered as the rules left them, maybe in another mailbox. One that is stored already, or waits for its id
// there (a sent copy, a moved mail), is answered as it is stored; one that the user has moved or deleted meanwhile is
// left out. An old mail that lay in another folder of the server comes from there. uid_validity: of the listing; 0: its
// ids count without one. QX_DB.
SavedMails SaveListedMails(const entity::Mailbox& mailbox, uint32_t uid_validity,
                           const std::vector<std::shared_ptr<entity::Mail>>& mails);

// What mails that were just stored with their bodies say of meetings goes into the calendar. QX_DB.
void TellCalendar(int64_t account, const std::vector<std::shared_ptr<entity::Mail>>& mails);

}  // namespace qx
