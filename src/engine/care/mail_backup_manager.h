#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <set>

#include "engine/care/mail_free_flow.h"
#include "engine/care/mail_size_util.h"
#include "entity/account.h"
#include "platform/base/exit_manager.h"
#include "platform/base/weak.h"

namespace qx {

// Of an account that keeps only its recent mail on the server, frees the older ones there. UI thread.
class MailBackupManager {
 public:
  static MailBackupManager* GetInstance() { return platform::Lazy<MailBackupManager>::Get(); }

  void Check();  // from time to time: begins with each account that has none running
  void Suspend(const entity::AccountKey& account);
  void Resume(const entity::AccountKey& account) { suspended_.erase(account.id); }
  bool IsRunning(int64_t account) const { return running_.contains(account); }

 private:
  void BackUp(const entity::AccountKey& account, int32_t days);
  void Start(const entity::AccountKey& account, const MailSizeUtil::Metas& mails);

  std::map<int64_t, std::shared_ptr<MailFreeFlow>> running_;
  std::set<int64_t> suspended_;
  platform::WeakBinder weak_;
};

}  // namespace qx
