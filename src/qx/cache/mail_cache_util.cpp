#include "qx/cache/mail_cache_util.h"

#include "quorvane/cache/cache_manager.h"
#include "quorvane/cache/mail_list_cache.h"
#include "quorvane/notify/notification_center.h"

namespace cache {

void ChangeCachedMail(const entity::MailKey& mail, const std::function<void(entity::MailMeta* meta)>& change) {
  MailListCache* const cache = GetMailListCache(mail.account_id);
  const entity::MailMetaPtr cached = cache ? cache->GetMail(mail.mail_id) : nullptr;
  if (!cached) return;
  const auto changed = std::make_shared<entity::MailMeta>(*cached);
  change(changed.get());
  cache->UpdateMail(changed);
  notify::MailNotification::GetList()->Notify(&notify::MailNotification::Observer::OnMailMetaChanged,
                                              entity::MailMetaPtr(changed));
}

}  // namespace cache
