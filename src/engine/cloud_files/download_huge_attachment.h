#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "engine/frame/flow_scheduler.h"
#include "engine/frame/flow_table.h"
#include "engine/frame/mission_complete.h"
#include "platform/base/timer.h"
#include "protocol/http/url_request.h"

namespace qx {

// Saves a file that lies on a server while its mail has only the link. It comes in pieces beside its place, where the
// next attempt goes on, and stands there when it is whole. UI thread.

struct HugeAttachKey {
  int64_t account_id = 0, attachment_id = 0;
  friend auto operator<=>(const HugeAttachKey&, const HugeAttachKey&) = default;
};
constexpr uint32_t kHugeFileDeleted = 5;  // the code of an error that no further attempt will mend
using HugeAttachFinishCallback =
    std::function<void(int64_t attachment, const std::string& save_path, const shared::ErrorPtr& error)>;
using HugeAttachProgressCallback = std::function<void(int64_t attachment, int64_t received, int64_t total)>;

class DownloadHugeAttachmentFlow final : public MissionComplete {
 public:
  DownloadHugeAttachmentFlow(const HugeAttachKey& key, std::string save_path);
  void AddListeners(HugeAttachFinishCallback finish, HugeAttachProgressCallback progress);
  void Run();
  void Abort(const shared::ErrorPtr& error);
  std::pair<int64_t, int64_t> progress() const { return {total_, received_}; }

 private:
  void PrepareCookie(const std::string& link);
  void Convert(const std::string& link, const std::string& cookie);
  void DidConvert(const std::string& link, http::Fetcher* fetcher);
  void FetchPiece();
  void DidFetchPiece(http::Fetcher* fetcher);
  void FetchWhole();
  void PutIntoPlace();
  void DidWrite(bool ok, int64_t length);
  void Report(int64_t received, int64_t total);
  void DeletePart();  // nobody would look for a hidden file
  void FailToFetch(int http_code);
  void Fail(uint32_t code, const char* description, std::string user_info = {});
  void Finish(const shared::ErrorPtr& error);

  const HugeAttachKey key_;
  const std::string save_path_;
  std::vector<HugeAttachFinishCallback> finish_;
  std::vector<HugeAttachProgressCallback> progress_;
  std::unique_ptr<http::URLRequest> request_;
  std::string address_, cookie_, part_path_;
  int64_t total_ = -1, received_ = -1, offset_ = 0, moved_at_ = 0;
  platform::Timer retry_;
};

class DownloadHugeAttachFlowScheduler final : public FlowScheduler {
 public:
  // One that runs already is joined; its place holds then.
  void Download(const HugeAttachKey& key, const std::string& save_path, HugeAttachFinishCallback finish,
                HugeAttachProgressCallback progress = {});
  bool AddListener(const HugeAttachKey& key, HugeAttachFinishCallback finish);  // false: it does not run
  bool IsDownloading(const HugeAttachKey& key) const { return flows_.Find(key); }
  void Cancel(const HugeAttachKey& key);
  std::pair<int64_t, int64_t> GetProgress(const HugeAttachKey& key) const;  // all bytes and those that came; -1: none
  std::string GetSavedPath(const HugeAttachKey& key) const;                 // since the start; "": it was not saved
  void OnAccountEvent(const entity::AccountMeta& account) override;

 private:
  FlowTable<HugeAttachKey, DownloadHugeAttachmentFlow> flows_;
  std::map<HugeAttachKey, std::string> saved_;
};

DownloadHugeAttachFlowScheduler* GetHugeDownloads();

}  // namespace qx
