#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>

#include "entity/mail_meta.h"
#include "model/notify/delegates.h"
#include "platform/base/exit_manager.h"
#include "platform/base/weak.h"

namespace qx {

bool HasRoomFor(const entity::MailMeta& mail, const std::string& target);  // a file or a folder

// Saves mails as message files, one after the other, and tells the observers of MailExportNotification how far it is.
// What is asked for while it runs joins the run. UI thread.
class MailExportManager {
 public:
  static MailExportManager* GetInstance() { return platform::Lazy<MailExportManager>::Get(); }
  MailExportManager();

  void ExportMail(const std::string& file, const entity::MailMetaPtr& mail);  // "….eml"; replaced when it is there
  void ExportMails(const std::string& folder, const entity::MailMetas& mails);
  // To be attached to a mail. Outside of the run: nobody is told but the callback.
  void ExportMailForOthers(const std::string& folder, const entity::MailMetaPtr& mail,
                           std::function<void(bool exported, const std::string& path)> callback);
  int32_t rebuilt() const { return rebuilt_; }   // of the last run: mails that are not byte for byte the server's
  bool disk_full() const { return disk_full_; }  // of the last run: it is why mails have failed
  const entity::MailMetas& failures() const { return failures_; }  // of the last run
  void Cancel();                                                   // the mail that is on its way is still written

 private:
  using Observer = notify::MailExportNotification::Observer;
  using Event = decltype(&Observer::OnMailExportProgress);

  void StartOrContinue();
  void FetchNextMail();
  void DidExportMail(int run, bool exported, bool rebuilt);
  void WatchServer(int64_t account, int64_t asked_at, bool rebuilt);
  void RemoveMailsOf(int64_t account);
  void Notify(Event event) const;
  void End(Event event);

  int32_t total_ = 0, done_ = 0, failed_ = 0, rebuilt_ = 0;
  bool started_ = false, disk_full_ = false;
  entity::MailMetas failures_;
  bool in_flight_ = false;  // one mail at a time, also when a run follows a cancelled one
  int run_ = 0;
  std::map<int64_t, int64_t> silent_servers_;         // by account, and until when (ticks) nobody asks them
  std::map<std::string, entity::MailMetas> pending_;  // by target; taken from the end
  notify::AccountNotificationDelegate account_events_;
  platform::WeakBinder weak_;
};

}  // namespace qx
