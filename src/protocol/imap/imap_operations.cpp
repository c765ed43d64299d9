/*
 * Carries out IMAP operations on a session, from searches and fetches to moves, uploads and
 * waiting for news. Work casts the session it gets to IMAPSession, which holds because the
 * manager's factory makes no other kind. Where a folder has to be open, Select comes first, and
 * the error code then guards each later step, so that the first failure skips what depends on it.
 * Settings must be in place before Work runs; the answer gathers in result_, and SetError takes
 * the code with the server's text. Whole messages and single parts pass through callbacks while
 * they arrive, which can end the transfer by returning false.
 */
#include "protocol/imap/imap_operations.h"

#include <condition_variable>
#include <map>

#include "platform/base/ids.h"
#include "platform/base/time.h"
#include "platform/files/file.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "protocol/base/message_source.h"
#include "protocol/imap/imap_session.h"

namespace mail {
namespace {

// Counts the bytes of messages that were handed out and are still held.
class HandedOut {
 public:
  // Waits until there is room. False: the session was cancelled.
  bool Add(size_t size, const Session& session) {
    constexpr size_t kMost = 32 << 20;
    constexpr auto kLookAgain = std::chrono::milliseconds(50);
    std::unique_lock lock(lock_);
    // With nothing held a message of any size passes, or one above 32 MB would wait forever. While
    // 20 MB are held, another 10 MB go out at once, but 15 MB would make 35 and have to wait.
    while (size_ > 0 && size_ + size > kMost) {
      if (session.cancelled()) return false;
      // Only Remove signals the condition, a cancellation does not; so the wait ends after 50 ms
      // at the latest and the loop asks the session again.
      released_.wait_for(lock, kLookAgain);
    }
    size_ += size;
    return true;
  }
  void Remove(size_t size) {
    std::lock_guard guard(lock_);
    size_ -= size;
    released_.notify_all();
  }

