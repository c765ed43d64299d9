#pragma once

#include <cstdint>
#include <vector>

#include "engine/frame/mission_complete.h"
#include "model/lookup/flow_types.h"

namespace qx {

// Makes the stored folders of an account those of its server, and answers everybody who asked with all folders that
// are stored then. The answers come in tasks of their own.
class SyncFoldersFlow : public MissionComplete {
 public:
  explicit SyncFoldersFlow(int64_t account) : account_id_(account) {}
  void Sync(SyncFoldersCallback callback);  // joins a run that has begun
  void Abort(const shared::ErrorPtr& error) { Finish({}, error); }

 protected:
  virtual void SyncInternal() = 0;
  void Finish(const entity::Mailboxes& mailboxes, const shared::ErrorPtr& error);

  const int64_t account_id_;

 private:
  bool running_ = false;
  std::vector<SyncFoldersCallback> callbacks_;
};

}  // namespace qx
