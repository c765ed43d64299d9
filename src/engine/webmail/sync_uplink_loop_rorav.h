#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "engine/uplink/sync_uplink_loop.h"

namespace qx {

// Replays changes on the webmail server: one call for each batch.
class SyncUplinkLoopRorav final : public SyncUplinkLoop {
 public:
  using SyncUplinkLoop::SyncUplinkLoop;

 private:
  Verdict Judge(const shared::ErrorPtr& error) const override;
  void DoUpdateFolders(std::function<void(bool ready)> ready) override;
  void DoMarkRead(bool unread, DoneCallback done) override;
  void DoMarkStar(bool star, DoneCallback done) override;
  void DoMoveMails(const std::string& target, DoneCallback done) override;
  void DoDeleteMails(DoneCallback done) override;
  void DoSaveDrafts(DoneCallback done) override;
  void DoMarkReplied(DoneCallback done) override { done(nullptr); }  // the server knows which mails were answered

  void DoMakeTarget(const std::string& target, const DoneCallback& done);
  std::vector<std::string> GetIds() const;  // of the batch

  int64_t updated_for_ = 0;  // the move for whose sake the folders were listed anew
};

}  // namespace qx
