/*
 * Carries a change of very many mails through the store. The object on the UI thread only posts
 * work; the state lies in a shared Pass, which the posted tasks keep alive after the LongChange is
 * gone. Note writes the change down under a hold, TakeBack removes it by that hold, and Run
 * releases it and then reads part after part on QX_DB, to be applied on the UI thread. GoOn does
 * the same for what an earlier run of the client left.
 */
#include "engine/uplink/long_change.h"

#include <algorithm>
#include <deque>
#include <map>
#include <utility>

#include "engine/uplink/apply_change.h"
#include "engine/uplink/changes_in_parts.h"
#include "model/lookup/mailbox_util.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/long_changes.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/sync_provider.h"

namespace qx {
namespace {

int MakeHold() {
  static int last = 0;
  // The first is 1, so that 0 can mean that there is no hold.
  return ++last;
}

void ApplyPart(int64_t account, entity::SyncType type, const storage::LongChanges::Part& part) {
  if (type == entity::kMoveMail) return void(ApplyMove(account, part.mails, part.target));
  // Mails that already have the flag by now are left out, so that nothing needless is queued for
  // the server. Deleting takes them as they are.
  ApplyFlagChange(SelectCurrent(part.mails,
                                [type](const entity::MailMeta& mail) {
                                  return type == entity::kDeleteMail || NeedsFlagChange(mail, type);
                                }),
                  type);
}

// False: there are no more.
bool ReadUnnoted(storage::MailMetaProvider* provider, std::deque<int64_t>* rest, entity::MailMetas* mails) {
  constexpr size_t kMost = 250;
  // A batch whose mails have all gone yields nothing, which the caller would take for the end. So
  // it goes on until a batch has mails or no ids are left: 600 ids are tried as 250, 250 and 100.
  while (mails->empty() && !rest->empty()) {
    const auto end = rest->begin() + std::min(kMost, rest->size());
    const std::vector<int64_t> ids(rest->begin(), end);
    rest->erase(rest->begin(), end);
    provider->GetMailMetasByIds(ids, mails);
  }
  return !mails->empty();
}

}  // namespace

struct LongChange::Pass {
  const int64_t account;
  const entity::SyncType type;
  const std::string target;
  const std::vector<std::string> mailboxes;
  SelectCallback select;  // null: they are noted
  int hold = 0;           // 0: it can no longer be taken back
  int64_t last = 0;
  std::deque<int64_t> unnoted;

