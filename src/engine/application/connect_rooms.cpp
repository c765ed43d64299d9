#include "engine/application/connect_rooms.h"

#include "engine/accounts/access_tokens.h"
#include "engine/accounts/heard_logins.h"
#include "engine/accounts/setup_account_flow.h"
#include "engine/accounts/sync_web_mail_settings_flow.h"
#include "engine/calendar/merge_calendars.h"
#include "engine/cloud/signature_syncer.h"
#include "engine/cloud/velmark_core.h"
#include "engine/contacts/enterprise_book.h"
#include "engine/contacts/sync_contact_flow.h"
#include "engine/downlink/sync_downlink_flow.h"
#include "engine/exchange/exchange_server.h"
#include "engine/fetching/mail_fetch_service.h"
#include "engine/folders/folder_service.h"
#include "engine/frame/flow_manager.h"
#include "engine/imap/imap_server.h"
#include "engine/listing/new_mail_notifier.h"
#include "engine/people/photo_stores.h"
#include "engine/people/portrait_service.h"
#include "engine/people/promotion_sync.h"
#include "engine/pop/pop_server.h"
#include "engine/sending/missing_folders.h"
#include "engine/webmail/webmail_server.h"
#include "model/cache/cache_manager.h"
#include "protocol/channel/session_manager.h"
#include "protocol/rorav/core.h"

namespace qx {
namespace {

// No mail waits for them: the service may be slow, or silent.
void ConnectPromotionLists() {
  using Scheduler = SyncPromotionFlowScheduler;
  const auto start = [](void (Scheduler::*sync)(int64_t, DoneCallback)) {
    return [sync](int64_t account, const DoneCallback& done) {
      (FlowManager::GetInstance()->Get<Scheduler>()->*sync)(account, {});
      done(nullptr);
    };
  };
  SyncDownlinkHooks::GetInstance()->uplink_promotion_list = start(&Scheduler::SyncUserUplink);
  SyncDownlinkHooks::GetInstance()->downlink_promotion_list = start(&Scheduler::SyncUserLists);
}

}  // namespace

void ConnectRooms() {
  // Each protocol; what its accounts are like says entity/account_traits.cpp.
  MailServer::Serve(entity::kImap, std::make_unique<ImapServer>());
  MailServer::Serve(entity::kPop, std::make_unique<PopServer>());
  MailServer::Serve(entity::kWebmail, std::make_unique<WebmailServer>());
  MailServer::Serve(entity::kActiveSync, std::make_unique<ExchangeServer>());

  HearLogins();
  ServeAccessTokens();
  cache::GetCacheManager()->SetPhotoCache(std::make_unique<PhotoStores>());
  ConnectPortraitService();
  LeaveCalendarServer = LeaveServer;
  LogInToEnterpriseBook = VelmarkContactsLogin;
  MakeMissingFolders = [](int64_t account) { SyncImapFolders(account, 2, {}); };
  SyncDownlinkHooks::GetInstance()->sync_contacts = SyncContactService::SyncAccount;
  SyncDownlinkHooks::GetInstance()->sync_webmail_settings = [](int64_t account, DoneCallback done) {
    FlowManager::GetInstance()->Get<SyncWebMailSettingsFlowScheduler>()->Sync(account, std::move(done));
  };
  SyncDownlinkHooks::GetInstance()->sync_pop_accounts = [](int64_t account, DoneCallback done) {
    rorav::Core::GetInstance()->SyncPOPAccount(account, std::move(done));
  };
  SyncDownlinkHooks::GetInstance()->sync_signatures_once = SignatureSyncer::SyncOnce;
  if (xqp::HasChannelServices()) ConnectPromotionLists();
  NewMailNotifier::GetInstance()->SetPrefetch(
      [](const entity::MailMetas& mails) { GetMailFetchService()->PrefetchContents(mails, 1); });
}

}  // namespace qx
