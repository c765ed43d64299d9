#pragma once

// MailFreeFlow is the one way in which a mail leaves its server and stays here: it must be whole, its files and its own
// bytes included, then its row is marked (kOnlyHere), then the server deletes it. When nobody knows whether the server
// did, the mark stays: a mail that comes twice is better than none. MailSpaceManager runs it for the user,
// MailBackupManager each day for accounts that keep only recent mail on the server.

#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <vector>

#include "engine/fetching/fetch_message_flow.h"
#include "entity/mail.h"
#include "model/lookup/flow_types.h"
#include "platform/base/weak.h"
#include "shared/error.h"
#include "storage/mail/server_ids.h"

namespace qx {

// Frees room on a server and keeps the mails: one after the other is brought here whole, marked as only here, and then
// deleted on the server. So no mail is ever in neither place: when the client ends in between, the next start goes on
// with the deletion. Mails of a POP3 server are marked at the end, and freed again by the next run. UI thread;
// destroyed earlier it says nothing. Base of the flows of each protocol, which only ask the server.
class MailFreeFlow {
 public:
  virtual ~MailFreeFlow();

  using Progress = std::function<void(uint64_t freed, uint64_t total)>;  // bytes
  using Result = std::function<void(const shared::ErrorPtr& error)>;     // may destroy the flow
  void Start(const std::vector<entity::MailSizeMetaPtr>& mails, Progress progress, Result result);
  void FreeNext();  // after an error: goes on with what is left, and tries again what has failed
  // Deletes on the server what came before that time (ms) and was deleted here for good, where a deletion does not go
  // there by itself.
  virtual void FreeDeleted(int64_t, DoneCallback done) { done(nullptr); }

 protected:
  using Places = std::vector<storage::ServerPlace>;
  enum class Outcome { kGone, kStays, kUnknown };  // on the server
  // error: why others would not be found, either.
  using Outcomes = std::function<void(const std::vector<Outcome>& outcomes, const shared::ErrorPtr& error)>;

  explicit MailFreeFlow(const entity::AccountKey& account) : account_(account) {}
  virtual size_t GetGroupSize() const { return 1; }                  // how many are deleted together
  virtual void Delete(const Places& places, DoneCallback done) = 0;  // an error: perhaps not all of them
  virtual void LookFor(const Places& places, Outcomes found) = 0;

  const entity::AccountKey account_;
  platform::WeakBinder weak_;

 private:
  // How far a mail has come. What is put right when the flow ends early depends on this alone.
  enum class State {
    kOnServer,
    kFetched,  // there, too; what was missing here has been asked for
    kMarking,  // its row may say that it is only here
    kMarked,   // the row says so, and the server has heard nothing of it
    kTold,     // the server may have deleted it, and has not said so
  };
  struct Item {
    entity::MailSizeMetaPtr meta;
    State state = State::kOnServer;
    storage::ServerPlace place;  // from kMarking on
  };
  struct Loaded {
    std::shared_ptr<entity::Mail> mail;  // null: gone
    storage::ServerPlace place;
    bool is_whole = false;
    bool has_message = false;  // its own bytes
    bool is_changing = false;  // the server has yet to learn what the user did to it
  };
  static Loaded LoadMail(int64_t account, int64_t mail);                     // QX_DB
  static bool MarkMail(int64_t account, const storage::ServerPlace& place);  // QX_DB

  // The steps, in the order in which they run.
  void Load();
  void DidLoad(const Loaded& loaded);
  void Fetch();
  void FetchAttachments(std::vector<int64_t> missing);
  void FetchMessage();
  void DidFetchMessage(const shared::ErrorPtr& error, const FetchedMessage& message);
  void LookForCurrent();
  void SetAsBackup();
  void AddToGroup();
  void DeleteGroup();
  void DidDeleteGroup(const std::vector<Outcome>& outcomes, const shared::ErrorPtr& error);

  void Settle(const std::vector<Item>& gone);
  void CountFreed(const entity::MailSizeMeta& mail);
  void FailCurrent();
  void Finish(const shared::ErrorPtr& error);

  Progress progress_;
  Result result_;
  uint64_t freed_ = 0, total_ = 0;
  // Each mail is in one of these.
  std::deque<Item> queue_;
  Item current_;
  std::vector<Item> group_, failed_;
};

}  // namespace qx
