#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "entity/mailbox.h"
#include "entity/migration_context.h"
#include "entity/migration_step.h"
#include "platform/base/weak.h"
#include "shared/error.h"

// The import of the earlier product's data: accounts, folders, mails, contacts, rules and calendars, once.
//
// It is a row of states on a thread of its own (migration.h). A state reads the old files there, writes the new stores
// on QX_DB, and names the next one. What the stores hold says where an interrupted import goes on, so each state stores
// its result and the account's record in one transaction, and names the next only when that was kept. One that cannot
// store names an error instead: the user is told, and the next start tries again.
namespace migration {

class MigrationContext;
using AccountRecord = entity::AccountMigrationContext;

// A state of the machine. It lives on the import's thread until it has named the next one; answers from other threads
// come through `binder_`, so that a replaced one hears nothing more.
class MigrationState {
 public:
  enum Type : int32_t {
    kStart = 1,
    kGlobalConfig,
    kAccountsConfig,
    kPrepareCheck,
    kCheckAccounts = 6,
    kAccount,
    kContacts,
    kCalendar,
    kFinish,
    kRecover,
    kError,
  };

  virtual ~MigrationState() = default;
  virtual Type GetType() const = 0;
  virtual void Migrate(const std::shared_ptr<MigrationContext>& context) = 0;

 protected:
  platform::WeakBinder binder_;
};
using StatePtr = std::unique_ptr<MigrationState>;

// Why an account cannot be taken over.
enum class AccountFault : int32_t {
  kNone,
  kNoFolder,
  kNoSettings,
  kUnknownKind,
  kNotStored,
  kTakesNone,
  kNotYet,
  kNeedsLogin
};

// Something that could not be taken over. The user is told at the end, by name.
struct Loss {
  enum Kind : int32_t {
    kAccount,
    kFolder,
    kMail,
    kContact,
    kEvent,
    kRule,
    kAttachment,
    kServer,
    kPartOfRule,
    kKnownAccount,
    kPartOfMail
  };
  Kind kind = kMail;
  std::string email;   // of its account; "" for what all share
  std::string folder;  // where it lay, as the user called it
  std::string name;    // a subject, a person, a rule
  int64_t time = 0;    // when a mail came, in seconds, or minus its number there: many have one subject
  AccountFault fault = AccountFault::kNone;
  auto operator<=>(const Loss&) const = default;
};

// What has become of an account that was found.
struct AccountOutcome {
  enum Kind { kFailed, kExists, kImported };
  std::string email;
  Kind kind = kFailed;
  AccountFault fault = AccountFault::kNone;
};

// What the windows hear of, besides notify::MigrateNotification. Called on the UI thread.
struct MigrationEvents {
  // The old password no longer opens an account that the user has removed: he may log in with the one of today. Then it
  // comes back, and the old mails go into it; else they wait for another import. done: he has, or does without.
  std::function<void(const std::string& email, std::function<void()> done)> log_in;
  std::function<void(const std::vector<AccountOutcome>& accounts)> accounts_imported;  // their mails follow
  std::function<void(int64_t account, const entity::Mailboxes& mailboxes)> mailboxes_imported;
  std::function<void(int64_t account, const std::string& mailbox, const std::vector<int64_t>& mails)> mails_imported;
  std::function<void(int64_t account)> account_imported;
  std::function<void(const std::set<Loss>& losses, size_t count)> finished;  // the first 1000 of `count`
};

// What all states share. It belongs to the import's thread; work on QX_DB uses it while a state waits for the answer.
class MigrationContext {
 public:
  // As notify::MigrateNotification counts them.
  enum Stage {
    kAccountsStage,
    kMailboxesStage,
    kMailsStage,
    kContactsStage,
    kFiltersStage,
    kCommonContactsStage,
    kEnd
  };
  enum ErrorCode : int32_t {
    kNoSpace,
    kCannotConnect,
    kNoNetwork,
    kCannotLogIn,
    kCannotStore,
    kDataGone,
    kNotStarted  // nothing is stored of it, as with kNoSpace
  };

  explicit MigrationContext(std::string app_path) : appPath(std::move(app_path)) {}

