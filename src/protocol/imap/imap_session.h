#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "protocol/base/mail_operation.h"
#include "protocol/base/message_source.h"
#include "protocol/base/session.h"
#include "protocol/imap/imap_command.h"
#include "protocol/imap/imap_folder.h"
#include "protocol/imap/imap_results.h"
#include "protocol/imap/response_reader.h"

namespace mail {

// The conversation behind the operations. Session thread. Messages are named by their UIDs, always.
class IMAPSession final : public Session {
 public:
  // With another expected_uid_validity (0: none is known) than the server's it ends with UidValidityChanged.
  ErrorCode Select(const std::string& folder, uint32_t expected_uid_validity);
  ErrorCode Reselect();  // the last folder, over a new connection
  // Before a message goes: the folder is still the one that was selected. Another client may have made it anew, and the
  // server may have given its UIDs to other messages.
  ErrorCode ConfirmFolder();
  uint32_t uid_validity() const { return uid_validity_; }  // of the selected folder, on which all that follows works
  FolderExtent GetExtent() const { return {exists_, uid_next_}; }

  ErrorCode Search(const IMAPSearchExpression& key, shared::IndexSet* uids);
  ErrorCode FetchMessages(const shared::IndexSet& uids, int kind, const std::vector<std::string>& extra_headers,
                          std::vector<std::shared_ptr<IMAPMessage>>* messages, const std::string& modifier = {});
  // The sink gets the part as it is encoded; false from it ends the connection.
  ErrorCode FetchPart(uint32_t uid, const std::string& part_id,
                      const std::function<bool(std::string_view piece, uint64_t total)>& sink);
  // The same small parts of several messages, as they are encoded; those that exist.
  ErrorCode FetchParts(const shared::IndexSet& uids, const std::vector<std::string>& part_ids,
                       const std::function<void(uint32_t uid, std::string_view part_id, std::string text)>& take);
  ErrorCode FetchWhole(const shared::IndexSet& uids,
                       const std::function<bool(uint32_t uid, std::shared_ptr<const std::string> raw)>& message);
  // changed: of the messages those of which the server tells that. A change of one that is gone succeeds, too.
  ErrorCode StoreFlags(const shared::IndexSet& uids, StoreKind kind, uint32_t flags,
                       const std::vector<std::string>& keywords, shared::IndexSet* changed = nullptr);
  ErrorCode Expunge(const shared::IndexSet& uids);  // of these, those that are marked as deleted
  ErrorCode DeleteMessages(const shared::IndexSet& uids);
  // Before they are deleted or moved: takes those out that are other messages by now, as after a server was set back.
  ErrorCode LeaveOutOthers(const std::map<uint32_t, KnownMessage>& known, shared::IndexSet* uids);
  ErrorCode CopyMessages(const shared::IndexSet& uids, const std::string& target, bool move, MovedResult* moved);
  // What has become of the messages since that status; without one the marks of all. seen: all that the folder has
  // shown at some time since.
  ErrorCode ReadChanges(const FolderStatus& since, const std::optional<shared::IndexSet>& seen, ChangesResult* result);
  ErrorCode Idle(IdleResult* news);  // one IDLE, until there is news or its time is over

  // Without a selected folder. date -1: none is sent.
  ErrorCode AppendMessage(const std::string& folder, MessageSource* message, uint32_t flags,
                          const std::vector<std::string>& keywords, int64_t date, const Progress& progress,
                          AppendResult* result);
  // Both 0 for a folder of which the server tells nothing.
  ErrorCode ReadNextUid(const std::string& folder, uint32_t* uid_validity, uint32_t* uid_next);
  ErrorCode ReadStatus(const std::string& folder, FolderStatus* status);
  // one_by_one: also those of which the server does not tell at once.
  ErrorCode ReadStatuses(const std::vector<std::string>& folders, bool one_by_one,
                         std::map<std::string, FolderStatus>* statuses);
  ErrorCode FetchAllFolders(std::vector<IMAPFolder>* folders);
  ErrorCode ChangeFolders(FolderKind kind, const std::vector<std::string>& paths, FoldersResult* result);
  ErrorCode RenameFolder(const std::string& from, const std::string& to);

 protected:
  ErrorCode Greet() override;
  ErrorCode LogIn() override;
  bool IsAlive() override;
  void SayGoodbye() override;
  void DidDisconnect() override;

 private:
  using Response = std::vector<IMAPValue>;
  using Untagged = std::function<void(Response& response)>;
  using BodySink = std::function<bool(std::string_view piece, uint64_t total)>;
  struct Status {  // "[COPYUID 38505 304 3956] Done"
    std::string code, argument, text;
  };
  static Status ParseStatus(const Response& response);

