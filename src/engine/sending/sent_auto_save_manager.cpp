/*
 * Finds out for each account whether its server files sent mails by itself, and uploads them where
 * it does not. While that is open, a sent mail starts a timer, after which the folder of sent mail
 * is listed and the mail's stored row tells the answer. Listed mails also reach the handler set in
 * the constructor, which settles mails whose sending was in doubt and reopens the question when
 * two copies turn up. Database work is posted to QX_DB; the members are used only outside of those
 * jobs, in calls and replies.
 */
#include "engine/sending/sent_auto_save_manager.h"

#include "engine/listing/mail_list_service.h"
#include "engine/sending/send_mail_flow.h"
#include "engine/server_ids/mail_changes.h"
#include "entity/account_traits.h"
#include "model/cache/accounts.h"
#include "model/lookup/listable_mailbox.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/sent_mail.h"
#include "storage/mail/server_ids.h"

namespace qx {
namespace {

// These numbers are written to the setting, so reordering them would change what stored accounts
// mean.
enum SentAutoSaveType : int32_t { kUndecided, kClientSaves, kServerSaves };

// Undecided is an answer, too; kServerSaves: there is nothing to do.
int32_t GetType(int64_t account) {
  // MayNeedSave has to come first: it is false for an account without a config, so the config is
  // read only where there was one. Such an account counts as kServerSaves.
  return SentAutoSaveManager::MayNeedSave(account) ? cache::GetAccountConfig(account)->SentAutoSaveType : kServerSaves;
}

// On QX_DB.
bool HasSecondCopy(storage::MailMetaProvider* provider, const entity::MailMeta& mail) {
  std::vector<int64_t> same;
  entity::MailMetas copies;
  return provider->GetMailIdsByMessageId(mail.MessageId, &same) && provider->GetMailMetasByIds(same, &copies) &&
         std::ranges::any_of(copies, [&](const entity::MailMetaPtr& copy) {
           // Rows 7 and 9 with one Message-ID, SentId and mailbox are two copies if the other one
           // has a valid remote id. One that still waits for its upload does not count.
           return copy->LocalId != mail.LocalId && copy->Mailbox == mail.Mailbox && copy->SentId == mail.SentId &&
                  storage::IsValidRemoteId(copy->RemoteId);
         });
}

}  // namespace

SentAutoSaveManager::SentAutoSaveManager() {
  mail_events_.OnMailsUpdated = [this](int64_t account, const entity::MailMetas& mails, const entity::MailMetas*) {
    entity::MailMetas sent;
    std::ranges::copy_if(mails, std::back_inserter(sent), [](const entity::MailMetaPtr& mail) {
      // Without a SentId a mail passes only where the account's kind files sent mails. The
      // Message-ID is needed to find its other copies, and the remote id shows that the server has
      // it.
      const bool may_be_ours = !mail->SentId.empty() || entity::TraitsOf(mail->account_kind).files_sent_mails;
      return may_be_ours && !mail->MessageId.empty() && storage::IsValidRemoteId(mail->RemoteId);
    });
    if (sent.empty()) return;
    SettleTakenMails(account, sent);
    // A double can tell something only while the client uploads as well.
    if (GetType(account) == kClientSaves) LookForSecondCopies(account, sent);
  };
}

// Acts on the type as it was on entry: upload now, wait and look, or nothing at all for
// kServerSaves.
void SentAutoSaveManager::OnMailSent(int64_t account, int64_t mail) {
  const int32_t type = GetType(account);
  if (type == kClientSaves) SaveSent(account);
  if (type != kUndecided) return;
  LOG(INFO) << "Sent save detect. account " << account;
  // One timer serves the whole account. By default it waits 15000 ms, or 120000 ms for an account
  // in slow_, which lives in memory only and is empty again after a restart.
  detections_[account].Start(slow_.contains(account) ? patience_.late_ms : patience_.usual_ms,
                             [=, this] { Detect(account, mail); });
}

void SentAutoSaveManager::Resume(int64_t account) {
  if (GetType(account) == kServerSaves) return;
  shared::PostTaskForResult(
      shared::QX_DB,
      [account] {
        storage::AccountStorage* const storage = storage::GetAccountStorage(account);
        const std::vector<int64_t> mails = storage ? storage::FindUnsavedSentMails(storage) : std::vector<int64_t>();
        // One mail is enough for all: SaveSent queues whatever is unsaved, and the detection needs
        // just one to look at. 0 says that there is none.
        return mails.empty() ? 0 : mails.back();
      },
      weak_.Bind([=, this](int64_t mail) {
        if (mail != 0) OnMailSent(account, mail);
      }));
}

void SentAutoSaveManager::Detect(int64_t account, int64_t mail) {
  const entity::Mailbox sent = cache::GetMailboxByType(account, entity::kSent);
  // The type stays undecided here, so the next sent mail tries again.
  if (!IsListableRemoteMailbox(sent)) {
    LOG(INFO) << "Sent is not syncable. account " << account;
    return;
  }
  ListNewMails(sent, {}, kAllMails, 2,
               weak_.Bind([=, this](const shared::ErrorPtr& error, const entity::MailMetas&, const ListMailResult&) {
                 if (!error) return DidListSent(account, mail);
                 LOG(WARNING) << "Sent save detect: " << error;  // the next mail tells
               }));
}

// When the server has a copy, the listing has given the mail its id.
void SentAutoSaveManager::DidListSent(int64_t account, int64_t mail) {
  shared::PostTaskForResult(
      shared::QX_DB,
      [=] {
        entity::MailMetaPtr sent;
        storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(account);
        const bool found = provider && provider->GetMailMeta(mail, &sent);
        if (!found) return int32_t{kUndecided};  // the user has deleted it
        return int32_t{storage::IsValidRemoteId(sent->RemoteId) ? kServerSaves : kClientSaves};
      },
      weak_.Bind([=, this](int32_t type) {
        // The type may have been settled while the job ran, or the account may have lost its
        // config; either way this late answer is dropped.
        if (type == kUndecided || GetType(account) != kUndecided) return;
        SetSentAutoSaveType(account, type);
        // This also takes along the mails that were sent during the wait.
        if (type == kClientSaves) SaveSent(account);
      }));
}

// Gmail is known to keep what is sent.
bool SentAutoSaveManager::MayNeedSave(int64_t account) {
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
  // An account without an SMTP server counts as not needing it. The host is compared as a whole,
  // in any case of letters.
  return config && entity::TraitsOf(config->Type).may_file_sent_mails && config->SMTPServerConfig &&
         !platform::EqualsIgnoringCase(config->SMTPServerConfig->host, "smtp.gmail.com");
}

void SentAutoSaveManager::SetSentAutoSaveType(int64_t account, int32_t type) {
  LOG(INFO) << "Sent save type is changed to " << type << ", account " << account;
  // GetType reads the cache, so this is what the running client goes by. The setting below carries
  // it over a restart; without a settings service the change lasts only for this run.
  cache::ChangeAccount(account, [type](entity::AccountInfo* info) { info->config.SentAutoSaveType = type; });
  config::ConfigService* const settings = config::GetAccountConfigService(account);
  if (!settings) return;
  settings->SetInt("SentAutoSaveType", type);
  settings->Serialize();
}

// The queue of changes brings them there, also after a restart.
void SentAutoSaveManager::SaveSent(int64_t account) {
  LOG(INFO) << "Sent save enable. account " << account;
  shared::PostTaskForResult(
      shared::QX_DB,
      [account] {
        storage::MailChanges changes;
        storage::AccountStorage* const storage = storage::GetAccountStorage(account);
        if (storage) storage::QueueUnsavedSentMails(storage, &changes);
        return changes;
      },
      weak_.Bind([account](const storage::MailChanges& changes) { PublishMailChanges(account, changes); }));
}

// The next mail shows anew, with more patience, what the server does: our own second copy, after a broken connection,
// looks the same.
void SentAutoSaveManager::LookForSecondCopies(int64_t account, const entity::MailMetas& sent) {
  shared::PostTaskForResult(
      shared::QX_DB,
      [account, sent] {
        storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(account);
        return provider && std::ranges::any_of(sent, [&](const auto& mail) { return HasSecondCopy(provider, *mail); });
      },
      weak_.Bind([this, account](bool doubled) {
        // Checked again, as the type may have changed during the search.
        if (!doubled || GetType(account) != kClientSaves) return;
        // OnMailSent looks here once the type is undecided, and then picks the longer wait.
        slow_.insert(account);
        SetSentAutoSaveType(account, kUndecided);
      }));
}

// The connection broke, or the client ended, before the server's answer was recorded.
void SentAutoSaveManager::SettleTakenMails(int64_t account, const entity::MailMetas& sent,
                                           const std::function<void()>& done) {
  const std::string folder = cache::GetMailboxByType(account, entity::kSent).Id;
  const auto was_taken = [&](const entity::MailMetaPtr& mail) {
    return mail->Mailbox == folder || mail->IsScheduleDelivery();
  };
  // The test is for the list as a whole: if one mail fits, all of them go on to RecordTakenMails.
  // If none does, no job is posted, but `done` must still run, as SettleDoubt waits for it.
  if (std::ranges::none_of(sent, was_taken)) {
    if (done) done();
    return;
  }
  struct Settled {
    std::vector<entity::MailPtr> mails;
    storage::MailChanges changes;
  };
  shared::PostTaskForResult(
      shared::QX_DB,
      [account, sent] {
        Settled settled;
        storage::AccountStorage* const storage = storage::GetAccountStorage(account);
        if (!storage) return settled;
        const std::vector<int64_t> taken = storage::RecordTakenMails(storage, sent);
        // Loaded in full here on QX_DB, because the reply hands whole mails to SaveSentCalendar.
        for (const int64_t id : taken) {
          if (const entity::MailPtr mail = storage::LoadFullMail(storage, id)) settled.mails.push_back(mail);
        }
        if (!taken.empty()) storage::FileSentMails(storage, &settled.changes);
        return settled;
      },
      weak_.Bind([account, done](const Settled& settled) {
        if (!settled.changes.saved.empty() || !settled.changes.removed.empty()) {
          PublishMailChanges(account, settled.changes);
        }
        for (const entity::MailPtr& mail : settled.mails) SaveSentCalendar(*mail);
        if (done) done();
      }));
}

// Runs in three steps, written below in reverse as each captures the next: read_folder on QX_DB,
// list, then settle. An answer without an error does not say that the mail was sent; the caller
// has to look at the mail itself.
void SentAutoSaveManager::SettleDoubt(const entity::MailKey& mail, DoneCallback done) {
  const auto read_folder = [mail] {  // where its copy would lie; "": there is no doubt
    storage::AccountStorage* const storage = storage::GetAccountStorage(mail.account_id);
    entity::MailMetaPtr failed;
    if (!storage || !storage::MayHaveArrived(storage, mail.mail_id) ||
        !storage->mailmeta_provider()->GetMailMeta(mail.mail_id, &failed)) {
      return std::string();
    }
    // A scheduled mail is looked for among the drafts, any other in the folder of sent mail.
    return storage::FindMailboxOfType(storage, failed->IsScheduleDelivery() ? entity::kDrafts : entity::kSent).Id;
  };
  const auto settle = [this, mail, done](const std::string& folder) {
    constexpr int kNewest = 50;
    shared::PostTaskForResult(
        shared::QX_DB,
        [mail, folder] {
          entity::MailMetas newest;
          storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(mail.account_id);
          // Up to 50 stored mails are compared, so a copy that lies beyond them is not found here.
          if (provider) provider->GetMailsOfMailbox(folder, 0, kNewest, 0, &newest);
          return newest;
        },
        weak_.Bind([this, mail, done](const entity::MailMetas& newest) {
          SettleTakenMails(mail.account_id, newest, [done] { done(nullptr); });
        }));
  };
  const auto list = [this, mail, settle, done](const std::string& id) {
    const entity::Mailbox folder = cache::GetMailboxById(mail.account_id, id);
    if (folder.Id.empty() || !CanListNewMails(folder)) return done(nullptr);
    ListNewMails(folder, {}, kAllMails, 2,
                 weak_.Bind([settle, id, done](const shared::ErrorPtr& error, const auto&, const auto&) {
                   // After a failed listing the stored mails prove nothing about the server, so
                   // the error goes to the caller and nothing is settled.
                   error ? done(error) : settle(id);
                 }));
  };
  shared::PostTaskForResult(shared::QX_DB, read_folder, weak_.Bind(list));
}

}  // namespace qx
