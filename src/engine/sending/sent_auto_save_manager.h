#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <set>

#include "model/lookup/flow_types.h"
#include "model/notify/delegates.h"
#include "platform/base/exit_manager.h"
#include "platform/base/timer.h"
#include "platform/base/weak.h"

namespace qx {

// Brings sent mails to the folder of sent mail on their IMAP server. Some servers keep a copy of what is sent through
// them, others leave that to the client. Which one it is shows some time after the first mail, and is remembered in the
// setting "SentAutoSaveType". A server that was only late is found out when its copy lies beside ours. Its copy also
// tells of a mail that it has taken without being able to say so. UI thread.
class SentAutoSaveManager {
 public:
  static SentAutoSaveManager* GetInstance() { return platform::Lazy<SentAutoSaveManager>::Get(); }

  void OnMailSent(int64_t account, int64_t mail);  // it lies in the folder here
  void Resume(int64_t account);                    // at the start: what the last run did not get to
  // Before a failed mail is sent again: one that may have arrived counts as sent when its server has it. With an error
  // that could not be asked.
  void SettleDoubt(const entity::MailKey& mail, DoneCallback done);

  // How long a server may take to file what was sent through it, before the client does it; and one that was late once.
  struct Patience {
    int64_t usual_ms = 15'000, late_ms = 120'000;
  };
  void SetPatience(const Patience& patience) { patience_ = patience; }

  static bool MayNeedSave(int64_t account);  // false: the server is known to keep what is sent, or has no folders
  void SetSentAutoSaveType(int64_t account, int32_t type);  // 0 to be found out, 1 the client saves, 2 the server does

 private:
  friend class platform::Lazy<SentAutoSaveManager>;
  SentAutoSaveManager();

  void Detect(int64_t account, int64_t mail);
  void DidListSent(int64_t account, int64_t mail);
  void SaveSent(int64_t account);
  void LookForSecondCopies(int64_t account, const entity::MailMetas& sent);
  void SettleTakenMails(int64_t account, const entity::MailMetas& sent, const std::function<void()>& done = {});

  Patience patience_;
  std::map<int64_t, platform::Timer> detections_;  // by account
  std::set<int64_t> slow_;                         // accounts whose server may have been only late
  notify::MailNotificationDelegate mail_events_;
  platform::WeakBinder weak_;
};

}  // namespace qx
