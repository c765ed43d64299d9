/*
 * Ties the stored copy of a mail to a shared holder whose destructor has the copy recycled on the
 * database thread, while the registry keeps weak references and so never prolongs its life.
 */
#include "ui/mail_write_window/external_mail_holder.h"

#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"

namespace ui {

ExternalMailHolder::~ExternalMailHolder() {
  // The key is copied into the task, which may run after this object is gone.
  shared::PostTaskToDb([mail = mail_] {
    storage::AccountStorage* const storage = storage::GetAccountStorage(mail.account_id);
    if (storage) storage->mailmeta_provider()->RecycleMail(mail.mail_id);
  });
}

std::shared_ptr<ExternalMailHolder> ExternalMailRegistry::Find(const entity::MailKey& mail) const {
  const auto found = holders_.find(mail);
  return found == holders_.end() ? nullptr : found->second.lock();
}

std::shared_ptr<ExternalMailHolder> ExternalMailRegistry::Hold(const entity::MailKey& mail) {
  if (auto holder = Find(mail)) return holder;
  std::erase_if(holders_, [](const auto& entry) { return entry.second.expired(); });
  const auto holder = std::make_shared<ExternalMailHolder>(mail);
  holders_[mail] = holder;
  return holder;
}

}  // namespace ui
