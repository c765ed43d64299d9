/*
 * Opens the folder of a mail account and holds what works on it: one connection, the providers
 * that share it, and the store for attachment files. Initialize takes the folder's lock, rescues
 * databases marked as damaged, opens them, upgrades and sets up the providers in one savepoint,
 * and only then starts the file store and clears temporary files. The content database is attached
 * to the mail database, so the providers reach both through the same connection. Close lets go of
 * the providers before the connection they point to. Loaded accounts are looked up by id on the
 * database thread, while ReadAccount gets just the configuration from a folder without loading it.
 */
#include "storage/mail/account_storage.h"

#include <algorithm>

#include "entity/account_traits.h"
#include "platform/base/command_line.h"
#include "platform/base/exit_manager.h"
#include "platform/base/ids.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "shared/thread_check.h"
#include "shared/thread_manager.h"
#include "storage/account/account_config_provider.h"
#include "storage/account/account_files.h"
#include "storage/account/account_path_provider.h"
#include "storage/account/vfs.h"
#include "storage/base/damaged_databases.h"
#include "storage/base/database_files.h"
#include "storage/base/rescue.h"
#include "storage/base/savepoint.h"
#include "storage/base/watched_connection.h"
#include "storage/mail/attachment_provider.h"
#include "storage/mail/calendar_reply_provider.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/mail_content_provider.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mail_property_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/queue_providers.h"
#include "storage/mail/search_provider.h"
#include "storage/mail/server_ids.h"
#include "storage/mail/sync_provider.h"
#include "storage/mail/uid_providers.h"

