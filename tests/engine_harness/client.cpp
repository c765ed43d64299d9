/*
 * Brings a whole mail client up and down inside a test process and fills it with accounts. The
 * constructor sets paths, keys and version before Start opens threads, fake services and works,
 * and the destructor lets pending requests finish before it closes them again. An account is built
 * as a config, stored on the database thread as inactive, activated, and then has its folders
 * loaded into the cache. IMAP accounts also get the folders that their server lists. Steps that
 * answer later go through Expect, so requests_ knows what is still open.
 */
#include "tests/engine_harness/client.h"

#include "engine/accounts/account_life_span.h"
#include "engine/application/connect_rooms.h"
#include "engine/application/lifespan_works.h"
#include "engine/application/startup_works.h"
#include "engine/folders/mailbox_util.h"
#include "engine/usage/statistics.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/session_info.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/worker_pool.h"
#include "platform/files/path.h"
#include "platform/sockets/network_monitor.h"
#include "platform/system/disk_activity.h"
#include "protocol/base/operation_manager.h"
#include "protocol/imap/imap_operations.h"
#include "shared/paths.h"
#include "shared/security.h"
#include "shared/version.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "tests/engine_harness/fake_services.h"

namespace test {
namespace {

// Serves the IMAP, POP and SMTP configs alike, which share these fields. The connection is
// unencrypted and stays on this machine, so the test servers need no certificate.
template <class Config>
std::shared_ptr<const Config> MakeServerConfig(uint16_t port, const std::string& user, const std::string& password) {
  auto config = std::make_shared<Config>();
  config->host = "127.0.0.1";
  config->port = port;
  config->sslType = entity::ConnectionSecurity::Clear;
  config->user = user;
  config->pass = password;
  return config;
}

// Kind and address are written to both the meta and the config, which have to agree. Without
// `sending` the SMTP config stays unset.
entity::AccountInfo MakeAccount(entity::AccountKind kind, const std::string& user, const std::string& password,
                                const SmtpServer* sending) {
  entity::AccountInfo account;
  account.meta.type = account.config.Type = kind;
  account.meta.email = account.config.Email = account.meta.name = user;
  if (sending) {
    account.config.SMTPServerConfig = MakeServerConfig<entity::SMTPServerConfig>(sending->smtp_port(), user, password);
  }
  return account;
}

entity::MailboxType TypeOfFolder(const mail::IMAPFolder& folder) {
  // The order decides when a folder has several flags: one marked as both inbox and sent becomes
  // the inbox. A folder with none of these flags is a user folder.
  constexpr std::pair<uint32_t, entity::MailboxType> kTypes[] = {{mail::kFolderInbox, entity::kInbox},
                                                                 {mail::kFolderDrafts, entity::kDrafts},
                                                                 {mail::kFolderSent, entity::kSent},
                                                                 {mail::kFolderTrash, entity::kDeletedItems},
                                                                 {mail::kFolderSpam, entity::kSpam}};
  for (const auto& [flag, type] : kTypes) {
    if (folder.flags & flag) return type;
  }
  return entity::kUserFolder;
}

// Stores a new account as one that is away, so that it can enter the running client. 0: failed.
int64_t StoreAccount(entity::AccountInfo* account) {
  // Has to run on the database thread, as AddAccount does through OnDb. The account comes by
  // pointer because its meta.id is read after main->AddAccount has worked on it.
  storage::MainStorage* const main = storage::MainStorage::GetInstance();
  const storage::AccountStorage* const storage = main->AddAccount(account);
  if (!storage) return 0;
  for (const entity::Mailbox& mailbox : storage::MakeDefaultMailboxes(storage->account())) {
    if (!storage->mailbox_provider()->InsertMailbox(mailbox)) return 0;
  }
  return main->DeactivateAccount(account->meta.id) ? account->meta.id : 0;
}

}  // namespace

Client::Client(const std::string& profile, const MakeLoop& make_loop, Keys keys)
    : profile_(profile), loop_(make_loop ? make_loop() : std::make_shared<platform::PlainLoop>()) {
  using platform::FolderOf;
  // With kInstalled the data home lies three levels above the profile: "/t/a/b/data" gives "/t".
  // Otherwise it is a folder inside the profile, which keeps the test away from the data of the
  // user who runs it.
  const std::string data = keys == kInstalled ? FolderOf(FolderOf(FolderOf(profile))) : profile + "/home";
  // The environment is changed before Start opens the threads, because changing it while another
  // thread reads it is a data race.
  setenv("XDG_DATA_HOME", data.c_str(), 1);
  setenv("XDG_CONFIG_HOME", (profile + "/config").c_str(), 1);
  shared::RegisterPathProvider(profile);
  // The settings are fixed so that a second client on the same profile can read what the first one
  // has stored. With kInstalled the encryptor is left as it is.
  if (keys == kForTests) shared::SetEncryptorSettings({"salt", "password", "0123456789ABCDEF"});
  shared::SetAppVersionGetter([] { return "1.2.3.4"; });
  platform::SetLoopbackCounts(true);       // where the servers are
  platform::DiskActivity::HideForTests();  // else fetching in the background rests as long as other tests write
  Start();
}

// A method of its own because ASSERT_TRUE returns from the function on failure, which a
// constructor does not allow. After such a failure the constructor still completes, and the test
// is marked as failed.
void Client::Start() {
  ASSERT_TRUE(shared::ThreadManager::GetInstance()->Start());
  qx::ConnectRooms();
  // The fakes are in place before the works open, so a work that asks for a service while opening
  // already gets a fake.
  FakeServices::Install();
  std::string reason;
  ASSERT_TRUE(qx::OpenWorks(qx::GetLifespanWorks(), &reason)) << reason;
  ASSERT_TRUE(RunUntil([] { return config::GetAppConfigService() != nullptr; }));  // comes with all that was loaded
}

void Client::StartBackgroundWorks() {
  qx::DispatchStartupWorks();
}

Client::~Client() {
  // The callbacks need the loop and the threads, so open requests get up to 20 seconds before
  // anything is closed. The sum can mislead: three requests answered 2, 1 and 0 times also make
  // three. The loop at the end therefore looks at each request by itself.
  EXPECT_TRUE(RunUntil([this] { return CountAnswers() >= CountRequests(); }, 20000));
  config::ConfigServiceManager::GetInstance()->FlushAll();
  qx::Statistics::SaveStat();
  mail::AsyncMailOperationManager::Shutdown();
  qx::CloseWorks(qx::GetLifespanWorks());
  shared::ThreadManager::GetInstance()->Stop();
  constexpr int kPatienceMs = 10000;
  platform::WorkerPool::WaitUntilIdle(kPatienceMs);  // who works there uses its folders
  shared::RegisterPathProvider("");
  // Checked last, so that a second answer that comes during the shutdown is counted too.
  for (const auto& request : requests_) {
    EXPECT_EQ(request->answers, 1) << "to " << request->asked.file_name() << ":" << request->asked.line();
  }
}

size_t Client::CountAnswers() const {
  // Each Request is shared with its Answer and with the callback, so an answer counts even when
  // the test has long dropped its Answer.
  size_t answers = 0;
  for (const auto& request : requests_) answers += request->answers;
  return answers;
}

int64_t Client::AddIMAPAccount(uint16_t port, const std::string& user, const std::string& password,
                               const SmtpServer* sending) {
  entity::AccountInfo account = MakeAccount(entity::kImap, user, password, sending);
  account.config.IMAPServerConfig = MakeServerConfig<entity::IMAPServerConfig>(port, user, password);
  const int64_t id = AddAccount(std::move(account));
  // Only possible after AddAccount, because the fetch takes the account's config from the cache.
  StoreServerFolders(id);
  return id;
}

int64_t Client::AddPOPAccount(const Dovecot& server, const std::string& user, const std::string& password,
                              const SmtpServer* sending) {
  entity::AccountInfo account = MakeAccount(entity::kPop, user, password, sending);
  account.config.POPServerConfig = MakeServerConfig<entity::POPServerConfig>(server.pop3_port(), user, password);
  // No folders are asked of the server here: the account keeps the default ones from StoreAccount.
  return AddAccount(std::move(account));
}

int64_t Client::AddAccount(entity::AccountInfo account) {
  EXPECT_TRUE(account.meta.SetDataPathUnder(profile_));
  // The lambda may use the local account by reference because OnDb blocks until the work is done.
  const int64_t id = OnDb([&] { return StoreAccount(&account); });
  const auto activated = Expect<std::function<void(bool)>>();
  qx::AccountLifeSpan::DoActive(id, activated);
  EXPECT_TRUE(std::get<0>(activated.Wait()));
  // Loaded before the id is handed out, so that a test can look up folders in the cache at once.
  LoadMailboxes(id);
  return id;
}

// Reads the folders from storage and passes them to the cache. StoreServerFolders calls it again,
// because its rows go straight into the database. The Answer keeps a copy of the list, so the list
// outlives the callback that got it by reference.
void Client::LoadMailboxes(int64_t account) {
  const auto loaded = Expect<std::function<void(const entity::Mailboxes&)>>();
  storage::MailboxUtil::GetMailboxs(account, loaded);
  cache::UpdateMailboxes(account, std::get<0>(loaded.Wait()));
}

void Client::StoreServerFolders(int64_t account) {
  auto operation = std::make_shared<mail::IMAPFetchFoldersOperation>(
      qx::CreateReceivingSessionInfo(*cache::GetAccountConfig(account)), 3);
  const auto listed = Expect<mail::IMAPFetchFoldersOperation::Callback>();
  // Set before the operation is added, since it may run on another thread from then on.
  operation->SetCallback(listed);
  mail::GetIMAPOperationManager()->Add(operation);
  const auto& [error, folders] = listed.Wait();
  EXPECT_FALSE(error) << shared::ToText(error);
  // All folders are inserted in one database task. all_of stops at the first insert that fails, so
  // later folders are then not tried and the expectation fails. An empty list counts as success.
  EXPECT_TRUE(OnDb([&] {
    return std::ranges::all_of(folders, [&](const mail::IMAPFolder& folder) {
      entity::Mailbox mailbox;
      mailbox.Id = folder.path;
      mailbox.Parent = folder.GetParentPath();
      mailbox.DisplayName = folder.GetDisplayName();
      mailbox.Type = TypeOfFolder(folder);
      mailbox.Selectable = folder.IsSelectable();
      mailbox.SyncState = entity::kOnServer;
      return storage::GetMailboxProvider(account)->InsertMailbox(mailbox);
    });
  }));
  LoadMailboxes(account);
}

// The read queues behind the database tasks posted earlier, so their writes are in the result. If
// the query fails, the test is marked as failed and the list is returned as it stands.
entity::MailMetas Client::ReadStoredMails(int64_t account, const std::string& mailbox) {
  return OnDb([&] {
    entity::MailMetas mails;
    EXPECT_TRUE(storage::GetMailMetaProvider(account)->GetMailsOfMailbox(mailbox, 0, 1 << 30, 0, &mails));
    return mails;
  });
}

}  // namespace test
