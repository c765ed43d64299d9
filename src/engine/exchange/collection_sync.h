#pragma once

#include <functional>
#include <memory>
#include <string>

#include "engine/exchange/account_turns.h"
#include "engine/exchange/exchange_command.h"
#include "entity/mailbox.h"
#include "model/lookup/flow_types.h"
#include "platform/base/timer.h"
#include "protocol/exchange/sync.h"

namespace storage {
class AccountStorage;
}

namespace qx {

inline constexpr int kUserWaits = 2;  // priorities from here on

// The next listing of the folder begins with its first mail, and gives all of them their ids anew. Who calls it has the
// folder's turn. UI thread.
void ForgetFolder(const entity::Mailbox& mailbox, std::function<void(bool stored)> done);

// What listings have noted behind the key of a folder as it is stored. It is part of the key: the two never differ,
// whatever is lost or killed. Servers do not get it.
inline constexpr char kNotes = '\n';
std::string GetNotes(const std::string& stored_key);

// One Sync command for a folder, from its turn to the commit of its answer: what the answer brings is stored in one
// transaction with the folder's next key. Killed in between, the client gets the same answer again. When the server
// knows the client no more, the folder starts over: its mails lose their ids and get new ones while it is listed.
// UI thread; who destroys it hears nothing more.
class CollectionSync {
 public:
  struct Job {
    entity::Mailbox mailbox;
    as::SyncRequestSerializer::Mode mode = as::SyncRequestSerializer::kList;
    bool urgent = false;     // the user waits for it
    bool names_ids = false;  // `fill` has ids from before: they may name other mails once the folder starts over
    // On QX_DB, before each attempt: ids may have changed. False: nothing is left to ask for.
    std::function<bool(storage::AccountStorage* storage, as::SyncCollection* wanted)> fill;
    // On QX_SEARCH: reads the messages of the answer.
    std::function<void(as::SyncCollectionResult* answer)> read;
    // On QX_DB, in the transaction. False: nothing of the answer counts, and it comes again.
    std::function<bool(storage::AccountStorage* storage, as::SyncCollectionResult* answer)> store;
  };
  void Run(Job job, DoneCallback done);  // one after the other
  void Hurry();                          // the user waits for it now

 private:
  struct Prepared {
    bool is_there = false, has_work = false;
    bool has_more = false;  // the server has yet to tell of the folder
    as::SyncCollection wanted;
  };
  static Prepared Prepare(const Job& job, const std::string& first_key);  // QX_DB

  // The steps, in the order in which they run.
  void WaitForTurn(bool urgent);
  void DoPrepare();
  void DidPrepare(const Prepared& prepared);
  void Send(as::SyncCollection wanted);
  void DidSend(const std::shared_ptr<as::SyncResponse>& response, const shared::ErrorPtr& error);
  void Read(const std::shared_ptr<as::SyncResponse>& response);
  void Store(const std::shared_ptr<as::SyncResponse>& response);
  void End(const shared::ErrorPtr& error);

  bool IsListing() const { return job_->mode == as::SyncRequestSerializer::kList; }
  bool CannotReadKey(const shared::ErrorPtr& error) const;

  // What a status asks for.
  void SyncFoldersFirst(const shared::ErrorPtr& error);
  void StartOver(const shared::ErrorPtr& error);
  void ListFirst(const shared::ErrorPtr& error);
  void TryAgainLater(const shared::ErrorPtr& error);

  std::shared_ptr<const Job> job_;
  DoneCallback done_;
  AccountTurns::Turn turn_;
  bool waits_for_turn_ = false;
  bool gets_first_key_ = false, has_more_ = false, has_synced_folders_ = false;
  std::string first_key_;  // of a folder that begins anew
  std::string asked_key_;
  int restarts_ = 0, listings_ = 0, delays_ = 0;
  ExchangeCommand command_;
  platform::Timer pause_;
  platform::WeakBinder weak_;
};

}  // namespace qx