 private:
  std::mutex lock_;
  std::condition_variable released_;
  size_t size_ = 0;
};

// Wraps a message so that its bytes are given back when the last holder lets go, on whatever
// thread that happens. The deleter owns the original pointer and a share of the counter, which may
// therefore be needed longer than the Work that made it. The size must have been added before, as
// Remove subtracts without a check.
std::shared_ptr<const std::string> Count(std::shared_ptr<const std::string> raw, std::shared_ptr<HandedOut> out) {
  const std::string* const text = raw.get();
  return {text, [raw = std::move(raw), out = std::move(out)](const std::string*) mutable {
            out->Remove(raw->size());
            // Frees the text now: the deleter itself lives on as long as a weak pointer keeps the
            // control block. It comes after Remove, which still needs the size.
            raw.reset();
          }};
}

}  // namespace

// One manager serves the whole process. It is made on the first call, which C++ makes safe for
// several threads at once, and callers must not delete it.
AsyncMailOperationManager* GetIMAPOperationManager() {
  static constexpr SessionProtocol kProtocol = {
      .kind = ServerKind::IMAP,
      .make_session = []() -> std::unique_ptr<Session> { return std::make_unique<IMAPSession>(); },
      .most_sessions = 3,
      .rest_seconds = 180,
      .ends_its_work = false};
  static AsyncMailOperationManager manager(kProtocol);
  return &manager;
}

void IMAPSearchOperation::Work(Session* session) {
  auto* const imap = static_cast<IMAPSession*>(session);
  ErrorCode code = imap->Select(folder_, uid_validity_);
  if (code == ErrorCode::None) code = imap->Search(expression_, &result_.uids);
  result_.uid_validity = imap->uid_validity();
  SetError(code, imap->server_text());
}

void IMAPFetchMessagesOperation::Work(Session* session) {
  auto* const imap = static_cast<IMAPSession*>(session);
  ErrorCode code = imap->Select(folder_, uid_validity_);
  if (code == ErrorCode::None) code = imap->FetchMessages(uids_, kind_, extra_headers_, &result_.messages);
  // Called after an error, too, so a reader must cope with a list that is empty or incomplete.
  Read();
  result_.uid_validity = imap->uid_validity();
  SetError(code, imap->server_text());
}

void IMAPStatusOperation::Work(Session* session) {
  auto* const imap = static_cast<IMAPSession*>(session);
  SetError(imap->ReadStatuses(paths_, one_by_one_, &result_), imap->server_text());
}

void IMAPChangesOperation::Work(Session* session) {
  auto* const imap = static_cast<IMAPSession*>(session);
  FolderStatus& now = result_.status;
  ErrorCode code = ErrorCode::None;
  // The server has already told of a newer state, so a SELECT can stand in for the STATUS
  // question. If the next UID it names is below that of the news, `now` stays empty and ReadStatus
  // asks after all.
  if (news_.change > known_.change) {
    code = imap->Select(folder_, uid_validity_);
    if (imap->GetExtent().second >= news_.uid_next) now = news_;  // else the server was set back since, or does not say
  }
  if (code == ErrorCode::None && now.uid_validity == 0) code = imap->ReadStatus(folder_, &now);
  const bool is_same_folder = now.uid_validity != 0 && now.uid_validity == known_.uid_validity;
  // Change numbers can be compared only within one UIDVALIDITY and when they have not gone back.
  // With 900 known, 950 lets ReadChanges start from the known status; 800, or a known value of 0,
  // makes it start from an empty one.
  const bool counts = is_same_folder && known_.change != 0 && now.change >= known_.change;
  // Nothing has happened, so no changes are read. The result's `uids` stays unset, which tells the
  // caller that the folder has the messages it had.
  if (code == ErrorCode::None && counts && now == known_) {
    result_.uid_validity = now.uid_validity;
    return;
  }
  if (code == ErrorCode::None) code = imap->Select(folder_, uid_validity_);
  // The status has to be older than this listing. Were it read afterwards, a change between the
  // two would be in the status but not in the listing, and the next comparison would find nothing
  // new.
  if (code == ErrorCode::None) code = imap->ReadChanges(counts ? known_ : FolderStatus{}, seen_, &result_);
  result_.uid_validity = imap->uid_validity();
  SetError(code, imap->server_text());
}

void IMAPFetchInternalDatesOperation::Work(Session* session) {
  auto* const imap = static_cast<IMAPSession*>(session);
  std::vector<std::shared_ptr<IMAPMessage>> messages;
  ErrorCode code = imap->Select(folder_, uid_validity_);
  if (code == ErrorCode::None) code = imap->FetchMessages(uids_, kFetchDates, {}, &messages);
  for (const auto& message : messages) {
    result_.entries.push_back({message->uid, message->internal_date, message->size});
  }
  result_.uid_validity = imap->uid_validity();
  SetError(code, imap->server_text());
}

void IMAPFetchMessageOperation::Work(Session* session) {
  auto* const imap = static_cast<IMAPSession*>(session);
  // Each posted callback holds the operation, so message_callback_ is still there when it runs.
  const auto self = std::static_pointer_cast<IMAPFetchMessageOperation>(shared_from_this());
  const auto handed_out = std::make_shared<HandedOut>();
  ErrorCode code = imap->Select(folder_, uid_validity_);
  if (code == ErrorCode::None) {
    code = imap->FetchWhole(uids_, [&](uint32_t uid, std::shared_ptr<const std::string> raw) {
      result_.uids.AddIndex(uid);
      if (!message_callback_) return true;
      // Blocks the session's thread until the receivers have let go of enough, and that is what
      // makes the server wait. It must come before Count, whose deleter takes the same size off
      // again, even if the posted call is dropped without running.
      if (!handed_out->Add(raw->size(), *imap)) return false;
      return home()->Post([self, uid, raw = Count(std::move(raw), handed_out)]() mutable {
        self->message_callback_(uid, std::move(raw));
      });
    });
  }
  result_.uid_validity = imap->uid_validity();
  SetError(code, imap->server_text());
}

void IMAPFetchContentOperation::Work(Session* session) {
  auto* const imap = static_cast<IMAPSession*>(session);
  ErrorCode code = imap->Select(folder_, uid_validity_);
  if (code == ErrorCode::None) code = target_folder_.empty() ? FetchIntoMemory(imap) : FetchIntoFile(imap);
  result_.uid_validity = imap->uid_validity();
  SetError(code, imap->server_text());
}

ErrorCode IMAPFetchContentOperation::FetchIntoMemory(IMAPSession* session) {
  constexpr uint64_t kMost = 64 << 20;
  auto data = std::make_shared<std::string>();
  mime::TransferDecoder decoder(encoding_);
  uint64_t done = 0;
  bool too_large = false;
  const ErrorCode code = session->FetchPart(uid_, part_id_, [&](std::string_view piece, uint64_t total) {
    // Judged by the announced total, so a part that is too large is refused at its first piece,
    // before anything is decoded. Exactly 64 MB still pass.
    too_large = total > kMost;
    if (too_large) return false;
    decoder.Feed(piece, data.get());
    // Counts the bytes as they arrive, before decoding: 4000 characters of Base64 advance it by
    // 4000, though only about 3000 bytes are added to the data.
    ReportProgress(done += piece.size(), total);
    return true;
  });
  decoder.Finish(data.get());
  if (code == ErrorCode::None) result_.data = std::move(data);
  // The refusal replaces whatever code FetchPart gives for a transfer that its callback has
  // stopped.
  return too_large ? ErrorCode::Memory : code;
}

ErrorCode IMAPFetchContentOperation::FetchIntoFile(IMAPSession* session) {
  // A new GUID as the name keeps parts that are fetched into the same folder from overwriting each
  // other.
  const std::string path = platform::JoinPath(target_folder_, platform::NewGuid());
  platform::File file;
  if (!platform::CreateFolder(target_folder_) || !file.Open(path, platform::File::kCreate)) return ErrorCode::File;
  mime::TransferDecoder decoder(encoding_);
  std::string decoded;
  uint64_t done = 0;
  bool written = true;
  ErrorCode code = session->FetchPart(uid_, part_id_, [&](std::string_view piece, uint64_t total) {
    decoded.clear();
    decoder.Feed(piece, &decoded);
    written = file.Write(decoded);
    ReportProgress(done += piece.size(), total);
    return written;
  });
  decoded.clear();
  decoder.Finish(&decoded);
  written = written && file.Write(decoded);
  // Close stands first so that it runs even after a failed write: the file must be closed before
  // it is deleted below, and closing can itself report a failure. Either failure replaces the code
  // of the fetch.
  if (!file.Close() || !written) code = ErrorCode::File;
  if (code == ErrorCode::None) {
    result_.path = path;
  } else {
    // A file that is incomplete is removed, and its path never gets into the result.
    platform::DeletePath(path, false);
  }
  return code;
}

void IMAPFetchTextsOperation::Work(Session* session) {
  auto* const imap = static_cast<IMAPSession*>(session);
  ErrorCode code = imap->Select(folder_, uid_validity_);
  if (code == ErrorCode::None) code = FetchTexts(imap);
  Read();
  result_.uid_validity = imap->uid_validity();
  SetError(code, imap->server_text());
}

// Turns the wanted parts into few commands by grouping messages that want the same list of parts.
// If UIDs 5 and 9 want part 1 and UID 7 wants parts 1 and 2, there are two commands: one for 5 and
// 9, one for 7. The order within a list counts, so "1, 2" and "2, 1" are different groups. After
// an error the texts that have come stay in the result.
ErrorCode IMAPFetchTextsOperation::FetchTexts(IMAPSession* session) {
  std::map<std::pair<uint32_t, std::string>, TextPart*> wanted;
  std::map<uint32_t, std::vector<std::string>> parts_of_message;
  for (TextPart& part : result_.parts) {
    // The pointers lead into result_.parts, which must not grow or shrink until the last command
    // is done. A part that is listed twice is asked for once, and its first entry gets the text.
    if (wanted.emplace(std::pair(part.uid, part.part_id), &part).second) {
      parts_of_message[part.uid].push_back(part.part_id);
    }
  }
  std::map<std::vector<std::string>, shared::IndexSet> messages_with_parts;
  for (const auto& [uid, part_ids] : parts_of_message) messages_with_parts[part_ids].AddIndex(uid);
  const auto take = [&](uint32_t uid, std::string_view part_id, const std::string& text) {
    const auto found = wanted.find({uid, std::string(part_id)});
    // Some servers give an empty text for a part that does not exist.
    if (found == wanted.end() || text.empty()) return;
    mime::TransferDecoder decoder(found->second->encoding);
    found->second->text = std::make_shared<std::string>();
    decoder.Feed(text, found->second->text.get());
    decoder.Finish(found->second->text.get());
  };
  for (const auto& [part_ids, uids] : messages_with_parts) {
    const ErrorCode code = session->FetchParts(uids, part_ids, take);
    if (code != ErrorCode::None) return code;
  }
  return ErrorCode::None;
}

void IMAPStoreFlagsOperation::Work(Session* session) {
  auto* const imap = static_cast<IMAPSession*>(session);
  ErrorCode code = imap->Select(folder_, uid_validity_);
  // Narrows uids_ itself, so that neither the store nor the expunge below touches a UID that now
  // belongs to another mail.
  if (code == ErrorCode::None && !known_.empty()) code = imap->LeaveOutOthers(known_, &uids_);
  shared::IndexSet* const found = answers_found_ ? &result_.uids : nullptr;
  if (code == ErrorCode::None) code = imap->StoreFlags(uids_, kind_, flags_, keywords_, found);
  // Asks for those the store did not name. Of 3, 4 and 5 with an answer for 3 and 5, the search is
  // for 4 alone, which is added if it exists.
  if (code == ErrorCode::None && found) {  // of a mark that a message had already a server may say nothing
    IMAPSearchExpression others{.uids = uids_};
    others.uids.RemoveIndexSet(*found);
    shared::IndexSet unchanged;
    imap->Search(others, &unchanged);
    found->AddIndexSet(unchanged);
  }
  // An exact comparison: kDeleted together with another flag or a keyword only sets marks and
  // expunges nothing.
  const bool deletes = flags_ == kDeleted && keywords_.empty() && kind_ == StoreKind::Add;
  if (code == ErrorCode::None && deletes) code = imap->Expunge(uids_);
  SetError(code, imap->server_text());
}

void IMAPMessagesOperation::Work(Session* session) {
  auto* const imap = static_cast<IMAPSession*>(session);
  ErrorCode code = imap->Select(folder_, uid_validity_);
  if (code == ErrorCode::None) {
    code = kind_ == MessagesKind::Delete
               ? imap->DeleteMessages(uids_)
               : imap->CopyMessages(uids_, destination_, kind_ == MessagesKind::Move, &result_);
  }
  result_.uid_validity = imap->uid_validity();
  SetError(code, imap->server_text());
}

void IMAPFetchFoldersOperation::Work(Session* session) {
  auto* const imap = static_cast<IMAPSession*>(session);
  SetError(imap->FetchAllFolders(&result_), imap->server_text());
}

void IMAPFolderOperation::Work(Session* session) {
  auto* const imap = static_cast<IMAPSession*>(session);
  // Stays the answer when a rename does not have exactly two paths; the server is not asked then.
  ErrorCode code = ErrorCode::Rename;
  // Set before the command goes out, so that it holds even if the connection breaks before the
  // answer.
  result_.asked = true;
  if (kind_ != FolderKind::Rename) {
    code = imap->ChangeFolders(kind_, paths_, &result_);
  } else if (paths_.size() == 2) {
    code = imap->RenameFolder(paths_[0], paths_[1]);
  }
  SetError(code, imap->server_text());
}

// The default date is the time at which the operation was made, so waiting in the queue does not
// shift it.
IMAPAppendMailOperation::IMAPAppendMailOperation(SessionInfoPtr info, int priority)
    : IMAPOperation(std::move(info), priority), date_(platform::NowMs()) {}

void IMAPAppendMailOperation::SetMail(entity::MailPtr mail) {
  mail_ = std::move(mail);
  // INBOX is the base's default and stands here for no choice. A mail without a Mailbox leaves it
  // as it is.
  if (folder_ == "INBOX" && !mail_->meta->Mailbox.empty()) folder_ = mail_->meta->Mailbox;
}

void IMAPAppendMailOperation::Work(Session* session) {
  auto* const imap = static_cast<IMAPSession*>(session);
  // The folder need not be selected, which takes long where it is large.
  ErrorCode code = uid_validity_ != 0 ? imap->Select(folder_, uid_validity_) : ErrorCode::None;
  std::unique_ptr<MessageSource> message;
  if (code == ErrorCode::None) {
    // A mail takes precedence over a file path when both are set.
    if (mail_) {
      message = MessageSource::FromMail(*mail_, {}, ErrorCode::Append, &code);
    } else {
      message = MessageSource::FromFile(path_);
      code = message ? ErrorCode::None : ErrorCode::File;
    }
  }
  // Without a source nothing is sent, and the code from the step that failed is reported.
  if (message) {
    code = imap->AppendMessage(
        folder_, message.get(), flags_, keywords_, date_,
        [this](uint64_t done, uint64_t total) { ReportProgress(done, total); }, &result_);
  }
  SetError(code, imap->server_text());
}

void IMAPIdleOperation::Work(Session* session) {
  auto* const imap = static_cast<IMAPSession*>(session);
  const auto has_news = [this] { return result_.messages || result_.marks; };
  ErrorCode code = imap->Select(folder_, 0);
  // Who had the connection meanwhile may have heard what this one waits for.
  result_.messages = code == ErrorCode::None && extent_ && *extent_ != imap->GetExtent();
  if (result_.messages) return;
  if (code == ErrorCode::None && !extent_) ReportProgress(0, 0);
  // An IDLE that ends without news is begun again, and so is one whose connection was interrupted,
  // after a Reselect. News or another error ends the loop.
  do {
    // The network or the proxy is another one.
    while (code == ErrorCode::Connection && imap->interrupted()) code = imap->Reselect();
    if (code == ErrorCode::None) code = imap->Idle(&result_);
    // News has precedence over making way, so what was heard is answered at once. Otherwise the
    // extent is kept for the comparison at the next start, and no result is set yet.
    if (code == ErrorCode::None && !has_news() && imap->makes_way()) {
      extent_ = imap->GetExtent();
      return imap->GoOnLater();
    }
  } while (!has_news() && (code == ErrorCode::None || (code == ErrorCode::Connection && imap->interrupted())));
  SetError(code, imap->server_text());
}

}  // namespace mail
