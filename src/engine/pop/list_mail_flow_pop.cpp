/*
 * Runs one listing of a POP3 inbox as a chain of asynchronous steps: fetch the server's list, drop
 * the uidls that the database knows, then download, parse and store the rest. Continue is the hub:
 * a finished download, parse or save updates its flag or counter and calls it, and it starts what
 * is possible or ends the run. Database work sits in static functions for QX_DB, which get copies
 * or shared constant sets in place of the members. error_ holds the last failure kept on the way,
 * and Finish reports it together with the mails that were stored.
 */
#include "engine/pop/list_mail_flow_pop.h"

#include <algorithm>
#include <charconv>

#include "engine/listing/recv_temp_file_deleter.h"
#include "engine/listing/save_listed_mails.h"
#include "engine/rules/automator_job.h"
#include "engine/rules/filter_manager.h"
#include "engine/rules/mail_filter_context.h"
#include "engine/usage/mail_statistics.h"
#include "engine/usage/perf_stat.h"
#include "model/cache/accounts.h"
#include "model/lookup/mail_util.h"
#include "model/lookup/session_info.h"
#include "model/notify/notification_center.h"
#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/base/worker_pool.h"
#include "protocol/mime/message_parser.h"
#include "shared/thread_manager.h"
#include "storage/account/account_path_provider.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/save_mail.h"
#include "storage/mail/search_provider.h"
#include "storage/mail/server_ids.h"
#include "storage/mail/uid_providers.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::ListMailFlowPOP";
// kMostPending limits the parsed mails that wait for a save; kLongestAnswer limits what the
// callback gets, not what is stored.
constexpr size_t kMostPending = 100, kLongestAnswer = 100;  // mails

// Gives milliseconds. The whole value must be a number from 0 to 10, or it is 2 seconds: "5" gives
// 5000, while "11", "-1" and "3s" give 2000. Zero means no timer: Continue then saves on each
// call.
int64_t GetSaveInterval() {
  const std::string value = platform::CommandLine::ForProcess().Value("pop-list-refresh-interval");
  int64_t seconds = -1;
  const char* const end = value.data() + value.size();
  // Empty text and a number too large for int64_t also stop at the end, but leave seconds at -1,
  // so the range test below turns them into the default.
  const bool is_number = std::from_chars(value.data(), end, seconds).ptr == end;
  return (is_number && seconds >= 0 && seconds <= 10 ? seconds : 2) * 1000;
}

}  // namespace

ListMailFlowPOP::ListMailFlowPOP(const entity::Mailbox& mailbox, int priority)
    : ListMailFlow(mailbox), operations_(priority), save_interval_(GetSaveInterval()) {}

void ListMailFlowPOP::SetProgressCallback(ProgressCallback callback) {
  progress_ = std::move(callback);
  // total_ is set once the known uids are taken out; a callback that comes later than that gets
  // the present state at once.
  if (progress_ && total_ > 0) progress_(started_, total_);
}

void ListMailFlowPOP::DoList(const ListMailOptions&, int) {
  if (mailbox().Type != entity::kInbox) return Finish();  // the server has no other folder
  const cache::AccountConfigPtr config = cache::GetAccountConfig(mailbox().account_id);
  const mail::SessionInfoPtr info = config ? CreateReceivingSessionInfo(*config) : nullptr;
  if (!info) return FinishWithError(shared::MakeLogicError(0, kName, "There is no POP3 server."));
  auto operation = std::make_shared<mail::POPFetchMessagesOperation>(info, operations_.priority());
  operation->SetCallback(weak_.Bind([this](const shared::ErrorPtr& error, std::vector<mail::POPMessageEntry> messages) {
    DidFetchList(error, std::move(messages));
  }));
  operations_.RunOperation(mail::GetPOPOperationManager(), std::move(operation));
}

