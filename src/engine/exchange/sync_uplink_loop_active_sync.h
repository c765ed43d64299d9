#pragma once

#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "engine/exchange/collection_sync.h"
#include "engine/uplink/sync_uplink_loop.h"
#include "protocol/exchange/mail_commands.h"
#include "storage/mail/server_ids.h"

namespace qx {

// Replays changes on an ActiveSync server: marks and deletions are commands of their folder. Mails are moved by one
// command of the account, which answers their new ids; it waits for the turn of both folders: a server that lists one
// of them just then may tell of the mails as if they stayed, and never again.
class SyncUplinkLoopActiveSync final : public SyncUplinkLoop {
 public:
  using SyncUplinkLoop::SyncUplinkLoop;

 private:
  struct Moves {
    std::vector<storage::ServerPlace> moved;
    Batch refused;                  // for good
    Batch unknown;                  // the server does not find the mail where it lay
    bool has_waiting = false;       // the server has no time for some
    bool has_twins = false;         // a listing has taken the same mail in the target for one of them: it starts over
    std::vector<int64_t> finished;  // the others: their rows of the queue
    entity::MailMetas restored;     // once it is stored: lie in their old folder again
  };
  static Moves SortMoves(const Batch& batch, const as::MoveItemsResponse& answer, bool has_target);
  static bool StoreMoves(int64_t account, Moves* moves);  // QX_DB
  struct Unfound {
    entity::MailMetas lost;  // the server has told that they are gone
    Batch unseen;            // of the others it has said nothing: they are where they were
  };
  // QX_DB. Of those that were not found, after both folders have been listed. None: the store cannot be read, or some
  // have got other ids and are to be tried again.
  static std::optional<Unfound> FindLostMails(int64_t account, const Batch& unknown);

  Verdict Judge(const shared::ErrorPtr& error) const override;
  void DoMarkRead(bool unread, DoneCallback done) override;
  void DoMarkStar(bool star, DoneCallback done) override;
  void DoMoveMails(const std::string& target, DoneCallback done) override;
  void DoDeleteMails(DoneCallback done) override { Run(as::SyncRequestSerializer::kDelete, {}, std::move(done)); }
  void DoSaveDrafts(DoneCallback done) override { done(nullptr); }   // they stay here
  void DoMarkReplied(DoneCallback done) override { done(nullptr); }  // no command says that

  void DidReplayAll() override;

  void Run(as::SyncRequestSerializer::Mode mode, const as::SyncCollection& change, DoneCallback done);
  void DoMakeTarget(const std::string& target, const DoneCallback& done);
  void Move(const Batch& moves, const std::string& target, const DoneCallback& done);
  void DidMoveMails(const as::MoveItemsResponse& answer, const std::string& target, const DoneCallback& done);
  void DidStoreMoves(const Moves& moves, const std::string& target, const DoneCallback& done);
  void LookForUnknown(const Batch& unknown, const std::string& target, const DoneCallback& done);
  void DidLookForUnknown(const std::optional<Unfound>& unfound, const std::string& target, const DoneCallback& done);

  void MoveUnseen(const Batch& unseen, const std::string& target, const DoneCallback& done);

  std::unique_ptr<CollectionSync> sync_;
  std::set<std::string> changed_;  // folders to be listed
  platform::Timer listing_timer_;
  std::set<std::string> doubtful_;  // folders in which the last pass did not find mails
  AccountTurns::Turn turn_;         // while mails are moved
  ExchangeCommand move_command_;
  Batch moving_;                                        // what that moves
  bool has_waiting_ = false, has_moved_again_ = false;  // of this batch
};

}  // namespace qx
