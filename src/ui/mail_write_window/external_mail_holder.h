#pragma once

#include <map>
#include <memory>

#include "entity/mail_address.h"
#include "platform/base/exit_manager.h"

namespace ui {

// Keeps the stored copy of a mail that was opened from a file. It goes when the last window that shows it has let go
// of this. UI thread.
class ExternalMailHolder {
 public:
  explicit ExternalMailHolder(const entity::MailKey& mail) : mail_(mail) {}
  ~ExternalMailHolder();
  ExternalMailHolder(const ExternalMailHolder&) = delete;

 private:
  const entity::MailKey mail_;
};

class ExternalMailRegistry {
 public:
  static ExternalMailRegistry* GetInstance() { return platform::Lazy<ExternalMailRegistry>::Get(); }

  std::shared_ptr<ExternalMailHolder> Find(const entity::MailKey& mail) const;  // null: no window holds it
  std::shared_ptr<ExternalMailHolder> Hold(const entity::MailKey& mail);        // the one that is there, or a new one

 private:
  std::map<entity::MailKey, std::weak_ptr<ExternalMailHolder>> holders_;
};

}  // namespace ui
