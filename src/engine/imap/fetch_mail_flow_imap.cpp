/*
 * Brings the missing bodies of a mail from the IMAP server and stores them. FetchFromServer lists
 * what is missing and DidFindPlace decides how to go on; then FetchNextContent and DidFetchContent
 * take turns until missing_ is empty. What came gathers in fetched_, which goes through
 * FetchHeader, if names were guessed, and SaveFetched to DidSaveContents and ContentsDone. Seek
 * and FetchParts lead back to FetchFromServer, so its steps must bear a second run. The static
 * functions work on other threads and get copies or shared pointers instead of the flow's members.
 */
#include "engine/imap/fetch_mail_flow_imap.h"

#include <algorithm>

#include "engine/frame/flow_scheduler.h"
#include "engine/imap/seek_remote_id.h"
#include "engine/listing/mail_content_util.h"
#include "engine/listing/recv_temp_file_deleter.h"
#include "engine/usage/mail_statistics.h"
#include "engine/usage/perf_stat.h"
#include "entity/mail_summary.h"
#include "model/cache/accounts.h"
#include "model/lookup/mail_cache_util.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/session_info.h"
#include "model/lookup/update_cache.h"
#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/base/worker_pool.h"
#include "protocol/mime/message_header.h"
#include "shared/thread_manager.h"
#include "shared/utf8.h"
#include "storage/app/main_storage.h"
#include "storage/calendar/meeting_mails.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/mail_content_provider.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/save_mail.h"
#include "storage/mail/search_provider.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::FetchMailFlowIMAP";

// A mail with a summary is not fetched in the background any more. An empty one may only mean that its body did not
// come.
bool IsSummaryFinal(const entity::Mail& mail) {
  const auto has_body = [](const entity::MailContentPtr& content) { return content->OrigBody != nullptr; };
  // With an empty summary, one content without its body is enough for false. A mail without
  // contents passes, as all_of holds for an empty range.
  return mail.meta->Summary && (!mail.meta->Summary->empty() || std::ranges::all_of(mail.contents, has_body));
}

// Its subject and its people were read with letters that the header alone has told. The text knows better.
bool HasGuessedNames(const entity::Mail& mail) {
  bool has_letters = false;
  // One part that names a real charset settles it: the header could be read with that one.
  // "us-ascii" counts as no name, since bodies with other letters are sent under it, too.
  for (const entity::MailContentPtr& content : mail.contents) {
    const auto* const part = dynamic_cast<const entity::IMFMailContent*>(content.get());
    if (!part || !(part->Charset.empty() || platform::EqualsIgnoringCase(part->Charset, "us-ascii"))) return false;
    // Plain ASCII is valid UTF-8, so only a body with bytes that are not UTF-8 counts here. One
    // such part is enough, but the loop goes on, as a later part may still name a charset.
    has_letters |= part->OrigBody && !shared::IsUtf8(*part->OrigBody);
  }
  // The cast matters where char is signed: the byte 0xE9 would be -23 there, and so less than
  // 0x80.
  const auto is_plain = [](const std::string& text) {
    return std::ranges::all_of(text, [](char c) { return static_cast<uint8_t>(c) < 0x80; });
  };
  return has_letters && !(is_plain(mail.meta->Subject) && is_plain(mail.meta->Froms.name));
}

// Copies these fields only. The target is a mail read anew or a cached one, and what else has
// changed in it meanwhile, such as its mailbox, has to stay.
void TakeNames(const entity::MailMeta& from, entity::MailMeta* to) {
  to->Subject = from.Subject;
  to->Froms = from.Froms;
  to->Tos = from.Tos;
  to->Ccs = from.Ccs;
  to->Bccs = from.Bccs;
  to->Sender = from.Sender;
  to->ReplyTos = from.ReplyTos;
}

}  // namespace

void FetchMailFlowIMAP::FetchFromServer() {
  // Set anew in each round, so the time recorded in ContentsDone does not include a Seek before
  // it.
  remote_start_ = platform::TicksMs();
  missing_.clear();
  for (size_t i = 0; i < mail_->contents.size(); ++i) {
    if (!mail_->contents[i]->OrigBody) missing_.push_back(i);
  }
  // No contents at all does not mean that nothing is missing: such a mail has lost its rows, and
  // DidFindPlace sends it to FetchParts.
  if (missing_.empty() && !mail_->contents.empty()) return ContentsDone();
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [account = account_id(), mail = mail_id()] { return FindPlace(account, mail); },
      weak_.Bind([this](const storage::ServerPlace& place) { DidFindPlace(place); }));
  if (!posted) Finish(MakeNoAccountError(kName));
}

