/*
 * A table gives for each thread the function that opens its part of the client and the one that
 * closes it; an empty function means that the table has no such step for that thread. The database
 * thread carries the main chain: it checks the folders, opens the databases, settles the client
 * id, reads the core data and then posts the start of the mail thread. A fault in the folders or
 * databases ends that chain early with a text for the user, and the mail thread's work is then not
 * posted.
 */
#include "engine/application/lifespan_works.h"

#include <algorithm>

#include "engine/application/core_data.h"
#include "engine/calendar/default_calendars.h"
#include "engine/exchange/exchange_account.h"
#include "engine/pages/web_ui_data_loader.h"
#include "engine/usage/statistic_works.h"
#include "model/settings/services.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/base/worker_pool.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/http/fetcher.h"
#include "platform/system/crash_mark.h"
#include "platform/system/system_info.h"
#include "protocol/channel/session_manager.h"
#include "protocol/proxy/proxy_manager.h"
#include "shared/file_util.h"
#include "shared/paths.h"
#include "shared/thread_manager.h"
#include "shared/version.h"
#include "storage/account/account_config_provider.h"
#include "storage/account/account_path_provider.h"
#include "storage/account/account_removal.h"
#include "storage/account/cleaners.h"
#include "storage/app/app_config_provider.h"
#include "storage/app/main_storage.h"
#include "storage/base/damaged_databases.h"
#include "storage/base/database_files.h"
#include "storage/calendar/calendar_storage.h"
#include "storage/contacts/contacts_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/sent_mail.h"
#include "storage/mail/sync_cache.h"
#include "storage/search/search_storage.h"

