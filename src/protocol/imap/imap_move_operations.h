#pragma once

// A move on an IMAP server is a copy and an expunge, and either side may end between them. So the target's next UID is
// stored before the first attempt (SyncProvider::BeginMove), and a repetition looks behind it: an original goes without
// a new copy only when the very same bytes have arrived. Replaying costs little but the commits of mail.db, five waits
// for the disk each: so the end of a move, its leaving the queue and the mark of the next one are one transaction. Each
// move ends with the mail's new UID, or with the finding that another client has taken the mail away. A change that
// waits for a UID which nothing will bring any more is settled at the end of a pass (engine/imap/stranded_changes.h);
// its mail counts as lost by the server then, so a row that the server never had must not keep the RemoteId "-1": a
// refused upload sets "-2" again. tests/peers/imap_relay.h breaks a chosen command of a real server.

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "protocol/imap/imap_operations.h"

// A move is a copy and an expunge, also inside a server that has MOVE, and either side may end between the two or
// before the answer. These operations make one that can be repeated: who keeps the target's mark from before the first
// attempt finds there what an attempt has done.
namespace mail {

// What comes into a folder later has this UID or a higher one. 0: the server does not tell.
struct FolderMark {
  uint32_t uid_validity = 0, uid_next = 0;
};

class IMAPFolderMarkOperation final : public IMAPOperation<FolderMark> {
 public:
  using IMAPOperation::IMAPOperation;
  void SetDestination(std::string path) { destination_ = std::move(path); }  // the folder is the one to move from

 protected:
  void Work(Session* session) override;

 private:
  std::string destination_;
};

struct MovingMessage {
  uint32_t uid = 0;
  FolderMark mark;
  bool tried = false;         // an earlier attempt may have done any part of the work
  KnownMessage known;         // by which it is found in the target when the source has it no more
  uint32_t supposed_uid = 0;  // a message of the target that is taken for it; 0: none
};

struct MoveResult : MovedResult {
  FolderMark next_mark;  // see SetNextDestination
};

// Without an error each message has its new UID in the answer, whether the server tells them or not, or it is in
// neither folder: another client was faster. A message leaves the source without being copied only when the target has
// got the very same bytes since its mark.
class IMAPMoveOperation final : public IMAPOperation<MoveResult> {
 public:
  using IMAPOperation::IMAPOperation;
  void SetMessages(const std::vector<MovingMessage>& messages);
  // taken: messages of the target that are known to be other mails.
  void SetDestination(std::string path, shared::IndexSet taken);
  void SetNextDestination(std::string path) { next_destination_ = std::move(path); }  // its mark is read at the end

 protected:
  void Work(Session* session) override;

 private:
  using Identities = std::map<uint32_t, KnownMessage>;  // by UID, as all that follow
  using Digests = std::map<uint32_t, std::string>;

  // The steps, in the order in which they run.
  ErrorCode FinishEarlierAttempts(shared::IndexSet* to_move);
  ErrorCode DeleteCopiedOriginals(const Identities& originals, shared::IndexSet* to_move);
  ErrorCode LeaveOutOthers(shared::IndexSet* to_move);
  ErrorCode Move(const shared::IndexSet& uids);

  ErrorCode ReadIdentities(const shared::IndexSet& uids, Identities* identities);
  ErrorCode ReadDigests(const shared::IndexSet& uids, Digests* digests);
  ErrorCode ReadArrivals();  // selects the target
  bool CameAfterMark(const MovingMessage& message, uint32_t uid) const;
  void Recognise(const shared::IndexSet& uids);  // among the arrivals
  void Found(uint32_t uid, uint32_t new_uid);

  IMAPSession* session_ = nullptr;
  std::string destination_, next_destination_;
  shared::IndexSet taken_;
  std::map<uint32_t, MovingMessage> messages_;  // whose new UID is not known yet
  Identities arrivals_;                         // in the target, and nobody's yet
};

}  // namespace mail
