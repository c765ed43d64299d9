#include "engine/uplink/changes_in_parts.h"

#include <algorithm>

#include "shared/thread_manager.h"

namespace qx {

void ChangesInParts::Run(const entity::MailMetas& mails, Change change) {
  if (!mails.empty()) Add({.mails = mails, .change = std::move(change)});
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
  const size_t begin = job.done, end = std::min(begin + kPart, job.mails.size());
  // Taken out, so that not all records of a long job die at its end.
  const entity::MailMetas part(std::move_iterator(job.mails.begin() + begin),
                               std::move_iterator(job.mails.begin() + end));
  const Change change = job.change;
  job.done = end;
  if (end == job.mails.size()) jobs_.pop_front();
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