void ListMailFlowPOP::DidFetchList(const shared::ErrorPtr& error, std::vector<mail::POPMessageEntry> messages) {
  if (error) {
    LOG(ERROR) << "DidFetchUIDs" << mailbox() << ": error=" << error;
    return FinishWithError(error);
  }
  const auto on_server = std::make_shared<Uids>();
  // The ids are copied here before the next lines move the entries into the queue. The set stays
  // constant from then on, so saves on QX_DB can share it without a lock.
  for (const mail::POPMessageEntry& message : messages) on_server->insert(message.uidl);
  on_server_ = on_server;
  queue_.assign(std::make_move_iterator(messages.begin()), std::make_move_iterator(messages.end()));
  shared::PostTaskForResult(
      shared::QX_DB, [account = mailbox().account_id, id = mailbox().Id] { return GetKnownUids(account, id); },
      weak_.Bind([this](const std::optional<Uids>& known) { DidGetKnownUids(known); }));
}

// Those of mails that were deleted here, and of mails that were imported. Without them all would come again.
std::optional<ListMailFlowPOP::Uids> ListMailFlowPOP::GetKnownUids(int64_t account, const std::string& mailbox) {
  const storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  Uids known, stored;
  // If either read fails there is no answer at all: with half of the ids, mails that are known
  // would look new and be downloaded again.
  if (!storage || !storage->pop_uid_provider()->GetAllUids(&known) ||
      !storage->mailmeta_provider()->GetRemoteIdsOfMailbox(mailbox, &stored)) {
    return std::nullopt;
  }
  known.merge(stored);
  return known;
}

void ListMailFlowPOP::DidGetKnownUids(const std::optional<Uids>& known) {
  if (!known) return FinishWithError(shared::MakeDatabaseError(0, kName, "Stored mails cannot be read."));
  // total_ is taken after this, so progress counts new messages alone: with 50 on the server and
  // 47 known it is 3. With none left, Continue goes straight to Finish.
  std::erase_if(queue_, [&](const mail::POPMessageEntry& message) { return known->contains(message.uidl); });
  total_ = static_cast<int>(queue_.size());
  LOG(INFO) << mailbox() << ":Total messages to fetch: " << total_;
  Continue();
}

// The save comes before the test for the end: it sets saving_, which keeps the run open until
// DidSaveMails calls back here. If a save is already running, nothing new starts, and that later
// call stores the rest.
void ListMailFlowPOP::Continue() {
  const bool received_all = queue_.empty() && !downloading_ && parsing_ == 0;
  if (received_all || save_interval_ == 0 || pending_.size() >= kMostPending) SaveAllPendingMails();
  if (received_all && !saving_) return Finish();
  // What is downloaded or parsed lies whole in memory.
  if (!queue_.empty() && !downloading_ && parsing_ < 2 && pending_.size() < kMostPending) FetchMessage();
}

void ListMailFlowPOP::FetchMessage() {
  // The queue is in the order of message numbers, so the back is the highest one. LearnOrder may
  // switch the end from which the rest is taken.
  mail::POPMessageEntry message = newest_last_ ? std::move(queue_.back()) : std::move(queue_.front());
  if (newest_last_) {
    queue_.pop_back();
  } else {
    queue_.pop_front();
  }
  // Counts downloads that were begun, so progress moves before the message is here and also for
  // one that fails.
  ++started_;
  if (progress_) progress_(started_, total_);

  const cache::AccountConfigPtr config = cache::GetAccountConfig(mailbox().account_id);
  auto operation =
      std::make_shared<mail::POPFetchMessageOperation>(CreateReceivingSessionInfo(*config), operations_.priority());
  operation->SetCallback(
      weak_.Bind([this, uidl = message.uidl](const shared::ErrorPtr& error, std::shared_ptr<const std::string> raw) {
        DidFetchMessage(uidl, error, std::move(raw));
      }));
  // Moved after the callback has made its own copy of the uidl.
  operation->SetMessage(std::move(message));
  // Set before the operation is started, so that an answer could not be overwritten by it.
  downloading_ = true;
  download_start_ = platform::TicksMs();
  operations_.RunOperation(mail::GetPOPOperationManager(), std::move(operation));
}

