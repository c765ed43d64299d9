/*
 * Finds the mailboxes of an account that need a new comparison, by holding the folder status the
 * server tells now against the one stored. FindChanged starts on the UI thread, waits for the
 * server, compares on QX_DB and comes back to answer. On the way it leaves the status of each
 * changed mailbox in news_, where TakeNews collects it. The times that DidCompare notes decide
 * when a mailbox without a change count is due again.
 */
#include "engine/imap/agreed_mailboxes.h"

#include "model/lookup/session_info.h"
#include "platform/base/time.h"
#include "protocol/imap/imap_operations.h"
#include "storage/mail/mailbox_provider.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::AgreedMailboxes";
using Statuses = std::map<std::string, entity::FolderStatus>;

// On QX_DB. A folder of which the server tells nothing does not exist, whatever it lists.
entity::Mailboxes SelectChanged(const entity::Mailboxes& mailboxes, const Statuses& now) {
  entity::Mailboxes changed;
  for (const entity::Mailbox& mailbox : mailboxes) {
    storage::MailboxProvider* const provider = storage::GetMailboxProvider(mailbox.account_id);
    const auto status = now.find(mailbox.Id);
    // A mailbox skipped here counts as unchanged.
    if (!provider || status == now.end()) continue;
    storage::AgreedStatus agreed;
    provider->GetAgreedStatus(mailbox.Id, &agreed);
    if (agreed.status != status->second) changed.push_back(mailbox);
  }
  return changed;
}

}  // namespace

void AgreedMailboxes::FindChanged(const entity::Mailboxes& mailboxes, bool all, int priority,
                                  const Callback& callback) {
  if (mailboxes.empty()) return callback(nullptr, {});
  // The first mailbox stands for all, hence the rule that they belong to one account.
  const mail::SessionInfoPtr info = CreateReceivingSessionInfo(mailboxes.front().account_id);
  if (!info) return callback(MakeNoAccountError(kName), {});
  auto operation = std::make_shared<mail::IMAPStatusOperation>(info, priority);
  std::vector<std::string> folders;
  for (const entity::Mailbox& mailbox : mailboxes) folders.push_back(mailbox.Id);
  operation->SetFolders(std::move(folders));
  if (!all) operation->SetOneQuestion();
  operation->SetCallback(weak_.Bind([this, mailboxes, callback](const shared::ErrorPtr& error, const Statuses& now) {
    if (error) return callback(error, {});
    entity::Mailboxes due;
    for (const entity::Mailbox& mailbox : mailboxes) {
      const auto status = now.find(mailbox.Id);
      // A change count of 0 means that equal statuses prove nothing, so time decides. This is
      // worked out before the database task because compared_at_ belongs to the UI thread.
      if (status != now.end() && status->second.change == 0 && !WasComparedLately(mailbox)) due.push_back(mailbox);
    }
    const bool posted = shared::PostTaskForResult(
        shared::QX_DB,
        [mailboxes, now, due] {
          entity::Mailboxes changed = SelectChanged(mailboxes, now);
          for (const entity::Mailbox& mailbox : due) {
            // A due mailbox may have been found changed as well; it must not be listed twice. The
            // Id is enough within one account.
            if (std::ranges::find(changed, mailbox.Id, &entity::Mailbox::Id) == changed.end())
              changed.push_back(mailbox);
          }
          return changed;
        },
        weak_.Bind([this, now, callback](const entity::Mailboxes& changed) {
          // at() finds its entry, since both ways into the list require a status in now.
          for (const entity::Mailbox& mailbox : changed) news_[mailbox] = now.at(mailbox.Id);
          callback(nullptr, changed);
        }));
    // If the task was not posted its reply never comes, so the caller is answered here.
    if (!posted) callback(MakeNoAccountError(kName), {});
  }));
  mail::GetIMAPOperationManager()->Add(std::move(operation));
}

entity::FolderStatus AgreedMailboxes::TakeNews(const MailboxKey& mailbox) {
  // Extracting removes the entry, so a second call gets a default status.
  const auto news = news_.extract(mailbox);
  return news ? news.mapped() : entity::FolderStatus();
}

void AgreedMailboxes::DidCompare(const MailboxKey& mailbox) {
  compared_at_[mailbox] = platform::TicksMs();
}

bool AgreedMailboxes::WasComparedLately(const MailboxKey& mailbox) const {
  constexpr int64_t kLately = 30 * 60 * 1000;  // ms
  const auto at = compared_at_.find(mailbox);
  // A mailbox never compared is not late but due. One compared at tick 1000000 counts as recent up
  // to 2799999 and is due from 2800000.
  return at != compared_at_.end() && platform::TicksMs() - at->second < kLately;
}

// Whatever the event was, the account's times and news go, so its mailboxes without a change count
// are due at the next question.
void AgreedMailboxes::OnAccountEvent(const entity::AccountMeta& account) {
  const auto is_of_account = [&](const auto& entry) { return entry.first.account_id == account.id; };
  std::erase_if(compared_at_, is_of_account);
  std::erase_if(news_, is_of_account);
}

}  // namespace qx
