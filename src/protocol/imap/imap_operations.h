#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "entity/mail.h"
#include "protocol/base/operation_manager.h"
#include "protocol/imap/imap_folder.h"
#include "protocol/imap/imap_message.h"
#include "protocol/imap/imap_results.h"
#include "protocol/imap/search_expression.h"

namespace mail {

AsyncMailOperationManager* GetIMAPOperationManager();

class IMAPSession;

// Base of all that works in a folder. uid_validity: the stored value of the folder, 0 when none is known; with another
// one on the server the operation ends with UidValidityChanged before it does anything. That of a result is the
// server's, also after that error.
template <class Result>
class IMAPOperation : public OperationWithResult<Result> {
 public:
  using OperationWithResult<Result>::OperationWithResult;
  void SetFolder(std::string path, uint32_t uid_validity = 0) {
    folder_ = std::move(path);
    uid_validity_ = uid_validity;
  }
  // For a fetch: gets what came on the session's thread, before the answer leaves it.
  void SetReader(std::function<void(const Result& result)> reader) { reader_ = std::move(reader); }

 protected:
  const std::string& GetFolder() const override { return folder_; }
  void Read() const {
    if (reader_) reader_(this->result_);
  }
  std::string folder_ = "INBOX";
  uint32_t uid_validity_ = 0;
  std::function<void(const Result& result)> reader_;
};

class IMAPSearchOperation final : public IMAPOperation<UidResult> {
 public:
  using IMAPOperation::IMAPOperation;
  void SetExpression(IMAPSearchExpression expression) { expression_ = std::move(expression); }

 protected:
  void Work(Session* session) override;

 private:
  IMAPSearchExpression expression_;
};

class IMAPFetchMessagesOperation final : public IMAPOperation<MessagesResult> {
 public:
  using IMAPOperation::IMAPOperation;
  void SetIndexes(shared::IndexSet uids) { uids_ = std::move(uids); }
  void SetKind(int kind) { kind_ = kind; }  // a FetchKind
  void AddExtraHeader(std::string name) { extra_headers_.push_back(std::move(name)); }

 protected:
  void Work(Session* session) override;

 private:
  shared::IndexSet uids_;
  int kind_ = kFetchListing;
  std::vector<std::string> extra_headers_;
};

// What STATUS tells of each folder that exists.
class IMAPStatusOperation final : public OperationWithResult<std::map<std::string, FolderStatus>> {
 public:
  using OperationWithResult::OperationWithResult;
  void SetFolders(std::vector<std::string> paths) { paths_ = std::move(paths); }
  // Of each folder of which a single answer for all does not tell, nothing is known.
  void SetOneQuestion() { one_by_one_ = false; }

 protected:
  void Work(Session* session) override;

 private:
  std::vector<std::string> paths_;
  bool one_by_one_ = true;
};

// What others did to the messages of a folder since a known status, as little of it as the server lets us ask for.
class IMAPChangesOperation final : public IMAPOperation<ChangesResult> {
 public:
  using IMAPOperation::IMAPOperation;
  void SetKnownStatus(const FolderStatus& status) { known_ = status; }
  // What the server has told of the folder since then, and which messages it has shown there: it need not say so again.
  void SetNews(const FolderStatus& status) { news_ = status; }
  void SetSeen(shared::IndexSet uids) { seen_ = std::move(uids); }
  void SetFreshConnection() { fresh_connection_ = true; }

 protected:
  void Work(Session* session) override;

 private:
  FolderStatus known_, news_;
  std::optional<shared::IndexSet> seen_;
};

class IMAPFetchInternalDatesOperation final : public IMAPOperation<DatesResult> {
 public:
  using IMAPOperation::IMAPOperation;
  void SetIndexes(shared::IndexSet uids) { uids_ = std::move(uids); }

 protected:
  void Work(Session* session) override;

 private:
  shared::IndexSet uids_;
};

// Whole messages. Ask for 50 at once: one by one takes six times as long. Answers the UIDs that came.
class IMAPFetchMessageOperation final : public IMAPOperation<UidResult> {
 public:
  using IMAPOperation::IMAPOperation;
  void SetIndexes(shared::IndexSet uids) { uids_ = std::move(uids); }
  // Each message as it arrives, on the adding thread, before the answer. The server waits while 32 MB are still in
  // somebody's hands, so let go of each.
  using MessageCallback = std::function<void(uint32_t uid, std::shared_ptr<const std::string> raw)>;
  void SetMessageCallback(MessageCallback callback) { message_callback_ = std::move(callback); }

 protected:
  void Work(Session* session) override;

 private:
  shared::IndexSet uids_;
  MessageCallback message_callback_;
};

// One part of a message, its transfer encoding undone on the way.
class IMAPFetchContentOperation final : public IMAPOperation<ContentResult> {
 public:
  using IMAPOperation::IMAPOperation;
  void SetUID(uint32_t uid) { uid_ = uid; }
  void SetPartId(std::string part_id) { part_id_ = std::move(part_id); }  // "": the whole message
  void SetEncoding(mime::TransferEncoding encoding) { encoding_ = encoding; }
  void SetTargetFolder(std::string folder) { target_folder_ = std::move(folder); }  // "": into memory