void ListMailFlowPOP::DidFetchMessage(const std::string& uidl, const shared::ErrorPtr& error,
                                      std::shared_ptr<const std::string> raw) {
  downloading_ = false;
  if (error) {
    LOG(WARNING) << "DidFetchMessage" << mailbox() << ": error=" << error << " while fetching uid: " << uidl;
    StopAfterFailure(error);
  } else {
    // A success in between clears the count, so that single broken messages far apart do not end
    // the run.
    broken_connections_ = 0;
    ParseMessage(uidl, std::move(raw));
  }
  Continue();
}

// A message that is gone is left out. One that breaks the connection may be at fault itself, and would keep all others
// away for ever; when the next one fails, too, it is the server.
void ListMailFlowPOP::StopAfterFailure(const shared::ErrorPtr& error) {
  // Fetch skips this message alone and leaves error_ and the count as they are. A first Connection
  // error lets the next message try; a second without a success in between empties the queue, as
  // does an error of another kind at once. What is already parsed or being parsed is still stored
  // before the end.
  const mail::ErrorCode code = mail::CodeOf(error);
  if (code == mail::ErrorCode::Fetch) return;
  error_ = error;
  if (code != mail::ErrorCode::Connection || ++broken_connections_ == 2) queue_.clear();
}

void ListMailFlowPOP::ParseMessage(const std::string& uidl, std::shared_ptr<const std::string> raw) {
  // Counted before the parser starts and before DidFetchMessage calls Continue, which would
  // otherwise take an empty queue for the end of the run.
  ++parsing_;
  const bool has_rules = !FilterManager::GetInstance()->GetRules(mailbox().account_id).empty();
  // Must look at the raw text now: the next step moves it into the parser. The uidl is noted
  // because the rules run much later, on QX_DB.
  if (has_rules && MayGoRound(*raw)) not_to_forward_.insert(uidl);
  const entity::AccountKey account{mailbox().account_id, mailbox().account_kind};
  const std::string folder = storage::AccountPathProvider::GetInstance()->GetReceiveDir(account.id);
  mime::MessageParser::Create(std::move(raw), account, folder)
      ->Parse(weak_.Bind(
          [this, uidl, start = download_start_](const shared::ErrorPtr& error, std::shared_ptr<entity::Mail> mail) {
            PerfStat::GetInstance()->RecordFetchMailTime(user_address(), mailbox().account_kind, start);
            DidParseMessage(uidl, error, std::move(mail));
          }));
}

void ListMailFlowPOP::DidParseMessage(const std::string& uidl, const shared::ErrorPtr& error,
                                      std::shared_ptr<entity::Mail> mail) {
  --parsing_;
  // A mail that cannot be parsed does not stop the run: the error is kept for the answer and the
  // next message follows.
  if (!mail) {
    LOG(WARNING) << "Parse message fail. UID: " << uidl << ", error=" << error;
    error_ = error;
  } else {
    mail->meta->Mailbox = mailbox().Id;
    // From here on this id ties the mail to on_server_, not_to_forward_ and the stored uids. The
    // mail starts as unread because POP3 has no read state to ask for.
    mail->meta->RemoteId = uidl;
    mail->meta->Unread = true;
    mail->meta->UpdateAtMe(user_address());
    LearnOrder(mail->meta->ReceivedDate);
    pending_.push_back(std::move(mail));
    // The timer starts with the first parsed mail and runs until Finish; a tick with nothing
    // pending does nothing.
    if (save_interval_ > 0 && !save_timer_.IsRunning()) {
      save_timer_.StartRepeating(save_interval_, [this] { SaveAllPendingMails(); });
    }
  }
  Continue();
}

// Downloads begin at the highest number. If the second parsed mail is newer than the first, say
// dates 100 and then 200, numbers fall as dates rise, and the rest is taken from the front. Equal
// dates change nothing.
void ListMailFlowPOP::LearnOrder(int64_t date) {
  if (first_dates_.size() == 2) return;
  first_dates_.push_back(date);
  if (first_dates_.size() == 2 && first_dates_[1] > first_dates_[0]) newest_last_ = false;
}