storage::ServerPlace FetchMailFlowIMAP::FindPlace(int64_t account, int64_t mail) {
  storage::ServerPlace place;
  if (storage::AccountStorage* const storage = storage::GetAccountStorage(account)) {
    storage::GetServerPlace(storage, mail, &place);
  }
  return place;
}

// The order of the cases matters. A usable id wins, then an id that may still be found is sought,
// and what is left over is an error.
void FetchMailFlowIMAP::DidFindPlace(const storage::ServerPlace& place) {
  place_ = place;
  if (!mail_->meta->BelongsToServer()) return ContentsDone();
  if (storage::IsValidRemoteId(place.remote_id)) return mail_->contents.empty() ? FetchParts() : FetchNextContent();
  if (WaitsForRemoteId(place) && !sought_) return Seek();
  if (!WaitsForRemoteId(place) && !place.remote_id.empty()) return ContentsDone();  // only here: there is no more of it
  // Reached without any id, or when seeking has not helped. It goes on to DidFetchContents and not
  // to Finish, because bodies that came before a Seek may be in fetched_ and are still to be
  // stored.
  error_ = shared::MakeLogicError(0, kName, "The mail is not found on the server.");
  DidFetchContents();
}

void FetchMailFlowIMAP::Seek() {
  // Set before the search, so that a second failure in the next round ends in an error and not in
  // an endless loop. FetchFromServer then reads the place from the database again.
  sought_ = true;
  SeekRemoteId(account_id(), place_, operations_.priority(), weak_.Bind([this] { FetchFromServer(); }));
}

// Which texts it has was lost with a damaged database, say.
void FetchMailFlowIMAP::FetchParts() {
  // A member, as the reader has to live until its callback has run.
  parts_reader_ = std::make_unique<IMAPListedMailReader>(cache::GetMailboxById(account_id(), place_.mailbox),
                                                         place_.uid_validity, "", &operations_);
  parts_reader_->Read(shared::IndexSet::CreateWithIndex(storage::ParseUid(place_.remote_id)),
                      IMAPListedMailReader::kHeaders,
                      weak_.Bind([this](const shared::ErrorPtr& error, const IMAPListedMailReader::Mails& listed) {
                        DidFetchParts(error, listed);
                      }));
}

void FetchMailFlowIMAP::DidFetchParts(const shared::ErrorPtr& error, const IMAPListedMailReader::Mails& listed) {
  if (mail::CodeOf(error) == mail::ErrorCode::UidValidityChanged && !sought_) return Seek();
  // Mails that were listed are used even if an error came with them. Only without any does the
  // error count.
  if (listed.empty()) {
    error_ = error ? error : shared::MakeLogicError(0, kName, "The mail is not found on the server.");
    return DidFetchContents();
  }
  const std::function<void(const std::shared_ptr<entity::Mail>&)> did_save =
      weak_.Bind([this](const std::shared_ptr<entity::Mail>& mail) {
        if (!mail) return DidSaveContents(nullptr, nullptr);
        NotifyMailLoaded(mail);
        FetchFromServer();
      });
  const auto save = [account = account_id(), id = mail_id(), mail = listed.front()] {
    return SaveParts(account, id, mail);
  };
  // If the task is not posted, no callback comes. Calling it by hand with null ends the flow on
  // the same path as a failed save.
  if (!shared::PostTaskForResult(shared::QX_DB, save, did_save)) did_save(nullptr);
}

// What is still known of its files stays: the user may have downloaded them.
std::shared_ptr<entity::Mail> FetchMailFlowIMAP::SaveParts(int64_t account, int64_t id,
                                                           const std::shared_ptr<entity::Mail>& listed) {
  RecvTempFileDeleter deleter;
  deleter.Add(account, *listed);
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  const std::shared_ptr<entity::Mail> mail = storage ? storage::LoadFullMail(storage, id) : nullptr;
  // Gone meanwhile gives null. If somebody else has stored the contents already, theirs are
  // returned and nothing is written, since replacing them could drop bodies that have come.
  if (!mail || !mail->contents.empty()) return mail;
  FillIfEmpty(listed);
  mail->contents = listed->contents;
  if (mail->attachments.empty()) mail->attachments = listed->attachments;
  mail->meta->HugeAttachmentChecked = false;
  return storage::SaveMail(storage, mail) ? mail : nullptr;
}

