#include "engine/update/update_downloader.h"

#include "engine/update/machine_state.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/own_files.h"
#include "platform/files/path.h"
#include "shared/thread_manager.h"
#include "shared/url_text.h"

namespace updater {
namespace {

constexpr int kOk = 200;
constexpr int64_t kLargestPackage = int64_t{1} << 30;

// Empty, and nobody else's; what a killed client has left there goes. "": there is no such place.
std::string PrepareFolder(const std::string& wanted) {
  std::string folder = wanted;
  if (!platform::MakeOwnFolder(folder) || !platform::CanCreateIn(folder)) {
    folder = platform::CreateTemporaryFolder(platform::GetKnownFolder(platform::KnownFolder::kTemp), "update_temp_");
  }
  if (folder.empty()) LOG(ERROR) << "No suitable download path for installer,current : " << wanted;
  for (const platform::FileInfo& file : platform::ListFolder(folder)) {
    platform::DeletePath(platform::JoinPath(folder, file.name), true);
  }
  return folder;
}

}  // namespace

void UpdateDownloader::FetchConfig(TextDone done) {
  Ask(&config_, protocol::Service::kDownloads, "/quorvane/update2/update_config.json", std::move(done));
}

void UpdateDownloader::QueryIpCity(TextDone done) {
  const MachineState& machine = *MachineState::GetInstance();
  const std::string query = "?app_ver=" + shared::PercentEncode(machine.app_version().ToString()) +
                            "&os_ver=" + shared::PercentEncode(machine.os_version().ToString()) +
                            "&ip=" + shared::PercentEncode(machine.ip());
  Ask(&location_, protocol::Service::kAppTrack, "/apptrack/city/getCityConf.do" + query, std::move(done));
}

void UpdateDownloader::Ask(protocol::ServiceRequest* request, protocol::Service service, const std::string& path,
                           TextDone done) {
  request->Start(service, path, [path, done = std::move(done)](const protocol::ServiceAnswer& answer) {
    const bool success = answer.came() && answer.code == kOk;
    if (!success) LOG(WARNING) << "Fetching url " << path << " Error. Code :" << answer.code;
    done(success ? answer.body : "", success);
  });
}

void UpdateDownloader::Start(const std::string& url, Progress progress, FileDone done) {
  const auto prepare = [folder = folder_] { return PrepareFolder(folder); };
  const auto did_prepare = [this, url, progress = std::move(progress), done = std::move(done)](std::string folder) {
    if (folder.empty()) return done("");
    folder_ = std::move(folder);
    Download(url, progress, done);
  };
  shared::PostTaskForResult(shared::QX_FILE, prepare, weak_.Bind(did_prepare));
}

void UpdateDownloader::Download(const std::string& url, Progress progress, const FileDone& done) {
  const std::string file = platform::JoinPath(folder_, kInstallerName);
  const auto finish = [this, file, done](bool success) {
    const auto ended = std::move(package_);  // until `done` has run: it may start the next one
    done(success ? file : "");
  };
  package_ = std::make_unique<http::URLRequest>(url, http::Method::kGet);
  package_->SetFetcherSetupCallback([file](http::Fetcher* fetcher) {
    fetcher->SetStayEncrypted(true);
    fetcher->SaveTo(file);
  });
  package_->SetDownloadProgressCallback(
      [url, progress = std::move(progress), finish](http::Fetcher*, int64_t received, int64_t total) {
        if (std::max(received, total) <= kLargestPackage) return progress(received, total);
        LOG(WARNING) << "Fetching url " << url << " Error. It is too large: " << std::max(received, total);
        finish(false);
      });
  package_->SetCompletionCallback([url, finish](http::Fetcher* fetcher) {
    const bool success = fetcher->status() == http::Fetcher::kSuccess && fetcher->code() == kOk;
    if (!success) {
      LOG(WARNING) << "Fetching url " << url << " Error. Code :" << fetcher->code() << " " << fetcher->error_text();
    }
    finish(success);
  });
  package_->Start();
}

}  // namespace updater
