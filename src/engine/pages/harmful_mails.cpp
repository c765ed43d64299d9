#include "engine/pages/harmful_mails.h"

#include "model/settings/config_service_manager.h"
#include "platform/base/log.h"
#include "shared/json.h"

namespace qx {

namespace {

constexpr char kKey[] = "MailsAsText";  // [[account, mail], …]

}  // namespace

void HarmfulMails::Load() {
  const std::string text = config::GetAppString(kKey);
  std::vector<std::vector<int64_t>> stored;
  if (!text.empty()) shared::JsonRead(text).Read(&stored);
  const std::scoped_lock lock(lock_);
  mails_.clear();
  for (const auto& ids : stored) {
    if (ids.size() == 2) mails_.insert({ids[0], ids[1]});
  }
}

void HarmfulMails::Add(const entity::MailKey& mail) {
  LOG(WARNING) << "Mail " << mail.mail_id << " has stopped its renderer, and is shown as text";
  const std::scoped_lock lock(lock_);
  if (mails_.insert(mail).second) Store();
}

void HarmfulMails::Remove(const entity::MailKey& mail) {
  const std::scoped_lock lock(lock_);
  if (mails_.erase(mail) > 0) Store();
}

bool HarmfulMails::Contains(const entity::MailKey& mail) const {
  const std::scoped_lock lock(lock_);
  return mails_.contains(mail);
}

void HarmfulMails::Store() {
  shared::Json list = shared::Json::MakeArray();
  for (const entity::MailKey& mail : mails_) {
    shared::Json ids = shared::Json::MakeArray();
    ids.Add(mail.account_id);
    ids.Add(mail.mail_id);
    list.Add(std::move(ids));
  }
  config::StoreAppText(kKey, shared::JsonWrite(list));
}

}  // namespace qx