namespace qx {
namespace {

// Copies of attachments that were shown in earlier runs. They leave their place at once; deleting them takes long.
void MoveTempFilesToBlackhole() {
  const std::string blackhole = shared::GetPath(shared::paths::DIR_BLACKHOLE);
  const std::string view = platform::FolderOf(storage::AccountPathProvider::GetInstance()->GetViewDir(0));
  if (platform::PathExists(view) && platform::CreateFolder(blackhole)) {
    // The unique name lets the move succeed although a folder of the same name from an earlier run
    // may still lie there.
    platform::MovePath(view, shared::MakeUniqueFilePath(platform::JoinPath(blackhole, platform::NameOf(view))));
  }
  // Posted even if nothing was moved, and for the whole folder, so what an earlier run did not
  // finish deleting goes too. The path is captured by value because the task outlives this
  // function.
  platform::WorkerPool::Post([blackhole] { platform::DeletePath(blackhole, true); });
}

// A failure is logged but does not fail the start.
void LoadWebPages() {
  const int64_t begin = platform::TicksMs();
  const std::string archive =
      platform::JoinPath(platform::GetKnownFolder(platform::KnownFolder::kLibrary), "webui.zip");
  if (!WebUIDataLoader::GetInstance()->Load(archive)) LOG(ERROR) << "Failed load webui at path : " << archive;
  VLOG(2) << "Initialize WebUIDataLoader took " << platform::TicksMs() - begin << " ms.";
}

// Why nothing can be kept here; "": it can.
std::string FindFaultOfFolders() {
  // Each folder is made if need be and must then take a new file. The first one that fails is
  // named in the text.
  for (const auto key : {shared::paths::DIR_DATA, shared::paths::DIR_TMP}) {
    const std::string folder = shared::GetPath(key);
    if (!platform::CreateFolder(folder) || !platform::CanCreateIn(folder)) return "无法写入文件夹 " + folder;
  }
  // Less room than this, and the databases could not even be opened.
  constexpr int64_t kLeastBytes = 4 << 20;
  const std::string folder = shared::GetPath(shared::paths::DIR_DATA);
  const int64_t free = platform::FreeBytes(folder);
  // The limit is 4 * 1048576 = 4194304 bytes: exactly that much passes, one byte less does not. A
  // negative count is not taken for a full disk.
  return free >= 0 && free < kLeastBytes ? "磁盘已满，无法写入 " + folder : "";
}

// Gives the path of the first read-only database, in the order of the list, or "". It is asked
// only after opening has failed, to choose the text for the user.
std::string FindReadOnlyDatabase(const std::string& folder) {
  for (const storage::Database kind :
       {storage::Database::kApp, storage::Database::kContacts, storage::Database::kCalendar}) {
    const std::string path = platform::JoinPath(folder, storage::GetDatabaseFileName(kind));
    if (platform::IsReadOnly(path)) return path;
  }
  return "";
}

// An Exchange server keeps for each device what it has told it. The accounts get new ids when they are loaded, and such
// a device is told of everything.
bool ForgetExchangeDevices() {
  // Stops at the first account that cannot be changed; those before it are changed already.
  // LoadClientId then stores neither a new id nor the place, so the next start sees a copy again
  // and repeats this. An account without a stored server counts as done.
  return std::ranges::all_of(storage::MainStorage::GetInstance()->GetInitializedAccountStorages(),
                             [](storage::AccountStorage* account) {
                               std::shared_ptr<const entity::ActiveSyncServerConfig> server;
                               if (!account->config_provider()->GetActiveSyncServerConfig(&server) || !server)
                                 return true;
                               return ChangeStoredExchangeServer(account, [](entity::ActiveSyncServerConfig* changed) {
                                 changed->device_id.clear();
                                 changed->policy_key.clear();
                               });
                             });
}

// Servers know this installation by its id. A copy of its data is another one: with the same id each would take the
// news that are for both. Data that were moved are the same one.
bool LoadClientId() {
  constexpr char kPlaceKey[] = "DevicePlace";  // where the id was used last
  // The same from earlier versions, with the identity from which the key of the passwords is made. "": it is only left
  // in pages of the file that are free.
  constexpr char kOpenPlaceKey[] = "FakeDevicePlace";
  storage::AppConfigProvider* settings = storage::GetAppConfigProvider();
  if (!settings) return false;
  shared::ClientId* client = shared::ClientId::GetInstance();
  const std::string id = settings->GetFakeDeviceId();
  const std::string user = platform::GetUserMark() + ":";
  // The user's mark is part of the place, so the same folder under another user is a different
  // place.
  const std::string place = user + shared::GetPath(shared::paths::DIR_DATA);
  std::string last_place, open_place;
  const bool was_open = settings->Get(kOpenPlaceKey, &open_place);
  if (!settings->Get(kPlaceKey, &last_place)) {
    const std::string identity = platform::GetUserIdentity() + ":";
    // Brings the older form to the present one by exchanging the prefix: with identity "A:" and
    // mark "B:", "A:/data" becomes "B:/data". A value without that prefix is taken as it is, which
    // leaves "" if there was none.
    last_place = open_place.starts_with(identity) ? user + open_place.substr(identity.size()) : open_place;
  }
  // Moved means that the last place was this user's and has no app.db any more. For a place of
  // another user this is false.
  const bool was_moved = last_place.starts_with(user) &&
                         !platform::PathExists(platform::JoinPath(last_place.substr(user.size()), "app.db"));
  // Last used in /a and now in /b by the same user: if /a/app.db is still there, this is a copy,
  // else the data were moved and the id stays. An empty last place is no copy.
  const bool is_copy = !last_place.empty() && last_place != place && !was_moved;
  if (!id.empty() && !is_copy) {
    client->Set(id);
  } else if ((is_copy && !ForgetExchangeDevices()) || !settings->SetFakeDeviceId(client->Get())) {
    return false;
  }
  if (last_place != place || was_open) settings->Set(kPlaceKey, place);
  // The key is first emptied, then the file compacted, and only then is the key removed. If
  // compacting fails, the empty key remains as the sign that it has still to be done, and the next
  // start tries again.
  if (was_open && settings->Set(kOpenPlaceKey, std::string()) && storage::MainStorage::GetInstance()->Compact()) {
    settings->Remove(kOpenPlaceKey);
  }
  return true;
}

// The root is itself a stored setting, so the main storage must be open by now.
void PrepareAccountDataPath() {
  const std::string root = storage::GetAppConfigProvider()->GetDataPath();
  storage::AccountPathProvider::GetInstance()->SetDataRoot(root);
  LOG(INFO) << "Account data path: " << root;
}

void DoInitWorkOnFileThread(const InitializationWorkCallbackPtr&) {
  MoveTempFilesToBlackhole();
  LoadWebPages();
}

// Posted by DoInitWorkOnDBThread, not started from the table, because push needs the id that
// LoadClientId settles.
void DoInitWorkOnMailThread(const InitializationWorkCallbackPtr&) {
  xqp::SessionManager::GetInstance()->Startup();
  GetServices().push->Start(shared::ClientId::GetInstance()->Get());
}

void DoInitWorkOnDBThread(const InitializationWorkCallbackPtr& callback) {
  if (const std::string fault = FindFaultOfFolders(); !fault.empty()) return callback->Done(false, fault);
  // The data may lie in a folder of the user's, beside a file of that name.
  platform::CrashMark::Open(platform::JoinPath(shared::GetPath(shared::paths::DIR_ROOT), "reading"));
  // The order counts, since each step runs only if the one before succeeded: LoadClientId reads
  // settings from the main storage, and after a failure no further database is opened.
  const bool opened = storage::MainStorage::GetInstance()->Initialize() && LoadClientId() &&
                      storage::ContactsStorage::GetInstance()->Initialize() &&
                      storage::CalendarStorage::GetInstance()->Initialize();
  if (!opened) {
    const std::string folder = shared::GetPath(shared::paths::DIR_DATA), file = FindReadOnlyDatabase(folder);
    // Asked before the read-only file is reported: if both are true, the user is told to install
    // the newer version.
    if (storage::HoldsLaterDatabase(folder)) {
      return callback->Done(false, "数据来自更新的 Quorvane，请安装新版本。数据保留在 " + folder);
    }
    return callback->Done(false, file.empty() ? "无法打开数据库，数据保留在 " + folder : "无法写入文件 " + file);
  }
  storage::GiveOnOfReplacedAccounts();
  storage::MoveTmpFolderAside();
  // Done before PrepareCoreData, which takes the list of interrupted mails.
  std::ranges::for_each(storage::MainStorage::GetInstance()->GetInitializedAccountStorages(),
                        storage::SettleOutgoingMails);
  LOG(INFO) << "Loading sync cache...";
  storage::SyncCacheManager::GetInstance()->LoadAll();
  LOG(INFO) << "Loading st info...";
  LoadStatisticsInfo();
  PrepareAccountDataPath();
  InitDefaultCalendars(false, nullptr);
  PrepareCoreData();
  shared::PostTaskToMail([callback] { DoInitWorkOnMailThread(callback); });  // only now: it needs the stored id
}

void DoInitWorkOnCloudThread(const InitializationWorkCallbackPtr&) {
  platform::http::Start();
  AutoProxyManager::GetInstance()->Init();
}

void DoInitWorkOnSearchThread(const InitializationWorkCallbackPtr&) {
  storage::SearchStorageManager::GetInstance()->MarkInitialized();
}

void CloseChannels() {
  GetServices().push->Stop();
  xqp::SessionManager::GetInstance()->Shutdown();
}

// Running transfers are cancelled before the proxy manager shuts down.
void CloseNetwork() {
  platform::http::CancelAll();
  AutoProxyManager::GetInstance()->Shutdown();
}

void CloseSearch() {
  storage::SearchStorageManager::GetInstance()->Close();
}

void CloseDatabases() {
  storage::MainStorage::GetInstance()->Close();
  storage::ContactsStorage::GetInstance()->Close();
}

}  // namespace

// Built at the first call; later calls return the same table, so references to it stay valid.
// QX_MAIL has no opening function here, although it has one to close.
const std::vector<LifespanWork>& GetLifespanWorks() {
  static const std::vector<LifespanWork> works = {
      {shared::QX_FILE, DoInitWorkOnFileThread, {}},
      {shared::QX_DB, DoInitWorkOnDBThread, CloseDatabases},
      {shared::QX_SEARCH, DoInitWorkOnSearchThread, CloseSearch},
      {shared::QX_MAIL, {}, CloseChannels},
      {shared::QX_CLOUD, DoInitWorkOnCloudThread, CloseNetwork},
  };
  return works;
}

}  // namespace qx
