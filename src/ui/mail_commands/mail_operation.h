#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <unordered_set>
#include <vector>

#include "engine/uplink/revocable_move.h"
#include "entity/mail_meta.h"
#include "entity/mailbox.h"
#include "model/cache/search_mail_cache.h"
#include "platform/base/exit_manager.h"
#include "platform/base/timer.h"
#include "platform/window/events.h"
#include "ui/mail_commands/mail_model.h"

namespace ui {

// What the user does to mails and can take back for five seconds. The store has it at once; the server hears of it when
// that time is over. UI thread.
class MailOperation {
 public:
  enum Type : int { kMove = 0, kDeleteIntoTrash = 1, kDeleteForEver = 2, kMarkSpam = 3 };

  // `done` may be empty; it runs once nobody can take it back any more.
  MailOperation(entity::MailMetas mails, std::function<void()> done);
  virtual ~MailOperation();
  MailOperation(const MailOperation&) = delete;

  virtual void Execute() = 0;                 // lists have hidden the mails
  virtual void TakeBack() {}                  // the contrary; then lists show them again
  virtual void Finish() {}                    // the time is over
  virtual void OnUndo() = 0;                  // counts it
  virtual bool NeedsDelay() { return true; }  // false: it has run already, or there is nothing to do
  virtual std::string GetTargetMailbox() const { return {}; }
  virtual Type GetType() const = 0;

  virtual const entity::MailMetas& mails() { return mails_; }
  virtual size_t GetCount() const { return mails_.size(); }
  virtual size_t GetToldCount() const { return GetCount(); }  // 0: all of a list, which is still being read
  virtual int64_t GetAccount() const { return mails_.empty() ? 0 : mails_.front()->account_id; }
  virtual bool Holds(const cache::MailId& mail) const;

 protected:
  entity::MailMetas mails_;
  const std::function<void()> done_;

 private:
  mutable std::unordered_set<cache::MailId, MailIdHash> ids_;  // filled when it is asked for
};

// Where mails can go. kToBeMade: it is only here, but the mails are not.
enum class TargetFolder { kThere, kToBeMade, kGone };
TargetFolder FindTargetFolder(int64_t account, const std::string& source, const std::string& target);

// Makes a folder on the server first when it has to be. `move` gets its id then. The user is told when it cannot be
// made.
void MoveIntoFolder(int64_t account, const std::string& source, const std::string& target,
                    std::function<void(const std::string& mailbox)> move, std::function<void()> failed);

// The folder for deleted mail. One that the server lacks is made now; where it cannot be, the user is told, and led to
// the setting that names another.
void FindTrash(int64_t account, std::function<void(const std::string& trash)> run);

// For good. It runs at once.
class MailOperationDelete final : public MailOperation {
 public:
  using MailOperation::MailOperation;
  void Execute() override;
  void OnUndo() override;
  bool NeedsDelay() override;
  Type GetType() const override { return kDeleteForEver; }
};

// Into another folder of their account.
class MailOperationMove : public MailOperation {
 public:
  MailOperationMove(entity::MailMetas mails, std::string target, bool is_delete, std::function<void()> done = {});
  void Execute() override;
  void TakeBack() override;
  void Finish() override;
  void OnUndo() override;
  bool NeedsDelay() override;  // false: all of them are there already
  std::string GetTargetMailbox() const override { return target_; }
  Type GetType() const override { return is_delete_ ? kDeleteIntoTrash : kMove; }

 private:
  const std::string target_;  // "": the account has no such folder
  const bool is_delete_;
  std::shared_ptr<qx::RevocableMove> move_;  // null: the folder is gone
  bool has_moved_ = false;                   // else the store has only the list
};

// Into the folder for spam, or back into the inbox; a webmail server is told.
class MailOperationMarkSpam final : public MailOperationMove {
 public:
  MailOperationMarkSpam(entity::MailMetas mails, bool spam, std::function<void()> done = {});
  void OnUndo() override;
  Type GetType() const override { return kMarkSpam; }

 private:
  const bool spam_;
};

// Keeps the newest operation for as long as it can be taken back: five seconds, or until the next one or another list
// comes. UI thread.
class MailOperationScheduler {
 public:
  using Callback = std::function<void(MailOperation& operation)>;
  struct Observer {
    Callback pending;  // the mails are to be hidden
    Callback undone;   // and to be shown again
    Callback committed;
    Callback deleted;  // they go for ever, now
  };

  static MailOperationScheduler* GetInstance() { return platform::Lazy<MailOperationScheduler>::Get(); }

  void SetOperation(std::unique_ptr<MailOperation> operation);
  // For whoever takes mails away without an operation. False: the disk is full, and the user has been told.
  bool MayBegin(int64_t account);
  bool Undo();       // false: there is nothing that could be taken back
  void Flush();      // what is pending can no longer be taken back
  void LookUpAll();  // the mails of that, before the caches forget them

  // One for each `owner`, who removes it before he goes.
  void AddObserver(const void* owner, Observer observer);
  void RemoveObserver(const void* owner);

  // For what removes a folder, or all that lies in it: it runs once the mails have left that the user has taken out of
  // it. When these have to stay, as their new folder cannot be made, `dropped` runs instead.
  void RunWhenLeft(const entity::Mailbox& mailbox, std::function<void()> task, std::function<void()> dropped);
  void BeginLeaving(int64_t account) { ++leaving_[account].moves; }  // a folder is being made for mails
  void EndLeaving(int64_t account, bool moved);

  void TellUndone(MailOperation& operation) { Tell(&Observer::undone, operation); }  // it has failed after all

  int GetPendingCount() const;  // so many mails are hidden
  bool IsPending(const cache::MailId& mail) const { return operation_ && operation_->Holds(mail); }
  entity::MailMetas FilterPendingMails(const entity::MailMetas& mails) const;  // without the hidden ones
  cache::SearchResults FilterPendingMails(const cache::SearchResults& results) const;

 private:
  void Tell(Callback Observer::*event, MailOperation& operation);

  struct Leaving {
    int moves = 0;
    bool some_stay = false;
    std::vector<std::function<void(bool moved)>> waiting;
  };

  std::unique_ptr<MailOperation> operation_;  // null: idle
  std::map<int64_t, Leaving> leaving_;        // by account
  std::map<const void*, Observer> observers_;
  platform::Timer timer_;
};

// Takes the last operation back. Who presses the key too late is told so, over this window.
void UndoByKey(platform::WindowId window);

}  // namespace ui