// One save at a time. The batch is taken out of pending_, so mails parsed meanwhile wait for the
// next one. not_to_forward_ is copied because it may grow while QX_DB reads; on_server_ is
// constant and can be shared. PrepareMail runs in the worker pool first, which keeps that work out
// of the database transaction.
void ListMailFlowPOP::SaveAllPendingMails() {
  if (saving_ || pending_.empty()) return;
  saving_ = true;
  const auto mails = std::make_shared<const Mails>(std::exchange(pending_, {}));
  const auto save = [account = mailbox().account_id, mails, on_server = on_server_, not_to_forward = not_to_forward_] {
    return SavePendingMails(account, *mails, *on_server, not_to_forward);
  };
  const std::function<void(const Saved&)> did_save =
      weak_.Bind([this, mails](const Saved& saved) { DidSaveMails(mails->size(), saved); });
  // They are stored also when this has ended meanwhile.
  platform::WorkerPool::PostAndReply([mails] { std::ranges::for_each(*mails, storage::PrepareMail); },
                                     [=] { shared::PostTaskForResult(shared::QX_DB, save, did_save); });
}

ListMailFlowPOP::Saved ListMailFlowPOP::SavePendingMails(int64_t account, const Mails& mails, const Uids& on_server,
                                                         const Uids& not_to_forward) {
  // Set up before the first return, so that its destructor runs on each way out, also when there
  // is no storage.
  RecvTempFileDeleter deleter;
  for (const auto& mail : mails) deleter.Add(account, *mail);
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  if (!storage) {
    LOG(WARNING) << "Cannot get account provider";
    return {};
  }
  Saved saved;
  MailFilterContext rules(storage);
  const bool committed = storage->ExecuteInTransaction([&] {
    for (const auto& mail : mails) {
      // Asked first: a recognised mail is neither stored again nor given to the rules, so it is
      // not forwarded twice.
      if (Recognise(account, *mail->meta, on_server)) {
        ++saved.recognised;
      } else if (SaveReceivedMail(account, mail)) {
        saved.mails.push_back(mail);
      } else if (!saved.disk_error) {
        // The first error is kept; later ones would hide the cause.
        saved.disk_error = storage->GetLastError();
      }
    }
    // After the saves, so that the rules work on stored mails, and before the index, which gets
    // the mails as the rules left them.
    ApplyRules(saved.mails, not_to_forward, &rules);
    return storage->search_provider()->IndexMails({saved.mails.begin(), saved.mails.end()});
  });
  // Nothing counts as stored if the transaction fails, so the list of mails is dropped. The rules
  // are committed and the calendar is told after this point alone, when the batch can no longer be
  // rolled back.
  if (!committed) return {.disk_error = saved.disk_error ? saved.disk_error : storage->GetLastError()};
  rules.Commit();
  TellCalendar(account, saved.mails);
  return saved;
}

void ListMailFlowPOP::ApplyRules(const Mails& mails, const Uids& not_to_forward, MailFilterContext* rules) {
  for (const auto& mail : mails) {
    entity::MailMetas metas{mail->meta};
    if (!rules->Apply(&metas, !not_to_forward.contains(mail->meta->RemoteId))) {
      LOG(ERROR) << "Save filtered mail failed";
    }
    // A rule may put another object in the place of the meta. Its content is copied back, as the
    // index, the calendar and DidSaveMails read it through the mail.
    if (metas.front() != mail->meta) *mail->meta = *metas.front();
  }
}

// One without the other would lose the mail, or bring it twice.
bool ListMailFlowPOP::SaveReceivedMail(int64_t account, const std::shared_ptr<entity::Mail>& mail) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  // If the mail cannot be saved its uidl is not noted either, so a later listing tries it again.
  return storage->ExecuteInTransaction([&] {
    return storage::SaveMail(storage, mail) &&
           storage->pop_uid_provider()->InsertUid(mail->meta->RemoteId, mail->meta->ReceivedDate);
  });
}