 protected:
  void Work(Session* session) override;

 private:
  ErrorCode FetchIntoMemory(IMAPSession* session);
  ErrorCode FetchIntoFile(IMAPSession* session);

  uint32_t uid_ = 0;
  std::string part_id_, target_folder_;
  mime::TransferEncoding encoding_ = mime::TransferEncoding::Binary;
};

// Small bodies of many messages: one command for all that have their bodies in the same parts.
class IMAPFetchTextsOperation final : public IMAPOperation<TextsResult> {
 public:
  using IMAPOperation::IMAPOperation;
  void SetParts(std::vector<TextPart> parts) { result_.parts = std::move(parts); }

 protected:
  void Work(Session* session) override;

 private:
  ErrorCode FetchTexts(IMAPSession* session);
};

class IMAPStoreFlagsOperation final : public IMAPOperation<UidResult> {
 public:
  using IMAPOperation::IMAPOperation;
  void SetIndexes(shared::IndexSet uids) { uids_ = std::move(uids); }  // 1:* is every message
  void SetFlags(uint32_t flags) { flags_ = flags; }  // kDeleted alone, added: these messages are expunged, too
  void SetKeywords(std::vector<std::string> keywords) { keywords_ = std::move(keywords); }
  void SetStoreKind(StoreKind kind) { kind_ = kind; }
  // Messages that are others by now stay as they are. By UID; what is not among them counts as the same.
  void SetKnownMessages(std::map<uint32_t, KnownMessage> messages) { known_ = std::move(messages); }
  void SetAnswersFound() { answers_found_ = true; }  // those of the messages that are there. Else the result is empty

 protected:
  void Work(Session* session) override;

 private:
  shared::IndexSet uids_;
  bool answers_found_ = false;
  std::map<uint32_t, KnownMessage> known_;
  uint32_t flags_ = 0;
  std::vector<std::string> keywords_;
  StoreKind kind_ = StoreKind::Add;
};

enum class MessagesKind { Copy = 0, Delete = 1, Move = 2 };
class IMAPMessagesOperation final : public IMAPOperation<MovedResult> {
 public:
  using IMAPOperation::IMAPOperation;
  void SetOperationKind(MessagesKind kind) { kind_ = kind; }
  void SetIndexes(shared::IndexSet uids) { uids_ = std::move(uids); }
  void SetDestination(std::string path) { destination_ = std::move(path); }

 protected:
  void Work(Session* session) override;

 private:
  MessagesKind kind_ = MessagesKind::Copy;
  shared::IndexSet uids_;
  std::string destination_;
};

class IMAPFetchFoldersOperation final : public OperationWithResult<std::vector<IMAPFolder>> {
 public:
  using OperationWithResult::OperationWithResult;

 protected:
  void Work(Session* session) override;
};

class IMAPFolderOperation final : public OperationWithResult<FoldersResult> {
 public:
  using OperationWithResult::OperationWithResult;
  void SetOperationKind(FolderKind kind) { kind_ = kind; }
  void SetFolders(std::vector<std::string> paths) { paths_ = std::move(paths); }
  void SetRenamePaths(std::string from, std::string to) { paths_ = {std::move(from), std::move(to)}; }

 protected:
  void Work(Session* session) override;

 private:
  FolderKind kind_ = FolderKind::Create;
  std::vector<std::string> paths_;
};

// Nothing but a mail or a file has to be set.
class IMAPAppendMailOperation final : public IMAPOperation<AppendResult> {
 public:
  IMAPAppendMailOperation(SessionInfoPtr info, int priority);
  void SetMail(entity::MailPtr mail);                              // the folder becomes the mail's, unless one was set
  void SetFilePath(std::string path) { path_ = std::move(path); }  // a message file
  void SetFlags(uint32_t flags) { flags_ = flags; }
  void SetKeywords(std::vector<std::string> keywords) { keywords_ = std::move(keywords); }
  void SetDate(int64_t ms) { date_ = ms; }  // default now; -1 sends none

 protected:
  void Work(Session* session) override;

 private:
  entity::MailPtr mail_;
  std::string path_;
  uint32_t flags_ = 0;
  std::vector<std::string> keywords_;
  int64_t date_;
};

// Waits for news in INBOX. Answers without error when messages came or went, or got other marks. It tells of progress
// once, when it begins to hear them.
class IMAPIdleOperation final : public IMAPOperation<IdleResult> {
 public:
  IMAPIdleOperation(SessionInfoPtr info, int priority) : IMAPOperation(std::move(info), priority) {
    long_running_ = true;
  }

 protected:
  void Work(Session* session) override;

 private:
  std::optional<FolderExtent> extent_;  // of the folder, when it made way
};

class IMAPCheckAccountOperation final : public OperationWithResult<Nothing> {
 public:
  IMAPCheckAccountOperation(SessionInfoPtr info, int priority) : OperationWithResult(std::move(info), priority) {
    fresh_connection_ = passes_confinement_ = true;
  }

 protected:
  void Work(Session* session) override {}
};

}  // namespace mail
