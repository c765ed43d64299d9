#include "engine/people/photo_downloads.h"

#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/http/url.h"
#include "shared/thread_manager.h"

namespace qx {
namespace {

constexpr int64_t kLargestPicture = 10 << 20;
constexpr size_t kMostRunning = 20;

bool BeginsLikePicture(std::string_view data) {
  for (const char* start : {"\x89PNG", "\xFF\xD8\xFF", "GIF8", "BM"}) {
    if (data.starts_with(start)) return true;
  }
  return data.size() > 8 && data.starts_with("RIFF") && data.substr(8).starts_with("WEBP");
}

bool WritePicture(const std::string& path, std::string_view data) {
  const std::string folder = platform::FolderOf(path);
  if (platform::CreateFolder(folder)) return platform::WriteFile(path, data);
  LOG(ERROR) << "DownloadCreateDirectory Fail: " << folder;
  return false;
}

}  // namespace

DownloadPhotoFlow::DownloadPhotoFlow(std::string url, std::string path, Callback callback)
    : url_(std::move(url)), path_(std::move(path)), callback_(std::move(callback)) {}

void DownloadPhotoFlow::Start() {
  const auto url = platform::http::Url::Parse(url_);
  if (!url || (url->scheme() != "http" && url->scheme() != "https")) {
    shared::PostTaskToMain(weak_.Bind([this] { Finish(false); }));
    return;
  }
  request_ = std::make_unique<http::URLRequest>(*url, http::Method::kGet);
  request_->SetFetcherSetupCallback([](http::Fetcher* fetcher) { fetcher->SetBodyLimit(kLargestPicture); });
  request_->SetCompletionCallback([this](http::Fetcher* fetcher) { DidFetch(fetcher); });
  request_->Start();
}

void DownloadPhotoFlow::DidFetch(http::Fetcher* fetcher) {
  if (fetcher->code() != 200 || !BeginsLikePicture(fetcher->body())) return Finish(false);
  const bool posted = shared::PostTaskForResult(
      shared::QX_FILE, [path = path_, data = fetcher->TakeBody()] { return WritePicture(path, data); },
      weak_.Bind([this](bool written) { Finish(written); }));
  if (!posted) Finish(false);
}

void DownloadPhotoFlow::Finish(bool ok) {
  std::exchange(callback_, {})(ok, std::string(path_));
}

void PhotoDownloads::Fetch(const std::string& url, const std::string& path, const std::string& asker,
                           Callback callback) {
  Download& download = downloads_[path];
  download.askers[asker] = std::move(callback);
  if (download.flow) return;
  download.flow = std::make_unique<DownloadPhotoFlow>(url, path, std::bind_front(&PhotoDownloads::DidDownload, this));
  waiting_.push_back(download.flow.get());
  StartWaiting();
}

void PhotoDownloads::StartWaiting() {
  while (!waiting_.empty() && downloads_.size() - waiting_.size() < kMostRunning) {
    waiting_.front()->Start();
    waiting_.pop_front();
  }
}

void PhotoDownloads::DidDownload(bool ok, const std::string& path) {
  const auto finished = downloads_.extract(path);
  StartWaiting();
  for (const auto& [asker, callback] : finished.mapped().askers) callback(ok ? path : "");
}

}  // namespace qx