// A stored mail, or one that the user has deleted, whose id the server does not know any more: the same message twice
// on the server stays two mails. Without a Message-ID nothing is sure: a device may send the same alarm again and
// again, and better one comes twice than another never. What an import has brought since the listing began has its id.
bool ListMailFlowPOP::Recognise(int64_t account, const entity::MailMeta& mail, const Uids& on_server) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  storage::MailMetaProvider* const provider = storage->mailmeta_provider();
  entity::MailMetas known;
  // The queue held no known uidl when the run began, so one that is known now was stored in the
  // meantime.
  const bool has_come = storage->pop_uid_provider()->Has(mail.RemoteId);
  const bool read = !mail.MessageId.empty() ? provider->FindSameMessages(mail, storage::RowScope::kAll, &known)
                                            : has_come && provider->GetMailMetasByRemoteIds(
                                                              "", {mail.RemoteId}, storage::RowScope::kAll, &known);
  // A mail stored as "A1" with 5000 bytes, which the server now lists as "B7": if "A1" is no
  // longer listed and the size is equal, it is the same. If "A1" is still there, "B7" becomes a
  // second mail.
  const auto same = std::ranges::find_if(known, [&](const entity::MailMetaPtr& each) {
    const bool has_lost_id = each->RemoteId == entity::kIdLost ||  // imported without one
                             (storage::IsValidRemoteId(each->RemoteId) && !on_server.contains(each->RemoteId));
    const bool has_its_id = each->RemoteId == mail.RemoteId;
    if (!mail.MessageId.empty()) return has_its_id || (has_lost_id && each->Size == mail.Size);
    return has_its_id && each->OrigDate == mail.OrigDate && each->Size == mail.Size;
  });
  // Once the stored mail carries the new id, which is on the server, a second copy in the same
  // batch cannot claim it too. A lookup that fails counts as not recognised, so the mail is stored
  // rather than lost.
  return read && same != known.end() && storage->ExecuteInTransaction([&] {
    return provider->SetRemoteId((*same)->LocalId, mail.RemoteId) &&
           storage->pop_uid_provider()->InsertUid(mail.RemoteId, mail.ReceivedDate);
  });
}

void ListMailFlowPOP::DidSaveMails(size_t count, const Saved& result) {
  const Mails& saved = result.mails;
  saving_ = false;
  // Recognised mails are no failures: of 10 with 3 recognised, 7 should be stored, and 6 would be
  // an error. A batch in which all were recognised leaves failed_saves_ as it is.
  count -= result.recognised;
  if (saved.size() < count) {
    LOG(ERROR) << count << " mails attempt to save but " << saved.size() << " finally saved.";
    error_ =
        result.disk_error ? result.disk_error : shared::MakeDatabaseError(0, kName, "Received mails cannot be stored.");
    // One mail may be at fault; when the next ones fail, too, it is the disk.
    if (saved.empty() && ++failed_saves_ == 2) queue_.clear();
  }
  if (!saved.empty()) failed_saves_ = 0;
  entity::MailMetas metas;
  for (const auto& mail : saved) {
    // The lists get constant copies of their own, apart from the mail objects.
    metas.push_back(std::make_shared<const entity::MailMeta>(*mail->meta));
    MailReceivedStatistic(entity::kInbox, *mail);
  }
  CountListedMails(mailbox().account_id, metas);
  if (!metas.empty()) {
    TellLists(metas);
    listed_.insert(listed_.end(), metas.begin(), metas.end());
  }
  Continue();
}

// Reached from Continue when no download, parse or save is running, or at once for another folder
// than the inbox. The sort must come before the cut, or the answer would hold the 100 that
// happened to be stored first.
void ListMailFlowPOP::Finish() {
  save_timer_.Stop();
  MailUtil::SortMailsByDate(&listed_, true);
  if (listed_.size() > kLongestAnswer) listed_.resize(kLongestAnswer);
  InvokeCallback(error_, listed_, error_ != nullptr);
  Complete();
}

}  // namespace qx
