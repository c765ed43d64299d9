#pragma once

#include <algorithm>
#include <functional>
#include <vector>

namespace ui {

// What a compose window does with its mail, one after the other: each of these reads the page and writes the store.
class WriteSteps {
 public:
  enum Step { kNone = 0, kAutoSave = 1, kManualSave = 2, kSwitchAccount = 3, kSend = 4 };

  explicit WriteSteps(std::function<void(Step step)> run) : run_(std::move(run)) {}

  // A second wish to send, as of a double click, is the same one.
  void Request(Step step) {
    if (step == kSend && (current_ == kSend || std::ranges::find(waiting_, kSend) != waiting_.end())) return;
    waiting_.push_back(step);
    RunNext();
  }
  // Every end of a step calls it, else nothing is saved or sent any more.
  void Finish() {
    current_ = kNone;
    RunNext();
  }
  Step current() const { return current_; }

 private:
  // A saving by itself gives way: what comes behind it reads the page as well.
  void RunNext() {
    if (current_ != kNone || waiting_.empty()) return;
    auto next = std::ranges::find_if(waiting_, [](Step step) { return step != kAutoSave; });
    if (next == waiting_.end()) --next;
    current_ = *next;
    waiting_.erase(waiting_.begin(), next + 1);
    run_(current_);
  }

  const std::function<void(Step step)> run_;
  std::vector<Step> waiting_;
  Step current_ = kNone;
};

}  // namespace ui