namespace storage {
namespace {

constexpr int kVersion = 11;
// Counted in pages, not bytes: with pages of 4096 bytes it comes to about 8 MB.
constexpr int kCachePages = 2000;

// Builds a provider and initializes it, so that a chain of && can stop at the first failure. A
// provider that failed stays in its pointer until Close resets it.
template <class Provider, class... Arguments>
bool Make(std::unique_ptr<Provider>* provider, const char* failure, int64_t account_id, Arguments... arguments) {
  *provider = std::make_unique<Provider>(arguments...);
  if ((*provider)->Initialize()) return true;
  LOG(ERROR) << failure << account_id;
  return false;
}

// One connection reads both files, so nobody knows which of them is damaged. False: the disk is full.
bool RescueFiles(const std::string& mail, const std::string& content) {
  // The second file is looked at only if the first went well.
  const RescueOptions options{.damage_has_shown = true, .leave_unreadable = true};
  return RescueIfDamaged(mail, options) && RescueIfDamaged(content, options);
}

// An Exchange server tells only what is new since the last key. Others have none.
bool ListAnew(AccountStorage* storage, const entity::Mailbox& mailbox) {
  constexpr char kNoKey[] = "0";
  // An empty key or "0" means that nothing has been fetched by key yet, so there is nothing to
  // forget. With any other key the remote ids of the mailbox are forgotten, or the server would
  // leave out what was lost here.
  return mailbox.ActiveSyncKey.empty() || mailbox.ActiveSyncKey == kNoKey || ForgetRemoteIds(storage, mailbox.Id, 0);
}

// Those that no server brings back. And no folder counts as compared with its server any more: what was lost here may
// still be there.
bool ReplaceLostMailboxes(AccountStorage* storage) {
  const entity::AccountKey account = storage->account();
  MailboxProvider* const provider = storage->mailbox_provider();
  // Comes before the mailboxes are read below, so that those added here are treated like the
  // others.
  for (const entity::Mailbox& mailbox : MakeDefaultMailboxes(account)) {
    if (!provider->HasMailbox(mailbox.Id) && !provider->InsertMailbox(mailbox)) return false;
  }
  entity::Mailboxes mailboxes;
  provider->ReadMailboxes(&mailboxes);
  if (!std::ranges::all_of(mailboxes, [&](const auto& mailbox) { return ListAnew(storage, mailbox); })) return false;
  if (!entity::TraitsOf(account.kind).lists_whole_mails && !storage->mailmeta_provider()->ForgetLostTexts())
    return false;
  // An empty status takes the place of the one agreed with the server. Kinds whose ids do not
  // count per folder skip this.
  return !entity::TraitsOf(account.kind).ids_count_per_folder ||
         std::ranges::all_of(mailboxes, [&](const auto& mailbox) { return provider->SetAgreedStatus(mailbox.Id, {}); });
}

}  // namespace

AccountStorage::AccountStorage(entity::AccountKey account, std::string folder)
    : account_(account), folder_(std::move(folder)) {}

AccountStorage::~AccountStorage() {
  Close();
}

bool AccountStorage::Initialize() {
  LOG(INFO) << "Initializing Account " << account_.id << ", path: " << folder_
            << ", free space: " << platform::FreeBytes(folder_);
  if (!platform::IsFolder(folder_) && !platform::CreateFolder(folder_)) {
    LOG(ERROR) << "Could not create the account dir: " << folder_;
    return false;
  }
  // Only a lock held by somebody else stops the start; other outcomes let it go on.
  if (folder_lock_.TakeFolder(folder_) == platform::FileLock::kHeldByOther) {
    LOG(ERROR) << "Another client uses " << folder_;
    return false;
  }
  const std::string mail = platform::JoinPath(folder_, GetDatabaseFileName(Database::kMail));
  const std::string content = platform::JoinPath(folder_, GetDatabaseFileName(Database::kContent));
  // Damage may show only while the databases are in use. The first round then fails and leaves a
  // mark, and the second finds it, rescues the files and opens them again. Other failures, or a
  // second one, end the attempt.
  for (const bool again : {false, true}) {
    const bool marked = IsMarkedForRescue(mail), rescued = marked && RescueFiles(mail, content);
    // A rescue that failed for lack of space does not shut the account out as long as both
    // databases are there: they are opened as they are, and the mark stays for another time. If
    // either is missing, it ends here.
    if (marked && !rescued && !(platform::PathExists(mail) && platform::PathExists(content))) return false;
    if (!OpenDatabases()) {
      LOG(ERROR) << "Initialize connection failed";
    } else if (connection_->RunInSavepoint([&] {
                 // The order is fixed: the providers need the upgraded tables, and the repairs
                 // after a rescue need the providers. The POP provider exists only for kinds that
                 // remember past ids, hence the test for null.
                 return Upgrade(kVersion, "mail.db") && InitializeProviders() &&
                        (!rescued || (ReplaceLostMailboxes(this) && property_provider_->ForgetImported() &&
                                      (!pop_uid_provider_ || pop_uid_provider_->ForgetLostMails())));
               })) {
      // The mark goes only once the repairs are in the database. If the program ends earlier, the
      // next start rescues again.
      if (rescued) RemoveRescueMark(mail);
      break;
    }
    if (again || !connection_->is_damaged()) return false;  // damage leaves a mark
    // The providers hold plain pointers to the connection, so they have to go before it does.
    Close();
    connection_.reset();
  }
  AccountPathProvider* paths = AccountPathProvider::GetInstance();
  // GetPartsDir below asks by account id, so the path has to be registered first.
  paths->SetAccountPath(account_.id, folder_);
  vfs_ = std::make_unique<Vfs>(paths->GetPartsDir(account_.id));
  if (!vfs_->Initialize()) {
    LOG(ERROR) << "Initalize Vfs failed";
    return false;
  }
  // Attachment files are written out before the rows that name them are committed; the other way
  // round, a crash could leave rows without their files. The hook uses this object, so Close takes
  // it away again.
  SetBeforeCommit(connection_.get(), [this] { return vfs_->Flush(); });
  if (!connection_->RegisterInSetFunction()) {
    LOG(ERROR) << "Set sql function failed";
    return false;
  }
  CleanupTmp();
  return true;
}

bool AccountStorage::OpenDatabases() {
  // A commit covers both files with a rollback journal only; with a write-ahead log each has its own.
  const bool with_wal = platform::CommandLine::ForProcess().Has("enable-wal-on-mail-db");
  const std::string path = platform::JoinPath(folder_, GetDatabaseFileName(Database::kMail));
  connection_ = std::make_unique<WatchedConnection>(path);
  connection_->set_cache_size(kCachePages);
  if (with_wal) connection_->set_journal_mode(Connection2::kWal);
  if (!connection_->Open(path, Connection2::kFail)) {
    LOG(ERROR) << "Open `" << path << "` failed";
    return false;
  }
  // With a write-ahead log, NORMAL syncs less often: a power cut may cost the last commits but
  // does not damage the database.
  if (with_wal) connection_->SetSynchronous(Connection2::kNormal);
  // SQLite keeps this setting per connection and ignores the statement inside a transaction, so it
  // runs right after opening, ahead of the savepoint in Initialize.
  if (!connection_->Execute("PRAGMA foreign_keys = ON;")) {
    LOG(ERROR) << "Enable foreign key failed";
    return false;
  }
  // An attached database has a journal mode of its own, so it is set here by name to go with that
  // of the mail database.
  if (!connection_->Attach(platform::JoinPath(folder_, GetDatabaseFileName(Database::kContent)), "content") ||
      !connection_->Execute(std::string("PRAGMA content.journal_mode=") + (with_wal ? "WAL" : "TRUNCATE"))) {
    LOG(ERROR) << "Attach to `content` failed";
    return false;
  }
  return true;
}

// Creates the providers one after the other and stops at the first that fails. Some depend on the
// kind of account and stay null for the rest, so code that uses those has to test them first.
bool AccountStorage::InitializeProviders() {
  const int64_t id = account_.id;
  Connection2* connection = connection_.get();
  // Covers the providers built from account and connection. Those for configuration, sync and
  // search take other arguments and call Make themselves.
  const auto make = [&](auto* provider, const char* failure) {
    return Make(provider, failure, id, account_, connection);
  };
  const entity::AccountTraits& traits = entity::TraitsOf(account_.kind);
  // In the optional entries the left side of || is true when the kind does without the provider,
  // which counts as success. For scheduled mails the test is the other way round: the provider is
  // made only if the traits do not say sends_at_time.
  return Make(&config_provider_, "Initialize config provider failed, account_id: ", id, connection) &&
         make(&mailbox_provider_, "Initialize mailbox provider failed, account_id: ") &&
         make(&mailmeta_provider_, "Initialize mailmeta provider failed, account_id: ") &&
         (!traits.remembers_past_ids || make(&pop_uid_provider_, "Initialize pop uid provider failed, account_id: ")) &&
         make(&attachment_provider_, "Initialize attachment provider failed, account_id: ") &&
         make(&content_provider_, "Initialize content provider failed, account_id: ") &&
         make(&calendar_reply_provider_, "Initialize calendar reply provider failed, account_id: ") &&
         Make(&sync_provider_, "Initialize sync provider failed, account_id: ", id, this, connection) &&
         Make(&search_provider_, "Initialize search provider failed, account_id: ", id, this, connection) &&
         make(&property_provider_, "Initialize property provider failed, account_id: ") &&
         make(&automator_provider_, "Initialize automator provider failed, account_id: ") &&
         (!traits.has_second_ids || make(&rorav_uid_provider_, "Initialize rorav uid provider failed, account_id: ")) &&
         (traits.sends_at_time || make(&schedule_mail_provider_, "Initialize provider failed, account_id: "));
}

// Runs from the destructor and also between the two rounds of Initialize. The hook goes first,
// because it reaches into this object; the connection itself is left to the caller.
void AccountStorage::Close() {
  SetBeforeCommit(connection_.get(), {});
  config_provider_.reset();
  mailbox_provider_.reset();
  mailmeta_provider_.reset();
  pop_uid_provider_.reset();
  attachment_provider_.reset();
  content_provider_.reset();
  calendar_reply_provider_.reset();
  search_provider_.reset();
  sync_provider_.reset();
  property_provider_.reset();
  automator_provider_.reset();
  rorav_uid_provider_.reset();
  schedule_mail_provider_.reset();
  // The file store is created right after the path is registered, so its presence tells whether
  // there is a path to take back. After a failed first round there is none.
  if (vfs_) AccountPathProvider::GetInstance()->RemoveAccountPath(account_.id);
  LOG(INFO) << "Account storage closed: " << folder_;
}

// The folder is free at once; deleting what it held may take long.
void AccountStorage::CleanupTmp() {
  const std::string own = GetOwnTemporaryFolder(folder_);
  const std::string old = platform::JoinPath(folder_, "tmp_");  // may hold what an earlier run did not get to delete
  // Each leftover gets a new name inside the old folder, so it cannot clash with one from an
  // earlier run.
  if (!own.empty() && platform::CreateFolder(old))
    platform::MovePath(own, platform::JoinPath(old, platform::NewGuid()));
  // The task has its own copy of the path, so it may still run when this object is gone.
  shared::PostTaskToFile([folder = folder_] { DeleteOldTemporaryFiles(folder); });
}

LoadedAccounts& GetLoadedAccounts() {
  return *platform::Lazy<LoadedAccounts>::Get();
}

// The map keeps ownership, so the pointer is good only while the account stays loaded. An id that
// is not loaded gives null.
AccountStorage* GetAccountStorage(int64_t account_id) {
  shared::CheckThread(shared::QX_DB);
  const auto found = GetLoadedAccounts().find(account_id);
  return found == GetLoadedAccounts().end() ? nullptr : found->second.get();
}

// Uses a connection of its own that ends with the call, and neither takes the folder's lock nor
// adds to the loaded accounts.
bool ReadAccount(const std::string& folder, entity::AccountConfig* config) {
  const std::string path = platform::JoinPath(folder, GetDatabaseFileName(Database::kMail));
  Connection2 connection;
  // kExisting keeps a mere look at a folder from creating a database there.
  if (!connection.Open(path, Connection2::kFail, Connection2::kExisting)) {
    LOG(ERROR) << "ReadAccount: Failed to open " << path << ", " << connection.error_text();
    return false;
  }
  if (!connection.DoesTableExist("AccountConfig")) return false;  // somebody else's file, which stays as it is
  // Set up only after the table has been found, so that a foreign database is not touched by
  // Initialize.
  AccountConfigProvider provider(&connection);
  return provider.Initialize() && provider.LoadAccountConfig(config);
}

}  // namespace storage
