#pragma once

#include "engine/import/migration_context.h"

// The states that the machine itself has, in the order in which they run.
namespace migration {

class ContactsMigrateHelper;

// Asked when files were missing, before that is taken for an answer. False: the whole data folder is gone, with its
// disk perhaps, and the import has ended with that error.
bool CheckDataFolder(const ContextPtr& context);

// The server cannot be reached, or does not answer; else it refuses the login, or the fault is here.
bool IsOfNetwork(const shared::ErrorPtr& error);

// A state that does its work in Run, with the context at hand.
template <MigrationState::Type kType>
class StateOf : public MigrationState {
 public:
  Type GetType() const final { return kType; }
  void Migrate(const ContextPtr& context) final {
    context_ = context;
    Run();
  }

 protected:
  virtual void Run() = 0;
  ContextPtr context_;
};

// Tells the earlier product that its data are being taken over.
class StartState final : public StateOf<MigrationState::kStart> {
  void Run() override;
};

// Finds the folders of the accounts.
class GlobalConfigState final : public StateOf<MigrationState::kGlobalConfig> {
  void Run() override;
};

// Makes an account of each folder, all of them in one transaction that also says that the import has begun. Where one
// with the address is here, the old data go into that; one that the user has removed is restored for them.
class AccountsConfigState final : public StateOf<MigrationState::kAccountsConfig> {
 public:
  struct Plan;  // what becomes of each record

 private:
  // The steps, in the order in which they run.
  void Run() override;
  void DidReadAccounts();
  void RestoreAccounts();  // one after the other: the user may be asked
  void DoAddAccounts();
  void DidAddAccounts(bool stored);

  std::shared_ptr<Plan> plan_;
  size_t restored_ = 0;  // of those that the user had removed: so many have had their turn
};

// Goes on from what the stores say, also in a first run.
class RecoverState final : public StateOf<MigrationState::kRecover> {
  void Run() override;
  void DidLoad(int32_t stored_type);
};

// Prepares the accounts one after another: their folders, and which mails of the server are known.
class PrepareCheckState final : public StateOf<MigrationState::kPrepareCheck> {
  void Run() override;
};

// Then brings over what they hold, one after another.
class CheckAccountsState final : public StateOf<MigrationState::kCheckAccounts> {
  void Run() override;
};

// The address book that all accounts share.
class MigrationContactsState final : public StateOf<MigrationState::kContacts> {
  void Run() override;
  std::shared_ptr<ContactsMigrateHelper> helper_;
};

class CalendarState final : public StateOf<MigrationState::kCalendar> {
  void Run() override;
};

// Tells the earlier product that it is no longer needed, and the user what could not be taken over.
class FinishState final : public StateOf<MigrationState::kFinish> {
 public:
  // do_finish false: there was nothing to import.
  explicit FinishState(bool do_finish) : do_finish_(do_finish) {}

 private:
  void Run() override;
  void UpdateOldSettings();
  void End();
  const bool do_finish_;
};

// Stops the machine and tells the user why. What is stored says where the next start goes on.
class ErrorState final : public StateOf<MigrationState::kError> {
 public:
  explicit ErrorState(shared::ErrorPtr error) : error_(std::move(error)) {}

 private:
  void Run() override;
  shared::ErrorPtr error_;
};

}  // namespace migration
