/*
 * Writes queued mails to disk one at a time and reports the counts as it goes. New requests go
 * into pending_ and start a run or join the one that is on; FetchNextMail takes a mail, and the
 * callback of its job counts it and fetches the next until nothing is left. A run number tells the
 * callbacks of a cancelled run from those of the present one.
 */
#include "engine/care/mail_export_manager.h"

#include "engine/care/export_mail_job.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/files/files.h"
#include "platform/files/path.h"

namespace qx {

bool HasRoomFor(const entity::MailMeta& mail, const std::string& target) {
  constexpr int64_t kLeast = 64 << 10;  // for the folder's own list
  const int64_t free = platform::FreeBytes(platform::IsFolder(target) ? target : platform::FolderOf(target));
  // A negative answer counts as room enough. Otherwise a mail of 1,000,000 bytes needs more than
  // 1,065,536 free.
  return free < 0 || free > mail.Size + kLeast;
}

MailExportManager::MailExportManager() {
  account_events_.OnAccountRemoved = [this](const entity::AccountMeta& account) { RemoveMailsOf(account.id); };
}

void MailExportManager::ExportMail(const std::string& file, const entity::MailMetaPtr& mail) {
  pending_[file].push_back(mail);
  ++total_;
  StartOrContinue();
}

void MailExportManager::ExportMails(const std::string& folder, const entity::MailMetas& mails) {
  // Without this an empty request would start a run that has nothing to write.
  if (mails.empty()) return;
  entity::MailMetas& pending = pending_[folder];
  pending.insert(pending.end(), mails.begin(), mails.end());
  total_ += static_cast<int32_t>(mails.size());
  StartOrContinue();
}

void MailExportManager::ExportMailForOthers(const std::string& folder, const entity::MailMetaPtr& mail,
                                            std::function<void(bool, const std::string&)> callback) {
  const auto done = [callback = std::move(callback)](bool exported, const std::string& path, bool) {
    callback(exported, path);
  };
  ExportMailJob::Run(mail, folder, MailReader::kOthers, done);
}

void MailExportManager::Cancel() {
  if (started_) End(&Observer::OnMailExportCanceled);
}

void MailExportManager::StartOrContinue() {
  if (started_) return Notify(&Observer::OnMailExportProgress);
  started_ = true;
  rebuilt_ = 0;
  disk_full_ = false;
  failures_.clear();
  silent_servers_.clear();
  notify::MailExportNotification::GetList()->Notify(&Observer::OnMailExportStarted, total_);
  // A mail of a cancelled run may still be on its way; its callback then fetches the first one of
  // this run.
  if (!in_flight_) FetchNextMail();
}

void MailExportManager::FetchNextMail() {
  // Targets without mails have to go first, as back() below needs at least one mail.
  std::erase_if(pending_, [](const auto& target) { return target.second.empty(); });
  if (pending_.empty()) {
    LOG(INFO) << "Finish : Mail export done.";
    return End(&Observer::OnMailExportFinished);
  }
  auto& [target, mails] = *pending_.begin();
  const entity::MailMetaPtr mail = mails.back();
  mails.pop_back();
  VLOG(1) << "FetchNextMail : mail_id=" << mail->LocalId;
  in_flight_ = true;
  const int64_t account = mail->account_id, now = platform::TicksMs();
  const auto done = [=, this, run = run_](bool exported, const std::string& path, bool rebuilt) {
    disk_full_ = disk_full_ || (!exported && !HasRoomFor(*mail, path));
    if (!exported && run == run_) failures_.push_back(mail);
    WatchServer(account, now, rebuilt);
    DidExportMail(run, exported, rebuilt);
  };
  // The job gets its own copy of the target, since the entry in the map can go while it runs. An
  // account that is not in silent_servers_ yet reads as 0, so its server is asked.
  ExportMailJob::Run(mail, std::string(target), MailReader::kUser, weak_.Bind(done), now >= silent_servers_[account]);
  Notify(&Observer::OnMailExportProgress);
}

// One that does not answer keeps each mail waiting, and there may be thousands of which a copy is here.
void MailExportManager::WatchServer(int64_t account, int64_t asked_at, bool rebuilt) {
  constexpr int64_t kLongMs = 5000, kPauseMs = 60'000;
  const int64_t now = platform::TicksMs();
  // Asked at 10,000 and rebuilt at 16,000, a mail took 6,000 ms, so the server is left alone until
  // 76,000. A slow mail that did not have to be rebuilt starts no pause.
  if (rebuilt && now - asked_at > kLongMs) silent_servers_[account] = now + kPauseMs;
}

void MailExportManager::DidExportMail(int run, bool exported, bool rebuilt) {
  in_flight_ = false;
  // One of a cancelled run does not count in the next.
  if (run == run_ || !started_) {
    ++(exported ? done_ : failed_);
    rebuilt_ += exported && rebuilt;
  }
  FetchNextMail();
}

void MailExportManager::RemoveMailsOf(int64_t account) {
  size_t removed = 0;
  for (auto& [target, mails] : pending_) {
    removed += std::erase_if(mails, [&](const entity::MailMetaPtr& mail) { return mail->account_id == account; });
  }
  if (removed == 0) return;
  // Mails that will not be written leave the total too, or done and failed could never add up to
  // it.
  total_ -= static_cast<int32_t>(removed);
  std::erase_if(pending_, [](const auto& target) { return target.second.empty(); });
  if (pending_.empty()) Notify(&Observer::OnMailExportCanceled);
}

void MailExportManager::Notify(Event event) const {
  notify::MailExportNotification::GetList()->Notify(event, total_, done_, failed_);
}

// Idle before anybody hears of it: who does may start the next run.
void MailExportManager::End(Event event) {
  const int32_t total = std::exchange(total_, 0), done = std::exchange(done_, 0), failed = std::exchange(failed_, 0);
  pending_.clear();
  started_ = false;
  // Callbacks that are still to come carry the old number, so their mails stay out of the next
  // run's failures.
  ++run_;
  notify::MailExportNotification::GetList()->Notify(event, total, done, failed);
}

}  // namespace qx
