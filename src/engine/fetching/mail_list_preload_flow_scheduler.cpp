#include "engine/fetching/mail_list_preload_flow_scheduler.h"

#include <algorithm>

#include "engine/fetching/mail_fetch_service.h"
#include "entity/account_traits.h"
#include "entity/attachment_file.h"
#include "model/cache/accounts.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"

namespace qx {
namespace {

constexpr int kPriority = 1;
constexpr int64_t kLongest = 30'000;  // ms

bool IsValid(const entity::MailKey& mail) {
  return mail.account_id > 0 && mail.mail_id > 0;
}

bool LacksPictures(const entity::Mail& mail) {
  return std::ranges::any_of(mail.GetAttachmentsOfType1(),
                             [](const auto& picture) { return !entity::HasWholeFile(*picture); });
}

}  // namespace

void MailListPreloadFlowScheduler::AddRequester(const std::shared_ptr<PreloadMailDelegate>& delegate, int priority) {
  const auto known = std::ranges::find_if(
      requesters_, [&](const Requester& requester) { return requester.delegate.lock() == delegate; });
  if (known == requesters_.end()) {
    requesters_.push_back({delegate, priority, true});
    std::ranges::stable_sort(requesters_, {}, &Requester::priority);
  } else {
    known->pending = true;
  }
  RunNext();
}

void MailListPreloadFlowScheduler::RemoveRequester(const PreloadMailDelegate* delegate) {
  SetPending(delegate, false);
}

void MailListPreloadFlowScheduler::SetPending(const PreloadMailDelegate* delegate, bool pending) {
  for (Requester& requester : requesters_) {
    if (requester.delegate.lock().get() == delegate) requester.pending = pending;
  }
}

void MailListPreloadFlowScheduler::RunNext() {
  while (!running_) {
    std::erase_if(requesters_, [](const Requester& requester) { return requester.delegate.expired(); });
    const auto next = std::ranges::find(requesters_, true, &Requester::pending);
    if (next == requesters_.end()) return;
    const std::shared_ptr<PreloadMailDelegate> delegate = next->delegate.lock();
    if (!Preload(delegate)) SetPending(delegate.get(), false);
  }
}

bool MailListPreloadFlowScheduler::Preload(const std::shared_ptr<PreloadMailDelegate>& delegate) {
  entity::MailKey mail = delegate->GetNextSummaryMail();
  const bool content_only = IsValid(mail);
  if (!IsValid(mail)) mail = delegate->GetNextInlineMail();
  if (!IsValid(mail)) mail = delegate->GetNextMail();
  const cache::AccountMetaPtr account = IsValid(mail) ? cache::GetAccountMeta(mail.account_id) : nullptr;
  if (!account || entity::TraitsOf(account->type).lists_whole_mails) return false;
  running_ = true;
  current_ = delegate;
  mail_ = mail;
  guard_.Start(kLongest, [this] { OnTimeout(); });
  FetchMailCallbacks callbacks;
  callbacks.fetch_done =
      weak_.Bind([this](const entity::MailPtr& fetched, const shared::ErrorPtr& error) { DidFetch(fetched, error); });
  FetchMail(mail.account_id, mail.mail_id, content_only, kPriority, std::move(callbacks));
  return true;
}

void MailListPreloadFlowScheduler::OnTimeout() {
  weak_.Invalidate();  // the answer may still come
  DidFetch(nullptr, shared::MakeLogicError(0, "Logical", "Time out"));
}

void MailListPreloadFlowScheduler::DidFetch(const entity::MailPtr& mail, const shared::ErrorPtr& error) {
  guard_.Stop();
  if (const auto delegate = current_.lock()) {
    const bool came = mail && mail->meta;
    delegate->OnPreloadFinished(mail_, error, came ? mail->meta : nullptr, came && LacksPictures(*mail));
  }
  shared::PostTaskToMain(weak_.Bind([this] {
    running_ = false;
    RunNext();
  }));
}

}  // namespace qx
