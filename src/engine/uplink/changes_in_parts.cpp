/*
 * Makes queued changes one after the other, with at most one task for the next part on its way.
 * Two kinds of jobs share the queue: those with mails go through RunPart on this thread, those
 * with `read` through ReadPart, which gets a step from QX_DB and runs it here. Both post what
 * comes next before they make the change. While jobs wait, changed records are remembered, so that
 * GetCurrent can answer with something newer than what a job was given.
 */
#include "engine/uplink/changes_in_parts.h"

#include <algorithm>

#include "model/lookup/mail_cache_util.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/notify/delegates.h"
#include "platform/base/free_elsewhere.h"
#include "shared/thread_manager.h"

namespace qx {
namespace {

// They are taken out, so that not all records of a long job die at its end.
MailsInParts MakeParts(entity::MailMetas mails) {
  // Read before the vector is moved away. The shared pointer lets copies of the function use one
  // vector.
  const size_t count = mails.size();
  return {count, [mails = std::make_shared<entity::MailMetas>(std::move(mails))](size_t begin, size_t end) {
            return entity::MailMetas(std::move_iterator(mails->begin() + begin),
                                     std::move_iterator(mails->begin() + end));
          }};
}

}  // namespace

ChangesInParts::ChangesInParts() : mail_events_(std::make_unique<notify::MailNotificationDelegate>()) {
  mail_events_->OnMailMetasChanged =
      mail_events_->OnMailsMoved = [this](const entity::MailMetas& mails) { Remember(mails); };
  mail_events_->OnMailMetaChanged = [this](const entity::MailMetaPtr& mail) { Remember({mail}); };
}

ChangesInParts::~ChangesInParts() = default;

void ChangesInParts::Remember(const entity::MailMetas& changed) {
  // Only waiting jobs can hold records that grow old, so an idle queue remembers nothing.
  if (jobs_.empty()) return;
  for (const entity::MailMetaPtr& mail : changed) changed_[mail->key()] = mail;
}

entity::MailMetaPtr ChangesInParts::GetCurrent(const entity::MailMetaPtr& mail) const {
  // The cache comes first, then what was remembered; the caller's own record is the last resort.
  if (entity::MailMetaPtr cached = cache::FindCachedMail(mail->key())) return cached;
  const auto changed = changed_.find(mail->key());
  return changed == changed_.end() ? mail : changed->second;
}

void ChangesInParts::Run(entity::MailMetas mails, Change change) {
  if (!mails.empty()) Add({.mails = MakeParts(std::move(mails)), .change = std::move(change)});
}

void ChangesInParts::Run(MailsInParts mails, Change change) {
  if (mails.count > 0) Add({.mails = std::move(mails), .change = std::move(change)});
}

void ChangesInParts::RunStored(std::function<Step()> read, int64_t account, std::vector<std::string> mailboxes) {
  Add({.read = std::move(read), .account = account, .mailboxes = std::move(mailboxes)});
}

void ChangesInParts::LookUpAll() {
  for (Job& job : jobs_) {
    if (job.read || job.done == job.mails.count) continue;
    // Of 600 mails with 250 done this looks up 250 to 600. The result is a new list that is
    // counted from 0 again, so `done` has to be reset with it.
    entity::MailMetas rest = job.mails.look_up(std::exchange(job.done, 0), job.mails.count);
    for (entity::MailMetaPtr& mail : rest) mail = GetCurrent(mail);
    job.mails = MakeParts(std::move(rest));
  }
}

bool ChangesInParts::MayBeAbout(const entity::Mailbox& mailbox) const {
  return std::ranges::any_of(jobs_, [&](const Job& job) {
    // Account 0 means that the job does not say whose mails it has, as with both forms of Run: it
    // may be about any mailbox. A job of another account is not about this one.
    if (job.account == 0 || job.account != mailbox.account_id) return job.account == 0;
    const auto is_this = [&](const std::string& id) {
      return cache::GetPresentMailboxId(job.account, id) == mailbox.Id;
    };
    return job.mailboxes.empty() || mailbox.Type == entity::kStarred || std::ranges::any_of(job.mailboxes, is_this);
  });
}

bool ChangesInParts::RunBehind(std::function<void()> task, const entity::Mailbox& mailbox) {
  const bool is_elsewhere = !MayBeAbout(mailbox);
  if (is_elsewhere) {
    task();
  } else {
    Add({.change = [task = std::move(task)](const entity::MailMetas&) { task(); },
         .account = mailbox.account_id,
         .mailboxes = {mailbox.Id},
         .only_behind = true});
  }
  return is_elsewhere;
}

void ChangesInParts::Add(Job job) {
  jobs_.push_back(std::move(job));
  // When nothing is on its way, the first part is made within the caller's own call.
  if (!posted_) RunPart();
}

void ChangesInParts::PostNext() {
  if (jobs_.empty() || posted_) return;
  posted_ = shared::PostTaskToMain(weak_.Bind([this] {
    posted_ = false;
    RunPart();
  }));
}

// The rest is on its way before the change is made: whoever hears of that may ask for the next one.
void ChangesInParts::RunPart() {
  // 600 mails take three turns: 250, 250 and 100. A job without mails, as from RunBehind, gets an
  // empty part and so calls its change once.
  constexpr size_t kPart = 250;
  if (jobs_.empty()) return;
  Job& job = jobs_.front();
  if (job.read) return ReadPart();
  const size_t begin = job.done, end = std::min(begin + kPart, job.mails.count);
  const entity::MailMetas part = end > begin ? job.mails.look_up(begin, end) : entity::MailMetas();
  // Copied, because pop_front destroys the job before the change is called.
  const Change change = job.change;
  job.done = end;
  if (end == job.mails.count) jobs_.pop_front();
  PostNext();
  change(part);
  ForgetChanged();
}

void ChangesInParts::ForgetChanged() {
  if (jobs_.empty() && !changed_.empty()) platform::FreeElsewhere(std::exchange(changed_, {}));
}

void ChangesInParts::ReadPart() {
  // posted_ stays true until the answer is here, so that no other part overtakes the read. The job
  // stays in front and is read again until it answers null.
  posted_ = shared::PostTaskForResult(shared::QX_DB, jobs_.front().read, weak_.Bind([this](const Step& step) {
    posted_ = false;
    if (!step) jobs_.pop_front();
    PostNext();
    if (step) step();
    ForgetChanged();
  }));
  if (!posted_) jobs_.pop_front();  // the client ends
}

void ChangesInParts::Finish() {
  // Answers still on their way are dropped, and posted_ keeps Add and PostNext from starting
  // anything: the loop alone drives the queue.
  weak_.Invalidate();
  posted_ = true;
  while (!jobs_.empty()) {
    const Job& job = jobs_.front();
    if (job.read) {
      has_left_changes_ = true;
      // One read, whose step is not run: it gives a change that has not been noted yet the chance
      // to reach the store.
      shared::PostTaskToDb([read = job.read] { read(); });
    } else if (!job.only_behind || !has_left_changes_) {
      // This makes one part and takes the job off when it is through, so the loop must not pop it
      // as well.
      RunPart();
      continue;
    }
    jobs_.pop_front();
  }
  posted_ = false;
}

}  // namespace qx
