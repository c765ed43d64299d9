#pragma once

#include <mutex>
#include <set>
#include <string>

#include "entity/mail_address.h"
#include "platform/base/exit_manager.h"

namespace qx {

// Mails whose HTML has stopped the renderer. From then on, also after the next start, they are shown and quoted as
// text, until the user wants one as it was sent.
class HarmfulMails {
 public:
  static HarmfulMails* GetInstance() { return platform::Lazy<HarmfulMails>::Get(); }
  void Load();  // with the settings. UI thread, like the changes
  void Add(const entity::MailKey& mail);
  void Remove(const entity::MailKey& mail);
  bool Contains(const entity::MailKey& mail) const;  // any thread

 private:
  void Store();

  mutable std::mutex lock_;
  std::set<entity::MailKey> mails_;
};

}  // namespace qx