  // The next state; the machine posts it. Nothing happens once the import is to end.
  void ContinueWith(StatePtr next);
  // Ends the import with an error that the user sees. It goes on from what is stored at the next start.
  void Fail(const shared::ErrorPtr& error);
  void FailToStore(const std::string& reason);
  // Any thread. The client ends: asked between two mails, and whoever hears it returns without naming a state.
  bool IsStopping() const { return stopping_; }
  void Stop() { stopping_ = true; }

  AccountRecord* GetAccount() { return current < accounts.size() ? &accounts[current] : nullptr; }
  bool HasOpenAccount() const {
    return std::ranges::any_of(accounts,
                               [](const AccountRecord& each) { return each.currentMigrationType != kAccountDone; });
  }
  void ReportProgress(Stage stage, double fraction);  // of that stage for all accounts; for the current account
  double GetShareOfAccount() const { return accounts.empty() ? 1 : 1.0 / static_cast<double>(accounts.size()); }
  // Counts once, however often an interrupted import meets it again. Stored with the next Save.
  void AddLoss(Loss loss);
  void AddFailedAccount(const std::string& name, AccountFault fault);  // also to `outcomes`
  void ForgetLosses();
  // Losses, and what has come: while accounts are at work, before what says that they are past it. QX_DB.
  bool StoreNews();
  // Events and contacts that have come, by their uids. Which of them is missing by now, the user has deleted.
  bool HasBrought(const std::string& uid) const { return brought_.contains(GetKey(uid)); }
  void SetBrought(const std::string& uid) { has_news_ |= brought_.insert(GetKey(uid)).second; }

  // Post to the UI thread.
  void AccountConfigMigrateFinished();  // with `outcomes`
  void MailboxMigrateFinished(int64_t account, entity::Mailboxes mailboxes);
  void MailMigrateFinished(int64_t account, const std::string& mailbox, std::vector<int64_t> mails);
  void AccountMigrateFinished(int64_t account);
  void MigrateFinished();

  // What another import leaves undone whose place this one takes, by its stored text.
  void TakeOver(const std::string& text, bool is_same_data);
  // Its folder is the next to go on with; "": there is none.
  std::string SaveNextFolder();
  std::string Save() const;
  bool Load(const std::string& text);  // false, and nothing changes: not ours

  int32_t currentMigrationType = 0;  // a MigrationState::Type
  std::string appPath;               // the old data folder
  std::vector<AccountRecord> accounts;
  size_t current = 0;  // in `accounts`; its size: none
  std::vector<AccountOutcome> outcomes;
  // All is done but accounts that need their server, or could not be reached when it was their turn.
  bool is_late = false;
  std::string missing_folder;                   // of such an account, in this run
  std::map<int64_t, shared::ErrorPtr> refused;  // accounts whose server did, in this run: the others come first

  // Of the machine.
  std::function<void()> quit_callback;
  std::function<void(StatePtr next)> continue_callback;
  // Called on the UI thread. Once the machine has ended, nobody hears of what it still had to tell.
  std::function<void(const std::function<void()>& news)> tell_windows;
  MigrationEvents events;

 private:
  void PostToWindows(std::function<void()> news);
  template <class F, class... Args>
  void PostEvent(const F& event, Args... args);
  std::string Write(int32_t type) const;
  static std::string GetKey(const std::string& uid) { return uid.substr(0, 13); }  // there may be thousands

  std::atomic<bool> stopping_ = false;
  std::set<Loss> losses_;
  size_t loss_count_ = 0;
  std::set<std::string> waiting_folders_, brought_;
  bool has_news_ = false;
};
using ContextPtr = std::shared_ptr<MigrationContext>;

// What MigrationContext::Save has written. On QX_DB.
bool StoreContext(const std::string& text);
// On QX_DB, within the transaction that it belongs to. True also for an account that the user has removed meanwhile.
bool StoreAccountRecord(const AccountRecord& record);
// Those of the accounts that were made of this data folder, and of any that is not done, by their ids. On QX_DB.
std::vector<AccountRecord> LoadAccountRecords(const std::string& data_folder);
// Gives the UI thread its copy, by which it judges what may be asked of the account's server. Any thread.
void RefreshUIAccountContext(const AccountRecord& record);

// The dispatchers, to which every state of an account returns: while it is prepared, and after that.
StatePtr MakePrepareAccountState();
StatePtr MakeAccountState();

}  // namespace migration
