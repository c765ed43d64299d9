#include "engine/webmail/bring_home_rorav.h"

#include <algorithm>
#include <charconv>

#include "engine/fetching/mail_fetch_service.h"
#include "engine/frame/flow_manager.h"
#include "engine/listing/list_mail_flow_scheduler.h"
#include "engine/webmail/list_mail_flow_rorav.h"
#include "platform/base/log.h"
#include "protocol/base/error_meaning.h"
#include "protocol/rorav/core.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/base/disk_error.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"

namespace qx {
namespace {

constexpr int kBackground = 1;
constexpr int32_t kIdsAtOnce = 1000;
constexpr size_t kPage = 250;  // each waits for the disk
constexpr int kPagesAtOnce = 2;
constexpr int kMostTexts = 3000;    // the others with the next start
constexpr int64_t kPause = 30'000;  // ms

std::vector<int64_t> ReadIdsWithoutText(const entity::Mailbox& mailbox) {
  storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(mailbox.account_id);
  std::vector<int64_t> mails;
  if (provider) provider->GetMailIdsWithoutSummary(mailbox.Id, 0, kMostTexts, &mails);
  return mails;
}

}  // namespace

BringHomeRorav::BringHomeRorav(entity::Mailboxes mailboxes, DoneCallback done)
    : mailboxes_(std::move(mailboxes)), done_(std::move(done)) {}

void BringHomeRorav::Run() {
  AskForIds();
}

void BringHomeRorav::AskForIds() {
  if (current_ == mailboxes_.size()) return done_(nullptr);  // which may delete this
  const std::string& id = mailboxes_[current_].Id;
  rorav::ListMessagesParam wanted;
  std::from_chars(id.data(), id.data() + id.size(), wanted.folders.emplace_back());
  if (wanted.folders.front() <= 0) return Next();  // only here
  wanted.descending = true;
  wanted.start = asked_;
  wanted.limit = kIdsAtOnce;
  rorav::Core::GetInstance()->ListMessages(
      mailboxes_[current_].account_id, wanted,
      weak_.Bind([this](const shared::ErrorPtr& error, const Ids& ids) { DidGetIds(error, ids); }));
}

// The server may answer fewer than it was asked for: it has no more when none come, or the same again.
void BringHomeRorav::DidGetIds(const shared::ErrorPtr& error, const Ids& ids) {
  if (error) return HandleError(error);
  if (ids.empty() || ids.back() == last_id_) return FetchMissingTexts();
  last_id_ = ids.back();
  asked_ += static_cast<int32_t>(ids.size());
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [mailbox = mailboxes_[current_], ids] { return ListMailFlowRorav::FindUnknown(mailbox, ids); },
      weak_.Bind([this](const Ids& unknown) {
        unknown_ = unknown;
        ListPages();
      }));
  if (!posted) done_(nullptr);
}

// While one page is stored the server already works at the next.
void BringHomeRorav::ListPages() {
  if (unknown_.empty()) return AskForIds();
  const auto alive = weak_.token();  // a refusal comes at once
  for (int i = 0; i < kPagesAtOnce && !alive.expired() && working_ == i && !unknown_.empty(); ++i) ListPage();
}

void BringHomeRorav::ListPage() {
  const auto end = unknown_.begin() + static_cast<ptrdiff_t>(std::min(kPage, unknown_.size()));
  const Ids page(unknown_.begin(), end);
  unknown_.erase(unknown_.begin(), end);
  ++working_;
  const auto flow = std::make_shared<ListMailFlowRorav>(mailboxes_[current_], kBackground);
  flow->SetIds(page);
  FlowManager::GetInstance()->Get<ListMailFlowScheduler>()->ListChosen(
      mailboxes_[current_], flow,
      weak_.Bind([this, page](const shared::ErrorPtr& error, const entity::MailMetas&, const ListMailResult&) {
        DidListPage(page, error);
      }));
}

void BringHomeRorav::DidListPage(const Ids& page, const shared::ErrorPtr& error) {
  --working_;
  if (error) {
    error_ = error;
    unknown_.insert(unknown_.begin(), page.begin(), page.end());
  }
  if (!error_ && !unknown_.empty()) return ListPage();
  if (working_ > 0) return;
  error_ ? HandleError(std::exchange(error_, nullptr)) : AskForIds();
}

void BringHomeRorav::FetchMissingTexts() {
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [mailbox = mailboxes_[current_]] { return ReadIdsWithoutText(mailbox); },
      weak_.Bind([this](const std::vector<int64_t>& mails) {
        if (!mails.empty()) {
          GetMailFetchService()->PrefetchContents(mailboxes_[current_].account_id, mails, kBackground);
        }
        Next();
      }));
  if (!posted) done_(nullptr);
}

void BringHomeRorav::Next() {
  ++current_;
  asked_ = 0;
  last_id_.clear();
  unknown_.clear();
  AskForIds();
}

// A mailbox that cannot be listed keeps no other away. A server that is busy and a disk that is full do.
void BringHomeRorav::HandleError(const shared::ErrorPtr& error) {
  LOG(WARNING) << "Bringing home " << mailboxes_[current_] << ": " << error;
  if (mail::IsSignInError(error)) return done_(error);
  const mail::Meaning meaning = mail::MeaningOf(error);
  const bool is_passing =
      meaning == mail::Meaning::kNoConnection || meaning == mail::Meaning::kLater || storage::IsDiskAtFault(error);
  if (!is_passing) return Next();
  timer_.Start(kPause, [this] { ListPages(); });
}

}  // namespace qx
