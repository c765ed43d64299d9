#include "engine/people/photo_downloads.h"

#include <algorithm>

#include "platform/base/log.h"
#include "platform/base/worker_pool.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/http/url.h"
#include "platform/window/image.h"
#include "shared/thread_manager.h"

namespace qx {
namespace {

constexpr int64_t kLargestPicture = 10 << 20, kMostPixels = 25'000'000;
constexpr size_t kMostRunning = 20;

// "": it cannot be shown.
std::string FitPicture(std::string data, int most_side) {
  const platform::Animation picture = platform::DecodeImage(data, kMostPixels);
  if (picture.frames.empty()) return {};
  const platform::ImagePtr& image = picture.frames.front();
  const int side = std::max(image->width(), image->height());
  if (most_side == 0 || (side <= most_side && picture.frames.size() == 1)) return data;
  const auto scale = [&](int length) { return std::max<int>(1, int64_t{length} * std::min(side, most_side) / side); };
  const platform::ImagePtr small = platform::ScaleImage(image, {0, 0, image->width(), image->height()},
                                                        {scale(image->width()), scale(image->height())});
  return small ? platform::EncodeImage(*small, platform::ImageType::kPng) : "";
}

bool WritePicture(const std::string& path, std::string_view data) {
  const std::string folder = platform::FolderOf(path);
  if (platform::CreateFolder(folder)) return platform::WriteFile(path, data);
  LOG(ERROR) << "DownloadCreateDirectory Fail: " << folder;
  return false;
}

}  // namespace

DownloadPhotoFlow::DownloadPhotoFlow(std::string url, std::string path, int most_side, Callback callback)
    : url_(std::move(url)), path_(std::move(path)), most_side_(most_side), callback_(std::move(callback)) {}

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
  if (fetcher->code() != 200) return Finish(false);
  const bool posted = platform::WorkerPool::PostForResult(
      [path = path_, most_side = most_side_, data = fetcher->TakeBody()]() mutable {
        const std::string picture = FitPicture(std::move(data), most_side);
        return !picture.empty() && WritePicture(path, picture);
      },
      weak_.Bind([this](bool written) { Finish(written); }));
  if (!posted) Finish(false);
}

void DownloadPhotoFlow::Finish(bool ok) {
  std::exchange(callback_, {})(ok, std::string(path_));
}

void PhotoDownloads::Fetch(const std::string& url, const std::string& path, const std::string& asker, Callback callback,
                           int most_side) {
  Download& download = downloads_[path];
  download.askers[asker] = std::move(callback);
  if (download.flow) return;
  download.flow =
      std::make_unique<DownloadPhotoFlow>(url, path, most_side, std::bind_front(&PhotoDownloads::DidDownload, this));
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
