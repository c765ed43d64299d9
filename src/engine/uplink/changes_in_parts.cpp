#include "engine/uplink/changes_in_parts.h"

#include <algorithm>

#include "shared/thread_manager.h"

namespace qx {
namespace {

// They are taken out, so that not all records of a long job die at its end.
MailsInParts MakeParts(entity::MailMetas mails) {
  const size_t count = mails.size();
  return {count, [mails = std::make_shared<entity::MailMetas>(std::move(mails))](size_t begin, size_t end) {
            return entity::MailMetas(std::move_iterator(mails->begin() + begin),
                                     std::move_iterator(mails->begin() + end));
          }};
}

}  // namespace

void ChangesInParts::Run(entity::MailMetas mails, Change change) {
  if (!mails.empty()) Add({.mails = MakeParts(std::move(mails)), .change = std::move(change)});
}

void ChangesInParts::Run(MailsInParts mails, Change change) {
  if (mails.count > 0) Add({.mails = std::move(mails), .change = std::move(change), .looked_up = false});
}

void ChangesInParts::LookUpAll() {
  for (Job& job : jobs_) {
    if (std::exchange(job.looked_up, true)) continue;
    job.mails = MakeParts(job.mails.look_up(std::exchange(job.done, 0), job.mails.count));
  }
}

void ChangesInParts::RunBehind(std::function<void()> task) {
  Add({.change = [task = std::move(task)](const entity::MailMetas&) { task(); }});
}

void ChangesInParts::Add(Job job) {
  jobs_.push_back(std::move(job));
  if (!posted_) RunPart();
}

// The rest is on its way before the change is made: whoever hears of that may ask for the next one.
void ChangesInParts::RunPart() {
  constexpr size_t kPart = 500;
  if (jobs_.empty()) return;
  Job& job = jobs_.front();
  const size_t begin = job.done, end = std::min(begin + kPart, job.mails.count);
  const entity::MailMetas part = end > begin ? job.mails.look_up(begin, end) : entity::MailMetas();
  const Change change = job.change;
  job.done = end;
  if (end == job.mails.count) jobs_.pop_front();
  if (!jobs_.empty() && !posted_) {
    posted_ = shared::PostTaskToMain(weak_.Bind([this] {
      posted_ = false;
      RunPart();
    }));
  }
  change(part);
}

void ChangesInParts::Finish() {
  posted_ = true;
  while (!jobs_.empty()) RunPart();
  posted_ = false;
}

}  // namespace qx
