#pragma once

#include <cstdint>
#include <vector>

#include "engine/frame/mission_complete.h"
#include "entity/mailbox.h"
#include "model/lookup/flow_types.h"

namespace qx {

// Makes the folders of an account that are only here on its server. One that the server refuses stays as it is, but
// without the rules that fill it, and the server is not asked for it again before the next start. The answers come in
// tasks of their own.
class SyncLocalFoldersFlow : public MissionComplete {
 public:
  explicit SyncLocalFoldersFlow(int64_t account) : account_id_(account) {}
  void AddCallback(SyncLocalFoldersCallback callback);
  void Start();
  void Abort(const shared::ErrorPtr& error) { Finish(false, error); }

 protected:
  virtual void DoSyncLocalFolders(const entity::Mailboxes& local) = 0;  // ends with Finish
  void GiveUp(const entity::Mailbox& mailbox);
  void Finish(bool created_any, const shared::ErrorPtr& error);

  const int64_t account_id_;

 private:
  void GetAllMailbox();
  void DidGetAllMailbox(const entity::Mailboxes& mailboxes);

  std::vector<SyncLocalFoldersCallback> callbacks_;
};

}  // namespace qx
