#include "engine/imap/list_all_imap_mails_task_queue.h"

#include "engine/fetching/mail_fetch_service.h"
#include "model/lookup/session_info.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/base/disk_error.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"

namespace qx {
namespace {

constexpr int kPriority = 0, kPagesAtOnce = 2, kIdsAtOnce = 100, kPause = 30;
constexpr uint64_t kPage = 100;

int GetRank(const entity::Mailbox& mailbox) {
  constexpr int kOrder[] = {1, 20, 3, 2, 5, 4};  // types: inbox, the user's, sent, drafts, spam, deleted
  return std::ranges::find(kOrder, mailbox.Type) - std::begin(kOrder);
}

std::vector<int64_t> ReadIdsWithoutText(const entity::Mailbox& mailbox, int64_t after) {
  const storage::AccountStorage* const storage = storage::GetAccountStorage(mailbox.account_id);
  std::vector<int64_t> mails;
  if (!storage || !storage->mailmeta_provider()->GetMailIdsWithoutSummary(mailbox.Id, after, kIdsAtOnce, &mails)) {
    LOG(ERROR) << "Failed get local ids.";
  }
  return mails;
}

}  // namespace

ListAllImapMailsTaskQueue::ListAllImapMailsTaskQueue(entity::Mailboxes mailboxes, DoneCallback done)
    : mailboxes_(std::move(mailboxes)), done_(std::move(done)), searches_(kPriority) {
  std::ranges::stable_sort(mailboxes_, {}, GetRank);
}

void ListAllImapMailsTaskQueue::Run() {
  timer_.StartRepeating(1000, [this] { OnTimer(); });
  Continue();
}

void ListAllImapMailsTaskQueue::OnTimer() {
  disk_.AddSample(disk_activity_.Sample(), working_ > 0);
  if (pause_ > 0) --pause_;
  Continue();
}

void ListAllImapMailsTaskQueue::Continue() {
  if (!done_ || !CanRun()) return;
  if (listing_) {
    while (working_ < kPagesAtOnce && current_ < mailboxes_.size()) ListPage();
    if (working_ > 0) return;
    LOG(INFO) << "Prelist metas done. Begin prefetch contents.";
    listing_ = false;
    current_ = 0;
  }
  if (working_ == 0) RunFetchContentTask();
}

void ListAllImapMailsTaskQueue::ListPage() {
  const entity::Mailbox& mailbox = mailboxes_[current_];
  if (!getter_) getter_ = std::make_shared<IMAPUnloadRemoteIDGetterForPreload>(mailbox, kPage, &searches_);
  ListMailFlowIMAP* const flow = pages_.Add(++last_page_, std::make_shared<ListMailFlowIMAP>(mailbox, kPriority));
  flow->SetGetter(getter_);
  ++working_;
  flow->ListOld({}, kAllMails,
                weak_.Bind([this, index = current_](const shared::ErrorPtr& error, const entity::MailMetas&,
                                                    const ListMailResult& result) { OnListed(index, error, result); }));
}

void ListAllImapMailsTaskQueue::OnListed(size_t mailbox, const shared::ErrorPtr& error, const ListMailResult& result) {
  --working_;
  if (error && !HandleError(error)) return;
  // What a page could not bring is left out until the next start. Once the server can be reached and the disk has room
  // again, all is asked for anew.
  const bool is_over = result.cursor == 0;
  if (mailbox == current_ && (is_over || pause_ > 0)) {
    getter_ = nullptr;
    if (pause_ == 0) ++current_;
  }
  Continue();
}

void ListAllImapMailsTaskQueue::RunFetchContentTask() {
  if (current_ == mailboxes_.size()) {
    LOG(INFO) << "Prefetch contents done.";
    return End(nullptr);
  }
  ++working_;
  if (pending_ids_.empty()) {
    const bool posted = shared::PostTaskForResult(
        shared::QX_DB, [mailbox = mailboxes_[current_], last = last_id_] { return ReadIdsWithoutText(mailbox, last); },
        weak_.Bind([this](const std::vector<int64_t>& mails) { OnLocalIds(mails); }));
    if (!posted) End(nullptr);
    return;
  }
  FetchMailCallbacks callbacks;
  callbacks.fetch_done =
      weak_.Bind([this](const entity::MailPtr&, const shared::ErrorPtr& error) { DidFetchContent(error); });
  FetchMail(mailboxes_[current_].account_id, pending_ids_.front(), true, kPriority, std::move(callbacks));
}

void ListAllImapMailsTaskQueue::OnLocalIds(const std::vector<int64_t>& mails) {
  --working_;
  pending_ids_.assign(mails.begin(), mails.end());
  last_id_ = mails.empty() ? 0 : mails.back();
  if (mails.empty()) ++current_;
  Continue();
}

void ListAllImapMailsTaskQueue::DidFetchContent(const shared::ErrorPtr& error) {
  --working_;
  if (error && !HandleError(error)) return;
  if (pause_ == 0) {
    pending_ids_.pop_front();
  } else if (!storage::IsDiskAtFault(error) &&
             std::exchange(broken_off_, pending_ids_.front()) == pending_ids_.front()) {
    return CheckServer();
  }
  shared::PostTaskToMain(weak_.Bind([this] { Continue(); }));  // refusals come at once, one within the other
}

// It has hung up on the same mail twice. When it can be reached, the mail is at fault, and must not keep others away.
void ListAllImapMailsTaskQueue::CheckServer() {
  const mail::SessionInfoPtr info = CreateReceivingSessionInfo(mailboxes_[current_].account_id);
  if (!info) return End(nullptr);
  ++working_;
  auto operation = std::make_shared<mail::IMAPCheckAccountOperation>(info, kPriority);
  operation->SetCallback(weak_.Bind([this](const shared::ErrorPtr& error, mail::Nothing) {
    --working_;
    if (!error) {
      pending_ids_.pop_front();
      pause_ = 0;
    }
    Continue();
  }));
  searches_.RunOperation(mail::GetIMAPOperationManager(), std::move(operation));
}

bool ListAllImapMailsTaskQueue::HandleError(const shared::ErrorPtr& error) {
  const mail::ErrorCode code = mail::CodeOf(error);
  if (shared::IsSignInError(error) || code == mail::ErrorCode::QXAuthConfined) {
    LOG(WARNING) << "IMAP error " << error << ". Terminate flow";
    End(error);
    return false;
  }
  if (code == mail::ErrorCode::Connection || storage::IsDiskAtFault(error)) pause_ = kPause;
  return true;
}

void ListAllImapMailsTaskQueue::End(const shared::ErrorPtr& error) {
  timer_.Stop();
  if (const DoneCallback done = std::exchange(done_, nullptr)) done(error);  // which may delete this
}

}  // namespace qx
