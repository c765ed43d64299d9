/*
 * Works through a queue of mail ids, with one request under way at a time. StartFetch fills the
 * queue, Next hands its first id to FetchMail, and DidFetch posts the following Next, until an
 * empty queue completes the flow. A failed mail is logged and passed over.
 */
#include "engine/fetching/fetch_content.h"

#include <algorithm>

#include "engine/fetching/mail_fetch_service.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"

namespace qx {

void FetchContent::StartFetch(const std::vector<int64_t>& mails) {
  // Backwards, as each goes to the front: {1, 2, 3} before a waiting 9 gives 1, 2, 3, 9. An id
  // that already waits keeps its place.
  for (auto mail = mails.rbegin(); mail != mails.rend(); ++mail) {
    if (std::ranges::find(queue_, *mail) == queue_.end()) queue_.push_front(*mail);
  }
  Next();
}

void FetchContent::Next() {
  if (fetching_) return;
  if (queue_.empty()) return Complete();
  const int64_t mail = queue_.front();
  queue_.pop_front();
  fetching_ = true;
  FetchMailCallbacks callbacks;
  callbacks.fetch_done =
      weak_.Bind([this, mail](const entity::MailPtr&, const shared::ErrorPtr& error) { DidFetch(mail, error); });
  FetchMail(account_, mail, true, priority_, std::move(callbacks));
}

void FetchContent::DidFetch(int64_t mail, const shared::ErrorPtr& error) {
  if (error) LOG(INFO) << "DidFetch: account=" << account_ << ", mail_id=" << mail << ", error=" << error;
  fetching_ = false;
  shared::PostTaskToMain(weak_.Bind([this] { Next(); }));  // refusals come at once, one within the other
}

void FetchContentFlowScheduler::StartFetch(int64_t account, const std::vector<int64_t>& mails, int priority) {
  FetchContent* flow = flows_.Find(account);
  // The priority counts only when the flow is made; later calls for a running one leave it as it
  // was.
  if (!flow) flow = flows_.Add(account, std::make_shared<FetchContent>(account, priority));
  flow->StartFetch(mails);
}

void FetchContentFlowScheduler::OnAccountEvent(const entity::AccountMeta& account) {
  flows_.AbortAccount(account.id, nullptr);
}

}  // namespace qx