  // Sends a command and reads up to its end. refused: what NO and BAD mean; `status_` tells more.
  ErrorCode Run(const IMAPCommand& command, ErrorCode refused, const Untagged& untagged = {});
  ErrorCode RunLong(const IMAPCommand& command, ErrorCode refused, const Untagged& untagged = {});
  // As Run. Servers hang up on a message that they cannot read: when one that hung up can be reached all the same, the
  // messages are at fault, and it is Parse.
  ErrorCode Fetch(const IMAPCommand& command, const Untagged& untagged = {});
  ErrorCode JudgeRefusal(ErrorCode refused) const;  // of the last command
  enum class Refusal { kForGood, kForNow, kNoRoom };
  Refusal WeighRefusal() const;                                 // likewise
  ErrorCode AllowLong(const std::function<ErrorCode()>& work);  // the server may take its time
  bool ReadResponse(Response* response);
  // go_ahead null: up to the tagged answer; else also up to "+", which makes it true.
  ErrorCode ReadAnswer(ErrorCode refused, const Untagged& untagged, bool* go_ahead);
  ErrorCode Send(const IMAPCommand& command, ErrorCode refused, const Untagged& untagged, bool* answered);
  ErrorCode SendMessage(MessageSource* message, const Progress& progress);
  void HandleUntagged(Response& response);
  ErrorCode Write(std::string_view data);
  ErrorCode DropConnection();  // Parse when the server has sent nonsense, else Connection

  void MakeReader();
  void SetCapabilities(std::string_view words);
  bool Has(const char* capability) const { return capabilities_.contains(capability); }
  ErrorCode AskCapabilities();
  ErrorCode Authenticate(std::string_view mechanisms, bool* tried);
  ErrorCode LogInPlainly();
  ErrorCode DidLogIn();

  // What other connections did is seen only after a command. A message that this one has not heard of does not exist
  // for the server's answers: a change of it succeeds, and does nothing.
  ErrorCode AskForNews();
  ErrorCode SelectAgain();
  ErrorCode SearchOnce(const IMAPSearchExpression& key, shared::IndexSet* uids);
  ErrorCode FetchStructure(uint32_t uid, mime::Part* structure);
  // A message that is shorter than its server said: some do not count exactly, others give a part of it.
  ErrorCode ConfirmEnd(uint32_t uid, uint64_t size);
  // Texts never change, so they are asked for at once, without the round trip for news. When one does not come, this
  // connection may not have heard of its message, or have died at rest: then MayComeNow asks for the news.
  ErrorCode FetchTexts(const shared::IndexSet& uids, const std::string& items, const Untagged& read,
                       const BodySink& sink = {});
  bool MayComeNow(ErrorCode* code);
  ErrorCode ExpungeAll(const shared::IndexSet& uids);
  ErrorCode CopyPiece(const shared::IndexSet& uids, const std::string& target, bool move, MovedResult* moved);

  ErrorCode List(const IMAPCommand& command, std::vector<IMAPFolder>* folders);
  ErrorCode ChangeFolder(FolderKind kind, const std::string& path);
  ErrorCode CreateFolder(const std::string& path);
  ErrorCode ReadNamespace();
  std::string AddPrefix(const std::string& path) const;
  ErrorCode WaitForNews(bool* ended);
  std::string GetStatusItems() const;
  ErrorCode SearchMarked(const char* mark, shared::IndexSet* uids);
  ErrorCode FetchMarks(const FolderStatus& since, ChangesResult* result);
  ErrorCode LeaveFolder();

  std::unique_ptr<ResponseReader> reader_;
  std::set<std::string> capabilities_;  // upper case
  bool told_capabilities_ = false;      // since the last command that may change them
  bool logged_in_ = false;              // PREAUTH
  bool without_charset_ = false;        // SEARCH takes none
  uint64_t tag_number_ = 0;
  std::string tag_;
  Status status_;     // of the last tagged answer
  bool bad_ = false;  // it was BAD: the server does not know that command
  std::string challenge_;

  std::string selected_;  // "": no folder
  std::string last_selected_;
  int64_t selected_at_ = 0;  // ticks
  uint32_t uid_validity_ = 0, expected_uid_validity_ = 0, uid_next_ = 0;
  std::string counted_folder_;                // to which exists_ and has_news_ belong, also when the connection is gone
  std::map<std::string, FolderExtent> left_;  // of the folders before it. Empty: with news that nobody has asked for
  uint64_t exists_ = 0;
  bool has_news_ = false;    // messages came or went since the last look
  bool has_marks_ = false;   // an IDLE has heard of marks
  bool is_current_ = false;  // nothing can have happened since it was selected or asked for news

  bool knows_namespace_ = false;
  char delimiter_ = 0;
  std::string own_prefix_;
  std::vector<std::string> prefixes_;  // of all namespaces
};

}  // namespace mail
