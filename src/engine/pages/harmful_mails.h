#pragma once

#include <mutex>
#include <set>
#include <string>

#include "entity/mail_address.h"
#include "platform/base/exit_manager.h"

namespace entity {
struct Mail;
}

namespace qx {

// Mails whose HTML has stopped the renderer, or the client itself. From then on, also after the next start, they are
// shown and quoted as text, until the user wants one as it was sent.
class HarmfulMails {
 public:
  static HarmfulMails* GetInstance() { return platform::Lazy<HarmfulMails>::Get(); }
  void Load();  // with the settings. UI thread, like the changes
  void Add(const entity::MailKey& mail);
  void Remove(const entity::MailKey& mail);
  bool Contains(const entity::MailKey& mail) const;  // any thread
  bool Judge(const entity::Mail& mail);              // the same, and takes in one that has ended the client. Any thread

 private:
  void Store();

  mutable std::mutex lock_;
  std::set<entity::MailKey> mails_;
  std::set<entity::MailKey> wanted_;  // as they were sent, in this run
};

}  // namespace qx
