#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "engine/contacts/contact_search.h"
#include "model/lookup/contact_matches.h"
#include "ui/framework/weak_callback.h"

namespace ui {

// Runs one piece of work for a text at a time. Of the texts that come meanwhile only the newest is kept, and is next.
class LatestRequestRunner {
 public:
  using Work = std::function<void(const std::string& text, std::function<void()> done)>;

  explicit LatestRequestRunner(Work work) : work_(std::move(work)) {}
  void Submit(const std::string& text);
  void Reset();  // the work that runs is no longer waited for
  // With what the work answers: nothing happens when it is no longer waited for.
  template <class Answer>
  auto BindAnswer(Answer answer) {
    return weak_.ToWeakCallback(std::move(answer));
  }

 private:
  void Done();

  const Work work_;
  bool busy_ = false;
  std::string pending_;  // "": none
  WeakCallbackFlag weak_;
};

// Runs `all_released` in a task of the UI thread when the last copy is gone. Each of several requests keeps one with
// its callback: also one that never answers lets it go.
std::shared_ptr<const void> MakeCompletionToken(std::function<void()> all_released);

// Who could be meant by a typed text.
struct RecipientMatches {
  std::vector<entity::QunProfile> mail_groups;
  qx::GroupSearch::Groups groups;  // with a mail address in them
  qx::ContactMatches recent, others;
  bool empty() const { return mail_groups.empty() && groups.empty() && recent.empty() && others.empty(); }
};

// Looks up what somebody types, letter by letter. UI thread.
class MatchHelper final : public SupportWeakCallback {
 public:
  // The answer is about `text`. It comes in a task, and only for the newest text.
  using Callback = std::function<void(const std::string& text, const RecipientMatches& matches)>;
  enum Sources { kMailGroups = 1, kGroups = 2, kContacts = 4, kEverybody = 7 };

  void Start(const std::string& text, Callback callback, int sources = kEverybody);
  void Cancel();

 private:
  void DoSearch(const std::string& text, std::function<void()> done);

  Callback callback_;
  int sources_ = kEverybody;
  std::string newest_;
  LatestRequestRunner runner_{
      [this](const std::string& text, std::function<void()> done) { DoSearch(text, std::move(done)); }};
};

}  // namespace ui
