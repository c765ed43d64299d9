/*
 * Searches several sources for a typed text and reports them as one result. The runner lets one
 * search run at a time; each request of it holds a copy of a token, and when the last copy goes,
 * the answer is posted, reported if its text is still the newest, and the runner moves on.
 */
#include "ui/editor/recipients/match_helper.h"

#include "engine/contacts/match_input_contacts_flow.h"
#include "engine/frame/flow_manager.h"
#include "model/cache/cache_manager.h"
#include "model/cache/contacts_cache.h"
#include "shared/thread_manager.h"

namespace ui {

std::shared_ptr<const void> MakeCompletionToken(std::function<void()> all_released) {
  const auto release = [all_released = std::move(all_released)](const void*) { shared::PostTaskToMain(all_released); };
  // The pointer is null, but a shared_ptr made with a deleter still calls it when the last copy
  // goes.
  return {nullptr, release};
}

void LatestRequestRunner::Submit(const std::string& text) {
  if (busy_) {
    pending_ = text;
    return;
  }
  busy_ = true;
  work_(text, weak_.ToWeakCallback([this] { Done(); }));
}

void LatestRequestRunner::Done() {
  busy_ = false;
  // If "a" runs while "ab" and "abc" come, only "abc" follows. Emptying pending_ first keeps it
  // from running twice.
  if (const std::string text = std::exchange(pending_, {}); !text.empty()) Submit(text);
}

void LatestRequestRunner::Reset() {
  // Keeps a late Done of the old work from marking newer work as finished.
  weak_.Cancel();
  busy_ = false;
  pending_.clear();
}

void MatchHelper::Start(const std::string& text, Callback callback, int sources) {
  callback_ = std::move(callback);
  sources_ = sources;
  newest_ = text;
  runner_.Submit(text);
}

void MatchHelper::Cancel() {
  callback_ = nullptr;
  newest_.clear();
  runner_.Reset();
}

void MatchHelper::DoSearch(const std::string& text, std::function<void()> done) {
  const auto matches = std::make_shared<RecipientMatches>();
  const auto answer = runner_.BindAnswer([this, text, matches, done = std::move(done)] {
    // The callback may destroy this helper; `done` leads back into its runner.
    const WeakFlag alive = GetWeakFlag();
    if (const Callback callback = callback_; callback && text == newest_) callback(text, *matches);
    if (!alive.expired()) done();
  });
  const auto token = MakeCompletionToken(answer);
  if (sources_ & kContacts) {
    const auto matched = [matches, token](const qx::ContactMatches& recent, const qx::ContactMatches& others) {
      matches->recent = recent;
      matches->others = others;
    };
    qx::FlowManager::GetInstance()->Get<qx::MatchInputContactsFlowScheduler>()->Match(text, matched);
  }
  if (sources_ & kGroups) {
    qx::GroupSearch::Search(text, [matches, token](const qx::GroupSearch::Groups& groups) {
      for (const auto& group : groups) {
        if (cache::GetContactsCache()->GroupHasMailAddress(group->Uid)) matches->groups.push_back(group);
      }
    });
  }
  if (sources_ & kMailGroups) {
    qx::MailQunSearch::Search(
        text, [matches, token](const std::vector<entity::QunProfile>& groups) { matches->mail_groups = groups; });
  }
}

}  // namespace ui
