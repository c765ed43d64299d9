/*
 * Keeps a set of mail keys in memory and writes it to one config value as JSON whenever it
 * changes, so that Contains and Judge answer without reading the settings. Load fills the set from
 * that value. Judge also asks the crash mark about a mail not yet known and has a suspect added by
 * a task on the main thread.
 */
#include "engine/pages/harmful_mails.h"

#include "entity/mail.h"
#include "entity/reading_number.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/log.h"
#include "platform/system/crash_mark.h"
#include "shared/json.h"
#include "shared/thread_manager.h"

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
    // An entry without exactly two numbers is skipped: [[1, 7], [5]] gives one mail.
    if (ids.size() == 2) mails_.insert({ids[0], ids[1]});
  }
}

void HarmfulMails::Add(const entity::MailKey& mail) {
  LOG(WARNING) << "Mail " << mail.mail_id << " has stopped its renderer or the client, and is shown as text";
  const std::scoped_lock lock(lock_);
  if (mails_.insert(mail).second) Store();
}

void HarmfulMails::Remove(const entity::MailKey& mail) {
  const std::scoped_lock lock(lock_);
  // Kept in memory only. It stops Judge from taking the mail in again during this run, even if the
  // crash mark still suspects it.
  wanted_.insert(mail);
  if (mails_.erase(mail) > 0) Store();
}

bool HarmfulMails::Contains(const entity::MailKey& mail) const {
  const std::scoped_lock lock(lock_);
  return mails_.contains(mail);
}

bool HarmfulMails::Judge(const entity::Mail& mail) {
  const entity::MailKey key = mail.meta ? mail.meta->key() : entity::MailKey();
  {
    const std::scoped_lock lock(lock_);
    if (mails_.contains(key)) return true;
    if (wanted_.contains(key)) return false;
  }
  if (!platform::CrashMark::IsSuspect(entity::GetReadingNumber(mail.contents))) return false;
  // Judge may run on any thread, but changes belong to the main one. A mail without an id is still
  // judged harmful, but not remembered.
  if (key.mail_id != 0) shared::PostTaskToMain([key] { GetInstance()->Add(key); });
  return true;
}

// The caller holds lock_, which is not recursive, so nothing here may take it again.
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
