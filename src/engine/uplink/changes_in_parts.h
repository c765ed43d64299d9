#pragma once

#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "entity/mail_meta.h"
#include "entity/mailbox.h"
#include "platform/base/exit_manager.h"
#include "platform/base/weak.h"

namespace notify {
class MailNotificationDelegate;
}

namespace qx {

// Mails that are looked up a few at a time: a hundred thousand at once take too long.
struct MailsInParts {
  size_t count = 0;
  std::function<entity::MailMetas(size_t begin, size_t end)> look_up;  // each once, in order; some may be gone
};

// Changes of many mails are made in parts, each in a task of its own, so that windows stay fluid. What comes later
// waits behind them, as it may be about the same mails. UI thread.
class ChangesInParts {
 public:
  using Change = std::function<void(const entity::MailMetas& mails)>;

  ChangesInParts();
  ~ChangesInParts();
  static ChangesInParts* GetInstance() { return platform::Lazy<ChangesInParts>::Get(); }

  void Run(entity::MailMetas mails, Change change);  // at once when they are few and nothing waits
  void Run(MailsInParts mails, Change change);
  // Reads each part on QX_DB, where `read` says what is to be done with it here; null: that was the last one. What the
  // end of the client leaves of it has to be in the store.
  // mailboxes: of the account, all that it is about; none: unknown.
  using Step = std::function<void()>;
  void RunStored(std::function<Step()> read, int64_t account = 0, std::vector<std::string> mailboxes = {});
  void LookUpAll();  // before the caches forget them
  // The record of a mail whose turn has come. It may have waited behind other changes of the same mail.
  entity::MailMetaPtr GetCurrent(const entity::MailMetaPtr& mail) const;
  // Whether any that waits may be about this mailbox: that of the starred mails stands for all of its account.
  bool MayBeAbout(const entity::Mailbox& mailbox) const;
  // For what reads the store and has to see those that are about this mailbox. Others may go on for seconds.
  bool RunBehind(std::function<void()> task, const entity::Mailbox& mailbox);  // true: it has run
  // Before the client ends: whatever waits. Stored changes are only noted, and what was to run behind them is dropped:
  // it would take them for undone.
  void Finish();
  bool is_idle() const { return jobs_.empty(); }
  bool has_left_changes() const { return has_left_changes_; }  // what seems needless now may still contradict them

 private:
  struct Job {
    MailsInParts mails;
    Change change;
    std::function<Step()> read = nullptr;  // instead of these
    int64_t account = 0;
    std::vector<std::string> mailboxes = {};
    bool only_behind = false;  // see RunBehind
    size_t done = 0;
  };
  void Add(Job job);
  void Remember(const entity::MailMetas& changed);
  void RunPart();
  void ReadPart();
  void PostNext();
  void ForgetChanged();

  std::deque<Job> jobs_;
  std::map<entity::MailKey, entity::MailMetaPtr> changed_;  // while jobs wait
  std::unique_ptr<notify::MailNotificationDelegate> mail_events_;
  bool posted_ = false;  // the next part is on its way
  bool has_left_changes_ = false;
  platform::WeakBinder weak_;
};

}  // namespace qx
