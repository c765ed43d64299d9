#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "protocol/imap/imap_operations.h"
#include "quorvane/flow/sync_uplink_loop.h"
#include "storage/mail/server_ids.h"

namespace qx {

// Replays changes on an IMAP server: a flag is set or removed, mails are expunged or moved, each batch by one
// operation.
class SyncUplinkLoopImap final : public SyncUplinkLoop {
 public:
  using SyncUplinkLoop::SyncUplinkLoop;

 private:
  using UidValidities = std::map<std::string, uint32_t>;  // of the stored mailboxes
  struct Moves {
    std::vector<storage::ServerPlace> moved;  // whose new ids the server has told
    Batch refused;
  };
  struct StoredMoves {
    bool stored = false;
    entity::MailMetas restored;  // lie in their old mailbox again
  };
  static std::optional<UidValidities> ReadUidValidities(int64_t account);  // QX_DB
  static StoredMoves StoreMoves(int64_t account, const Moves& moves);      // QX_DB

  Verdict Judge(const shared::ErrorPtr& error) const override;
  void DoPrepare(std::function<void(bool ready)> ready) override;
  void DoMarkRead(bool unread, DoneCallback done) override { StoreFlag(mail::kSeen, !unread, std::move(done)); }
  void DoMarkStar(bool star, DoneCallback done) override { StoreFlag(mail::kFlagged, star, std::move(done)); }
  void DoMoveMails(const std::string& target, DoneCallback done) override;
  void DoDeleteMails(DoneCallback done) override { StoreFlag(mail::kDeleted, true, std::move(done)); }
  void DoSaveDrafts(DoneCallback done) override;
  void DoMarkReplied(DoneCallback done) override { StoreFlag(mail::kAnswered, true, std::move(done)); }

  void StoreFlag(uint32_t flag, bool set, DoneCallback done);
  void DidMoveMails(const shared::ErrorPtr& error, const mail::MovedResult& result, const DoneCallback& done);
  void PublishMoves(const Moves& moves, const entity::MailMetas& restored);
  // For the mails of the batch. Null: has answered, there is nothing that could be done.
  template <class Operation>
  std::shared_ptr<Operation> MakeOperation(const DoneCallback& done);
  // Everything that an operation answers comes through here.
  void Answer(const shared::ErrorPtr& error, const DoneCallback& done);

  UidValidities uid_validities_;
  int rebuilt_ = 0;  // mailboxes that were found so since the last success
};

}  // namespace qx