void FetchMailFlowIMAP::FetchNextContent() {
  // One content at a time: DidFetchContent calls this again after each, whether it came or not,
  // and an empty queue ends the round.
  if (missing_.empty()) return DidFetchContents();
  const size_t index = missing_.front();
  missing_.pop_front();
  const auto* const part = dynamic_cast<const entity::IMFMailContent*>(mail_->contents[index].get());
  const mail::SessionInfoPtr info = CreateReceivingSessionInfo(account_id());
  // Reported through DidFetchContent, so that it is logged and kept like an error of the server.
  if (!part || !info) return DidFetchContent(index, MakeNoAccountError(kName), {});
  auto operation = std::make_shared<mail::IMAPFetchContentOperation>(info, operations_.priority());
  operation->SetFolder(place_.mailbox, place_.uid_validity);
  operation->SetUID(storage::ParseUid(place_.remote_id));
  operation->SetPartId(part->RemoteId);
  operation->SetEncoding(mime::ParseTransferEncoding(part->TransferEncoding));
  operation->SetCallback(weak_.Bind([this, index](const shared::ErrorPtr& error, const mail::ContentResult& content) {
    DidFetchContent(index, error, content);
  }));
  operations_.RunOperation(mail::GetIMAPOperationManager(), std::move(operation));
}

void FetchMailFlowIMAP::DidFetchContent(size_t index, const shared::ErrorPtr& error,
                                        const mail::ContentResult& content) {
  // A UID means something only together with its UIDVALIDITY. When that has changed, the stored
  // UID may belong to another mail, so it is sought anew; the second time it counts as an ordinary
  // error.
  if (mail::CodeOf(error) == mail::ErrorCode::UidValidityChanged && !sought_) return Seek();
  if (error) {
    LOG(ERROR) << "Error Fetch mail part. Account:" << account_id() << ", mail:" << mail_id() << ": " << error;
    if (!error_) error_ = error;
    if (mail::CodeOf(error) != mail::ErrorCode::Fetch) missing_.clear();  // the others would fail, too
  } else {
    // The copy is made with the first body that comes, so null still tells that none did. It has
    // the contents in the same order as mail_, and so the index fits both.
    if (!fetched_) {
      fetched_ = std::make_shared<entity::Mail>();
      fetched_->CopyFrom(*mail_);
    }
    fetched_->contents[index]->OrigBody = content.data;
  }
  FetchNextContent();
}

void FetchMailFlowIMAP::DidFetchContents() {
  // Only without any body is error_ the whole result. Otherwise what came is stored first, and
  // ContentsDone reports error_ afterwards.
  if (!fetched_) {
    NotifyContentFetched(error_);
    return Finish(error_);
  }
  HasGuessedNames(*fetched_) ? FetchHeader() : SaveFetched();
}

void FetchMailFlowIMAP::FetchHeader() {
  const mail::SessionInfoPtr info = CreateReceivingSessionInfo(account_id());
  if (!info) return SaveFetched();
  auto operation = std::make_shared<mail::IMAPFetchMessagesOperation>(info, operations_.priority());
  operation->SetFolder(place_.mailbox, place_.uid_validity);
  operation->SetIndexes(shared::IndexSet::CreateWithIndex(storage::ParseUid(place_.remote_id)));
  // An error is ignored here: the bodies are there already, and the mail is then saved with the
  // names that it had. GuessCharset changes fetched_ in place, so it has to run before SaveFetched
  // shares that with other threads.
  operation->SetCallback(weak_.Bind([this](const shared::ErrorPtr&, const mail::MessagesResult& result) {
    if (!result.messages.empty()) {
      mime::MessageHeader header;
      header.Parse(result.messages.front()->header);
      header.GuessCharset(fetched_.get());
      renamed_ = true;
    }
    SaveFetched();
  }));
  operations_.RunOperation(mail::GetIMAPOperationManager(), std::move(operation));
}

// Examined and packed before, because everybody waits for the database, and a long text takes its time.
void FetchMailFlowIMAP::SaveFetched() {
  using Saved = std::pair<std::shared_ptr<entity::Mail>, shared::ErrorPtr>;
  const std::function<void(const Saved&)> did_save =
      weak_.Bind([this](const Saved& saved) { DidSaveContents(saved.first, saved.second); });
  // Three stages: prepare runs in the worker pool, save passes its texts on to QX_DB, and did_save
  // ends it. All that the task needs is captured by value. When a stage cannot be posted, did_save
  // gets an empty pair, which DidSaveContents takes for a database error.
  const auto save = [=, account = account_id(), mail = fetched_, renamed = renamed_,
                     index = !skip_search_index()](const Texts& texts) {
    const bool posted = shared::PostTaskForResult(
        shared::QX_DB,
        [=] {
          const std::shared_ptr<entity::Mail> saved = SaveContents(account, *mail, texts, renamed, index);
          const storage::AccountStorage* const storage = storage::GetAccountStorage(account);
          return Saved(saved, saved || !storage ? nullptr : storage->GetLastError());
        },
        did_save);
    if (!posted) did_save({});
  };
  const auto prepare = [mail = fetched_] {
    shared::ExamineMailBodies(mail.get());
    return PackBodies(*mail);
  };
  if (!platform::WorkerPool::PostForResult(prepare, save)) did_save({});
}

