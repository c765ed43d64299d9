#include "engine/application/connect_rooms.h"

#include "engine/arrival/automator_forward.h"
#include "engine/contacts/sync_contact_flow.h"
#include "engine/downlink/sync_downlink_flow.h"
#include "engine/fetching/mail_fetch_service.h"
#include "engine/folders/folder_service.h"
#include "engine/listing/new_mail_notifier.h"
#include "engine/people/photo_stores.h"
#include "engine/sending/missing_folders.h"
#include "model/cache/cache_manager.h"

namespace qx {

void ConnectRooms() {
  cache::GetCacheManager()->SetPhotoCache(std::make_unique<PhotoStores>());
  MakeMissingFolders = [](int64_t account) { SyncImapFolders(account, 2, {}); };
  AutomatorRunner::Create = MakeAutomatorRunner;
  SyncDownlinkHooks::GetInstance()->sync_contacts = SyncContactService::SyncAccount;
  NewMailNotifier::GetInstance()->SetPrefetch(
      [](const entity::MailMetas& mails) { GetMailFetchService()->PrefetchContents(mails, 2, true); });
}

}  // namespace qx