  // On a full disk it is done all the same, as it is with few mails: the user may delete their folder next.
  void Note(storage::SyncProvider* provider) {
    // Taken out, so that the selection runs once: when Run comes after Note, this returns at once.
    const SelectCallback selects = std::exchange(select, nullptr);
    if (!selects) return;
    const std::vector<int64_t> mails = selects();
    if (provider->long_changes()->Add(type, provider->GetPresentMailbox(target), mails, hold)) return;
    LOG(ERROR) << "A change of many mails cannot be noted";
    // These live in memory only, and Run takes them from here instead of from the store.
    unnoted.assign(mails.begin(), mails.end());
  }
};

LongChange::LongChange(int64_t account, entity::SyncType type, const std::string& target, SelectCallback select,
                       std::vector<std::string> mailboxes)
    : pass_(new Pass{.account = account,
                     .type = type,
                     .target = target,
                     .mailboxes = std::move(mailboxes),
                     .select = std::move(select)}) {}

// What is selected may still wait for earlier changes of the same mails.
void LongChange::RunOnDb(std::function<void(Pass* pass)> task) {
  const auto run = [pass = pass_, task = std::move(task)] { task(pass.get()); };
  const auto count = [account = pass_->account] { MailboxUtil::GetMailboxUnreads(account); };
  // Note decides this, and TakeBack follows the same way, so that it cannot overtake the Note it
  // is to undo.
  if (!notes_later_) {
    shared::PostTaskToDb(run);
    return count();
  }
  // RunStored reads until it gets null. The first call does the work and answers with the count of
  // unread mails, the second ends the job. The flag is shared, because the function is copied.
  const auto run_once = [run, count, has_run = std::make_shared<bool>()]() -> ChangesInParts::Step {
    if (std::exchange(*has_run, true)) return {};
    run();
    return count;
  };
  ChangesInParts::GetInstance()->RunStored(run_once, pass_->account, pass_->mailboxes);
}

void LongChange::Note() {
  const std::string mailbox = pass_->mailboxes.empty() ? "" : pass_->mailboxes.front();
  // With no mailbox known, the starred one stands for the whole account in MayBeAbout.
  const entity::MailboxType type = mailbox.empty() ? entity::kStarred : entity::MailboxType{};
  notes_later_ = ChangesInParts::GetInstance()->MayBeAbout({.account_id = pass_->account, .Id = mailbox, .Type = type});
  RunOnDb([hold = MakeHold()](Pass* pass) {
    storage::SyncProvider* const provider = storage::GetSyncProvider(pass->account);
    // Set before the change is noted, as Pass::Note stores it along with the mails.
    pass->hold = hold;
    if (provider) pass->Note(provider);
  });
}

void LongChange::TakeBack() {
  RunOnDb([](Pass* pass) {
    storage::SyncProvider* const provider = storage::GetSyncProvider(pass->account);
    // The hold is 0 once the first read of Run has released it: then it is too late for this.
    if (provider && pass->hold != 0) provider->long_changes()->TakeBack(pass->type, pass->hold);
    pass->unnoted.clear();
  });
}

void LongChange::Run() {
  const auto read = [pass = pass_]() -> ChangesInParts::Step {
    const storage::AccountStorage* const storage = storage::GetAccountStorage(pass->account);
    if (!storage) return {};
    storage::LongChanges* const changes = storage->sync_provider()->long_changes();
    storage::LongChanges::Part part{.target = storage->sync_provider()->GetPresentMailbox(pass->target)};
    // Only the first part finds a hold. It is released before anything is read, and a change that
    // was never noted is noted by the next line, with hold 0.
    if (const int hold = std::exchange(pass->hold, 0)) changes->Release(pass->type, hold);
    pass->Note(storage->sync_provider());
    // What could not be noted goes first; the store is asked only when none of that is left.
    // `last` stays in the pass from one part to the next.
    if (!ReadUnnoted(storage->mailmeta_provider(), &pass->unnoted, &part.mails) &&
        !changes->ReadPart(pass->type, storage->mailmeta_provider(), &pass->last, &part)) {
      return {};
    }
    return [pass, part] { ApplyPart(pass->account, pass->type, part); };
  };
  std::vector<std::string> mailboxes = pass_->mailboxes;
  // A move changes its target, too. An empty list must stay empty, though: it means unknown, and
  // the target alone would make it look as if no other mailbox were concerned.
  if (!mailboxes.empty() && pass_->type == entity::kMoveMail) mailboxes.push_back(pass_->target);
  ChangesInParts::GetInstance()->RunStored(read, pass_->account, std::move(mailboxes));
}

void LongChange::GoOn(int64_t account) {
  using MailboxesByType = std::map<entity::SyncType, std::vector<std::string>>;
  shared::PostTaskForResult(
      shared::QX_DB,
      [account] {
        MailboxesByType mailboxes;
        std::vector<entity::SyncType> types;
        storage::SyncProvider* const provider = storage::GetSyncProvider(account);
        if (provider && provider->long_changes()->ReleaseAll()) provider->long_changes()->GetTypes(&types);
        // Without a provider there are no types, so it is not used here.
        for (const entity::SyncType type : types) provider->long_changes()->GetMailboxes(type, &mailboxes[type]);
        return mailboxes;
      },
      [account](const MailboxesByType& mailboxes) {
        // With a null selection nothing is noted anew: the parts come from what the store already
        // has. The temporary object may go, as the job holds its Pass.
        for (const auto& [type, of_type] : mailboxes) LongChange(account, type, "", nullptr, of_type).Run();
      });
}

}  // namespace qx