FetchMailFlowIMAP::Texts FetchMailFlowIMAP::PackBodies(const entity::Mail& mail) {
  Texts texts;
  for (const entity::MailContentPtr& content : mail.contents) {
    auto text = std::make_shared<std::string>();
    const int type = content->CompressType;
    content->CompressBody(text.get());
    // Only bodies that were really packed get an entry. SaveContents puts these texts back instead
    // of unpacking what it has just written.
    if (content->CompressType != type) texts[content->LocalId] = std::move(text);
  }
  return texts;
}

// The mail is read anew: another fetch may have examined it meanwhile, and the user may have downloaded, moved or
// deleted.
std::shared_ptr<entity::Mail> FetchMailFlowIMAP::SaveContents(int64_t account, const entity::Mail& fetched,
                                                              const Texts& texts, bool renamed, bool index) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  const int64_t id = fetched.meta->LocalId;
  std::shared_ptr<entity::Mail> mail;
  const bool saved = storage && storage->ExecuteInTransaction([&] {
    // Written before the mail is loaded, so that the loaded one has the new bodies. A false from
    // any step below makes the whole save fail.
    if (!storage->content_provider()->UpdateBodies(fetched.contents)) return false;
    mail = storage::LoadCompressedMail(storage, id);
    if (!mail) return false;
    for (const entity::MailContentPtr& content : mail->contents) {
      const auto text = texts.find(content->LocalId);
      // No entry: the body was stored as it is, or is one that this fetch did not touch.
      if (text == texts.end()) {
        content->UncompressBody();
      } else {
        content->OrigBody = text->second;
        content->CompressType = 0;
      }
    }
    // After loading, as the row just read still has the guessed names. The attachments and the
    // search index below then see the right ones.
    if (renamed) TakeNames(*fetched.meta, mail->meta.get());
    if (renamed && !storage->mailmeta_provider()->UpdateMailMeta(*mail->meta)) return false;
    mail->meta->HugeAttachmentChecked = false;
    // IsSummaryFinal also guards the dereference, for it is false without a summary. One that is
    // not final is not written, so the mail can still be fetched in the background.
    return storage::SaveAttachmentsOfMail(storage, mail, &fetched) &&
           (!IsSummaryFinal(*mail) || storage->mailmeta_provider()->UpdateSummary(id, *mail->meta->Summary)) &&
           (!index || storage->search_provider()->AddMail(mail));
  });
  if (!saved) return nullptr;
  if (mail->HasCalendarContent(true)) shared::SaveCalendarHelper({mail}, account);
  return mail;
}

void FetchMailFlowIMAP::DidSaveContents(const std::shared_ptr<entity::Mail>& mail, const shared::ErrorPtr& disk_error) {
  if (!mail) {
    const shared::ErrorPtr error =
        disk_error ? disk_error : shared::MakeDatabaseError(0, "DB", "IMAP save content failure.");
    NotifyContentFetched(error);
    return Finish(error);
  }
  // From here on the flow works with the stored mail, which also has what others changed in it
  // meanwhile.
  mail_ = mail;
  MailReceivedStatistic(cache::GetMailboxById(account_id(), mail->meta->Mailbox).Type, *mail);
  if (mail->meta->Summary) UpdateSummaries(account_id(), {{mail_id(), *mail->meta->Summary}});
  // The cached entry still has the guessed names and would show them until it is loaded again.
  if (renamed_) {
    cache::ChangeCachedMail(mail->meta->key(), [&](entity::MailMeta* cached) { TakeNames(*mail->meta, cached); });
  }
  if ((renamed_ || !mail->huge_attachments.empty()) && !content_only()) NotifyMailLoaded(mail);
  ContentsDone();
}

void FetchMailFlowIMAP::ContentsDone() {
  // Without fetched_ nothing came from the server, and there is no time to record. error_ may
  // still be set here, when only some of the bodies came.
  if (const auto account = cache::GetAccountMeta(account_id()); account && fetched_) {
    PerfStat::GetInstance()->RecordFetchMailTime(account->email, account->type, remote_start_);
  }
  NotifyContentFetched(error_);
  if (content_only()) return Finish(error_);
  FinishWithPictures(error_);
}

}  // namespace qx
