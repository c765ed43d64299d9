#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "platform/base/weak.h"
#include "protocol/config/service_request.h"

namespace updater {

inline constexpr char kInstallerName[] = "quorvane_installer";

// The three requests of the updater. Each kind runs once at a time: a new one takes the place of the old. UI thread.
class UpdateDownloader {
 public:
  using TextDone = std::function<void(const std::string& text, bool success)>;
  using Progress = std::function<void(int64_t received, int64_t total)>;  // total -1: unknown
  using FileDone = std::function<void(const std::string& file)>;          // "": it did not come whole

  void SetDownloadDir(std::string folder) { folder_ = std::move(folder); }
  const std::string& download_dir() const { return folder_; }

  void FetchConfig(TextDone done);
  void QueryIpCity(TextDone done);  // whether an update is for people at this place
  void Start(const std::string& url, Progress progress, FileDone done);

 private:
  void Ask(protocol::ServiceRequest* request, protocol::Service service, const std::string& path, TextDone done);
  void Download(const std::string& url, Progress progress, const FileDone& done);

  std::string folder_;
  protocol::ServiceRequest config_, location_;
  std::unique_ptr<http::URLRequest> package_;
  platform::WeakBinder weak_;
};

}  // namespace updater
