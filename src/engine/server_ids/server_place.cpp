/*
 * Looks up where the server has a mail. An account without a store yields a default ServerPlace,
 * and two reserved values of remote_id mean that the id is still awaited.
 */
#include "engine/server_ids/server_place.h"

#include "entity/mail_meta.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"

namespace qx {

storage::ServerPlace FindServerPlace(const entity::MailKey& mail) {
  storage::ServerPlace place;
  storage::AccountStorage* const storage = storage::GetAccountStorage(mail.account_id);
  if (storage) storage::GetServerPlace(storage, mail.mail_id, &place);
  return place;
}

bool WaitsForRemoteId(const storage::ServerPlace& place) {
  return place.remote_id == entity::kIdOnItsWay || place.remote_id == entity::kIdLost;
}

}  // namespace qx
