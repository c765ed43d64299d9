#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "engine/imap/stranded_changes.h"
#include "engine/uplink/sync_uplink_loop.h"
#include "protocol/imap/imap_move_operations.h"
#include "storage/mail/server_ids.h"

namespace qx {

// Replays changes on an IMAP server: a flag is set or removed, mails are expunged or moved, each batch by one
// operation. The moves have a file of their own.
class SyncUplinkLoopImap final : public SyncUplinkLoop {
 public:
  using SyncUplinkLoop::SyncUplinkLoop;

 private:
  using UidValidities = std::map<std::string, uint32_t>;  // of the stored mailboxes
  struct Folders {
    UidValidities uid_validities;
    bool are_uncertain = false;
  };
  // Each commit waits for the disk. So the mark of a move is stored with the end of the one before it.
  struct MarkedMove {
    entity::SyncInfo move;
    mail::FolderMark mark;
  };
  struct Attempt {
    std::vector<mail::MovingMessage> messages;
    shared::IndexSet taken;  // in the target, by other mails
    entity::SyncInfo next;   // the move that follows in the queue, if any
  };
  // How a batch has ended.
  struct Moves {
    std::vector<storage::ServerPlace> moved;
    Batch refused;
    std::vector<int64_t> lost;      // mails that neither mailbox has on the server
    std::vector<int64_t> finished;  // the rows of the batch, when nothing of it is left to do
    std::optional<MarkedMove> next;
    entity::MailMetas restored;  // once it is stored: lie in their old mailbox again
  };
  // On QX_DB. untried: a move that has its mark, though the server has not heard of it.
  static std::optional<Folders> ReadFolders(int64_t account);
  static std::optional<Attempt> BeginMoves(int64_t account, const Batch& moves, const mail::FolderMark& mark,
                                           int64_t untried);
  static std::optional<Moves> StoreMoves(int64_t account, Moves moves);
  static void LoseMovesOfGoneMailboxes(storage::AccountStorage* storage, Moves* moves);
  static bool MarkNextMove(storage::AccountStorage* storage, std::optional<MarkedMove>* next);

  Verdict Judge(const shared::ErrorPtr& error) const override;
  void DoPrepare(std::function<void(bool ready)> ready) override;
  void DoUpdateFolders(std::function<void(bool ready)> ready) override;
  void SettleFolders(const std::function<void(bool ready)>& ready);
  void DoMarkRead(bool unread, DoneCallback done) override { StoreFlag(mail::kSeen, !unread, done); }
  void DoMarkStar(bool star, DoneCallback done) override { StoreFlag(mail::kFlagged, star, done); }
  void DoMoveMails(const std::string& target, DoneCallback done) override;
  void DoDeleteMails(DoneCallback done) override;
  void DoSaveDrafts(DoneCallback done) override;
  void DoMarkReplied(DoneCallback done) override { StoreFlag(mail::kAnswered, true, done); }
  bool HasArrived(const entity::SyncInfo& mark) const override;
  void DidReplayAll() override;

  using KnownMessages = std::map<uint32_t, mail::KnownMessage>;
  // Those of which there is a row: the others cannot be compared with what the server has by now. None: the store
  // cannot be read. QX_DB.
  static std::optional<KnownMessages> ReadKnownMessages(int64_t account, const Batch& changes);
  void StoreFlag(uint32_t flag, bool set, const DoneCallback& done);
  void StoreFlagOf(const shared::IndexSet& uids, uint32_t flag, bool set, KnownMessages known,
                   const DoneCallback& done);
  void DoMakeTarget(const std::string& target, const DoneCallback& done);
  void DoBeginMoves(const mail::FolderMark& mark, int64_t untried, const DoneCallback& done);
  void DidBeginMoves(const std::optional<Attempt>& attempt, const DoneCallback& done);
  void DidMoveMails(const shared::ErrorPtr& error, const mail::MoveResult& result, const entity::SyncInfo& next,
                    const DoneCallback& done);
  void DidStoreMoves(const shared::ErrorPtr& error, const std::optional<Moves>& moves, const DoneCallback& done);
  void PublishMoves(const Moves& moves);
  // One of the earlier client that its user has moved to the server. When that does not take it, it goes back.
  void DidUploadOldMail(const shared::ErrorPtr& error, bool refused, const DoneCallback& done);
  static std::optional<Moves> RestoreOldMail(int64_t account, const entity::SyncInfo& upload);  // QX_DB

  bool IsMailboxGone() const { return !uid_validities_.contains(batch().front().Mailbox); }  // with its mails
  // In the mailbox of the batch. Both null: the account is gone, and `done` has heard it.
  mail::SessionInfoPtr GetSessionInfo(const DoneCallback& done) const;
  template <class Operation>
  std::shared_ptr<Operation> MakeOperation(const DoneCallback& done) const {
    const mail::SessionInfoPtr info = GetSessionInfo(done);
    if (!info) return nullptr;
    auto operation = std::make_shared<Operation>(info, priority());
    operation->SetFolder(batch().front().Mailbox, uid_validities_.at(batch().front().Mailbox));
    return operation;
  }
  // Everything that an operation answers comes through here.
  void Answer(const shared::ErrorPtr& error, const DoneCallback& done);

  UidValidities uid_validities_;
  shared::IndexSet marked_;  // messages that had got the last mark
  std::optional<MarkedMove> untried_;
  StrandedChanges stranded_{account().id, priority()};
  int64_t updated_for_ = 0;   // the change for whose sake the folders were listed anew
  int rebuilt_ = 0;           // mailboxes that were found so since the last success
  int failed_old_mails_ = 0;  // likewise
};

}  // namespace qx
